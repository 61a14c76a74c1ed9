// Start-up and shutdown of the sound system, and playback control.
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

using Playback = Sound::Playback;

struct Output {
    Mixer mixer;
    platform::AudioOutput device{[this](std::span<float> stereo) { mixer.Mix(stereo, GetMicrosecondTime()); }};
};
std::unique_ptr<Output> output;  // null unless the sound system is running
bool oldVolumeCurve = false;
constexpr int64_t Millisecond = 1000000;          // in nanoseconds
constexpr int Silence = -10000, FullPan = 10000;  // silence and full pan, in hundredths of a decibel

Sound* Find(int sound) { return output ? LookupHandle<Sound>(sound) : nullptr; }

void SetGains(const Sound& sound, Voice& voice) {
    const auto gain = [](int level) { return level > Silence ? std::pow(10.0f, float(level) / 2000) : 0; };
    const float commonGain = gain(sound.volume) * (sound.song ? SongDecoder::Headroom : 1);
    voice.left = commonGain * gain(-std::max(sound.pan, 0));
    voice.right = commonGain * gain(std::min(sound.pan, 0));
}

void SetSpeed(const Sound& sound, Voice& voice) {
    const double ownRate = double(sound.Rate()), speed = sound.frequency > 0 ? sound.frequency / ownRate : 1;
    const bool decoderSetsSpeed = sound.stream && sound.stream->SetSpeed(speed);
    voice.speed = ownRate / Mixer::Rate * (decoderSetsSpeed ? 1 : speed);
}

PlayRange RangeOf(const Sound& sound, bool loops) {
    if (!sound.IsSeekable()) return {0, sound.Frames(), loops && !sound.queue};
    const int64_t frames = sound.Frames();
    PlayRange range = {std::max<int64_t>(sound.loop.start, 0),
                       sound.loop.end >= 0 ? std::min(sound.loop.end, frames) : frames};
    range.loops = (loops || sound.loop.start >= 0) && range.start < range.end;
    return range;
}

template <class Change>
void ForVoices(const Sound& sound, Change change) {
    for (const Playback& playback : sound.voices)
        if (playback.GetVoice()) change(sound, *playback.GetVoice());
}

}  // namespace

bool Playback::IsPlaying() const { return held || (voice && !voice->ended && !voice->paused); }

int64_t Playback::Position(const Sound& sound) const {
    if (!voice) return position;
    if (sound.pcm) return voice->position;
    return voice->ended ? 0 : sound.stream->Position();
}

void Playback::Start(const Sound& sound, int64_t from, bool loops) {
    Discard(sound);
    this->loops = loops;
    const PlayRange range = RangeOf(sound, loops);
    // Starting past the end wraps to the loop start, or to frame 0 of a decoded sound. A non-looping stream just ends.
    if (from >= range.end && (range.loops || sound.pcm)) from = range.loops ? range.start : 0;
    StartVoice(sound, from);
}

void Playback::StartVoice(const Sound& sound, std::optional<int64_t> from) {
    const int64_t now = GetMicrosecondTime();
    const PlayRange range = RangeOf(sound, loops);
    const std::shared_ptr<Voice> old = std::exchange(voice, std::make_shared<Voice>());
    if (!from) voice->replaced = old.get();
    SetGains(sound, *voice);
    SetSpeed(sound, *voice);
    if (sound.pcm) {
        voice->pcm = sound.pcm;
        voice->channels = sound.pcm->channels;
        voice->position = from ? *from : old->position.load();
        voice->range = range;
    } else {
        voice->stream =
            from ? SoundStream::Start(sound.stream, *from, range) : SoundStream::Continue(sound.stream, range);
        voice->channels = sound.stream->Channels();
    }
    output->mixer.Start(voice, now);
}

void Playback::Stop(const Sound& sound) {
    held = false;
    if (!voice) return;
    if (sound.stream) {  // keep the voice, which holds the buffered samples
        voice->paused = true;
        sound.stream->Pause();
    } else {
        position = voice->position;
        voice->stopped = true;
        voice = nullptr;
    }
}

bool Playback::Resume(const Sound& sound, bool loops) {
    if (!sound.stream || !voice || voice->ended) return false;
    if (!SoundStream::Resume(sound.stream, RangeOf(sound, loops))) return false;
    held = false;
    this->loops = loops;
    voice->paused = false;
    return true;
}

void Playback::Seek(const Sound& sound, int64_t to) {
    const bool wasHeld = held, continues = IsPlaying() && !held;
    Discard(sound);
    position = to;
    held = wasHeld;
    if (continues) Start(sound, to, loops);
}

