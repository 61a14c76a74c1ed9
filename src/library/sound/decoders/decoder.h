// Decodes sound files to 16-bit samples. The decoder is chosen by the file's contents. WAVE, Ogg Vorbis and Opus are
// handled here, and all other formats by the platform layer.
#pragma once
#include <algorithm>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "library/files/streams.h"
#include "library/sound/sound.h"
#include "platform/media_decoder.h"

namespace library {

// Converts a sample in the range -1 to 1 to 16 bits, clipping values outside that range.
inline int16_t ToSample(float value) {
    value *= 32768;
    return value >= -32768 ? int16_t(std::min(value, 32767.0f)) : int16_t(-32768);
}

// Converts the values of a file's "LOOPSTART=" and "LOOPLENGTH=" comments to a loop. Pass -1 for a missing value.
LoopArea MakeLoopArea(int64_t start, int64_t length, int64_t frames);

class SoundDecoder : public platform::SoundDecoder {
public:
    LoopArea loop;  // loop points stored in the file
};

// These return null if the data is in a different format. The stream must outlive the decoder.
std::unique_ptr<SoundDecoder> OpenWave(StreamSource& stream);
std::unique_ptr<SoundDecoder> OpenVorbis(StreamSource& stream);
std::unique_ptr<SoundDecoder> OpenOpus(StreamSource& stream);

// Wraps any decoder. Surround sound is downmixed to stereo: each speaker stays on its side, and the LFE is dropped.
class SoundReader {
public:
    // With `movie`, the platform layer decodes the audio track, aligned with the video. The first overload requires the
    // stream to outlive the reader; the second takes ownership of it.
    static std::optional<SoundReader> Open(StreamSource& stream, bool movie = false);
    static std::optional<SoundReader> Open(std::unique_ptr<StreamSource> stream, bool movie = false);
    explicit SoundReader(std::unique_ptr<platform::SoundDecoder> decoder, std::string_view speakers = {});

    int rate = 0;
    int channels = 0;  // 1 or 2
    int64_t frames = 0;
    double readAheadSeconds = 0;
    LoopArea loop;

    size_t Read(std::span<int16_t> samples);  // returns the number of frames read; 0 at the end
    // Reads to the end, ignoring the file's declared length. Returns nothing if that exceeds limits::DecodedSamples.
    std::optional<std::vector<int16_t>> ReadAll();
    void Seek(int64_t frame) { decoder->Seek(frame); }
    bool SetSpeed(double speed) { return decoder->SetSpeed(speed); }
    bool IsReady() { return decoder->IsReady(); }

private:
    struct Gain {
        float left = 0, right = 0;
    };
    static std::vector<Gain> GetDownmixGains(std::string_view speakers);

    std::unique_ptr<StreamSource> source;
    std::unique_ptr<platform::SoundDecoder> decoder;
    std::vector<Gain> gains;  // downmix gain of each channel, if there are more than two
    std::vector<int16_t> surroundSamples;
};

// Plays several files in sequence. Each plays once plus `repeats` more times, or forever if `repeats` is -1. All must
// have the same sample rate and number of channels.
struct ReaderPart {
    SoundReader reader;
    int repeats = 0;
};
std::unique_ptr<platform::SoundDecoder> JoinParts(std::vector<ReaderPart> parts);

}  // namespace library
