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
            const auto [place, isNew] = seen.try_emplace(platform::ReadLittleEndian(&bytes[at]), at);
            from = std::exchange(place->second, at);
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
    uint32_t bitmaps = 0, largestBitmap = 0, letters = 0, wideLetters = 0;
};
void Fields(auto& archive, Head& head) {
    archive(head.signature, head.version);
    archive.Gap(3);
    archive(head.bitmaps, head.largestBitmap, head.letters, head.wideLetters);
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

struct LetterRecord {
    uint32_t code = 0;
    uint8_t isPacked = 0;
    int16_t x = 0, y = 0, advance = 0;
    uint16_t width = 0, height = 0;
    uint32_t place = 0, pitch = 0;
};
void Fields(auto& archive, LetterRecord& letter) {
    archive(letter.code, letter.isPacked);
    archive.Gap(1);
    archive(letter.x, letter.y, letter.advance, letter.width, letter.height, letter.place, letter.pitch);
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

class LetterFace : public platform::FontFace {
public:
    LetterFace(std::string name, int size, int bits, Bytes bitmaps)
        : FontFace(std::move(name), false, {.unitsPerEm = size}), bits(bits), bitmaps(std::move(bitmaps)) {}

    std::map<char32_t, LetterRecord> letters;
    std::map<std::pair<char32_t, char32_t>, int> pairs;

    bool Render(char32_t code, char32_t selector, const platform::GlyphSize&,
                platform::GlyphPicture& picture) override {
        const auto found = letters.find(code);
        if (selector || found == letters.end()) return false;
        const LetterRecord& letter = found->second;
        picture = {.left = letter.x, .top = letter.y, .advance = letter.advance};
        const int64_t pixels = int64_t{letter.width} * letter.height;
        if (!pixels) return true;
        const int size = metrics.unitsPerEm;
        const int64_t most = int64_t{64} * size * size;  // more than the widest glyph of any script needs
        if (letter.width > INT16_MAX / 2 || letter.height > INT16_MAX / 2 || pixels > most) return false;

        platform::ByteReader reader{std::span<const uint8_t>(bitmaps)};
        reader.Seek(letter.place);
        std::optional<Bytes> unpacked;
        if (letter.isPacked) {
            unpacked = Unpack(reader, 2 * size_t(most));  // rows may be padded
            if (!unpacked) return false;
            reader = platform::ByteReader{std::span<const uint8_t>(*unpacked)};
        }
        const size_t rowBytes = (size_t(letter.width) * size_t(bits) + 7) / 8;
        if (letter.pitch < rowBytes) return false;
        const int full = (1 << bits) - 1;
        picture.width = letter.width;
        picture.height = letter.height;
        picture.coverage.reserve(size_t(pixels));
        for (int y = 0; y < letter.height; ++y) {
            const auto row = reader.Take(rowBytes);
            if (!reader.Ok()) return false;
            for (int bit = 0; bit < letter.width * bits; bit += bits)
                picture.coverage.push_back(uint8_t((row[size_t(bit) / 8] >> (8 - bits - bit % 8) & full) * 255 / full));
            if (y + 1 < letter.height) reader.Skip(letter.pitch - rowBytes);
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
        return Fault{"The file is not a bitmap font"};
    const Fault damaged = {"The bitmap font is corrupt"};
    const auto table = Unpack(archive.reader, LargestTable);
    archive.reader.Seek(head.bitmaps);
    const auto bitmaps = archive.reader.TakeRest();
    if (!table || !archive.reader.Ok()) return damaged;

    archive.reader = platform::ByteReader{std::span<const uint8_t>(*table)};
    Measures measures;
    Fields(archive, measures, head.version);
    const bool makesSense = measures.size > 0 && measures.size <= limits::FontSize &&
                            measures.topOffset < measures.height && measures.depth < std::size(BitsOfDepth);
    if (!archive.reader.Ok() || !makesSense) return damaged;
    const std::u16string_view units(measures.face.data(), measures.face.size());
    const std::string name = WideToUtf8(units.substr(0, units.find(u'\0')));
    auto face = std::make_shared<LetterFace>(name, measures.size, BitsOfDepth[measures.depth],
                                             Bytes(bitmaps.begin(), bitmaps.end()));
    for (uint32_t i = 0; i < head.letters && archive.reader.Ok(); ++i) {
        LetterRecord letter;
        Fields(archive, letter);
        face->letters[letter.code] = letter;
    }
    for (uint32_t i = 0; i < measures.pairs && archive.reader.Ok(); ++i) {
        Pair pair;
        Fields(archive, pair);
        face->pairs[{pair.first, pair.second}] = std::clamp(pair.pixels, -limits::FontSize, limits::FontSize);
    }
    if (!archive.reader.Ok()) return damaged;

    constexpr Smoothing smoothings[] = {Smoothing::Hard, Smoothing::Fine, Smoothing::Finer};  // indexed by depth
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
    Measures measures = {.thickness = uint16_t(glyphs.look.thickness),
                         .size = uint16_t(glyphs.look.size),
                         .height = uint16_t(line.height),
                         .topOffset = uint16_t(line.topOffset),
                         .cell = uint16_t(line.height),
                         .charSet = uint16_t(glyphs.look.charSet),
                         .ascent = uint16_t(line.glyph.baseLine / line.glyph.stepsPerPixel),
                         .italic = glyphs.look.italic,
                         .depth = uint8_t(glyphs.IsSmooth() ? 2 : 0)};
    const std::u16string name = Utf8ToWide(face->name);
    std::copy_n(name.begin(), std::min(name.size(), measures.face.size() - 1), measures.face.begin());
    return measures;
}

// Returns the glyph's coverage with 1 or 8 bits per pixel, in rows of `pitch` bytes.
static Bytes PackCoverage(const platform::GlyphPicture& picture, int bits, size_t pitch) {
    Bytes bitmap(pitch * size_t(picture.height));
    for (size_t i = 0; i < picture.coverage.size(); ++i) {
        const size_t x = i % size_t(picture.width), y = i / size_t(picture.width);
        bitmap[y * pitch + x * size_t(bits) / 8] |= uint8_t(bits == 8             ? picture.coverage[i]
                                                            : picture.coverage[i] ? 0x80 >> x % 8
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
    std::vector<LetterRecord> letters;
    for (const char32_t code : codes) {
        platform::GlyphPicture picture;
        if (!glyphs.Render(code, 0, picture)) continue;
        const int bits = BitsOfDepth[measures.depth];
        const size_t pitch = (size_t(picture.width) * size_t(bits) + 7) / 8;
        const Bytes bitmap = PackCoverage(picture, bits, pitch);
        const Bytes packed = Pack(bitmap);
        const bool isPacked = packed.size() < bitmap.size();
        letters.push_back({.code = code,
                           .isPacked = isPacked,
                           .x = int16_t(picture.left),
                           .y = int16_t(picture.top),
                           .advance = int16_t(picture.advance),
                           .width = uint16_t(picture.width),
                           .height = uint16_t(picture.height),
                           .place = uint32_t(bitmaps.size()),
                           .pitch = uint32_t(pitch)});
        const Bytes& shorter = isPacked ? packed : bitmap;
        bitmaps.insert(bitmaps.end(), shorter.begin(), shorter.end());
        head.largestBitmap = std::max(head.largestBitmap, uint32_t(bitmap.size()));
        head.wideLetters += code > 0xFFFF;
    }
    std::vector<Pair> pairs;
    for (const LetterRecord& first : letters)
        for (const LetterRecord& second : letters)
            if (const int pixels = glyphs.Kerning(first.code, second.code))
                pairs.push_back({first.code, second.code, pixels});

    Writing table;
    measures.pairs = uint32_t(pairs.size());
    Fields(table, measures, head.version);
    for (LetterRecord& letter : letters) Fields(table, letter);
    for (Pair& pair : pairs) Fields(table, pair);
    if (table.bytes.size() > LargestTable || bitmaps.size() > UINT32_MAX / 2)
        return Fault{"Too many characters for a bitmap font"};
    const Bytes packed = Pack(table.bytes);
    head.bitmaps = uint32_t(HeadSize + packed.size());
    head.letters = uint32_t(letters.size());
    Writing file;
    Fields(file, head);
    file.bytes.insert(file.bytes.end(), packed.begin(), packed.end());
    file.bytes.insert(file.bytes.end(), bitmaps.begin(), bitmaps.end());
    const auto bytes = std::as_bytes(std::span(file.bytes));
    return std::vector(bytes.begin(), bytes.end());
}

}  // namespace library
