// A sound at another length: the whole source fills the whole target. Samples lie side by side, in one or two channels.
#pragma once
#include <span>

namespace library {

// The pitch moves, as a record's that turns faster or slower. What the target can't hold is left out.
void Resample(std::span<const float> source, std::span<float> target, int channels);

// The pitch stays: where the sound repeats itself, a period is dropped or played twice. `rate`: frames a second.
void TimeStretch(std::span<const float> source, std::span<float> target, int channels, int rate);

}  // namespace library
