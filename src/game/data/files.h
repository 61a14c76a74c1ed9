// Data files: a header of 16 bytes, then one record, scrambled and with a check sum. A file is read whole, checked, and
// only then handed out; it is written to a temporary name and renamed.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data/archive.h"

namespace varn {

enum class FileFault {
    None,
    Missing,
    Foreign,  // not a data file of this kind
    Newer,    // made for a newer program
    Damaged,
    Reported,  // damaged, and the player has been told: nothing more to say
};

// The clear body of a data file.
struct FileBody {
    FileFault fault = FileFault::None;
    int version = FormatVersion;
    bool utf8 = true;
    std::vector<uint8_t> bytes;
};
FileBody ReadFileBody(std::string_view path, char kind);
std::vector<uint8_t> EncodeFileBody(char kind, const std::vector<uint8_t>& body);
SaveReader ReadBody(const FileBody& body);  // decodes the texts of files that are not in UTF-8

// In test play an editor may be writing a file at this moment: damaged files then keep their names.
void SetKeepDamagedFiles(bool keep);

// A record counts only if it is valid. Records that can break a rule have a Valid of their own.
template <class T>
bool Valid(const T&) {
    return true;
}

template <class T>
std::optional<T> LoadRecord(std::string_view path, char kind, FileFault* fault = nullptr) {
    const FileBody body = ReadFileBody(path, kind);
    FileFault found = body.fault;
    std::optional<T> record;
    if (found == FileFault::None) {
        SaveReader reader = ReadBody(body);
        reader(record.emplace());
        if (!reader.good || !reader.rest.empty() || !Valid(*record)) {
            record.reset();
            found = FileFault::Damaged;
        }
    }
    if (fault) *fault = found;
    return record;
}

bool WriteFileBytes(std::string_view path, const std::vector<uint8_t>& bytes);

template <class T>
bool SaveRecord(std::string_view path, char kind, const T& record) {
    SaveWriter writer;
    writer(record);
    return WriteFileBytes(path, EncodeFileBody(kind, writer.bytes));
}

}  // namespace varn
