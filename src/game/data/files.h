// Data files: a header of 16 bytes, then one record, scrambled and with a check sum. A file is read whole, checked, and
// only then handed out; it is written to a temporary name, then renamed.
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

// Why a file can't be used; "%s" is its path.
struct FileTexts {
    Text missing = "Cannot find data file %s";
    Text damaged = "The file %s may have been altered or damaged.\nIt was not loaded.";
    Text record = damaged;  // a file of this kind, but its content is none
};

// Brings the texts of a file or save into today's form: UTF-8, and tokens that tell their length. Null when they have
// it.
using TextDecoder = std::string (*)(std::string, int characterSet);
TextDecoder FindTextDecoder(int version, bool isUtf8);

// The clear body of a data file.
struct FileBody {
    std::vector<std::byte> file;     // header and body
    std::span<const uint8_t> bytes;  // the body in it
    int version = FormatVersion;
    TextDecoder decode = nullptr;
};
bool BeginsLikeDataFile(std::span<const std::byte> file);
platform::Result<FileBody> ReadFileBody(std::string_view path, char kind, const FileTexts& texts = {});
std::optional<FileBody> PeekFileBody(std::string_view path, char kind);
bool WriteFileBody(std::string_view path, char kind, std::span<const uint8_t> bytes);

// A file whose check sum is wrong gets the name "....broken" and can't be played. In test play an editor may be writing
// it at this moment: it then keeps its name.
void SetKeepDamagedFiles(bool keep);

// Records that can break a rule have a Valid of their own beside them.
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
    if (!reader.Ok() || reader.Left() || !Valid(*record)) record.reset();
    return record;
}

template <class T>
platform::Result<T> LoadRecord(std::string_view path, char kind, int characterSet, const FileTexts& texts = {}) {
    const auto body = ReadFileBody(path, kind, texts);
    if (!body) return body.Why();
    if (auto record = ReadRecord<T>(*body, characterSet)) return *std::move(record);
    return platform::Fault{Say<std::string_view>(texts.record, path)};
}

// For a look before anybody needs the file, on any thread: a damaged one is none, and stays as it is.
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
