// Data files: a 16-byte header followed by one struct, scrambled and protected by a checksum. A file is read completely
// and validated before its contents are returned. It is written under a temporary name and then renamed.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "game/data/serialization.h"
#include "game/messages/messages.h"
#include "platform/result.h"

namespace varn {

// Error messages for a file that can't be used; "%s" is its path.
struct FileErrorTexts {
    Text missing = "Cannot find data file %s";
    Text corrupt = "The file %s may have been altered or damaged.\nIt was not loaded.";
    Text record = corrupt;  // the header and checksum are valid, but the contents are not
};

// Converts a string from a data file or save to the current format: UTF-8, with length-prefixed tokens.
// FindTextDecoder returns null if no conversion is needed.
using TextDecoder = std::string (*)(std::string, int characterSet);
TextDecoder FindTextDecoder(int version, bool isUtf8);

// The unscrambled body of a data file.
struct FileBody {
    std::vector<std::byte> file;     // header and body
    std::span<const uint8_t> bytes;  // the body, within `file`
    int version = FormatVersion;
    TextDecoder decode = nullptr;
};
bool HasDataFileSignature(std::span<const std::byte> file);
platform::Result<FileBody> ReadFileBody(std::string_view path, char kind, const FileErrorTexts& texts = {});
std::optional<FileBody> PeekFileBody(std::string_view path, char kind);
bool WriteFileBody(std::string_view path, char kind, std::span<const uint8_t> bytes);

// A file with a wrong checksum normally gets the suffix ".broken", so that it isn't loaded again. Set `keep` in test
// play, where an editor may be in the middle of writing the file, to disable the renaming.
void SetKeepCorruptFiles(bool keep);

// Validates a struct after reading. Structs that have constraints declare their own overload next to their definition.
template <class T>
bool Valid(const T&) {
    return true;
}

template <class T>
std::optional<T> ReadRecord(const FileBody& body, int characterSet) {
    SaveReader reader(body.bytes, body.version);
    reader.decode = body.decode;
    reader.characterSet = characterSet;
    std::optional<T> record(std::in_place);
    reader(*record);
    if (!reader.Ok() || reader.Remaining() || !Valid(*record)) record.reset();
    return record;
}

template <class T>
platform::Result<T> LoadRecord(std::string_view path, char kind, int characterSet, const FileErrorTexts& texts = {}) {
    const auto body = ReadFileBody(path, kind, texts);
    if (!body) return body.GetError();
    if (auto record = ReadRecord<T>(*body, characterSet)) return *std::move(record);
    return platform::Error{Localize<std::string_view>(texts.record, path)};
}

// Reads a file before it is needed. Thread-safe. Returns nothing if the file is missing or corrupt; never renames it.
template <class T>
std::optional<T> PeekRecord(std::string_view path, char kind, int characterSet) {
    const auto body = PeekFileBody(path, kind);
    return body ? ReadRecord<T>(*body, characterSet) : std::nullopt;
}

template <class T>
bool SaveRecord(std::string_view path, char kind, const T& record) {
    SaveWriter writer;
    writer(record);
    return WriteFileBody(path, kind, writer.bytes);
}

}  // namespace varn
