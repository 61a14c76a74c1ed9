// What the tests of every layer share.
#pragma once
#include <gtest/gtest.h>

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace support {

// A folder for one test, gone with it.
class TemporaryFolder {
public:
    TemporaryFolder();
    ~TemporaryFolder();
    std::string operator/(std::string_view name) const { return path + "/" + std::string(name); }
    const std::string path;
};

void WriteText(const std::string& path, std::string_view text);
std::string ReadText(const std::string& path);

// Good files that a test makes are what the reader's fuzzer begins with: tests/fuzz/run collects them in the folder
// that GOOD_FILES names.
void KeepGoodFile(std::span<const std::byte> file);

inline std::span<const std::byte> Bytes(std::string_view text) { return std::as_bytes(std::span(text)); }

}  // namespace support
