#include "library/movie/movie.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "library/core/clock.h"
#include "library/core/handles.h"
#include "library/core/owned_handle.h"
#include "library/graphics/back_end.h"
#include "library/graphics/filters.h"
#include "library/graphics/hooks.h"
#include "library/image/yuv.h"
#include "library/movie/audio_sync.h"
#include "library/movie/frame_source.h"
#include "library/sound/sound_handles.h"
#include "library/window/window.h"

namespace library {
namespace {

constexpr int64_t Second = 1000000;          // the clock counts microseconds
constexpr int64_t LargestGap = Second / 10;  // audio/video drift above this is corrected in one jump
constexpr double LongestMovie = 1e15;        // in microseconds: about 30 years
constexpr double HighestSpeed = 100;

struct Movie {
    static constexpr HandleType Type = HandleType::Movie;

    int texture = -1;
    std::unique_ptr<FrameSource> frames;
    int sound = -1;     // the audio track; -1 for a silent movie
    int soundRate = 0;  // Hz

    int64_t clock = 0;       // the clock's value at the last update
    PlaybackState playback;  // its `isPlaying` field is unused here
    double speed = 1;
    bool playing = false;  // playback was requested
    bool stopped = true;   // not advancing, because it is paused or the window is inactive

    std::function<void(int, int64_t)> onFrame;
    bool isChanging = false;  // blocks re-entry while a frame is being written or `onFrame` is running

    int luma = -1, chroma = -1;  // plane textures for YUV conversion on the GPU
    int lost = 0;                // set when the planes and the frame are lost with the GPU context
    Image image;                 // buffer for YUV conversion on the CPU

