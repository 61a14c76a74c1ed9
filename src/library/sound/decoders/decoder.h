// Sound files as 16-bit samples. The decoder is chosen by content: WAVE, Ogg Vorbis and Opus are read here, all else by
// the platform.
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

// Full scale is 1; what is louder is cut.
inline int16_t ToSample(float value) {
    value *= 32768;
    return value >= -32768 ? int16_t(std::min(value, 32767.0f)) : int16_t(-32768);
}

// From a file's comments "LOOPSTART=" and "LOOPLENGTH="; -1: there is none.
LoopArea MakeLoopArea(int64_t start, int64_t length, int64_t frames);

class SoundDecoder : public platform::SoundDecoder {
public:
    LoopArea loop;  // that the file names
};

// Null when the bytes are of another kind. The stream must outlive the decoder.
std::unique_ptr<SoundDecoder> OpenWave(StreamSource& stream);
std::unique_ptr<SoundDecoder> OpenVorbis(StreamSource& stream);
std::unique_ptr<SoundDecoder> OpenOpus(StreamSource& stream);

// Any decoder. More than two channels become two: all that is said is heard, on the side where it belongs.
class SoundReader {
public:
    // Of a movie the platform reads the sound track, in time with the picture. The stream must outlive the reader, or
    // is given to it.
    static std::optional<SoundReader> Open(StreamSource& stream, bool movie = false);
    static std::optional<SoundReader> Open(std::unique_ptr<StreamSource> stream, bool movie = false);
    explicit SoundReader(std::unique_ptr<platform::SoundDecoder> decoder, std::string_view speakers = {});

    int rate = 0;
    int channels = 0;  // 1 or 2
    int64_t frames = 0;
    double lead = 0;  // seconds that may be decoded ahead
    LoopArea loop;

    size_t Read(std::span<int16_t> samples);  // frames read; none at the end
    // All that comes, whatever length the file claims; nothing when it is more than limits::DecodedSamples.
    std::optional<std::vector<int16_t>> ReadAll();
    void Seek(int64_t frame) { decoder->Seek(frame); }
    bool SetSpeed(double speed) { return decoder->SetSpeed(speed); }
    bool IsReady() { return decoder->IsReady(); }

private:
    struct Gain {
        float left = 0, right = 0;
    };
    static std::vector<Gain> Mix(std::string_view speakers);

    std::unique_ptr<StreamSource> source;
    std::unique_ptr<platform::SoundDecoder> decoder;
    std::vector<Gain> gains;  // of each channel, when there are more than two
    std::vector<int16_t> wide;
};

// Several files, one after the other: each once, and `repeats` further times, -1 without end. All have the same rate
// and channels.
struct ReaderPart {
    SoundReader reader;
    int repeats = 0;
};
std::unique_ptr<platform::SoundDecoder> JoinParts(std::vector<ReaderPart> parts);

}  // namespace library
