// Bitmap fonts: files of pre-rendered glyphs, which make text look the same on every machine, even one with no fonts
// installed.
//
// All numbers are little-endian. The file starts with a 24-byte header: "FNTF", u8 version (0 or 1), 3 zero bytes, u32
// offset of the bitmaps, u32 uncompressed size of the largest bitmap, u32 number of glyphs, u32 number of glyphs with
// code points of 0x10000 or above. The header is followed by a compressed block that contains:
//   typeface name (128 UTF-16 code units); u16 thickness, size, line height, and the part of the line height that the
//     typeface adds to the size;
//   u8 italic, u8 0; u16 cell size, FontCharSet, code page (0xFFFF), ascent, 0;
//   in version 1 and later, u32 number of kerning pairs and 40 zero bytes;
//   u8 bitmap depth (0: 1 bit per pixel, 1: 4 bits, 2: 8 bits), 67 zero bytes;
//   32 bytes per glyph: u32 code point, u8 whether the bitmap is compressed, u8 0, i16 x and y offset from the pen and
//     the top of the line, i16 advance, u16 width and height, u32 bitmap offset, u32 bytes per row, 8 zero bytes;
//   16 bytes per kerning pair: u32 first and second character, i32 adjustment in pixels, u32 0.
// The bitmaps come last. Within a byte, the leftmost pixel is in the most significant bits.
//
// A compressed block consists of u32 uncompressed size, u32 compressed size (including this 9-byte header), u8 escape
// byte, and the data. Every byte is a literal except the escape byte, which is followed by a variable-length number n
// (seven bits per byte, least significant first, with the top bit set if more bytes follow). If n is 0, the output is
// the escape byte itself. Otherwise a second such number gives a distance, and n + 3 bytes are copied from that far
// back in the output.
#pragma once
#include <cstddef>
#include <span>
#include <string_view>
#include <vector>

#include "library/core/result.h"
#include "library/font/glyphs.h"

namespace library {

struct BitmapFont {
    FontSettings settings;  // settings of the source font, without its outline
    SizedFace face;
};
Result<BitmapFont> ReadBitmapFont(std::span<const std::byte> file);

Result<std::vector<std::byte>> WriteBitmapFont(const GlyphSet& glyphs, std::string_view characters);

}  // namespace library
