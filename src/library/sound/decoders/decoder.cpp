#include "sound/decoders/decoder.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>

namespace DoRir {

namespace {

// The number after the last comment of that name; -1 without one.
int64_t FindNumber(std::string_view bytes, std::string_view name) {
    const size_t at = bytes.rfind(name);
    if (at == bytes.npos) return -1;
    std::string_view digits = bytes.substr(at + name.size());
    // In most files the length of a comment stands before it. That of the next one may look like more digits.
    if (uint32_t length = 0; at >= sizeof length) {
        std::memcpy(&length, &bytes[at - sizeof length], sizeof length);
        if (length >= name.size()) digits = digits.substr(0, length - name.size());
    }
    int64_t number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return number;
}

}  // namespace

LoopArea MakeLoopArea(int64_t start, int64_t length, int64_t frames) {
    if (start < 0 && length <= 0) return {};
    start = std::clamp<int64_t>(start, 0, frames);
    return {start, length > 0 ? start + std::min(length, frames) : frames};
}

std::optional<SoundReader> SoundReader::Open(StreamSource& stream, bool movie) {
    SoundReader reader;
    std::array<char, 1000> beginning;
    stream.Seek(0, 0);
    const std::string_view comments(beginning.data(), stream.Read(std::as_writable_bytes(std::span(beginning))));
    for (const auto open : {OpenWave, OpenVorbis, OpenOpus}) {
        if (movie || reader.decoder) break;
        stream.Seek(0, 0);
        if (auto decoder = open(stream)) {
            reader.loop = decoder->loop;
            reader.decoder = std::move(decoder);
        }
    }
    if (!reader.decoder) reader.decoder = platform::SoundDecoder::Open(stream);
    constexpr int HighestRate = 384000;  // a damaged file may ask for a lot of memory
    if (!reader.decoder || reader.decoder->rate > HighestRate) return std::nullopt;
    reader.rate = reader.decoder->rate;
    reader.channels = std::min(reader.decoder->channels, 2);
    reader.frames = reader.decoder->frames;
    if (reader.loop.start < 0)
        reader.loop =
            MakeLoopArea(FindNumber(comments, "LOOPSTART="), FindNumber(comments, "LOOPLENGTH="), reader.frames);
    return reader;
}

size_t SoundReader::Read(std::span<int16_t> samples) {
    if (decoder->channels == channels) return decoder->Read(samples);
    const auto all = size_t(decoder->channels);
    wide.resize(samples.size() / 2 * all);
    const size_t count = decoder->Read(wide);
    for (size_t i = 0; i < count; ++i) std::copy_n(&wide[i * all], 2, &samples[i * 2]);
    return count;
}

std::vector<int16_t> SoundReader::ReadAll() {
    std::vector<int16_t> samples(size_t(frames * channels));
    samples.resize(Read(samples) * size_t(channels));
    return samples;
}

}  // namespace DoRir
