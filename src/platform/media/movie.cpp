#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>

#include "platform/media/ffmpeg.h"
#include "platform/media/parts.h"

namespace platform {
namespace {

constexpr double MaxFrameRate = 1000;  // frames per second; a higher rate indicates a corrupt file
constexpr double BeforeStart = -1;     // in seconds; decoding starts slightly before the first frame's timestamp

// Converts to an integer with clamping, because times and durations come from the file and may be absurd.
int64_t ClampToInt64(double value) {
    constexpr double Limit = 1e15;
    return value > -Limit ? int64_t(std::min(value, Limit)) : int64_t(-Limit);
}

class FfmpegMovie final : public MovieDecoder {
public:
    bool Open(ByteSource& source) {
        if (!track.Open(source, AVMEDIA_TYPE_VIDEO)) return false;
        width = track.codec->width;
        height = track.codec->height;
        if (width <= 0 || height <= 0) return false;
        rate = av_q2d(av_guess_frame_rate(track.file, track.stream, nullptr));
        if (!(rate > 0 && rate <= MaxFrameRate)) rate = 60;
        if (track.file->start_time != AV_NOPTS_VALUE) start = double(track.file->start_time) / AV_TIME_BASE;
        frames = CountFrames();
        isTheora = track.codec->codec_id == AV_CODEC_ID_THEORA;
        return frames > 0;
    }

    bool Read(MovieFrame& image) override {
        if (seekResult->buf[0]) {
            image.number = targetFrame;
            const bool converted = Convert(*seekResult, image);
            av_frame_unref(seekResult.get());
            return converted;
        }
        do {
            if (!std::exchange(hasPendingFrame, false) && !Decode()) return false;
        } while (frameNumber < targetFrame);
        image.number = targetFrame = frameNumber;
        return Convert(*track.frame, image);
    }

    bool Seek(int64_t frame) override {
        const double time = double(frame) / rate;
        // MPEG files have no key frame index, so a seek may land on a key frame after the target. There is usually a
        // key frame in the two seconds before the target, so start there.
        const std::string_view format = track.file->iformat->name;
        for (double early = format == "mpeg" || format == "mpegts" ? 2 : 0;; early = 2 * early + 2) {
            if (!SeekToKeyFrame(time - early)) return false;
            if (DecodeUpTo(frame) || early > time) return true;
        }
    }

private:
    int64_t FrameNumberAt(int64_t time) const {
        // Tolerate timestamps that are up to a quarter of a frame early.
        return ClampToInt64(std::floor((double(time) * av_q2d(track.stream->time_base) - start) * rate + 0.25));
    }

    // Returns the last frame's number plus one. Frames may be unevenly spaced and may start later than the audio.
    int64_t CountFrames() {
        const AVStream& stream = *track.stream;
        const auto toFrames = [this](double seconds) { return ClampToInt64(seconds * rate + 0.5); };
        const int64_t startFrame = stream.start_time != AV_NOPTS_VALUE ? FrameNumberAt(stream.start_time) : 0;
        int64_t length = 0;
        if (track.file->duration_estimation_method == AVFMT_DURATION_FROM_STREAM) {
            if (stream.duration > 0)
                length =
                    std::max<int64_t>(toFrames(double(stream.duration) * av_q2d(stream.time_base)), 1) + startFrame;
            // Some headers give only the duration of the whole file, or omit how long the last frames are shown. If an
            // MP4 file stores its frames out of order, FFmpeg 7 reports the shorter duration for the whole file, too.
            const double end = double(track.file->duration) / AV_TIME_BASE;
            if (length < toFrames(end) || stream.codecpar->video_delay > 0)
                length = std::max(length, ScanPackets(end).last + 1);
        }
        if (length > 0) return length;
        // Any other duration is only an estimate, and the file's timestamps may restart partway through.
        const PacketSummary all = ScanPackets(BeforeStart);
        return std::max(toFrames(all.seconds) + startFrame, all.last + 1);
    }

    struct PacketSummary {
        int64_t last = -1;   // highest frame number
        double seconds = 0;  // total duration
    };
    // Scans the packets from `time` to the end, then rewinds to the start.
    PacketSummary ScanPackets(double time) {
        PacketSummary summary;
        if (!SeekToKeyFrame(time)) return summary;
        while (track.ReadPacket()) {
            const AVPacket& packet = *track.packet;
            if (packet.pts != AV_NOPTS_VALUE && !(packet.flags & AV_PKT_FLAG_DISCARD))
                summary.last = std::max(summary.last, FrameNumberAt(packet.pts));
            summary.seconds +=
                packet.duration > 0 ? double(packet.duration) * av_q2d(track.stream->time_base) : 1 / rate;
        }
        return SeekToKeyFrame(BeforeStart) ? summary : PacketSummary();
    }

