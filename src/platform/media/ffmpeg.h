// RAII wrappers for FFmpeg objects, and a track that reads a file through a ByteSource.
#pragma once
extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

#include <memory>

#include "platform/byte_source.h"

namespace platform {

template <auto Free>  // Free takes the address of a pointer
struct FreeByAddress {
    void operator()(auto* object) const { Free(&object); }
};
struct FreeScaler {
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
};
using Packet = std::unique_ptr<AVPacket, FreeByAddress<av_packet_free>>;
using Frame = std::unique_ptr<AVFrame, FreeByAddress<av_frame_free>>;
using Codec = std::unique_ptr<AVCodecContext, FreeByAddress<avcodec_free_context>>;
using Resampler = std::unique_ptr<SwrContext, FreeByAddress<swr_free>>;
using Scaler = std::unique_ptr<SwsContext, FreeScaler>;

// One track of a file and its decoder.
class Track {
public:
    // A file's edit list trims or delays the track. A track can be opened again.
    bool Open(ByteSource& source, AVMediaType type, bool ignoreEditList = false);
    ~Track() { Close(); }
    // Creates a fresh decoder with no previous state. If `threads` is 0, the count is based on the number of CPUs.
    bool StartCodec(int threads = 1);

    bool ReadPacket();  // reads into `packet`; returns false at the end
    // Decodes the next frame into `frame`. `next` supplies the packets and returns null when there are no more.
    template <class Next>
    bool Decode(Next next) {
        while (true) {
            const int result = avcodec_receive_frame(codec.get(), frame.get());
            if (result >= 0) return true;
            if (result != AVERROR(EAGAIN)) return false;
            const AVPacket* nextPacket = next();
            // Corrupt packets are skipped, as in a media player.
            avcodec_send_packet(codec.get(), nextPacket);
        }
    }

    AVFormatContext* file = nullptr;
    AVStream* stream = nullptr;
    Codec codec;
    Packet packet{av_packet_alloc()};
    Frame frame{av_frame_alloc()};

private:
    void Close();

    AVIOContext* reader = nullptr;
};

}  // namespace platform
