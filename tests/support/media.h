// Creates sound and movie files for tests, using ffmpeg to encode them.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/byte_source.h"

namespace support {

// Returns a WAVE file with 16-bit samples. `chunks` is appended after the data chunk.
std::string MakeWave(int rate, int channels, std::span<const int16_t> samples, std::string_view chunks = {});

// Returns the samples of a sound that never repeats.
std::vector<int16_t> MakeMusic(int rate, int channels, double seconds);

// Runs ffmpeg through the shell, so file names with spaces must be quoted. Fails the test if ffmpeg fails.
void RunFfmpeg(const std::string& arguments);

// Encodes the samples with ffmpeg and returns the file's contents. `extension` selects the format.
std::string EncodeSound(int rate, int channels, std::span<const int16_t> samples, const std::string& extension,
                        const std::string& options = "");

class MemoryBytes final : public platform::ByteSource {
public:
    explicit MemoryBytes(std::string content) : content(std::move(content)) {}
    int64_t Tell() const override { return position; }
    void Seek(int64_t offset, int origin) override;
    size_t Read(std::span<std::byte> bytes) override;
    int64_t Size() const override { return int64_t(content.size()); }

private:
    std::string content;
    int64_t position = 0;
};

}  // namespace support
