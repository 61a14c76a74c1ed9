#include "library/font/bitmap_font.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>

#include "library/core/limits.h"
#include "library/core/text.h"
#include "platform/byte_reader.h"

namespace library {
namespace {

using Bytes = std::vector<uint8_t>;

// ---- Compressed blocks ----

constexpr size_t PackedHead = 9, ShortestCopy = 4, WorthwhileCopy = 8;

uint32_t ReadNumber(platform::ByteReader& reader) {
    uint64_t number = 0;
    for (int shift = 0; shift < 35; shift += 7) {
        const auto byte = reader.Read<uint8_t>();
        number |= uint64_t(byte & 0x7F) << shift;
        if (byte < 0x80) return number <= UINT32_MAX ? uint32_t(number) : (reader.Fail(), 0);
    }
    reader.Fail();
    return 0;
}

void WriteNumber(Bytes& bytes, size_t number) {
    for (; number >= 0x80; number >>= 7) bytes.push_back(uint8_t(number | 0x80));
    bytes.push_back(uint8_t(number));
}

// Decompresses a block. Returns nothing if it is corrupt or would exceed `most` bytes.
std::optional<Bytes> Unpack(platform::ByteReader reader, size_t most) {
    const auto size = reader.Read<uint32_t>(), packedSize = reader.Read<uint32_t>();
    const auto key = reader.Read<uint8_t>();
    if (size > most || packedSize < PackedHead) return {};
    platform::ByteReader packed(reader.Take(packedSize - PackedHead));
    Bytes bytes;
    while (reader.Ok() && bytes.size() < size) {
        const auto byte = packed.Read<uint8_t>();
        const size_t number = byte == key ? ReadNumber(packed) : 0;
        const size_t distance = number ? ReadNumber(packed) : 0;
        if (!packed.Ok()) return {};
        if (!number) {
            bytes.push_back(byte);
            continue;
        }
        const size_t length = number + ShortestCopy - 1;
        if (!distance || distance > bytes.size() || length > size - bytes.size()) return {};
        for (size_t i = 0; i < length; ++i) bytes.push_back(bytes[bytes.size() - distance]);
    }
    return reader.Ok() ? std::optional(std::move(bytes)) : std::nullopt;
}

void AppendNumber(Bytes& bytes, auto number) {
    const auto* first = reinterpret_cast<const uint8_t*>(&number);
    bytes.insert(bytes.end(), first, first + sizeof number);
}

Bytes Pack(const Bytes& bytes) {
    std::array<size_t, 256> counts{};
    for (const uint8_t byte : bytes) ++counts[byte];
    const auto key = uint8_t(std::ranges::min_element(counts) - counts.begin());
    Bytes packed;
    std::unordered_map<uint32_t, size_t> seen;  // last offset of each four-byte sequence
    for (size_t at = 0; at < bytes.size();) {
        size_t length = 0, from = 0;
        if (at + ShortestCopy <= bytes.size()) {
            const auto [position, isNew] = seen.try_emplace(platform::ReadLittleEndian(&bytes[at]), at);
            from = std::exchange(position->second, at);
            while (!isNew && at + length < bytes.size() && bytes[from + length] == bytes[at + length]) ++length;
        }
        if (length >= WorthwhileCopy) {
            packed.push_back(key);
            WriteNumber(packed, length - ShortestCopy + 1);
            WriteNumber(packed, at - from);
            at += length;
            continue;
        }
        packed.push_back(bytes[at]);
        if (bytes[at++] == key) packed.push_back(0);
    }
    Bytes block;
    AppendNumber(block, uint32_t(bytes.size()));
    AppendNumber(block, uint32_t(packed.size() + PackedHead));
    block.push_back(key);
    block.insert(block.end(), packed.begin(), packed.end());
    return block;
}

// ---- File structures, each described once for both reading and writing ----

struct Reading {
    platform::ByteReader reader;
    void operator()(auto&... numbers) { ((numbers = reader.Read<std::remove_reference_t<decltype(numbers)>>()), ...); }
    void Gap(size_t bytes) { reader.Skip(bytes); }
};
struct Writing {
    Bytes bytes;
    void operator()(const auto&... numbers) { (AppendNumber(bytes, numbers), ...); }
    void Gap(size_t count) { bytes.resize(bytes.size() + count); }
};

struct Head {
    std::array<char, 4> signature = {'F', 'N', 'T', 'F'};
    uint8_t version = 1;
    uint32_t bitmaps = 0, largestBitmap = 0, glyphs = 0, wideGlyphs = 0;
};
void Fields(auto& archive, Head& head) {
    archive(head.signature, head.version);
    archive.Gap(3);
    archive(head.bitmaps, head.largestBitmap, head.glyphs, head.wideGlyphs);
}
constexpr size_t HeadSize = 24;

struct Measures {
    std::array<char16_t, 128> face{};
    uint16_t thickness = 0, size = 0, height = 0, topOffset = 0, cell = 0, charSet = 0, codePage = 0xFFFF, ascent = 0;
    uint8_t italic = 0;
    uint32_t pairs = 0;
    uint8_t depth = 0;
};
void Fields(auto& archive, Measures& m, int version) {
    archive(m.face, m.thickness, m.size, m.height, m.topOffset, m.italic);
    archive.Gap(1);
    archive(m.cell, m.charSet, m.codePage, m.ascent);
    archive.Gap(2);
    if (version > 0) {
        archive(m.pairs);
        archive.Gap(40);
    }
    archive(m.depth);
    archive.Gap(67);
}

struct GlyphRecord {
    uint32_t code = 0;
    uint8_t isPacked = 0;
    int16_t x = 0, y = 0, advance = 0;
    uint16_t width = 0, height = 0;
    uint32_t position = 0, pitch = 0;
};
void Fields(auto& archive, GlyphRecord& glyph) {
    archive(glyph.code, glyph.isPacked);
    archive.Gap(1);
    archive(glyph.x, glyph.y, glyph.advance, glyph.width, glyph.height, glyph.position, glyph.pitch);
    archive.Gap(8);
}

struct Pair {
    uint32_t first = 0, second = 0;
    int32_t pixels = 0;
};
void Fields(auto& archive, Pair& pair) {
    archive(pair.first, pair.second, pair.pixels);
    archive.Gap(4);
}

constexpr size_t LargestTable = 64 << 20;  // bytes; fits every character and more pairs than any font has
constexpr int BitsOfDepth[] = {1, 4, 8};

// ---- The typeface ----

class BitmapFace : public platform::FontFace {
public:
    BitmapFace(std::string name, int size, int bits, Bytes bitmaps)
        : FontFace(std::move(name), false, {.unitsPerEm = size}), bits(bits), bitmaps(std::move(bitmaps)) {}

