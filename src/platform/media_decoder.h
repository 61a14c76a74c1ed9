// Decoders for nearly all compressed audio (MP3, AAC, WMA, FLAC, ...) and video formats (Theora, MPEG, H.264, ...).
// The Open functions return null if the data can't be decoded. A source must outlive its decoder. Only one thread at a
// time may use a decoder, but different decoders are independent.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/byte_source.h"
#include "platform/result.h"

namespace platform {

// Starts loading the codec libraries, which is slow, on another thread. Otherwise they are loaded on first use.
void PreloadDecoders();

// Returns a user-facing reason why Open returned null: the load error if `varn_media.so` is unavailable, and otherwise
// `message`, the caller's own message for an unrecognised format.
Error GetDecoderError(std::string message);

// Decodes the main audio track to 16-bit samples at its native rate. Nothing is trimmed from the start or end of a
// sound file, except the padding in the last Vorbis packet, and the length is exact, so loop points are measured from
// the first decoded sample. A movie's audio stays in sync with its video.
class SoundDecoder {
public:
    static std::unique_ptr<SoundDecoder> Open(ByteSource& source);
    virtual ~SoundDecoder() = default;

    int rate = 0;                  // frames per second
    int channels = 0;              // 1 or more, interleaved
    int64_t frames = 0;            // length
    double readAheadSeconds = 10;  // short if the output can change during playback

    virtual size_t Read(std::span<int16_t> samples) = 0;  // returns the number of frames read; 0 at the end
    virtual void Seek(int64_t frame) = 0;                 // sample-accurate; past the end there is nothing to read
    virtual bool SetSpeed(double) { return false; }  // returns true if the decoder changes speed itself, keeping pitch
    virtual bool IsReady() { return true; }          // false means no data yet, as opposed to the end of the stream
};

// A video frame in studio-range NV12: a luma plane and a half-resolution chroma plane with U and V interleaved.
struct MovieFrame {
    int64_t number = -1;  // frame number at the movie's nominal frame rate
    bool bt709 = false;   // uses the HD colour space, BT.709, instead of BT.601
    int pitch = 0;        // bytes from one row to the next, in both planes
    std::vector<uint8_t> luma, chroma;
};

// Decodes the main video track.
class MovieDecoder {
public:
    static std::unique_ptr<MovieDecoder> Open(ByteSource& source);
    virtual ~MovieDecoder() = default;

    int width = 0, height = 0;  // in pixels; the chroma plane has (width + 1) / 2 by (height + 1) / 2 pairs
    double rate = 0;            // frames per second
    int64_t frames = 0;         // length
    bool isTheora = false;

    // Decodes the next frame, reusing the memory in `frame`. Returns false at the end.
    virtual bool Read(MovieFrame& frame) = 0;
    virtual bool Seek(int64_t frame) = 0;  // the next Read returns the image shown at this frame
};

}  // namespace platform
