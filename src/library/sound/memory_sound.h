// Sounds in plain memory, to be read, written and changed before they play: longer or shorter, higher or lower.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "library/sound/sound.h"

namespace library {

enum class SampleType : uint8_t { Bits8, Bits16, Floats };

struct MemorySoundFormat {
    int rate = 44100;  // frames a second
    int channels = 2;  // 1 or 2
    SampleType type = SampleType::Bits16;
};

Result<int> MakeMemorySound(const MemorySoundFormat& format, int64_t frames);  // silent
Result<int> LoadMemorySound(std::span<const std::byte> file);                  // 16 bits
Result<int> LoadMemorySound(std::string_view path);
std::optional<MemorySoundFormat> GetMemorySoundFormat(int memorySound);
int64_t GetMemorySoundLength(int memorySound);  // frames

// Samples side by side, full scale is 1, from a frame on. They answer how many frames they moved.
int64_t ReadMemorySound(int memorySound, int64_t frame, std::span<float> samples);
int64_t WriteMemorySound(int memorySound, int64_t frame, std::span<const float> samples);

// Between sounds of equal length and channels; the samples take the target's type.
bool CopyMemorySound(int source, int target);

// The whole source fills the whole target, which has the same format and another length: with its pitch moved as a
// record's that turns faster or slower, or with its pitch kept.
bool ResampleMemorySound(int source, int target);
bool TimeStretchMemorySound(int source, int target);

// A sound that plays, with the voices, pitch, length and loop that the load asks for.
Result<int> MakeSound(int memorySound, const SoundLoad& load = {});

}  // namespace library