    // Seeks to the last key frame before `time`, in seconds from the start of the movie.
    bool SeekToKeyFrame(double time) {
        const int64_t position = ClampToInt64((start + time) / av_q2d(track.stream->time_base));
        const int index = track.stream->index;
        // Some formats fail to seek before their first key frame. In that case, seek forward to it.
        if (av_seek_frame(track.file, index, position, AVSEEK_FLAG_BACKWARD) < 0 &&
            av_seek_frame(track.file, index, position, 0) < 0)
            return false;
        avcodec_flush_buffers(track.codec.get());
        latestTimestamp = AV_NOPTS_VALUE;
        return true;
    }

    // Decodes the next frame into `track.frame`.
    bool Decode() {
        // Start the decoder's threads here: they inherit their creator's priority, and Open may run at low priority.
        // Theora gets one thread: with more, FFmpeg 7 and later sometimes return frames without their chroma.
        if (!std::exchange(hasThreads, true) && !track.StartCodec(isTheora ? 1 : 0)) return false;
        if (!track.Decode([this] { return track.ReadPacket() ? track.packet.get() : nullptr; })) return false;
        // Frames arrive in order, so ignore a timestamp that is missing or goes backwards.
        const int64_t time = track.frame->best_effort_timestamp;
        frameNumber = time > latestTimestamp ? FrameNumberAt(time) : frameNumber + 1;
        latestTimestamp = std::max(latestTimestamp, time);
        return true;
    }

    // Decodes up to `frame`, whose image may have first appeared much earlier. Returns false if there is no image.
    bool DecodeUpTo(int64_t frame) {
        av_frame_unref(seekResult.get());
        targetFrame = frame;
        frameNumber = targetFrame - 1;
        hasPendingFrame = false;
        while (frameNumber < targetFrame && Decode()) {
            hasPendingFrame = frameNumber > targetFrame;
            if (!hasPendingFrame) std::swap(seekResult, track.frame);
        }
        return seekResult->buf[0];
    }

    // If a movie doesn't specify its colour space, assume the conventional one for its resolution. The scaler converts
    // RGB to BT.601.
    static bool IsBt709(const AVFrame& frame) {
        constexpr uint64_t RgbFlags = AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_PAL;
        if (av_pix_fmt_desc_get(AVPixelFormat(frame.format))->flags & RgbFlags) return false;
        if (frame.colorspace != AVCOL_SPC_UNSPECIFIED) return frame.colorspace == AVCOL_SPC_BT709;
        return frame.width >= 1280 || frame.height >= 720;
    }

    bool Convert(const AVFrame& frame, MovieFrame& image) {
        const InputFormat inputFormat = {frame.width, frame.height, frame.format,
                                         frame.color_range == AVCOL_RANGE_JPEG};
        if (!scaler || inputFormat != scalerInput) {
            scalerInput = inputFormat;
            scaler.reset(sws_alloc_context());
            const std::pair<const char*, int64_t> options[] = {{"srcw", inputFormat.width},
                                                               {"srch", inputFormat.height},
                                                               {"src_format", inputFormat.format},
                                                               {"src_range", inputFormat.fullRange},
                                                               {"dstw", width},
                                                               {"dsth", height},
                                                               {"dst_format", AV_PIX_FMT_NV12},
                                                               {"sws_flags", SWS_BILINEAR}};
            for (const auto& [name, value] : options) av_opt_set_int(scaler.get(), name, value, 0);
            if (sws_init_context(scaler.get(), nullptr, nullptr) < 0) scaler.reset();
        }
        if (!scaler) return false;
        image.bt709 = IsBt709(frame);
        image.pitch = (width + 63) / 64 * 64;
        image.luma.resize(size_t(image.pitch) * size_t(height));
        image.chroma.resize(size_t(image.pitch) * size_t((height + 1) / 2));
        uint8_t* const planes[] = {image.luma.data(), image.chroma.data()};
        const int pitches[] = {image.pitch, image.pitch};
        return sws_scale(scaler.get(), frame.data, frame.linesize, 0, frame.height, planes, pitches) > 0;
    }

    struct InputFormat {
        int width = 0, height = 0, format = -1;
        bool fullRange = false;  // luma ranges from 0 to 255 instead of 16 to 235
        bool operator==(const InputFormat&) const = default;
    };

    Track track;
    bool hasThreads = false;  // the decoder's threads start with the first frame
    Scaler scaler;
    InputFormat scalerInput;
    double start = 0;                          // the file's start time, in seconds
    int64_t frameNumber = 0;                   // number of the most recently decoded frame
    int64_t latestTimestamp = AV_NOPTS_VALUE;  // highest timestamp since the last seek
    bool hasPendingFrame = false;              // the most recently decoded frame hasn't been returned yet
    int64_t targetFrame = 0;                   // frames before this one are not returned
    Frame seekResult{av_frame_alloc()};        // after a seek, the image shown at frame `targetFrame`
};

}  // namespace

std::unique_ptr<MovieDecoder> OpenMovie(ByteSource& source) {
    auto movie = std::make_unique<FfmpegMovie>();
    return movie->Open(source) ? std::move(movie) : nullptr;
}

}  // namespace platform
