// Fuzzes reading bitmap fonts and looking up their glyphs. The input is a complete file. If its first byte is 0, the
// rest is the uncompressed contents (version, glyph count, table, bitmaps), which are wrapped in a valid file.
#include "library/font/bitmap_font.h"
#include "tests/fuzz/time_limit.h"

using namespace library;

using Bytes = std::vector<uint8_t>;

static void Add(Bytes& bytes, size_t number) {
    for (int shift = 0; shift < 32; shift += 8) bytes.push_back(uint8_t(number >> shift));
}

static Bytes MakeFile(std::span<const uint8_t> content) {
    if (content.size() < 4) return {};
    const auto glyphCount = content[1];
    const size_t tableSize = 388 + 32 * size_t(glyphCount) + 16 * size_t(content[2]);
    content = content.subspan(3);
    const auto table = content.first(std::min(tableSize, content.size()));
    constexpr uint8_t escapeByte = 0xA5;
    Bytes packed;
    for (const uint8_t byte : table) {
        packed.push_back(byte);
        if (byte == escapeByte) packed.push_back(0);
    }
    Bytes file = {'F', 'N', 'T', 'F', 1, 0, 0, 0};
    Add(file, 24 + 9 + packed.size()), Add(file, 0), Add(file, glyphCount), Add(file, 0);
    Add(file, table.size()), Add(file, packed.size() + 9), file.push_back(escapeByte);
    file.insert(file.end(), packed.begin(), packed.end());
    file.insert(file.end(), content.begin() + ptrdiff_t(table.size()), content.end());
    return file;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const fuzz::TimeLimit limit;
    const Bytes file = size && !data[0] ? MakeFile({data + 1, size - 1}) : Bytes(data, data + size);
    auto font = ReadBitmapFont(std::as_bytes(std::span(file)));
    if (!font || font->settings.size > 100) return 0;  // large fonts are legitimately slow
    font->settings.outline = 2;
    GlyphSet glyphs(font->settings, false, font->face);
    for (char32_t code = 0; code < 0x100; ++code) {
        glyphs.Find(code, 0);
        glyphs.Vertical().Find(code, 0);
        glyphs.Kerning(code, U'V');
    }
    return 0;
}
