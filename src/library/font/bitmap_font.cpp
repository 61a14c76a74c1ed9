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

constexpr size_t BlockHeaderSize = 9, ShortestCopy = 4, WorthwhileCopy = 8;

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

// Decompresses a block. Returns nothing if it is corrupt or would exceed `maxSize` bytes.
std::optional<Bytes> DecompressBytes(platform::ByteReader reader, size_t maxSize) {
    const auto size = reader.Read<uint32_t>(), compressedSize = reader.Read<uint32_t>();
    const auto escape = reader.Read<uint8_t>();
    if (size > maxSize || compressedSize < BlockHeaderSize) return {};
    platform::ByteReader compressed(reader.Take(compressedSize - BlockHeaderSize));
    Bytes bytes;
    while (reader.Ok() && bytes.size() < size) {
        const auto byte = compressed.Read<uint8_t>();
        const size_t number = byte == escape ? ReadNumber(compressed) : 0;
        const size_t distance = number ? ReadNumber(compressed) : 0;
        if (!compressed.Ok()) return {};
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

Bytes CompressBytes(const Bytes& bytes) {
    std::array<size_t, 256> counts{};
    for (const uint8_t byte : bytes) ++counts[byte];
    const auto escape = uint8_t(std::ranges::min_element(counts) - counts.begin());
    Bytes compressed;
    std::unordered_map<uint32_t, size_t> lastOffsets;  // by four-byte sequence
    for (size_t at = 0; at < bytes.size();) {
        size_t length = 0, from = 0;
        if (at + ShortestCopy <= bytes.size()) {
            const auto [position, isNew] = lastOffsets.try_emplace(platform::ReadLittleEndian(&bytes[at]), at);
            from = std::exchange(position->second, at);
            while (!isNew && at + length < bytes.size() && bytes[from + length] == bytes[at + length]) ++length;
        }
        if (length >= WorthwhileCopy) {
            compressed.push_back(escape);
            WriteNumber(compressed, length - ShortestCopy + 1);
            WriteNumber(compressed, at - from);
            at += length;
            continue;
        }
        compressed.push_back(bytes[at]);
        if (bytes[at++] == escape) compressed.push_back(0);
    }
    Bytes block;
    AppendNumber(block, uint32_t(bytes.size()));
    AppendNumber(block, uint32_t(compressed.size() + BlockHeaderSize));
    block.push_back(escape);
    block.insert(block.end(), compressed.begin(), compressed.end());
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

struct FileHeader {
    std::array<char, 4> signature = {'F', 'N', 'T', 'F'};
    uint8_t version = 1;
    uint32_t bitmaps = 0, largestBitmap = 0, glyphs = 0, wideGlyphs = 0;
};
void Fields(auto& archive, FileHeader& header) {
    archive(header.signature, header.version);
    archive.Gap(3);
    archive(header.bitmaps, header.largestBitmap, header.glyphs, header.wideGlyphs);
}
constexpr size_t HeaderSize = 24;

struct FontInfo {
    std::array<char16_t, 128> face{};
    uint16_t thickness = 0, size = 0, height = 0, topOffset = 0, cell = 0, charSet = 0, codePage = 0xFFFF, ascent = 0;
    uint8_t italic = 0;
    uint32_t pairs = 0;
    uint8_t depth = 0;
};
void Fields(auto& archive, FontInfo& info, int version) {
    archive(info.face, info.thickness, info.size, info.height, info.topOffset, info.italic);
    archive.Gap(1);
    archive(info.cell, info.charSet, info.codePage, info.ascent);
    archive.Gap(2);
    if (version > 0) {
        archive(info.pairs);
        archive.Gap(40);
    }
    archive(info.depth);
    archive.Gap(67);
}

struct GlyphRecord {
    uint32_t code = 0;
    uint8_t isCompressed = 0;
    int16_t x = 0, y = 0, advance = 0;
    uint16_t width = 0, height = 0;
    uint32_t position = 0, pitch = 0;
};
void Fields(auto& archive, GlyphRecord& glyph) {
    archive(glyph.code, glyph.isCompressed);
    archive.Gap(1);
    archive(glyph.x, glyph.y, glyph.advance, glyph.width, glyph.height, glyph.position, glyph.pitch);
    archive.Gap(8);
}

struct KerningPair {
    uint32_t first = 0, second = 0;
    int32_t pixels = 0;
};
void Fields(auto& archive, KerningPair& pair) {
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
        const int64_t maxPixels = int64_t{64} * size * size;  // more than the widest glyph of any script needs
        if (glyph.width > INT16_MAX / 2 || glyph.height > INT16_MAX / 2 || pixels > maxPixels) return false;

        platform::ByteReader reader{std::span<const uint8_t>(bitmaps)};
        reader.Seek(glyph.position);
        std::optional<Bytes> decompressed;
        if (glyph.isCompressed) {
            decompressed = DecompressBytes(reader, 2 * size_t(maxPixels));  // rows may be padded
            if (!decompressed) return false;
            reader = platform::ByteReader{std::span<const uint8_t>(*decompressed)};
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
    FileHeader header;
    Fields(archive, header);
    if (!archive.reader.Ok() || header.signature != FileHeader().signature || header.version > 1)
        return Error{"The file is not a bitmap font"};
    const Error corrupt = {"The bitmap font is corrupt"};
    const auto table = DecompressBytes(archive.reader, LargestTable);
    archive.reader.Seek(header.bitmaps);
    const auto bitmaps = archive.reader.TakeRest();
    if (!table || !archive.reader.Ok()) return corrupt;

    archive.reader = platform::ByteReader{std::span<const uint8_t>(*table)};
    FontInfo info;
    Fields(archive, info, header.version);
    const bool makesSense = info.size > 0 && info.size <= limits::FontSize && info.topOffset < info.height &&
                            info.depth < std::size(BitsOfDepth);
    if (!archive.reader.Ok() || !makesSense) return corrupt;
    const std::u16string_view units(info.face.data(), info.face.size());
    const std::string name = WideToUtf8(units.substr(0, units.find(u'\0')));
    auto face =
        std::make_shared<BitmapFace>(name, info.size, BitsOfDepth[info.depth], Bytes(bitmaps.begin(), bitmaps.end()));
    for (uint32_t i = 0; i < header.glyphs && archive.reader.Ok(); ++i) {
        GlyphRecord glyph;
        Fields(archive, glyph);
        face->glyphs[glyph.code] = glyph;
    }
    for (uint32_t i = 0; i < info.pairs && archive.reader.Ok(); ++i) {
        KerningPair pair;
        Fields(archive, pair);
        face->pairs[{pair.first, pair.second}] = std::clamp(pair.pixels, -limits::FontSize, limits::FontSize);
    }
    if (!archive.reader.Ok()) return corrupt;

    constexpr Smoothing smoothings[] = {Smoothing::None, Smoothing::Fine, Smoothing::Finer};  // indexed by depth
    return BitmapFont{{.face = name,
                       .size = info.size,
                       .thickness = info.thickness,
                       .smoothing = smoothings[info.depth],
                       .italic = info.italic != 0,
                       .charSet = FontCharSet(info.charSet)},
                      {std::move(face),
                       {.glyph = {.stepsPerPixel = 1, .em = info.size, .baseline = info.ascent},
                        .height = info.height,
                        .topOffset = info.topOffset}}};
}

static FontInfo FontInfoOf(const GlyphSet& glyphs) {
    const auto& [face, line] = glyphs.sizedFace;
    FontInfo info = {.thickness = uint16_t(glyphs.style.thickness),
                     .size = uint16_t(glyphs.style.size),
                     .height = uint16_t(line.height),
                     .topOffset = uint16_t(line.topOffset),
                     .cell = uint16_t(line.height),
                     .charSet = uint16_t(glyphs.style.charSet),
                     .ascent = uint16_t(line.glyph.baseline / line.glyph.stepsPerPixel),
                     .italic = glyphs.style.italic,
                     .depth = uint8_t(glyphs.IsSmooth() ? 2 : 0)};
    const std::u16string name = Utf8ToWide(face->name);
    std::copy_n(name.begin(), std::min(name.size(), info.face.size() - 1), info.face.begin());
    return info;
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
    FontInfo info = FontInfoOf(glyphs);

    FileHeader header;
    Bytes bitmaps;
    std::vector<GlyphRecord> records;
    for (const char32_t code : codes) {
        platform::GlyphBitmap bitmap;
        if (!glyphs.Render(code, 0, bitmap)) continue;
        const int bits = BitsOfDepth[info.depth];
        const size_t pitch = (size_t(bitmap.width) * size_t(bits) + 7) / 8;
        const Bytes rows = PackCoverage(bitmap, bits, pitch);
        const Bytes compressed = CompressBytes(rows);
        const bool isCompressed = compressed.size() < rows.size();
        records.push_back({.code = code,
                           .isCompressed = isCompressed,
                           .x = int16_t(bitmap.left),
                           .y = int16_t(bitmap.top),
                           .advance = int16_t(bitmap.advance),
                           .width = uint16_t(bitmap.width),
                           .height = uint16_t(bitmap.height),
                           .position = uint32_t(bitmaps.size()),
                           .pitch = uint32_t(pitch)});
        const Bytes& shorter = isCompressed ? compressed : rows;
        bitmaps.insert(bitmaps.end(), shorter.begin(), shorter.end());
        header.largestBitmap = std::max(header.largestBitmap, uint32_t(rows.size()));
        header.wideGlyphs += code > 0xFFFF;
    }
    std::vector<KerningPair> pairs;
    for (const GlyphRecord& first : records)
        for (const GlyphRecord& second : records)
            if (const int pixels = glyphs.Kerning(first.code, second.code))
                pairs.push_back({first.code, second.code, pixels});

    Writing table;
    info.pairs = uint32_t(pairs.size());
    Fields(table, info, header.version);
    for (GlyphRecord& glyph : records) Fields(table, glyph);
    for (KerningPair& pair : pairs) Fields(table, pair);
    if (table.bytes.size() > LargestTable || bitmaps.size() > UINT32_MAX / 2)
        return Error{"Too many characters for a bitmap font"};
    const Bytes compressed = CompressBytes(table.bytes);
    header.bitmaps = uint32_t(HeaderSize + compressed.size());
    header.glyphs = uint32_t(records.size());
    Writing file;
    Fields(file, header);
    file.bytes.insert(file.bytes.end(), compressed.begin(), compressed.end());
    file.bytes.insert(file.bytes.end(), bitmaps.begin(), bitmaps.end());
    const auto bytes = std::as_bytes(std::span(file.bytes));
    return std::vector(bytes.begin(), bytes.end());
}

}  // namespace library