    std::map<char32_t, GlyphRecord> glyphs;
    std::map<std::pair<char32_t, char32_t>, int> pairs;

    bool Render(char32_t code, char32_t selector, const platform::GlyphSize&, platform::GlyphBitmap& bitmap) override {
        const auto found = glyphs.find(code);
        if (selector || found == glyphs.end()) return false;
        const GlyphRecord& glyph = found->second;
        bitmap = {.left = glyph.x, .top = glyph.y, .advance = glyph.advance};
        const int64_t pixels = int64_t{glyph.width} * glyph.height;
        if (!pixels) return true;
        const int size = metrics.unitsPerEm;
        const int64_t most = int64_t{64} * size * size;  // more than the widest glyph of any script needs
        if (glyph.width > INT16_MAX / 2 || glyph.height > INT16_MAX / 2 || pixels > most) return false;

        platform::ByteReader reader{std::span<const uint8_t>(bitmaps)};
        reader.Seek(glyph.position);
        std::optional<Bytes> unpacked;
        if (glyph.isPacked) {
            unpacked = Unpack(reader, 2 * size_t(most));  // rows may be padded
            if (!unpacked) return false;
            reader = platform::ByteReader{std::span<const uint8_t>(*unpacked)};
        }
        const size_t rowBytes = (size_t(glyph.width) * size_t(bits) + 7) / 8;
        if (glyph.pitch < rowBytes) return false;
        const int full = (1 << bits) - 1;
        bitmap.width = glyph.width;
        bitmap.height = glyph.height;
        bitmap.coverage.reserve(size_t(pixels));
        for (int y = 0; y < glyph.height; ++y) {
            const auto row = reader.Take(rowBytes);
            if (!reader.Ok()) return false;
            for (int bit = 0; bit < glyph.width * bits; bit += bits)
                bitmap.coverage.push_back(uint8_t((row[size_t(bit) / 8] >> (8 - bits - bit % 8) & full) * 255 / full));
            if (y + 1 < glyph.height) reader.Skip(glyph.pitch - rowBytes);
        }
        return true;
    }

