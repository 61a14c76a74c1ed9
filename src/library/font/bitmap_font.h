// Ready-made letters: a file that holds the pictures of a font's characters, so that a text looks the same on every
// machine, also on one without fonts.
//
// All numbers are little-endian. First stand 24 bytes: "FNTF", u8 version (0 or 1), 3 bytes 0, u32 where the bitmaps
// begin, u32 size of the largest unpacked bitmap, u32 number of letters, u32 how many of them have codes from 0x10000
// on. A packed block follows:
//   face (128 units of UTF-16), then u16 thickness, size, height of a line, how much of it the face added to the size;
//   u8 italic, u8 0; u16 side of a cell, FontCharSet, code page (0xFFFF), ascent, 0;
//   from version 1 on u32 number of kerning pairs, 40 bytes 0;
//   u8 depth of the bitmaps (0: 1 bit a pixel, 1: 4 bits, 2: 8 bits), 67 bytes 0;
//   letters of 32 bytes: u32 code, u8 whether its bitmap is packed, u8 0, i16 x and y from the pen and the top of the
//     line, i16 advance, u16 width and height, u32 place of its bitmap, u32 bytes a row, 8 bytes 0;
//   kerning pairs of 16 bytes: u32 first and second character, i32 pixels, u32 0.
// Then the bitmaps, the left pixel in the highest bits.
//
// A packed block is u32 unpacked size, u32 packed size with these 9 bytes, u8 key, and the bytes. Each stands for
// itself, only the key begins a copy: a number n follows, seven bits a byte, the lowest first, the highest bit set when
// more follow. 0 means the key itself, else n + 3 bytes come from as far back as the next such number says.
#pragma once
#include <cstddef>
#include <span>
#include <string_view>
#include <vector>

#include "library/core/result.h"
#include "library/font/glyphs.h"

namespace library {

struct BitmapFont {
    FontSettings settings;  // of the font that it was made from, without an edge
    SizedFace face;
};
Result<BitmapFont> ReadBitmapFont(std::span<const std::byte> file);

Result<std::vector<std::byte>> WriteBitmapFont(const GlyphSet& glyphs, std::string_view characters);

}  // namespace library
