// What stands behind the handles of sounds.
#pragma once
#include "core/handles.h"
#include "sound/soft_sound.h"
#include "sound/stream.h"

namespace library {

struct Sound {
    static constexpr HandleType Type = HandleType::Sound;
    static constexpr int MaximumVoices = 10;

    bool keep = false;
    std::shared_ptr<const Pcm> pcm;       // a short sound
    std::shared_ptr<SoundStream> stream;  // or music
    LoopArea loop;
    int volume = 0;     // hundredths of a decibel
    int frequency = 0;  // Hz; 0: its own

    struct Playing {
        std::shared_ptr<Voice> voice;  // of the last start
        int64_t rest = 0;              // frame at which it was stopped
        bool held = false;             // while the window is not active
        bool loops = false;
    };
    std::vector<Playing> voices = std::vector<Playing>(1);  // they take turns; music has one
    size_t current = 0;

    int Rate() const { return pcm ? pcm->rate : stream->Rate(); }
    int64_t Frames() const { return pcm ? pcm->Frames() : stream->Frames(); }
    ~Sound();
};

int AddSound(Sound&& content);  // new handle
int AddSound(std::shared_ptr<const Pcm> pcm, int voices);

struct SoftSound {
    static constexpr HandleType Type = HandleType::SoftSound;
    SoftSoundFormat format;
    std::vector<float> samples;  // side by side; full scale is 1
    int64_t Frames() const { return int64_t(samples.size()) / format.channels; }
};

}  // namespace library
