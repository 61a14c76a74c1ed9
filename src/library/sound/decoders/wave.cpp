// Decodes RIFF WAVE and its 64-bit variant, RF64, with uncompressed samples.
#include <algorithm>
#include <bit>
#include <cstring>

#include "library/sound/decoders/decoder.h"
#include "platform/byte_reader.h"

namespace library {
namespace {

using platform::ReadLittleEndian;

enum : uint16_t { Integers = 1, Floats = 3 };

struct Format {  // layout of the "fmt " chunk
    uint16_t kind, channels;
    uint32_t rate, bytesPerSecond;
    uint16_t frameBytes, bits;
};
static_assert(sizeof(Format) == 16);

class Wave final : public SoundDecoder {
public:
    bool Open(StreamSource& source) {
        stream = &source;
        char name[12];
        if (source.Read(std::as_writable_bytes(std::span(name))) != 12 || std::memcmp(name + 8, "WAVE", 4) != 0)
            return false;
        const bool isRf64 = std::memcmp(name, "RF64", 4) == 0;
        if (!isRf64 && std::memcmp(name, "RIFF", 4) != 0) return false;

        uint64_t rf64Size = 0;
        bool hasFormat = false;
        std::byte head[8], content[60];
        while (source.Read(head) == 8) {
            uint64_t size = ReadLittleEndian<uint32_t>(head + 4);
            const int64_t at = source.Tell();
            const auto is = [&head](const char* kind) { return std::memcmp(head, kind, 4) == 0; };
            const auto read = [&](size_t bytes) {
                return size >= bytes && source.Read(std::span(content, bytes)) == bytes;
            };
            if (is("ds64") && read(16)) rf64Size = ReadLittleEndian<uint64_t>(content + 8);
            if (is("fmt ") && !hasFormat) hasFormat = read(16) && SetFormat(ReadLittleEndian<Format>(content));
            if (is("data") && !frames) {
                if (!hasFormat) return false;
                if (isRf64) size = rf64Size;
                begin = at;
                frames = int64_t(std::min(size, uint64_t(source.Size() - at)) / frameBytes);
            }
            if (is("smpl") && read(60))
                loop = {ReadLittleEndian<uint32_t>(content + 44), ReadLittleEndian<uint32_t>(content + 48)};
            if (size > uint64_t(source.Size() - at)) break;
            source.Seek(at + int64_t(size + (size & 1)), 0);
        }
        Seek(0);
        return frames > 0;
    }

    size_t Read(std::span<int16_t> samples) override {
        const size_t count = size_t(std::min(int64_t(samples.size()) / channels, frames - position));
        bytes.resize(count * frameBytes);
        const size_t got = stream->Read(bytes) / frameBytes;
        position += int64_t(got);
        const size_t width = frameBytes / size_t(channels);
        for (size_t i = 0; i < got * size_t(channels); ++i) samples[i] = toSample(&bytes[i * width]);
        return got;
    }

    void Seek(int64_t frame) override {
        position = std::clamp<int64_t>(frame, 0, frames);
        stream->Seek(begin + position * int64_t(frameBytes), 0);
    }

private:
    bool SetFormat(const Format& format) {
        static constexpr struct {
            uint16_t kind, bytes;
            int16_t (*toSample)(const std::byte*);
        } encodings[] = {
            {Integers, 1, [](const std::byte* from) { return int16_t(int(from[0]) * 257 - 32768); }},
            {Integers, 2, [](const std::byte* from) { return ReadLittleEndian<int16_t>(from); }},
            {Integers, 3, [](const std::byte* from) { return ReadLittleEndian<int16_t>(from + 1); }},
            {Integers, 4, [](const std::byte* from) { return ReadLittleEndian<int16_t>(from + 2); }},
            {Floats, 4, [](const std::byte* from) { return ToSample(ReadLittleEndian<float>(from)); }},
        };
        rate = int(format.rate);
        channels = format.channels;
        frameBytes = format.frameBytes;
        if (rate <= 0 || !channels || !frameBytes) return false;
        for (const auto& encoding : encodings)
            if (encoding.kind == format.kind && frameBytes == encoding.bytes * size_t(channels))
                toSample = encoding.toSample;
        return toSample;
    }

    StreamSource* stream = nullptr;
    int16_t (*toSample)(const std::byte*) = nullptr;
    size_t frameBytes = 0;
    int64_t begin = 0, position = 0;
    std::vector<std::byte> bytes;
};

}  // namespace

std::unique_ptr<SoundDecoder> OpenWave(StreamSource& stream) {
    auto wave = std::make_unique<Wave>();
    return wave->Open(stream) ? std::move(wave) : nullptr;
}

}  // namespace library
