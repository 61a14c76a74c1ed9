// Uncompressed sounds in memory, which you can read, write, resample and time-stretch before playing them.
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
    int rate = 44100;  // frames per second
    int channels = 2;  // 1 or 2
    SampleType type = SampleType::Bits16;
};

Result<int> MakeMemorySound(const MemorySoundFormat& format, int64_t frames);  // initialised to silence
Result<int> LoadMemorySound(std::span<const std::byte> file);                  // decodes to 16-bit samples
Result<int> LoadMemorySound(std::string_view path);
std::optional<MemorySoundFormat> GetMemorySoundFormat(int memorySound);
int64_t GetMemorySoundLength(int memorySound);  // in frames

// Read or write interleaved samples (-1 to 1), starting at `frame`. Both return the number of frames copied.
int64_t ReadMemorySound(int memorySound, int64_t frame, std::span<float> samples);
int64_t WriteMemorySound(int memorySound, int64_t frame, std::span<const float> samples);

// Copies all samples, converting them to the target's type. Returns false if the lengths or channel counts differ.
bool CopyMemorySound(int source, int target);

// Stretch or shrink the whole source to fill the whole target. Resampling changes the pitch along with the speed, while
// time-stretching preserves it. Both return false unless the sounds have the same format and different lengths.
bool ResampleMemorySound(int source, int target);
bool TimeStretchMemorySound(int source, int target);

// Creates a playable sound, applying the voices, pitch, length and loop points in `options`.
Result<int> MakeSound(int memorySound, const SoundOptions& options = {});

}  // namespace library
