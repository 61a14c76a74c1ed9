// Helpers shared by the tests of all layers.
#pragma once
#include <gtest/gtest.h>

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace support {

// A temporary folder that is deleted, with its contents, when this object is destroyed.
class TemporaryFolder {
public:
    TemporaryFolder();
    ~TemporaryFolder();
    std::string operator/(std::string_view name) const { return path + "/" + std::string(name); }
    const std::string path;
};

void WriteText(const std::string& path, std::string_view text);
std::string ReadText(const std::string& path);

// Adds a valid file to a fuzzer's seed corpus, in the folder that tests/fuzz/run passes in the environment variable
// SEED_CORPUS. Does nothing if the variable isn't set.
void AddToSeedCorpus(std::span<const std::byte> file);

inline std::span<const std::byte> Bytes(std::string_view text) { return std::as_bytes(std::span(text)); }

}  // namespace support
