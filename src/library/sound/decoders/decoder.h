// Sound files as 16-bit samples. The decoder is chosen by content: WAVE, Ogg Vorbis and Opus are read here, all else by
// the platform.
#pragma once
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "files/streams.h"
#include "platform/media_decoder.h"

namespace library {

struct LoopArea {  // in frames; -1: not given
    int64_t start = -1, end = -1;
};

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
    // Of a movie the platform reads the sound track, in time with the picture.
    static std::optional<SoundReader> Open(StreamSource& stream, bool movie = false);

    int rate = 0;
    int channels = 0;  // 1 or 2
    int64_t frames = 0;
    LoopArea loop;

    size_t Read(std::span<int16_t> samples);  // frames read; less than asked only at the end
    // All that comes, whatever length the file claims; nothing when it is more than limits::DecodedSamples.
    std::optional<std::vector<int16_t>> ReadAll();
    void Seek(int64_t frame) { decoder->Seek(frame); }

private:
    struct Gain {
        float left = 0, right = 0;
    };
    static std::vector<Gain> Mix(std::string_view speakers);

    std::unique_ptr<platform::SoundDecoder> decoder;
    std::vector<Gain> gains;  // of each channel, when there are more than two
    std::vector<int16_t> wide;
};

}  // namespace library
