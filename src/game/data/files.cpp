#include "game/data/files.h"

#include <libdeflate.h>

#include "game/data/error_report.h"
#include "game/data/mix.h"
#include "game/data/tokens.h"
#include "game/messages/messages.h"
#include "library/files/streams.h"
#include "platform/files.h"

namespace varn {

static constexpr std::array<char, 4> Signature = {'V', 'A', 'R', 'N'};

struct DataFileHeader {
    std::array<char, 4> signature;
    char kind;
    char encoding;  // 'U' means strings are UTF-8; anything else means the game's code page
    uint16_t version;
    std::array<uint8_t, 3> seeds;
    uint8_t unused;
    uint32_t checksum;  // CRC-32 of the unscrambled body
};
static_assert(sizeof(DataFileHeader) == 16);

static bool keepCorruptFiles = false;
void SetKeepCorruptFiles(bool keep) { keepCorruptFiles = keep; }

void ScrambleFileBuffer(std::span<std::byte> bytes, std::array<uint8_t, 3> seeds) {
    const uint32_t key = uint32_t(seeds[0] | seeds[1] << 8 | seeds[2] << 16);
    if (key == 0) return;
    // Each 32-bit little-endian word i, counted from the start of `bytes`, is XORed with Mix(key + i * GoldenRatio).
    const auto scramble = [&](size_t at, size_t size) {
        uint32_t word = 0;
        std::memcpy(&word, &bytes[at], size);
        word ^= Mix(key + uint32_t(at / 4) * GoldenRatio);
        std::memcpy(&bytes[at], &word, size);
    };
    const size_t tail = bytes.size() % 4, whole = bytes.size() - tail;
    for (size_t at = 0; at < whole; at += 4) scramble(at, 4);
    if (tail) scramble(whole, tail);
}

static uint32_t Checksum(std::span<const uint8_t> bytes) { return libdeflate_crc32(0, bytes.data(), bytes.size()); }

TextDecoder FindTextDecoder(int version, bool isUtf8) {
    constexpr int firstWithLengths = 125;
    if (version >= firstWithLengths) {
        if (isUtf8) return nullptr;
        return [](std::string text, int characterSet) { return LocaleTokenTextToUtf8(text, characterSet); };
    }
    if (isUtf8) return [](std::string text, int) { return UpgradeOldTextTokens(text); };
    // Upgrade the tokens first, because the code page conversion relies on their lengths.
    return [](std::string text, int characterSet) {
        return LocaleTokenTextToUtf8(UpgradeOldTextTokens(text), characterSet);
    };
}

// Renames the file so that it is never mistaken for valid data again.
static bool RenameBroken(std::string_view path) {
    if (keepCorruptFiles || !platform::FileExists(path)) return false;
    std::string name = std::string(path) + ".broken";
    for (int tries = 0; tries <= 100; ++tries, name += 'x')
        if (platform::RenameNoReplace(path, name)) return true;
    return false;
}

// A running game can continue without a map or a ".common" file, but needs every other kind.
static bool IsRequired(char kind) { return kind != 'M' && kind != 'E'; }

bool HasDataFileSignature(std::span<const std::byte> file) {
    DataFileHeader header;
    if (file.size() < sizeof header) return false;
    std::memcpy(&header, file.data(), sizeof header);
    return header.signature == Signature;
}

enum class Error { None, Missing, Corrupt, Newer, WrongChecksum };

static Error ReadOnce(std::string_view path, char kind, FileBody& body) {
    auto file = library::LoadOptionalFile(path);
    if (!file) return Error::Missing;
    DataFileHeader header;
    if (file->size() < sizeof header) return Error::Corrupt;
    std::memcpy(&header, file->data(), sizeof header);
    if (header.signature != Signature || header.kind != kind) return Error::Corrupt;
    if (header.version > FormatVersion) return Error::Newer;
    body.file = std::move(*file);
    const auto contents = std::span(body.file).subspan(sizeof header);
    ScrambleFileBuffer(contents, header.seeds);
    body.bytes = {reinterpret_cast<const uint8_t*>(contents.data()), contents.size()};
    if (Checksum(body.bytes) != header.checksum) return Error::WrongChecksum;
    body.version = header.version;
    body.decode = FindTextDecoder(header.version, header.encoding == 'U');
    return Error::None;
}

platform::Result<FileBody> ReadFileBody(std::string_view path, char kind, const FileErrorTexts& texts) {
    FileBody body;
    Error error = ReadOnce(path, kind, body);
    if (error == Error::WrongChecksum) error = ReadOnce(path, kind, body);  // a write may have been in progress
    Text text;
    switch (error) {
        case Error::None: return body;
        case Error::Missing: text = texts.missing; break;
        case Error::Corrupt: text = texts.corrupt; break;
        case Error::Newer: text = "This file was made for a newer version of this program.\r\n\r\n %s"; break;
        case Error::WrongChecksum:
            text = FileErrorTexts().corrupt;
            if (!RenameBroken(path)) break;
            text = "The file %s may have been altered or damaged.\nIt has been renamed.";
            if (IsRequired(kind)) MakeNextFileReportFatal();
    }
    return platform::Error{Localize(text, path)};
}

std::optional<FileBody> PeekFileBody(std::string_view path, char kind) {
    FileBody body;
    if (ReadOnce(path, kind, body) != Error::None) return std::nullopt;
    return body;
}

bool WriteFileBody(std::string_view path, char kind, std::span<const uint8_t> bytes) {
    DataFileHeader header = {Signature, kind, 'U', FormatVersion, {}, 0, Checksum(bytes)};
    // The seeds are derived from the checksum, so that identical contents produce identical files.
    const uint32_t seed = header.checksum & 0xFFFFFF ? header.checksum : 1;
    header.seeds = {uint8_t(seed), uint8_t(seed >> 8), uint8_t(seed >> 16)};
    std::vector<std::byte> file(sizeof header + bytes.size());
    std::memcpy(file.data(), &header, sizeof header);
    std::ranges::copy(std::as_bytes(bytes), file.begin() + sizeof header);
    ScrambleFileBuffer(std::span(file).subspan(sizeof header), header.seeds);
    return bool(library::WriteWholeFile(path, file));
}

}  // namespace varn
