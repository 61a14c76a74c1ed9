// The sound system, and how sounds play.
#include "sound/sound.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "core/clock.h"
#include "core/limits.h"
#include "platform/audio_output.h"
#include "platform/clock.h"
#include "sound/sound_handles.h"
#include "window/window.h"

namespace library {
namespace {

using Playing = Sound::Playing;

struct Output {
    Mixer mixer;
    platform::AudioOutput device{[this](std::span<float> stereo) { mixer.Mix(stereo, GetMicrosecondTime()); }};
};
std::unique_ptr<Output> output;  // while the system runs
bool oldVolumeCurve = false;
constexpr int64_t Millisecond = 1000000;  // nanoseconds

bool IsPlaying(const Playing& playing) { return playing.held || (playing.voice && !playing.voice->ended); }

int64_t ToFrames(int64_t ms, const Sound& sound) {
    return std::clamp(ms, -limits::SoundFrames, limits::SoundFrames) * sound.Rate() / 1000;
}

int64_t PositionOf(const Sound& sound, const Playing& playing) {
    if (!playing.voice) return playing.rest;
    if (sound.pcm) return playing.voice->position;
    return playing.voice->ended ? 0 : sound.stream->Position();
}

void ApplySettings(const Sound& sound, Voice& voice) {
    const float gain = sound.volume > -10000 ? std::pow(10.0f, float(sound.volume) / 2000) : 0;
    voice.left = voice.right = gain;
    voice.speed = double(sound.frequency > 0 ? sound.frequency : sound.Rate()) / Mixer::Rate;
}

void Start(const Sound& sound, Playing& playing, int64_t from, bool loops) {
    const int64_t frames = sound.Frames();
    PlayRange range = {std::max<int64_t>(sound.loop.start, 0),
                       sound.loop.end >= 0 ? std::min(sound.loop.end, frames) : frames};
    range.loops = (loops || sound.loop.start >= 0) && range.start < range.end;
    // Behind the end a loop goes on at its start, and a short sound begins anew. Music ends there.
    if (from >= range.end && (range.loops || sound.pcm)) from = range.loops ? range.start : 0;
    const int64_t now = GetMicrosecondTime();
    auto voice = std::make_shared<Voice>();
    if (sound.pcm) {
        voice->pcm = sound.pcm;
        voice->channels = sound.pcm->channels;
        voice->position = from;
        voice->range = range;
    } else {
        voice->stream = SoundStream::Start(sound.stream, from, range);
        voice->channels = sound.stream->Channels();
    }
    ApplySettings(sound, *voice);
    playing = {.voice = voice, .loops = loops};
    output->mixer.Start(voice, now);
}

void Stop(const Sound& sound, Playing& playing) {
    playing.held = false;
    if (!playing.voice) return;
    playing.rest = PositionOf(sound, playing);
    playing.voice->stopped = true;
    playing.voice = nullptr;
    if (sound.stream) sound.stream->Stop();
}

// What plays goes on from another place, or under other rules; what rests will start there.
void Move(const Sound& sound, Playing& playing, int64_t to) {
    const bool goesOn = IsPlaying(playing) && !playing.held, held = playing.held;
    Stop(sound, playing);
    playing.rest = to;
    playing.held = held;
    if (goesOn) Start(sound, playing, to, playing.loops);
}

Sound* Find(int sound) { return output ? LookupHandle<Sound>(sound) : nullptr; }

// Changes volume or frequency; what plays follows at once.
int Set(int Sound::*setting, int value, int handle) {
    Sound* sound = Find(handle);
    if (!sound) return -1;
    sound->*setting = value;
    for (const Playing& playing : sound->voices)
        if (playing.voice) ApplySettings(*sound, *playing.voice);
    return 0;
}

int SetLoopPoint(int64_t LoopArea::*point, int64_t frame, int handle) {
    Sound* sound = Find(handle);
    if (!sound || frame >= sound->Frames()) return -1;
    frame = std::max<int64_t>(frame, -1);
    if (std::exchange(sound->loop.*point, frame) == frame) return 0;
    for (Playing& playing : sound->voices)
        if (IsPlaying(playing)) Move(*sound, playing, PositionOf(*sound, playing));
    return 0;
}

}  // namespace

Sound::~Sound() {
    for (Playing& playing : voices) Stop(*this, playing);
}

int StartSoundSystem() {
    if (output || InitHandleType<Sound>(HandleType::Sound, 32768, "Sound") != 0) return -1;
    InitHandleType<SoftSound>(HandleType::SoftSound, 8192, "SoftSound");
    output = std::make_unique<Output>();
    // A program may exit in the middle: the output has to end before what it stands on.
    static const int atExit [[maybe_unused]] = std::atexit([] { EndSoundSystem(); });
    AddActivationHook([](bool active) {
        platform::RestAudio(!active);
        PauseSoundsOnDeactivate(!active);
    });
    return 0;
}

int EndSoundSystem() {
    if (!output) return -1;
    TerminateHandleType(HandleType::Sound);
    TerminateHandleType(HandleType::SoftSound);
    StopSoundStreamThread();
    output = nullptr;
    return 0;
}

void SetVolumeCurveFlag(bool old) { oldVolumeCurve = old; }

int DeleteAllSoundHandles() {
    if (!output) return -1;
    return DeleteHandlesOfType(HandleType::Sound, [](int sound) { return LookupHandle<Sound>(sound)->keep; });
}

int PlaySoundHandle(int handle, int type, bool restart) {
    WaitWhileInactive();
    Sound* sound = Find(handle);
    if (!sound) return -1;
    const int64_t before = PositionOf(*sound, sound->voices[sound->current]);
    sound->current = (sound->current + 1) % sound->voices.size();
    Playing& playing = sound->voices[sound->current];
    if (IsPlaying(playing) && !restart) return sound->pcm ? 0 : -1;
    Stop(*sound, playing);
    Start(*sound, playing, restart ? 0 : before, type & 2);
    while (type == 0 && IsSoundHandlePlaying(handle) == 1 && PumpMessages() == 0) platform::SleepFor(Millisecond);
    return 0;
}

int StopSoundHandle(int handle) {
    Sound* sound = Find(handle);
    if (!sound) return -1;
    for (Playing& playing : sound->voices) Stop(*sound, playing);
    return 0;
}

int IsSoundHandlePlaying(int handle) {
    const Sound* sound = Find(handle);
    return sound ? std::ranges::any_of(sound->voices, IsPlaying) : -1;
}

int SetSoundHandleVolume(int volume, int sound) {
    const int factor = oldVolumeCurve ? 1000 : 5000;
    return SetSoundHandleVolumeLevel(volume > 0 ? int(std::log10(volume / 255.0) * factor) + 10000 : 0, sound);
}

int SetSoundHandleVolumeLevel(int level, int sound) {
    constexpr int Loudest = 50000;  // far beyond what is heard as more than noise, and still a number when it is mixed
    return Set(&Sound::volume, std::clamp(level, 0, Loudest) - 10000, sound);
}

int SetSoundHandleFrequency(int hz, int sound) { return Set(&Sound::frequency, std::max(hz, 0), sound); }

int GetSoundHandleFrequency(int handle) {
    const Sound* sound = Find(handle);
    if (!sound) return -1;
    return sound->frequency > 0 ? sound->frequency : sound->Rate();
}

int SetSoundHandlePositionMs(int64_t ms, int handle) {
    Sound* sound = Find(handle);
    if (!sound) return -1;
    const int64_t frame = ToFrames(ms, *sound);
    if (frame < 0 || frame >= sound->Frames() + (sound->stream ? 1 : 0)) return -1;
    Move(*sound, sound->voices[sound->current], frame);
    return 0;
}

int64_t GetSoundHandlePositionMs(int handle) {
    const Sound* sound = Find(handle);
    return sound ? PositionOf(*sound, sound->voices[sound->current]) * 1000 / sound->Rate() : -1;
}

int64_t GetSoundHandleLengthMs(int handle) {
    const Sound* sound = Find(handle);
    return sound ? sound->Frames() * 1000 / sound->Rate() : -1;
}

int SetSoundHandleLoopStart(int64_t frame, int sound) { return SetLoopPoint(&LoopArea::start, frame, sound); }
int SetSoundHandleLoopEnd(int64_t frame, int sound) { return SetLoopPoint(&LoopArea::end, frame, sound); }
int SetSoundHandleLoopStartMs(int64_t ms, int handle) {
    const Sound* sound = Find(handle);
    return sound ? SetSoundHandleLoopStart(ms < 0 ? -1 : ToFrames(ms, *sound), handle) : -1;
}

int PauseSoundsOnDeactivate(bool pause) {
    if (!output) return -1;
    ForEachHandle<Sound>([pause](int, Sound& sound) {
        for (Playing& playing : sound.voices) {
            if (pause && IsPlaying(playing)) {
                Stop(sound, playing);
                playing.held = true;
            } else if (!pause && playing.held) {
                Start(sound, playing, playing.rest, playing.loops);
            }
        }
    });
    return 0;
}

}  // namespace library