void Playback::ApplyLoop(const Sound& sound) {
    if (!IsPlaying() || (voice && sound.stream && sound.stream->SetRange(RangeOf(sound, loops)))) return;
    if (held)
        Seek(sound, Position(sound));
    else
        StartVoice(sound, {});
}

void Playback::Discard(const Sound& sound) {
    Stop(sound);
    if (voice) voice->stopped = true;
    voice = nullptr;
}

void Playback::Hold(const Sound& sound) {
    if (!IsPlaying()) return;
    Stop(sound);
    held = true;
}

void Playback::Release(const Sound& sound) {
    if (!held || Resume(sound, loops)) return;
    held = false;
    if (!voice) Start(sound, position, loops);  // otherwise it has just finished
}

Sound::~Sound() {
    for (Playback& playback : voices) playback.Discard(*this);
}

void StartSound() {
    if (output) return;
    StartHandles<Sound>(32768, "Sound");
    StartHandles<MemorySound>(8192, "MemorySound");
    output = std::make_unique<Output>();
    // The program may exit without calling EndSound, and the output must stop before its dependencies are destroyed.
    static const int atExit [[maybe_unused]] = std::atexit([] { EndSound(); });
    AddActivationHook([](bool active) {
        platform::SuspendAudio(!active);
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
    if (output) DeleteHandlesOfType(HandleType::Sound, [](int sound) { return PeekHandle<Sound>(sound)->persistent; });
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
    const int64_t oldPosition = sound->voices[sound->current].Position(*sound);
    sound->current = (sound->current + 1) % sound->voices.size();
    Playback& playback = sound->voices[sound->current];
    if (playback.IsPlaying() && !restart) return;
    if (sound->song)
        ForEachHandle<Sound>([sound](int, Sound& other) {
            if (other.song && &other != sound) other.voices[0].Stop(other);
        });
    const bool loops = type == PlayType::Looping, continues = !restart || sound->queue;
    if (!continues || !playback.Resume(*sound, loops)) playback.Start(*sound, restart ? 0 : oldPosition, loops);
    const auto isHeard = [handle, hasQueue = sound->queue != nullptr] {
        return IsSoundPlaying(handle) && (!hasQueue || CountQueuedFrames(handle) > 0);
    };
    while (type == PlayType::Wait && isHeard() && PumpMessages()) platform::SleepFor(Millisecond);
}

void StopSound(int handle) {
    if (Sound* sound = Find(handle))
        for (Playback& playback : sound->voices) playback.Stop(*sound);
}

bool IsSoundPlaying(int handle) {
    const Sound* sound = Find(handle);
    return sound && std::ranges::any_of(sound->voices, &Playback::IsPlaying);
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
                      .position = std::min(sound->voices[sound->current].Position(*sound), length),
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
    constexpr int Loudest = 50000;  // far beyond any useful gain, but low enough not to overflow in the mixer
    Sound* sound = Find(handle);
    if (!sound) return;
    sound->volume = std::clamp(level, 0, Loudest) + Silence;
    ForVoices(*sound, SetGains);
}

void SetSoundPan(int handle, int pan) {
    Sound* sound = Find(handle);
    if (!sound) return;
    sound->pan = std::clamp(pan, -FullPan, FullPan);
    ForVoices(*sound, SetGains);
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
    if (!sound || !sound->IsSeekable()) return false;
    if (frame < 0 || frame >= sound->Frames() + (sound->stream ? 1 : 0)) return false;
    sound->voices[sound->current].Seek(*sound, frame);
    return true;
}

bool SetSoundLoop(int handle, LoopArea loop) {
    Sound* sound = Find(handle);
    if (!sound || !sound->IsSeekable() || loop.start >= sound->Frames() || loop.end > sound->Frames()) return false;
    loop = {std::max<int64_t>(loop.start, -1), std::max<int64_t>(loop.end, -1)};
    if (loop.end >= 0 && loop.start >= loop.end) return false;
    if (loop == sound->loop) return true;
    sound->loop = loop;
    for (Playback& playback : sound->voices) playback.ApplyLoop(*sound);
    return true;
}

void HoldSounds(bool hold) {
    if (!output) return;
    ForEachHandle<Sound>([hold](int, Sound& sound) {
        for (Playback& playback : sound.voices) hold ? playback.Hold(sound) : playback.Release(sound);
    });
}

}  // namespace library
