// Upper limits on what the library accepts from files and callers, each with its reason. Code that allocates memory
// checks them. A value above a limit is rejected with an error message, or clamped where that is more useful.
#pragma once
#include <cstdint>

#include "platform/files.h"

namespace library::limits {

// Pixels per image: 1 GiB at 32 bits per pixel. A larger image wouldn't fit on a GPU.
constexpr int64_t ImagePixels = int64_t{16384} * 16384;

// Bytes read into memory at once. File sizes, and lengths stored in files, can't be trusted.
constexpr int64_t WholeFile = platform::File::MaxWholeSize;

// Sample rate in Hz: twice the rate of the best recordings.
constexpr int SoundRate = 384000;

// Length of a sound in frames: a month at the highest rate, yet small enough that adding two lengths can't overflow.
constexpr int64_t SoundFrames = int64_t{1} << 40;

// Samples per fully decoded sound: 512 MiB of floats.
constexpr int64_t DecodedSamples = int64_t{128} << 20;

constexpr int MeshElements = 1 << 24;  // vertices or indices per buffer; 1.4 GiB of vertices

// Width or height of an image. Image coordinates are also stored as floats, which are exact for integers up to 2^24.
constexpr int ImageSide = 1 << 24;

// Font size and outline width in pixels. A larger glyph wouldn't fit on any screen, and a wider outline would swamp the
// glyph. Either would take seconds to render.
constexpr int FontSize = 4096, FontOutline = 256;

}  // namespace library::limits
