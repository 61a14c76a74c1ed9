#include "sound/decoders/decoder.h"

#include <algorithm>

namespace DoRir {

std::optional<SoundReader> SoundReader::Open(StreamSource& stream, bool movie) {
    SoundReader reader;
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
