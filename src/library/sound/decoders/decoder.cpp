#include "library/sound/decoders/decoder.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>

#include "library/core/limits.h"
#include "platform/byte_reader.h"

namespace library {

namespace {

// Returns the number in the last comment with this name, or -1 if there is none.
int64_t FindNumber(std::string_view bytes, std::string_view name) {
    const size_t at = bytes.rfind(name);
    if (at == bytes.npos) return -1;
    std::string_view digits = bytes.substr(at + name.size());
    // Most files prefix each comment with its length. Use it, because the next comment's length may look like digits.
    if (at >= sizeof(uint32_t)) {
        const auto length = platform::ReadLittleEndian(&bytes[at - sizeof(uint32_t)]);
        if (length >= name.size()) digits = digits.substr(0, length - name.size());
    }
    int64_t number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return number;
}

// Speaker layouts for 3 to 8 channels, in file order. L, R and C are front left, right and centre; l and r are side or
// rear left and right; c is rear centre; - is the low-frequency (LFE) channel.
using Speakers = std::array<std::string_view, 6>;
constexpr Speakers WaveSpeakers = {"LRC", "LRlr", "LRClr", "LRC-lr", "LRC-clr", "LRC-lrlr"};
constexpr Speakers OggSpeakers = {"LCR", "LRlr", "LCRlr", "LCRlr-", "LCRlrc-", "LCRlrlr-"};

}  // namespace

LoopArea MakeLoopArea(int64_t start, int64_t length, int64_t frames) {
    if (start < 0 && length <= 0) return {};
    start = std::clamp<int64_t>(start, 0, frames);
    return {start, length > 0 ? start + std::min(length, frames) : frames};
}

SoundReader::SoundReader(std::unique_ptr<platform::SoundDecoder> opened, std::string_view speakers)
    : decoder(std::move(opened)) {
    rate = decoder->rate;
    channels = std::min(decoder->channels, 2);
    frames = std::clamp<int64_t>(decoder->frames, 0, limits::SoundFrames);
    readAheadSeconds = decoder->readAheadSeconds;
    if (!speakers.empty()) gains = GetDownmixGains(speakers);
}

std::optional<SoundReader> SoundReader::Open(StreamSource& stream, bool movie) {
    std::optional<SoundReader> reader;
    std::array<char, 1000> beginning;
    stream.Seek(0, 0);
    const std::string_view comments(beginning.data(), stream.Read(std::as_writable_bytes(std::span(beginning))));
    for (const auto& [open, speakers] :
         {std::pair{&OpenWave, WaveSpeakers}, {OpenVorbis, OggSpeakers}, {OpenOpus, OggSpeakers}}) {
        if (movie || reader) break;
        stream.Seek(0, 0);
        if (auto decoder = open(stream)) {
            const LoopArea loop = decoder->loop;
            const int layoutIndex = decoder->channels - 3;
            const auto layout = layoutIndex < 0                         ? ""
                                : size_t(layoutIndex) < speakers.size() ? speakers[size_t(layoutIndex)]
                                                                        : "LR";
            reader.emplace(std::move(decoder), layout).loop = loop;
        }
    }
    if (!reader)
        if (auto decoder = platform::SoundDecoder::Open(stream)) reader.emplace(std::move(decoder));
    if (!reader || reader->rate > limits::SoundRate) return std::nullopt;
    if (reader->loop.start < 0)
        reader->loop =
            MakeLoopArea(FindNumber(comments, "LOOPSTART="), FindNumber(comments, "LOOPLENGTH="), reader->frames);
    return reader;
}

std::optional<SoundReader> SoundReader::Open(std::unique_ptr<StreamSource> stream, bool movie) {
    auto reader = Open(*stream, movie);
    if (reader) reader->source = std::move(stream);
    return reader;
}

// Returns the downmix gains, all scaled by the same factor so that the sum can't clip.
std::vector<SoundReader::Gain> SoundReader::GetDownmixGains(std::string_view speakers) {
    constexpr float Minus3Db = 0.70710678f;  // for the centre and surround channels
    std::vector<Gain> gains;
    Gain sum;
    for (const char speaker : speakers) {
        const Gain gain = speaker == 'L'                     ? Gain{1, 0}
                          : speaker == 'R'                   ? Gain{0, 1}
                          : speaker == 'l'                   ? Gain{Minus3Db, 0}
                          : speaker == 'r'                   ? Gain{0, Minus3Db}
                          : speaker == 'C' || speaker == 'c' ? Gain{Minus3Db, Minus3Db}
                                                             : Gain{};
        gains.push_back(gain);
        sum = {sum.left + gain.left, sum.right + gain.right};
    }
    const float maxSum = std::max(sum.left, sum.right);
    for (Gain& gain : gains) gain = {gain.left / maxSum, gain.right / maxSum};
    return gains;
}

size_t SoundReader::Read(std::span<int16_t> samples) {
    if (gains.empty()) return decoder->Read(samples);
    const auto sourceChannels = size_t(decoder->channels);
    surroundSamples.resize(samples.size() / 2 * sourceChannels);
    const size_t count = decoder->Read(surroundSamples);
    const int16_t* from = surroundSamples.data();
    for (size_t i = 0; i < count; ++i, from += sourceChannels) {
        float left = 0, right = 0;
        for (size_t channel = 0; channel < gains.size(); ++channel) {
            left += float(from[channel]) * gains[channel].left;
            right += float(from[channel]) * gains[channel].right;
        }
        samples[i * 2] = int16_t(std::clamp(std::lround(left), -32768l, 32767l));
        samples[i * 2 + 1] = int16_t(std::clamp(std::lround(right), -32768l, 32767l));
    }
    return count;
}

std::optional<std::vector<int16_t>> SoundReader::ReadAll() {
    std::vector<int16_t> samples, part(size_t(std::clamp<int64_t>(frames, 1, 1 << 19) * channels));
    while (const size_t count = Read(part) * size_t(channels)) {
        if (samples.size() + count > size_t(limits::DecodedSamples)) return std::nullopt;
        samples.insert(samples.end(), part.begin(), part.begin() + ptrdiff_t(count));
    }
    return samples;
}

}  // namespace library