    std::optional<int64_t> GetAudioPosition(bool isPlaying) const {
        PlaybackState now = playback;
        now.isPlaying = isPlaying && speed > 0;
        return AudioPosition(now);
    }
    bool IsOver() const {
        return !playback.loops && playback.elapsed >= std::max(playback.videoLength, playback.audioLength);
    }
    ~Movie() {
        for (const int handle : {sound, luma, chroma})
            if (handle >= 0) DeleteHandle(handle);
    }
};

// Clamps to the range of int, because a file can claim any length.
int ToInt(double value) { return int(std::min(value, double(std::numeric_limits<int>::max()))); }

int64_t DueFrame(const Movie& movie) {
    const auto frame = int64_t(double(movie.playback.elapsed) * movie.frames->Rate() / Second);
    return movie.playback.loops ? frame : std::min(frame, movie.frames->Frames() - 1);
}

void ShowFrame(Movie& movie, const platform::MovieFrame& frame, int texture) {
    const int width = movie.frames->Width(), height = movie.frames->Height();
    const Size chromaSize = {(width + 1) / 2, (height + 1) / 2};
    movie.lost = 0;
    if (UsesGpu()) {
        const TextureOptions lumaOptions = {.format = TextureFormat::R8, .persistent = true, .dynamic = true};
        const TextureOptions chromaOptions = {.format = TextureFormat::RG8, .persistent = true, .dynamic = true};
        if (movie.luma < 0) movie.luma = MakeTexture(Size{width, height}, lumaOptions).ValueOr(-1);
        if (movie.chroma < 0) movie.chroma = MakeTexture(chromaSize, chromaOptions).ValueOr(-1);
        SetLostFlag(movie.luma, &movie.lost);
        const ImageView luma = {R8, width, height, frame.pitch, const_cast<uint8_t*>(frame.luma.data())};
        const ImageView chroma = {RG8, chromaSize.width, chromaSize.height, frame.pitch,
                                  const_cast<uint8_t*>(frame.chroma.data())};
        if (WriteTexture(movie.luma, {}, luma) && WriteTexture(movie.chroma, {}, chroma))
            (void)FilterTexture(movie.luma, texture, YuvToRgb{.bt709 = frame.bt709}, {.second = movie.chroma});
        return;
    }
    if (!movie.image) movie.image = MakeImage(width, height, XRGB32);
    const uint8_t* chroma = frame.chroma.data();
    ConvertYuv({.width = width,
                .height = height,
                .y = {frame.luma.data(), frame.pitch},
                .u = {chroma, frame.pitch, 2},
                .v = {chroma + 1, frame.pitch, 2},
                .bt709 = frame.bt709},
               movie.image);
    (void)WriteTexture(texture, {}, movie.image);  // WriteTexture logs any failure
}

// Parts of a movie, such as the cells of a sprite sheet, can outlive its original texture. In that case, returns a
// temporary texture for the whole frame. Otherwise returns -1.
OwnedHandle MakeReplacementTexture(const Movie& movie, int handle) {
    const auto shows = [handle](const Texture* texture) {
        return texture && texture->image && texture->image->movie == handle;
    };
    const Texture* originalTexture = PeekHandle<Texture>(movie.texture);
    if (shows(originalTexture) && originalTexture->size == originalTexture->image->size) return -1;
    OwnedHandle frameTexture = AllocateHandle(HandleType::Texture);
    if (Texture* data = LookupHandle<Texture>(frameTexture))
        ForEachHandle<Texture>([&](int, const Texture& part) {
            if (shows(&part)) data->image = part.image, data->size = part.image->size;
        });
    return frameTexture;
}

// Restarts the audio at the position that matches the movie, or stops it if it should be silent.
void SyncAudio(const Movie& movie) {
    StopSound(movie.sound);
    const auto position = movie.GetAudioPosition(!movie.stopped);
    const auto state = GetSoundState(movie.sound);
    if (!position || !state || !SetSoundPosition(movie.sound, state->ToFrames(*position / 1000))) return;
    const bool loopsAudio = movie.playback.loops && movie.playback.audioLoops;
    PlaySound(movie.sound, loopsAudio ? PlayType::Looping : PlayType::Once, false);
}

void SeekTo(Movie& movie, int64_t microseconds) {
    movie.playback.elapsed = microseconds;
    movie.clock = GetMicrosecondTime();
    movie.frames->Seek(DueFrame(movie));
    SyncAudio(movie);
}

void Advance(Movie& movie) {
    const int64_t now = GetMicrosecondTime();
    const auto step = int64_t(double(now - std::exchange(movie.clock, now)) * movie.speed);
    if (movie.speed == 0) return;
    PlaybackState& playback = movie.playback;
    const int64_t loopIndex = playback.elapsed / playback.videoLength;
    playback.elapsed += step;
    const auto position = movie.GetAudioPosition(true);
    const bool isAudioPlaying = IsSoundPlaying(movie.sound);
    const auto hasLooped = [&] {
        return playback.loops && !playback.audioLoops && playback.elapsed / playback.videoLength != loopIndex;
    };
    if (isAudioPlaying && position && !hasLooped()) {
        // Sync to the audio, regardless of what may have delayed it.
        const auto state = GetSoundState(movie.sound);
        int64_t gap = state->ToMs(state->position) * 1000 - *position;
        if (playback.loops && playback.audioLoops)  // either the audio or the movie may have looped already
            gap -= std::llround(double(gap) / double(playback.audioLength)) * playback.audioLength;
        playback.elapsed += std::abs(gap) > LargestGap ? gap : std::clamp(gap, -step / 4, step / 4);
    }
    if (hasLooped()) SyncAudio(movie);  // syncing to the audio may also have started a new loop
    const bool atEnd = !playback.loops && playback.elapsed >= playback.videoLength && !isAudioPlaying;
    if (!atEnd && !(playback.loops && movie.frames->IsOver())) return;
    playback.elapsed = std::max({playback.elapsed, playback.videoLength, playback.audioLength});
    StopSound(movie.sound);
    movie.playing = false;
    movie.stopped = true;
}

void Start(Movie& movie) {
    movie.stopped = false;
    movie.playing = true;
    movie.clock = GetMicrosecondTime();
    SyncAudio(movie);
}

void Stop(Movie& movie) {
    Advance(movie);  // account for the time since the last draw
    StopSound(movie.sound);
    movie.stopped = true;
}

// Returns the movie that a texture shows, or null if there is none.
Movie* FindMovie(int texture) {
    const Texture* data = LookupHandle<Texture>(texture);
    return data ? LookupHandle<Movie>(data->image->movie) : nullptr;
}

// The video and audio streams of a movie file.
struct MovieStreams {
    MovieFile frames;
    std::shared_ptr<SoundStream> sound;  // null for a silent movie
};

Result<int> MakeMovie(int texture, MovieStreams&& streams, Size& size) {
    const int handle = AllocateHandle(HandleType::Movie);
    if (handle < 0) return GetHandleError(HandleType::Movie);
    Movie& movie = *LookupHandle<Movie>(handle);
    movie.texture = texture;
    movie.frames = std::make_unique<FrameSource>(std::move(streams.frames));
    if (streams.sound) movie.sound = AddSound({.persistent = true, .stream = std::move(streams.sound)}).ValueOr(-1);
    const SoundState sound = GetSoundState(movie.sound).value_or(SoundState{});
    movie.soundRate = sound.rate;
    const double length = double(movie.frames->Frames()) * Second / movie.frames->Rate();
    movie.playback.videoLength = int64_t(std::clamp(length, 1.0, LongestMovie));
    movie.playback.audioLength = sound.ToMs(sound.length) * 1000;
    movie.playback.audioLoops =
        movie.frames->IsTheora() && movie.playback.audioLength / 1000 > movie.playback.videoLength / 1000;
    size = {movie.frames->Width(), movie.frames->Height()};
    return handle;
}

}  // namespace

void StartMovies() {
    StartHandles<Movie>(100, "Movie");
    SetMovieHooks({.open = OpenMovie, .update = UpdateMovieFrame});
    AddActivationHook([](bool active) { active ? ResumeMoviesAfterActivate() : PauseMoviesOnDeactivate(); });
}

void EndMovies() {
    SetMovieHooks({});
    EndHandles(HandleType::Movie);
}

Result<MovieHooks::Show> OpenMovie(const MovieHooks::OpenFile& openFile) {
    auto file = openFile();
    if (!file) return file.GetError();
    auto frames = MovieFile::Open(*std::move(file));
    if (!frames) return platform::GetDecoderError("The file is not a supported image or movie, or is corrupt");
    const auto streams =
        std::make_shared<MovieStreams>(std::move(*frames), OpenMovieSound(openFile().ValueOr(nullptr)));
    return [streams](int texture, Size& size) { return MakeMovie(texture, std::move(*streams), size); };
}

void UpdateMovieFrame(int handle) {
    Movie* movie = LookupHandle<Movie>(handle);
    if (!movie || movie->isChanging) return;
    if (!movie->stopped) Advance(*movie);
    if (!movie->frames->Show(DueFrame(*movie)) && !movie->lost) return;
    const platform::MovieFrame& frame = movie->frames->Shown();
    const OwnedHandle replacement = MakeReplacementTexture(*movie, handle);
    const int texture = replacement >= 0 ? int(replacement) : movie->texture;
    movie->isChanging = true;
    ShowFrame(*movie, frame, texture);
    if (const auto call = movie->onFrame)  // copied, because the callback may replace itself
        call(texture, frame.number % movie->frames->Frames());
    movie->isChanging = false;
}

void SetMovieFrameCallback(int texture, std::function<void(int texture, int64_t frame)> callback) {
    if (Movie* movie = FindMovie(texture)) movie->onFrame = std::move(callback);
}

void PlayMovie(int texture, std::optional<bool> loops) {
    Movie* movie = FindMovie(texture);
    if (!movie || !movie->stopped) return;
    PlaybackState& playback = movie->playback;
    const bool looped = playback.loops, isOver = movie->IsOver();
    playback.loops = loops.value_or(looped);
    movie->frames->SetLoops(playback.loops);
    if (isOver || (looped && !playback.loops)) SeekTo(*movie, isOver ? 0 : playback.elapsed % playback.videoLength);
    Start(*movie);
}

void PauseMovie(int texture) {
    Movie* movie = FindMovie(texture);
    if (!movie) return;
    if (!movie->stopped) Stop(*movie);
    movie->playing = false;
}

bool SeekMovie(int texture, int ms) {
    Movie* movie = FindMovie(texture);
    const int64_t to = ms * int64_t(1000);
    if (!movie || to < 0 || to >= movie->playback.videoLength) return false;
    SeekTo(*movie, to);
    return true;
}

void SetMovieVolume(int texture, int volume) {
    if (const Movie* movie = FindMovie(texture)) SetSoundLevel(movie->sound, std::clamp(volume, 0, 10000));
}

void SetMovieSpeed(int texture, double factor) {
    Movie* movie = FindMovie(texture);
    if (!movie || !(factor >= 0)) return;
    const bool wasFrozen = movie->speed == 0;
    if (!movie->stopped) Advance(*movie);  // account for the time played at the old speed
    movie->speed = std::min(factor, HighestSpeed);
    SetSoundFrequency(movie->sound, std::max(int(movie->soundRate * movie->speed), 1));
    if (!movie->stopped && wasFrozen != (factor == 0)) SyncAudio(*movie);
}

std::optional<MovieState> GetMovieState(int texture) {
    Movie* movie = FindMovie(texture);
    if (!movie) return {};
    if (!movie->stopped) Advance(*movie);
    const FrameSource& frames = *movie->frames;
    return MovieState{.isPlaying = movie->playing,
                      .isOver = !movie->playing && movie->IsOver(),
                      .time = ToInt(double(DueFrame(*movie) % frames.Frames()) * 1000 / frames.Rate()),
                      .frames = ToInt(double(frames.Frames())),
                      .framePeriod = int64_t(Second / frames.Rate())};
}

void PauseMoviesOnDeactivate() {
    ForEachHandle<Movie>([](int, Movie& movie) {
        if (!movie.stopped) Stop(movie);
    });
}

void ResumeMoviesAfterActivate() {
    ForEachHandle<Movie>([](int, Movie& movie) {
        if (movie.stopped && movie.playing) Start(movie);
    });
}

}  // namespace library
