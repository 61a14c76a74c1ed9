// The readers and writers behind image_file.h, one file for each kind. A reader returns nothing when the data is of
// another kind or damaged.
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

// Empty when it can't be written.
std::vector<uint8_t> EncodePNG(const ImageView& image, int level);
std::vector<uint8_t> EncodeJPEG(const ImageView& image, int quality);
std::vector<uint8_t> EncodeBMP(const ImageView& image);
std::vector<uint8_t> EncodeDDS(const Image& image);

// A whole file that leaves out or packs its pixels still has a byte for this many bytes of them. More is a lie that
// would cost much memory and time.
inline constexpr size_t MostPacking = 4096;

// Pixels of 8, 16, 24 or 32 bits whose colours lie where a file says. Nothing when that is outside the pixel.
inline std::optional<ColorFormat> FormatOfMasks(int bits, uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha) {
    if (bits != 8 && bits != 16 && bits != 24 && bits != 32) return {};
    if (bits < 32 && (red | green | blue | alpha) >> bits) return {};
    return SetupColorFormat(bits, red, green, blue, alpha);
}

// Whether the rows of an uncompressed picture are there; the padding of the last one may be missing.
bool HasRows(const ByteReader& file, int height, size_t rowBytes, size_t usedBytes);
// Reads them into an image, or into its view upside down. False when they aren't there.
bool ReadRows(ByteReader& file, const ImageView& image, size_t rowBytes);

inline constexpr ColorFormat BGR24 = SetupColorFormat(24, 0xFF, 0xFF00, 0xFF0000, 0);  // red first in memory

}  // namespace library
