// Compressed sound and movies of nearly every kind: MP3, AAC, WMA, FLAC ...; Theora, MPEG, H.264 ...
// Null means that nothing here can read the bytes. The source must outlive its decoder. One thread at a time may use a
// decoder; different ones are independent.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/byte_source.h"
#include "platform/result.h"

namespace platform {

// The libraries behind the decoders take long to load. This begins it, on another thread; else the first use does it.
void LoadDecoders();

// Why a decoder is null, for people: nothing knows such bytes, which the caller says in words of its own, or
// `varn_media.so` can't be loaded.
Fault WhyUnread(std::string words);

// The first sound track, as 16-bit samples at its own rate. Nothing is trimmed at the start or end of a sound file, but
// for what fills up the last packet of a Vorbis one, and the length is exact: loop points count from the first decoded
// sample. The sound of a movie keeps to its picture.
class SoundDecoder {
public:
    static std::unique_ptr<SoundDecoder> Open(ByteSource& source);
    virtual ~SoundDecoder() = default;

    int rate = 0;        // frames a second
    int channels = 0;    // 1 or more, interleaved
    int64_t frames = 0;  // length
    double lead = 10;    // seconds that may be decoded ahead; short for what can change meanwhile

    virtual size_t Read(std::span<int16_t> samples) = 0;  // frames read; none at the end
    virtual void Seek(int64_t frame) = 0;                 // exact; beyond the end there is nothing to read
    virtual bool SetSpeed(double) { return false; }  // true: it plays faster or slower by itself and keeps its pitch
    virtual bool IsReady() { return true; }          // false: nothing to read yet, which is not the end
};

// A picture as a plane of brightness and one of colour at half the size, U and V side by side; studio range.
struct MovieFrame {
    int64_t number = -1;  // place in the movie at its steady rate
    bool bt709 = false;   // colours are coded as in HD films, in place of BT.601
    int pitch = 0;        // bytes from one row to the next, in both planes
    std::vector<uint8_t> luma, chroma;
};

// The first video track.
class MovieDecoder {
public:
    static std::unique_ptr<MovieDecoder> Open(ByteSource& source);
    virtual ~MovieDecoder() = default;

    int width = 0, height = 0;  // pixels; the colour plane has (width + 1) / 2 by (height + 1) / 2 pairs
    double rate = 0;            // frames a second
    int64_t frames = 0;         // length
    bool isTheora = false;

    // The next picture, into the memory that the frame brings; false at the end.
    virtual bool Read(MovieFrame& frame) = 0;
    virtual bool Seek(int64_t frame) = 0;  // the next read gives the picture that shows at this frame
};

}  // namespace platform
