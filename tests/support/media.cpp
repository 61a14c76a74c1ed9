#include "tests/support/media.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "tests/support/support.h"

namespace support {

std::string MakeWave(int rate, int channels, std::span<const int16_t> samples, std::string_view chunks) {
    std::string file;
    const auto writeNumber = [&file](uint32_t value, int bytes) {
        for (; bytes--; value >>= 8) file += char(value & 0xFF);
    };
    const auto size = uint32_t(samples.size_bytes());
    file += "RIFF";
    writeNumber(36 + size + uint32_t(chunks.size()), 4);
    file += "WAVEfmt ";
    writeNumber(16, 4), writeNumber(1, 2), writeNumber(uint32_t(channels), 2), writeNumber(uint32_t(rate), 4);
    writeNumber(uint32_t(rate * channels * 2), 4), writeNumber(uint32_t(channels * 2), 2), writeNumber(16, 2);
    file += "data";
    writeNumber(size, 4);
    file.append(reinterpret_cast<const char*>(samples.data()), size);
    file += chunks;
    return file;
}

std::vector<int16_t> MakeMusic(int rate, int channels, double seconds) {
    std::vector<int16_t> samples(size_t(rate * seconds) * size_t(channels));
    for (size_t i = 0; i < samples.size(); ++i) {
        const double time = double(i / size_t(channels)) / rate, channel = double(i % size_t(channels));
        samples[i] =
            int16_t(9000 * std::sin(time * (1500 + 400 * channel + 300 * time)) + 4000 * std::sin(time * 9000));
    }
    return samples;
}

void RunFfmpeg(const std::string& arguments) {
    ASSERT_EQ(std::system(("ffmpeg -nostdin -v error -y " + arguments).c_str()), 0) << arguments;
}

std::string EncodeSound(int rate, int channels, std::span<const int16_t> samples, const std::string& extension,
                        const std::string& options) {
    const TemporaryFolder folder;
    WriteText(folder / "in.wav", MakeWave(rate, channels, samples));
    RunFfmpeg("-i " + folder / "in.wav" + " " + options + " " + folder / ("out" + extension));
    const std::string file = ReadText(folder / ("out" + extension));
    AddToSeedCorpus(Bytes(file));
    return file;
}

void MemoryBytes::Seek(int64_t offset, int origin) {
    const int64_t base = origin == 0 ? 0 : origin == 1 ? position : Size();
    position = std::clamp<int64_t>(base + offset, 0, Size());
}

size_t MemoryBytes::Read(std::span<std::byte> bytes) {
    const size_t count = std::min(bytes.size(), size_t(Size() - position));
    std::memcpy(bytes.data(), content.data() + position, count);
    position += int64_t(count);
    return count;
}

}  // namespace support
