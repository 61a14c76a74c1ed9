#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>

#include "platform/media/ffmpeg.h"
#include "platform/media/parts.h"

namespace platform {
namespace {

constexpr double HighestRate = 1000;  // pictures a second; what is above is no rate but damage

// Times and lengths are the file's own words, and some are absurd.
int64_t ToWhole(double value) {
    constexpr double Most = 1e15;
    return value > -Most ? int64_t(std::min(value, Most)) : int64_t(-Most);
}

class FfmpegMovie final : public MovieDecoder {
public:
    bool Open(ByteSource& source) {
        if (!track.Open(source, AVMEDIA_TYPE_VIDEO)) return false;
        const AVStream& stream = *track.stream;
        width = track.codec->width;
        height = track.codec->height;
        if (width <= 0 || height <= 0) return false;
        rate = av_q2d(av_guess_frame_rate(track.file, track.stream, nullptr));
        if (!(rate > 0 && rate <= HighestRate)) rate = 60;
        if (track.file->start_time != AV_NOPTS_VALUE) start = double(track.file->start_time) / AV_TIME_BASE;
        const int64_t late = stream.start_time;
        int64_t last = -1;  // picture: some may stand longer than others
        frames = std::max<int64_t>(ToWhole(double(stream.duration) * av_q2d(stream.time_base) * rate + 0.5), 1);
        // Some kinds of file don't say how long they are, and a guess would cut off the end.
        if (stream.duration <= 0 || track.file->duration_estimation_method != AVFMT_DURATION_FROM_STREAM) {
            for (frames = 0; track.ReadPacket(); ++frames)
                if (const int64_t time = track.packet->pts; time != AV_NOPTS_VALUE)
                    last = std::max(last, NumberOf(time));
            if (!Seek(0) && !track.Open(source, AVMEDIA_TYPE_VIDEO)) return false;
        }
        // The pictures may begin after the sound.
        if (frames > 0 && late != AV_NOPTS_VALUE) frames += NumberOf(late);
        frames = std::max(frames, last + 1);
        isTheora = track.codec->codec_id == AV_CODEC_ID_THEORA;
        return frames > 0;
    }

    bool Read(MovieFrame& picture) override {
        // On the way to a place that was sought, pictures are only decoded. The last one of all serves every place
        // after it.
        while (true) {
            if (!track.Decode([this] { return track.ReadPacket() ? track.packet.get() : nullptr; })) {
                if (!passed->buf[0]) return false;
                av_frame_move_ref(track.frame.get(), passed.get());
                number = wanted;
                break;
            }
            // Pictures come in order: a time that is none, or goes back, is wrong.
            const int64_t time = track.frame->best_effort_timestamp;
            number = time > latest ? NumberOf(time) : number + 1;
            latest = std::max(latest, time);
            if (number >= wanted) break;
            av_frame_unref(passed.get());
            av_frame_move_ref(passed.get(), track.frame.get());
        }
        av_frame_unref(passed.get());
        wanted = number + 1;
        picture.number = number;
        return Convert(*track.frame, picture);
    }

    bool Seek(int64_t frame) override {
        // MPEG files don't list their key frames: the one before the wanted picture comes along within two seconds.
        const std::string_view kind = track.file->iformat->name;
        const double early = kind == "mpeg" || kind == "mpegts" ? 2 : 0;
        const int64_t time = ToWhole((start + double(frame) / rate - early) / av_q2d(track.stream->time_base));
        if (av_seek_frame(track.file, track.stream->index, time, AVSEEK_FLAG_BACKWARD) < 0) return false;
        avcodec_flush_buffers(track.codec.get());
        av_frame_unref(passed.get());
        number = frame - 1;
        latest = AV_NOPTS_VALUE;
        wanted = frame;
        return true;
    }

private:
    int64_t NumberOf(int64_t time) const {
        // A quarter of a frame early is still in time.
        return ToWhole(std::floor((double(time) * av_q2d(track.stream->time_base) - start) * rate + 0.25));
    }

    bool Convert(const AVFrame& frame, MovieFrame& picture) {
        const Form form = {frame.width, frame.height, frame.format, frame.color_range == AVCOL_RANGE_JPEG};
        if (!scaler || form != scalerFrom) {
            scalerFrom = form;
            scaler.reset(sws_alloc_context());
            const std::pair<const char*, int64_t> options[] = {{"srcw", form.width},
                                                               {"srch", form.height},
                                                               {"src_format", form.format},
                                                               {"src_range", form.fullRange},
                                                               {"dstw", width},
                                                               {"dsth", height},
                                                               {"dst_format", AV_PIX_FMT_NV12},
                                                               {"sws_flags", SWS_BILINEAR}};
            for (const auto& [name, value] : options) av_opt_set_int(scaler.get(), name, value, 0);
            if (sws_init_context(scaler.get(), nullptr, nullptr) < 0) scaler.reset();
        }
        if (!scaler) return false;
        picture.bt709 =
            frame.colorspace == AVCOL_SPC_BT709 || (frame.colorspace == AVCOL_SPC_UNSPECIFIED && frame.height >= 720);
        picture.pitch = (width + 63) / 64 * 64;
        picture.luma.resize(size_t(picture.pitch) * size_t(height));
        picture.chroma.resize(size_t(picture.pitch) * size_t((height + 1) / 2));
        uint8_t* const planes[] = {picture.luma.data(), picture.chroma.data()};
        const int pitches[] = {picture.pitch, picture.pitch};
        return sws_scale(scaler.get(), frame.data, frame.linesize, 0, frame.height, planes, pitches) > 0;
    }

    struct Form {
        int width = 0, height = 0, format = -1;
        bool fullRange = false;  // brightness runs from 0 to 255 in place of 16 to 235
        bool operator==(const Form&) const = default;
    };

    Track track;
    Scaler scaler;
    Form scalerFrom;
    Frame passed{av_frame_alloc()};   // the last picture before the wanted one
    double start = 0;                 // seconds at which the file's time begins
    int64_t number = -1;              // of the picture that was read last
    int64_t latest = AV_NOPTS_VALUE;  // highest time since the last seek
    int64_t wanted = 0;               // no picture before this one is given out
};

}  // namespace

std::unique_ptr<MovieDecoder> OpenMovie(ByteSource& source) {
    auto movie = std::make_unique<FfmpegMovie>();
    return movie->Open(source) ? std::move(movie) : nullptr;
}

}  // namespace platform
