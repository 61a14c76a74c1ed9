// Data files: a header of 16 bytes, then one record, scrambled and with a check sum. A file is read whole, checked, and
// only then handed out; it is written to a temporary name, then renamed.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data/archive.h"
#include "messages/messages.h"

namespace varn {

// What the player is told when a file can't be used; "%s" is its path. Empty texts say nothing.
struct FileTexts {
    Text caption;
    Text missing;
    Text damaged;
    Text record = damaged;  // a file of this kind, but its content is none
};

// Brings the texts of a file or save into today's form: UTF-8, and tokens that tell their length. Null when they have
// it.
using TextDecoder = std::string (*)(std::string);
TextDecoder FindTextDecoder(int version, bool isUtf8);

// The clear body of a data file.
struct FileBody {
    std::vector<std::byte> file;     // header and body
    std::span<const uint8_t> bytes;  // the body in it
    int version = FormatVersion;
    TextDecoder decode = nullptr;
};
bool BeginsLikeDataFile(std::span<const std::byte> file);
std::optional<FileBody> ReadFileBody(std::string_view path, char kind, const FileTexts& texts);
bool WriteFileBody(std::string_view path, char kind, std::span<const uint8_t> bytes);
void ReportFileText(std::string_view path, const FileTexts& texts, Text text);

// A file whose check sum is wrong gets the name "....broken" and can't be played. In test play an editor may be writing
// it at this moment: it then keeps its name.
void SetKeepDamagedFiles(bool keep);

// Records that can break a rule have a Valid of their own beside them.
template <class T>
bool Valid(const T&) {
    return true;
}

template <class T>
std::optional<T> LoadRecord(std::string_view path, char kind, const FileTexts& texts = {}) {
    const auto body = ReadFileBody(path, kind, texts);
    if (!body) return {};
    SaveReader reader(body->bytes, body->version);
    reader.decode = body->decode;
    std::optional<T> record(std::in_place);
    reader(*record);
    if (reader.good && reader.rest.empty() && Valid(*record)) return record;
    ReportFileText(path, texts, texts.record);
    return {};
}

template <class T>
bool SaveRecord(std::string_view path, char kind, const T& record) {
    SaveWriter writer;
    writer(record);
    return WriteFileBody(path, kind, writer.bytes);
}

}  // namespace varn
