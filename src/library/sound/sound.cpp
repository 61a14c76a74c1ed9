// The sound system, and how sounds play.
#include "library/sound/sound.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "library/core/clock.h"
#include "library/core/limits.h"
#include "library/sound/sound_handles.h"
#include "library/window/window.h"
#include "platform/audio_output.h"
#include "platform/clock.h"

namespace library {
namespace {

using Playing = Sound::Playing;

struct Output {
    Mixer mixer;
    platform::AudioOutput device{[this](std::span<float> stereo) { mixer.Mix(stereo, GetMicrosecondTime()); }};
};
std::unique_ptr<Output> output;  // while the system runs
bool oldVolumeCurve = false;
constexpr int64_t Millisecond = 1000000;       // nanoseconds
constexpr int Silence = -10000, Side = 10000;  // hundredths of a decibel that make one: nothing is heard

Sound* Find(int sound) { return output ? LookupHandle<Sound>(sound) : nullptr; }

bool IsPlaying(const Playing& playing) {
    return playing.held || (playing.voice && !playing.voice->ended && !playing.voice->rests);
}

int64_t PositionOf(const Sound& sound, const Playing& playing) {
    if (!playing.voice) return playing.rest;
    if (sound.pcm) return playing.voice->position;
    return playing.voice->ended ? 0 : sound.stream->Position();
}

void SetLoudness(const Sound& sound, Voice& voice) {
    const auto gain = [](int level) { return level > Silence ? std::pow(10.0f, float(level) / 2000) : 0; };
    const float all = gain(sound.volume) * (sound.song ? SongDecoder::Loudest : 1);
    voice.left = all * gain(-std::max(sound.pan, 0));
    voice.right = all * gain(std::min(sound.pan, 0));
}

void SetSpeed(const Sound& sound, Voice& voice) {
    const double own = double(sound.Rate()), speed = sound.frequency > 0 ? sound.frequency / own : 1;
    const bool isDone = sound.stream && sound.stream->SetSpeed(speed);
    voice.speed = own / Mixer::Rate * (isDone ? 1 : speed);
}

PlayRange RangeOf(const Sound& sound, bool loops) {
    if (!sound.HasPlaces()) return {0, sound.Frames(), loops && !sound.queue};
    const int64_t frames = sound.Frames();
    PlayRange range = {std::max<int64_t>(sound.loop.start, 0),
                       sound.loop.end >= 0 ? std::min(sound.loop.end, frames) : frames};
    range.loops = (loops || sound.loop.start >= 0) && range.start < range.end;
    return range;
}

// Of a stream, what is decoded stays with it. A short sound has all of it anyway.
void Stop(const Sound& sound, Playing& playing) {
    playing.held = false;
    if (!playing.voice) return;
    if (sound.stream) {
        playing.voice->rests = true;
        sound.stream->Rest();
        return;
    }
    playing.rest = playing.voice->position;
    playing.voice->stopped = true;
    playing.voice = nullptr;
}

void Forget(const Sound& sound, Playing& playing) {
    Stop(sound, playing);
    if (playing.voice) playing.voice->stopped = true;
    playing.voice = nullptr;
}

void Start(const Sound& sound, Playing& playing, int64_t from, bool loops) {
    Forget(sound, playing);
    const PlayRange range = RangeOf(sound, loops);
    // Behind the end a loop goes on at its start, and a short sound begins anew. Music ends there.
    if (from >= range.end && (range.loops || sound.pcm)) from = range.loops ? range.start : 0;
    const int64_t now = GetMicrosecondTime();
    auto voice = std::make_shared<Voice>();
    SetLoudness(sound, *voice);
    SetSpeed(sound, *voice);
    if (sound.pcm) {
        voice->pcm = sound.pcm;
        voice->channels = sound.pcm->channels;
        voice->position = from;
        voice->range = range;
    } else {
        voice->stream = SoundStream::Start(sound.stream, from, range);
        voice->channels = sound.stream->Channels();
    }
    playing = {.voice = voice, .loops = loops};
    output->mixer.Start(voice, now);
}

// With what is decoded already.
bool GoOn(const Sound& sound, Playing& playing, bool loops) {
    if (!sound.stream || !playing.voice || playing.voice->ended) return false;
    if (!SoundStream::GoOn(sound.stream, RangeOf(sound, loops))) return false;
    playing.held = false;
    playing.loops = loops;
    playing.voice->rests = false;
    return true;
}

// What plays goes on from another place, or under other rules; what rests will start there.
void Move(const Sound& sound, Playing& playing, int64_t to) {
    const bool goesOn = IsPlaying(playing) && !playing.held, held = playing.held;
    Forget(sound, playing);
    playing.rest = to;
    playing.held = held;
    if (goesOn) Start(sound, playing, to, playing.loops);
}

template <class Change>
void ForVoices(const Sound& sound, Change change) {
    for (const Playing& playing : sound.voices)
        if (playing.voice) change(sound, *playing.voice);
}

}  // namespace

Sound::~Sound() {
    for (Playing& playing : voices) Forget(*this, playing);
}

void StartSound() {
    if (output) return;
    StartHandles<Sound>(32768, "Sound");
    StartHandles<MemorySound>(8192, "MemorySound");
    output = std::make_unique<Output>();
    // A program may exit in the middle: the output has to end before what it stands on.
    static const int atExit [[maybe_unused]] = std::atexit([] { EndSound(); });
    AddActivationHook([](bool active) {
        platform::RestAudio(!active);
        HoldSounds(!active);
    });
}

bool IsSoundStarted() { return output != nullptr; }

void EndSound() {
    if (!output) return;
    EndHandles(HandleType::Sound);
    EndHandles(HandleType::MemorySound);
    StopSoundStreamThread();
    EndSharedSynth();
    output = nullptr;
}

void UseOldVolumes(bool old) { oldVolumeCurve = old; }

void DeleteAllSounds() {
    if (output) DeleteHandlesOfType(HandleType::Sound, [](int sound) { return PeekHandle<Sound>(sound)->stays; });
}

void QueueSamples(int player, std::span<const float> samples) {
    if (Sound* sound = Find(player); sound && sound->queue) sound->queue->Add(samples);
}

int64_t CountQueuedFrames(int player) {
    const Sound* sound = Find(player);
    return sound && sound->queue ? sound->queue->Added() - sound->stream->Position() : 0;
}

void PlaySound(int handle, PlayType type, bool restart) {
    WaitWhileInactive();
    Sound* sound = Find(handle);
    if (!sound) return;
    const int64_t before = PositionOf(*sound, sound->voices[sound->current]);
    sound->current = (sound->current + 1) % sound->voices.size();
    Playing& playing = sound->voices[sound->current];
    if (IsPlaying(playing) && !restart) return;
    if (sound->song)
        ForEachHandle<Sound>([sound](int, Sound& other) {
            if (other.song && &other != sound) Stop(other, other.voices[0]);
        });
    const bool loops = type == PlayType::Looping, goesOn = !restart || sound->queue;
    if (!goesOn || !GoOn(*sound, playing, loops)) Start(*sound, playing, restart ? 0 : before, loops);
    const auto isHeard = [handle, waits = sound->queue != nullptr] {
        return IsSoundPlaying(handle) && (!waits || CountQueuedFrames(handle) > 0);
    };
    while (type == PlayType::Wait && isHeard() && PumpMessages()) platform::SleepFor(Millisecond);
}

void StopSound(int handle) {
    if (Sound* sound = Find(handle))
        for (Playing& playing : sound->voices) Stop(*sound, playing);
}

bool IsSoundPlaying(int handle) {
    const Sound* sound = Find(handle);
    return sound && std::ranges::any_of(sound->voices, IsPlaying);
}

int64_t SoundState::ToMs(int64_t frames) const {
    return std::clamp(frames, -limits::SoundFrames, limits::SoundFrames) * 1000 / std::max(rate, 1);
}
int64_t SoundState::ToFrames(int64_t ms) const {
    return std::clamp(ms, -limits::SoundFrames, limits::SoundFrames) * rate / 1000;
}

std::optional<SoundState> GetSoundState(int handle) {
    const Sound* sound = Find(handle);
    if (!sound) return {};
    const int64_t length = sound->queue ? 0 : sound->partsLength.value_or(sound->Frames());
    return SoundState{.rate = sound->Rate(),
                      .channels = sound->pcm ? sound->pcm->channels : sound->stream->Channels(),
                      .frequency = sound->frequency > 0 ? sound->frequency : sound->Rate(),
                      .level = sound->volume - Silence,
                      .pan = sound->pan,
                      .length = length,
                      .position = std::min(PositionOf(*sound, sound->voices[sound->current]), length),
                      .loop = sound->loop,
                      .isSong = sound->song != nullptr};
}

bool LacksSoundFont(int handle) {
    const Sound* sound = Find(handle);
    return sound && sound->song && sound->song->IsMute();
}

void SetSoundVolume(int sound, int volume) {
    const int factor = oldVolumeCurve ? 1000 : 5000;
    SetSoundLevel(sound, volume > 0 ? int(std::log10(volume / 255.0) * factor) - Silence : 0);
}

void SetSoundLevel(int handle, int level) {
    constexpr int Loudest = 50000;  // far beyond what is heard as more than noise, and still a number when it is mixed
    Sound* sound = Find(handle);
    if (!sound) return;
    sound->volume = std::clamp(level, 0, Loudest) + Silence;
    ForVoices(*sound, SetLoudness);
}

void SetSoundPan(int handle, int pan) {
    Sound* sound = Find(handle);
    if (!sound) return;
    sound->pan = std::clamp(pan, -Side, Side);
    ForVoices(*sound, SetLoudness);
}

void SetSoundFrequency(int handle, int hz) {
    Sound* sound = Find(handle);
    if (!sound) return;
    sound->frequency = std::max(hz, 0);
    ForVoices(*sound, SetSpeed);
}

void SetSoundKey(int handle, int semitones) {
    if (const Sound* sound = Find(handle); sound && sound->song) sound->song->SetKey(semitones);
}

bool SetSoundPosition(int handle, int64_t frame) {
    Sound* sound = Find(handle);
    if (!sound || !sound->HasPlaces()) return false;
    if (frame < 0 || frame >= sound->Frames() + (sound->stream ? 1 : 0)) return false;
    Move(*sound, sound->voices[sound->current], frame);
    return true;
}

bool SetSoundLoop(int handle, LoopArea loop) {
    Sound* sound = Find(handle);
    if (!sound || !sound->HasPlaces() || loop.start >= sound->Frames() || loop.end > sound->Frames()) return false;
    loop = {std::max<int64_t>(loop.start, -1), std::max<int64_t>(loop.end, -1)};
    if (loop.end >= 0 && loop.start >= loop.end) return false;
    if (loop == sound->loop) return true;
    sound->loop = loop;
    for (Playing& playing : sound->voices)
        if (IsPlaying(playing)) Move(*sound, playing, PositionOf(*sound, playing));
    return true;
}

void HoldSounds(bool hold) {
    if (!output) return;
    ForEachHandle<Sound>([hold](int, Sound& sound) {
        for (Playing& playing : sound.voices) {
            if (hold && IsPlaying(playing)) {
                Stop(sound, playing);
                playing.held = true;
            } else if (!hold && playing.held && !GoOn(sound, playing, playing.loops)) {
                playing.held = false;
                if (!playing.voice) Start(sound, playing, playing.rest, playing.loops);  // else it has just ended
            }
        }
    });
}

}  // namespace library
