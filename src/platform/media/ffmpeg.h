// FFmpeg's objects as values that free themselves, and a file opened through a ByteSource.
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

// One track of a file, and the decoder for it.
class Track {
public:
    // `whole`: also what the file says to cut away or to play later. A track may be opened again.
    bool Open(ByteSource& source, AVMediaType type, bool whole = false);
    ~Track() { Close(); }
    // A new decoder, which knows nothing of what came before. 0 threads: as many as there are processors.
    bool StartCodec(int threads = 1);

    bool ReadPacket();  // into `packet`; false at the end
    // The next decoded piece, into `frame`. Packets come from `next`; it answers false when there are no more.
    template <class Next>
    bool Decode(Next next) {
        while (true) {
            const int result = avcodec_receive_frame(codec.get(), frame.get());
            if (result >= 0) return true;
            if (result != AVERROR(EAGAIN)) return false;
            const AVPacket* from = next();
            // A damaged packet is left out, as a player would.
            avcodec_send_packet(codec.get(), from);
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
