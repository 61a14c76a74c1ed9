// The readers and writers that implement image_file.h, each in the source file for its format. A reader returns nothing
// if the data is corrupt or in another format.
#pragma once
#include <optional>
#include <vector>

#include "library/image/image.h"
#include "platform/byte_reader.h"

namespace library {

using platform::ByteReader;

std::optional<Image> ReadBMP(ByteReader file);
std::optional<Image> ReadJPEG(ByteReader file);
std::optional<Image> ReadPNG(ByteReader file);
std::optional<Image> ReadTGA(ByteReader file);
std::optional<Image> ReadDDS(ByteReader file);
std::optional<Image> ReadTIFF(ByteReader file);
std::optional<Image> ReadBGRA(ByteReader file);
std::optional<Image> ReadDBIM(ByteReader file);

// These return an empty vector if the image can't be encoded.
std::vector<uint8_t> EncodePNG(const ImageView& image, int level);
std::vector<uint8_t> EncodeJPEG(const ImageView& image, int quality);
std::vector<uint8_t> EncodeBMP(const ImageView& image);
std::vector<uint8_t> EncodeDDS(const Image& image);

// The highest plausible compression ratio, in decoded pixels (bytes for TIFF) per byte of the file. A file that claims
// more is rejected, since decoding it would waste a lot of memory and time.
inline constexpr size_t MaxCompressionRatio = 4096;

// The largest width and height that the readers of TGA, DDS and raw files accept.
inline constexpr uint32_t MaxSide = 32768;

// Returns the 8-, 16-, 24- or 32-bit format with a file's channel masks, or nothing if the masks don't fit in a pixel.
inline std::optional<ColorFormat> FormatOfMasks(int bits, uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha) {
    if (bits != 8 && bits != 16 && bits != 24 && bits != 32) return {};
    if (bits < 32 && (red | green | blue | alpha) >> bits) return {};
    return SetupColorFormat(bits, red, green, blue, alpha);
}

// Checks that the file contains all rows of an uncompressed image. The last row's padding may be missing.
bool HasRows(const ByteReader& file, int height, size_t rowBytes, size_t usedBytes);
// Reads those rows into an image, or into an upside-down view of it. Returns false if the file is too short.
bool ReadRows(ByteReader& file, const ImageView& image, size_t rowBytes);

inline constexpr ColorFormat BGR24 = SetupColorFormat(24, 0xFF, 0xFF00, 0xFF0000, 0);  // red first in memory

}  // namespace library
