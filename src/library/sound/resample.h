// Changes a sound's length, so that the whole source fills the whole target. Samples are interleaved, in one or two
// channels.
#pragma once
#include <span>

namespace library {

// Changes the pitch along with the speed. Frequencies too high for the target to represent are filtered out.
void Resample(std::span<const float> source, std::span<float> target, int channels);

// Preserves the pitch by dropping or repeating whole periods of the waveform. `rate` is in frames per second.
void TimeStretch(std::span<const float> source, std::span<float> target, int channels, int rate);

}  // namespace library
