// Sounds in plain memory, to be changed before they play: longer or shorter, higher or lower.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace library {

struct SoftSoundFormat {
    int rate = 44100;  // frames a second
    int channels = 2;  // 1 or 2
};

int CreateSoftSound(const SoftSoundFormat& format, int64_t frames);  // silent
int LoadSoftSound(std::span<const std::byte> file);
int LoadSoftSound(std::string_view path);
int GetSoftSoundFormat(int softSound, SoftSoundFormat& format);
int64_t GetSoftSoundLength(int softSound);  // frames
int CopySoftSound(int source, int target);  // of the same format and length

// The whole source fills the whole target, which has the same format and another length: with its pitch moved as a
// record's that turns faster or slower, or with its pitch kept.
int ResampleSoftSound(int source, int target);
int TimeStretchSoftSound(int source, int target);

// A sound that plays; `pitch` 2 is an octave higher, `length` 2 twice as long.
int MakeSoundFromSoftSound(int softSound, int voices, double pitch = 1, double length = 1);

}  // namespace library
