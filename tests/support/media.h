// Sound and movie files for tests, made by ffmpeg.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/byte_source.h"

namespace support {

// A RIFF file of 16-bit samples. `chunks` stand after the data.
std::string MakeWave(int rate, int channels, std::span<const int16_t> samples, std::string_view chunks = {});

// A tune that is nowhere the same.
std::vector<int16_t> MakeMusic(int rate, int channels, double seconds);

// Runs ffmpeg; names in the arguments need quotes when they have blanks. The test fails when ffmpeg does.
void RunFfmpeg(const std::string& arguments);

// What `music` becomes as a file of the kind that the name's ending tells, by ffmpeg's options.
std::string EncodeSound(int rate, int channels, std::span<const int16_t> samples, const std::string& ending,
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
