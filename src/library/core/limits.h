// How much the library takes from files and callers at most. Each limit has its reason beside it, and whoever makes
// room asks here: what lies beyond is refused with a message, or counts as the limit where that serves people better.
#pragma once
#include <cstdint>

#include "platform/files.h"

namespace library::limits {

// 1 GiB of 32-bit colours; a larger picture fits no graphics card.
constexpr int64_t ImagePixels = int64_t{16384} * 16384;

// Bytes that are read in one piece. Files, and the lengths that stand in them, may say anything.
constexpr int64_t WholeFile = platform::File::LargestWhole;

constexpr int SoundRate = 384000;                       // frames a second; twice what the best recordings have
constexpr int64_t SoundFrames = int64_t{1} << 40;       // a month at that rate; no sum with a length overflows
constexpr int64_t DecodedSamples = int64_t{128} << 20;  // of a sound in plain memory: half a GiB of floats

constexpr int MeshElements = 1 << 24;  // vertices or indices of one buffer: 1.4 GiB of vertices

// Places in pictures are floats, too, and these count every pixel up to here.
constexpr int ImageSide = 1 << 24;

// Pixels. A letter above it is larger than any screen, and a wider edge is more edge than letter; both cost seconds.
constexpr int FontSize = 4096, FontEdge = 256;

}  // namespace library::limits