    int Kerning(char32_t first, char32_t second) override {
        if (pairs.empty()) return 0;
        const auto found = pairs.find({first, second});
        return found == pairs.end() ? 0 : found->second;
    }

private:
    const int bits;  // per pixel
    const Bytes bitmaps;
};

}  // namespace

Result<BitmapFont> ReadBitmapFont(std::span<const std::byte> file) {
    Reading archive{platform::ByteReader(file)};
    Head head;
    Fields(archive, head);
    if (!archive.reader.Ok() || head.signature != Head().signature || head.version > 1)
        return Error{"The file is not a bitmap font"};
    const Error corrupt = {"The bitmap font is corrupt"};
    const auto table = Unpack(archive.reader, LargestTable);
    archive.reader.Seek(head.bitmaps);
    const auto bitmaps = archive.reader.TakeRest();
    if (!table || !archive.reader.Ok()) return corrupt;

    archive.reader = platform::ByteReader{std::span<const uint8_t>(*table)};
    Measures measures;
    Fields(archive, measures, head.version);
    const bool makesSense = measures.size > 0 && measures.size <= limits::FontSize &&
                            measures.topOffset < measures.height && measures.depth < std::size(BitsOfDepth);
    if (!archive.reader.Ok() || !makesSense) return corrupt;
    const std::u16string_view units(measures.face.data(), measures.face.size());
    const std::string name = WideToUtf8(units.substr(0, units.find(u'\0')));
    auto face = std::make_shared<BitmapFace>(name, measures.size, BitsOfDepth[measures.depth],
                                             Bytes(bitmaps.begin(), bitmaps.end()));
    for (uint32_t i = 0; i < head.glyphs && archive.reader.Ok(); ++i) {
        GlyphRecord glyph;
        Fields(archive, glyph);
        face->glyphs[glyph.code] = glyph;
    }
    for (uint32_t i = 0; i < measures.pairs && archive.reader.Ok(); ++i) {
        Pair pair;
        Fields(archive, pair);
        face->pairs[{pair.first, pair.second}] = std::clamp(pair.pixels, -limits::FontSize, limits::FontSize);
    }
    if (!archive.reader.Ok()) return corrupt;

    constexpr Smoothing smoothings[] = {Smoothing::None, Smoothing::Fine, Smoothing::Finer};  // indexed by depth
    return BitmapFont{{.face = name,
                       .size = measures.size,
                       .thickness = measures.thickness,
                       .smoothing = smoothings[measures.depth],
                       .italic = measures.italic != 0,
                       .charSet = FontCharSet(measures.charSet)},
                      {std::move(face),
                       {.glyph = {.stepsPerPixel = 1, .em = measures.size, .baseLine = measures.ascent},
                        .height = measures.height,
                        .topOffset = measures.topOffset}}};
}

static Measures MeasuresOf(const GlyphSet& glyphs) {
    const auto& [face, line] = glyphs.sized;
    Measures measures = {.thickness = uint16_t(glyphs.style.thickness),
                         .size = uint16_t(glyphs.style.size),
                         .height = uint16_t(line.height),
                         .topOffset = uint16_t(line.topOffset),
                         .cell = uint16_t(line.height),
                         .charSet = uint16_t(glyphs.style.charSet),
                         .ascent = uint16_t(line.glyph.baseLine / line.glyph.stepsPerPixel),
                         .italic = glyphs.style.italic,
                         .depth = uint8_t(glyphs.IsSmooth() ? 2 : 0)};
    const std::u16string name = Utf8ToWide(face->name);
    std::copy_n(name.begin(), std::min(name.size(), measures.face.size() - 1), measures.face.begin());
    return measures;
}

// Returns the glyph's coverage with 1 or 8 bits per pixel, in rows of `pitch` bytes.
static Bytes PackCoverage(const platform::GlyphBitmap& glyph, int bits, size_t pitch) {
    Bytes bitmap(pitch * size_t(glyph.height));
    for (size_t i = 0; i < glyph.coverage.size(); ++i) {
        const size_t x = i % size_t(glyph.width), y = i / size_t(glyph.width);
        bitmap[y * pitch + x * size_t(bits) / 8] |= uint8_t(bits == 8           ? glyph.coverage[i]
                                                            : glyph.coverage[i] ? 0x80 >> x % 8
                                                                                : 0);
    }
    return bitmap;
}

Result<std::vector<std::byte>> WriteBitmapFont(const GlyphSet& glyphs, std::string_view characters) {
    std::set<char32_t> codes;
    for (size_t at = 0; const char32_t code = ReadCharCode(characters, at);) codes.insert(code);
    Measures measures = MeasuresOf(glyphs);

    Head head;
    Bytes bitmaps;
    std::vector<GlyphRecord> records;
    for (const char32_t code : codes) {
        platform::GlyphBitmap bitmap;
        if (!glyphs.Render(code, 0, bitmap)) continue;
        const int bits = BitsOfDepth[measures.depth];
        const size_t pitch = (size_t(bitmap.width) * size_t(bits) + 7) / 8;
        const Bytes rows = PackCoverage(bitmap, bits, pitch);
        const Bytes packed = Pack(rows);
        const bool isPacked = packed.size() < rows.size();
        records.push_back({.code = code,
                           .isPacked = isPacked,
                           .x = int16_t(bitmap.left),
                           .y = int16_t(bitmap.top),
                           .advance = int16_t(bitmap.advance),
                           .width = uint16_t(bitmap.width),
                           .height = uint16_t(bitmap.height),
                           .position = uint32_t(bitmaps.size()),
                           .pitch = uint32_t(pitch)});
        const Bytes& shorter = isPacked ? packed : rows;
        bitmaps.insert(bitmaps.end(), shorter.begin(), shorter.end());
        head.largestBitmap = std::max(head.largestBitmap, uint32_t(rows.size()));
        head.wideGlyphs += code > 0xFFFF;
    }
    std::vector<Pair> pairs;
    for (const GlyphRecord& first : records)
        for (const GlyphRecord& second : records)
            if (const int pixels = glyphs.Kerning(first.code, second.code))
                pairs.push_back({first.code, second.code, pixels});

    Writing table;
    measures.pairs = uint32_t(pairs.size());
    Fields(table, measures, head.version);
    for (GlyphRecord& glyph : records) Fields(table, glyph);
    for (Pair& pair : pairs) Fields(table, pair);
    if (table.bytes.size() > LargestTable || bitmaps.size() > UINT32_MAX / 2)
        return Error{"Too many characters for a bitmap font"};
    const Bytes packed = Pack(table.bytes);
    head.bitmaps = uint32_t(HeadSize + packed.size());
    head.glyphs = uint32_t(records.size());
    Writing file;
    Fields(file, head);
    file.bytes.insert(file.bytes.end(), packed.begin(), packed.end());
    file.bytes.insert(file.bytes.end(), bitmaps.begin(), bitmaps.end());
    const auto bytes = std::as_bytes(std::span(file.bytes));
    return std::vector(bytes.begin(), bytes.end());
}

}  // namespace library
