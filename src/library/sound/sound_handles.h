// The internal structures that sound handles refer to.
#pragma once
#include <variant>

#include "library/core/handles.h"
#include "library/core/loads.h"
#include "library/sound/decoders/midi.h"
#include "library/sound/decoders/sample_queue.h"
#include "library/sound/memory_sound.h"
#include "library/sound/sound.h"
#include "library/sound/stream.h"

namespace library {

struct Sound {
    static constexpr HandleType Type = HandleType::Sound;
    static constexpr int MaxVoices = 10;

    bool persistent = false;
    std::shared_ptr<const Pcm> pcm;       // set for a decoded sound
    std::shared_ptr<SoundStream> stream;  // set for all other sounds
    // The stream's source, if it is not a plain file.
    SongDecoder* song = nullptr;
    SampleQueue* queue = nullptr;
    std::optional<int64_t> partsLength;

    LoopArea loop;
    int volume = 0;     // in hundredths of a decibel; 0 is full volume
    int pan = 0;        // left channel's attenuation in the same unit; a negative value attenuates the right
    int frequency = 0;  // in Hz; 0 means the sound's own sample rate

    // One of a sound's voices. It is in one of four states:
    //   playing   it is audible;
    //   stopped   it hasn't started yet or was stopped; it keeps its position and any buffered stream data;
    //   held      the window is inactive; like stopped, but it is reported as playing and resumes automatically;
    //   finished  it has reached the end.
    class Playback {
    public:
        bool IsPlaying() const;  // also true while held
        int64_t Position(const Sound& sound) const;
        void Start(const Sound& sound, int64_t from, bool loops);
        void Stop(const Sound& sound);
        bool Resume(const Sound& sound, bool loops);  // resumes from buffered data; false if it must be restarted
        void Seek(const Sound& sound, int64_t to);    // seeks; if playing, continues with the sound's current loop
        void ApplyLoop(const Sound& sound);           // applies new loop points, without a gap
        void Discard(const Sound& sound);             // stops and discards buffered data
        void Hold(const Sound& sound);
        void Release(const Sound& sound);
        const std::shared_ptr<Voice>& GetVoice() const { return voice; }  // if null, it is stopped at `position`

    private:
        // Starts a voice. Without `from`, it continues in place of the current voice.
        void StartVoice(const Sound& sound, std::optional<int64_t> from);

        std::shared_ptr<Voice> voice;  // from the most recent StartVoice
        int64_t position = 0;          // the frame to start from while `voice` is null
        bool held = false;
        bool loops = false;
    };
    std::vector<Playback> voices = std::vector<Playback>(1);  // used in rotation; a stream has only one
    size_t current = 0;

    int Rate() const { return pcm ? pcm->rate : stream->Rate(); }
    int64_t Frames() const { return pcm ? pcm->Frames() : stream->Frames(); }
    bool IsSeekable() const { return !queue && !partsLength; }
    ~Sound();
};

bool IsSoundStarted();

// Creates a handle for the result of `read`, which returns a Result<Sound> or a Result<MemorySound> and runs either
// immediately or in the background. Until it finishes, the handle holds `placeholder`.
template <class Read, class Content = std::remove_cvref_t<decltype(*std::declval<std::invoke_result_t<Read>>())>>
Result<int> AddHandle(std::string name, Read read, Content placeholder = {}) {
    if (!IsSoundStarted()) return Error{"The sound system is not running"};
    const int handle = AllocateHandle(Content::Type);
    if (handle < 0) return GetHandleError(Content::Type);
    *LookupHandle<Content>(handle) = std::move(placeholder);
    const auto store = [handle](Result<Content> content) -> Result<void> {
        if (!content) return content.GetError();
        *LookupHandle<Content>(handle) = std::move(*content);
        return {};
    };
    const auto loaded = Load({{handle}, std::move(name)}, std::move(read), store);
    if (!loaded) return loaded.GetError();
    return handle;
}

inline Error NoDecoder() { return platform::GetDecoderError("The file is not a supported sound, or is corrupt"); }

Result<int> AddSound(Sound&& content);  // returns a new handle
Sound SoundOf(std::shared_ptr<const Pcm> pcm, const SoundOptions& options);

// Opens a movie's audio track, aligned with its video. Returns null if there is none. Thread-safe.
std::shared_ptr<SoundStream> OpenMovieSound(std::unique_ptr<StreamSource> movie);

void HoldSounds(bool hold);  // pauses all sounds while the window is inactive, or resumes them

struct MemorySound {
    static constexpr HandleType Type = HandleType::MemorySound;
    MemorySoundFormat format;
    std::variant<std::vector<int16_t>, std::vector<uint8_t>, std::vector<float>> samples;  // interleaved
    size_t Size() const {
        return std::visit([](const auto& all) { return all.size(); }, samples);
    }
    int64_t Frames() const { return int64_t(Size()) / format.channels; }
};

Result<MemorySound> DecodeMemorySound(StreamSource& stream);
// Makes a playable sound, applying the pitch and length.
Result<Sound> ApplyPitchAndLength(const MemorySound& source, SoundOptions options);

}  // namespace library
