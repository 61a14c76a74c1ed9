#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/media/ffmpeg.h"
#include "platform/media/parts.h"

namespace platform {
namespace {

// The number of preceding packets that a decoder needs in order to decode a position exactly.
constexpr size_t PreRollPackets = 24;

// Clamps a time so that sums can't overflow. Times come from the file and may be absurd.
int64_t ClampTime(int64_t time) {
    constexpr int64_t Limit = int64_t{1} << 56;
    return std::clamp(time, -Limit, Limit);
}

// The packets of an audio track, in order. Each packet's timestamp is the number of its first sample frame.
struct PacketSource {
    int64_t frames = 0;  // length
    // After a seek, the packet at this time may lack data from the previous one.
    int64_t incompletePts = AV_NOPTS_VALUE;
    virtual ~PacketSource() = default;
    virtual AVPacket* Next() = 0;          // returns null at the end
    virtual void Seek(int64_t frame) = 0;  // seeks to a packet from which the decoder can reach `frame`
};

// Streams packets from the file and positions them by its timestamps. Used for movies and long FLAC files.
class StreamedPackets final : public PacketSource {
public:
    StreamedPackets(Track& opened, int rate)
        : track(opened), timeBase(opened.stream->time_base), frameTimeBase{1, rate} {
        if (track.file->start_time != AV_NOPTS_VALUE)
            start = ClampTime(av_rescale_q(track.file->start_time, AV_TIME_BASE_Q, timeBase));
        const int64_t begin = track.stream->start_time, length = ClampTime(track.stream->duration);
        frames = length > 0 ? ToFrame((begin == AV_NOPTS_VALUE ? start : ClampTime(begin)) + length)
                            : av_rescale_q(std::max<int64_t>(track.file->duration, 0), AV_TIME_BASE_Q, frameTimeBase);
        track.codec->pkt_timebase = frameTimeBase;
    }

    AVPacket* Next() override {
        if (!track.ReadPacket()) return nullptr;
        AVPacket* packet = track.packet.get();
        for (int64_t* time : {&packet->pts, &packet->dts})
            if (*time != AV_NOPTS_VALUE) *time = ToFrame(ClampTime(*time));
        return packet;
    }

    void Seek(int64_t frame) override {
        // Seek two seconds early: some formats give no timestamp for the first packet found or for their last second.
        const int64_t before = std::max<int64_t>(frame - 2 * frameTimeBase.den, 0);
        av_seek_frame(track.file, track.stream->index, start + av_rescale_q(before, frameTimeBase, timeBase),
                      AVSEEK_FLAG_BACKWARD);
    }

private:
    int64_t ToFrame(int64_t time) const { return ClampTime(av_rescale_q(time - start, timeBase, frameTimeBase)); }

    Track& track;
    const AVRational timeBase, frameTimeBase;
    int64_t start = 0;  // the file's start time
};

// Holds all packets in memory, still compressed, and positions them by counting samples, so the length and every
// position are exact. Loop points are measured from the first decoded sample.
class BufferedPackets final : public PacketSource {
public:
    BufferedPackets(Track& opened, ByteSource& source, int rate) : track(opened), rate(rate) {
        track.codec->pkt_timebase = {1, rate};
        while (track.ReadPacket()) packets.emplace_back(av_packet_clone(track.packet.get()));
        if (Packet info = ReadMp3Info(source)) packets.insert(packets.begin(), std::move(info));
        bool durationsKnown = true;
        for (const Packet& packet : packets) {
            packet->pts = packet->dts = frames;
            packet->duration = FramesIn(*packet);
            durationsKnown &= packet->duration > 0;
            frames += packet->duration;
        }
        // Decoding is needed if a packet's length is unknown, and to count the samples after a WMA file's last packet.
        if (!durationsKnown || IsWma()) MeasureByDecoding(durationsKnown);
        const AVStream& stream = *track.stream;
        if (stream.codecpar->codec_id == AV_CODEC_ID_VORBIS && stream.duration > 0)  // may end mid-packet
            frames = std::min(frames, ClampTime(av_rescale_q(stream.duration, stream.time_base, {1, rate})));
        next = 0;
    }

    AVPacket* Next() override { return next < packets.size() ? packets[next++].get() : nullptr; }

    void Seek(int64_t frame) override {
        const auto after =
            std::ranges::upper_bound(packets, frame, {}, [](const Packet& packet) { return packet->pts; });
        next = size_t(after - packets.begin());
        next -= std::min(next, PreRollPackets);
        incompletePts = next ? packets[next]->pts : AV_NOPTS_VALUE;
    }

private:
    bool IsWma() const {
        const AVCodecID codec = track.stream->codecpar->codec_id;
        return codec == AV_CODEC_ID_WMAV1 || codec == AV_CODEC_ID_WMAV2;
    }

    // Returns an MP3 file's info frame, in which the encoder describes the file, or null if there is none. The demuxer
    // drops this frame, but it plays as silence before the music, and loop points include it.
    Packet ReadMp3Info(ByteSource& source) const {
        constexpr int64_t MaxFrameBytes = 2881;
        if (std::string_view(track.file->iformat->name) != "mp3" || packets.empty()) return nullptr;
        const int64_t end = packets[0]->pos, begin = std::max<int64_t>(end - MaxFrameBytes, 0);
        if (end <= begin) return nullptr;
        std::string bytes(size_t(end - begin), '\0');
        source.Seek(begin, 0);
        if (source.Read(std::as_writable_bytes(std::span(bytes))) != bytes.size()) return nullptr;
        // The marker follows the frame header and side information, whose size depends on version and channel count.
        for (const char* name : {"Xing", "Info", "VBRI"})
            for (const size_t markerOffset : {36, 21, 13}) {
                const size_t at = bytes.rfind(name) - markerOffset;
                if (at >= bytes.size() || uint8_t(bytes[at]) != 0xFF || uint8_t(bytes[at + 1]) < 0xE0) continue;
                Packet info{av_packet_alloc()};
                if (av_new_packet(info.get(), int(bytes.size() - at)) < 0) return nullptr;
                std::copy(bytes.begin() + ptrdiff_t(at), bytes.end(), info->data);
                return info;
            }
        return nullptr;
    }

    // Returns the number of sample frames in a packet, or 0 or less if unknown.
    int64_t FramesIn(const AVPacket& packet) const {
        if (!IsWma()) return av_get_audio_frame_duration2(track.stream->codecpar, packet.size);
        // If WMA frames can span packets, a packet's header gives the number of frames that end in it. Subtract one for
        // the first packet, which has no earlier frame to finish.
        const AVCodecParameters& parameters = *track.stream->codecpar;
        const bool isOld = parameters.codec_id == AV_CODEC_ID_WMAV1;
        const int flagsOffset = isOld ? 2 : 4;
        const bool canSpanPackets = parameters.extradata_size > flagsOffset && parameters.extradata[flagsOffset] & 2;
        const int length = rate <= 16000 ? 512 : rate <= 22050 || (rate <= 32000 && isOld) ? 1024 : 2048;
        const int count = canSpanPackets && packet.size ? (packet.data[0] & 15) - (&packet == packets[0].get()) : 1;
        return int64_t{count} * length;
    }

    // Decodes to find the length and, unless `durationsKnown`, the positions of all packets.
    void MeasureByDecoding(bool durationsKnown) {
        if (durationsKnown) Seek(frames);
        int64_t position = -1;
        const auto feed = [&] {
            AVPacket* packet = Next();
            if (packet && !durationsKnown) packet->pts = packet->dts = std::max<int64_t>(position, 0);
            return packet;
        };
        while (track.Decode(feed)) {
            const AVFrame& frame = *track.frame;
            const int64_t time = frame.best_effort_timestamp;
            if (position < 0 && incompletePts != AV_NOPTS_VALUE && (time == incompletePts || time == AV_NOPTS_VALUE))
                continue;
            if (position < 0) position = time == AV_NOPTS_VALUE ? 0 : ClampTime(time);
            position += av_rescale(frame.nb_samples, rate, std::max(frame.sample_rate, 1));
        }
        frames = std::max<int64_t>(position, 0);
        incompletePts = AV_NOPTS_VALUE;
        track.StartCodec();
    }

    Track& track;
    const int rate;
    std::vector<Packet> packets;
    size_t next = 0;
};

class FfmpegSound final : public SoundDecoder {
public:
    bool Open(ByteSource& source) {
        // Nothing is trimmed from the start or end of a sound file. A movie needs its edit list, though, to keep the
        // audio in sync with the video.
        if (!track.Open(source, AVMEDIA_TYPE_AUDIO, true)) return false;
        const bool isMovie = HasVideo();
        if (isMovie && !track.Open(source, AVMEDIA_TYPE_AUDIO)) return false;
        rate = track.codec->sample_rate;
        channels = std::min(track.codec->ch_layout.nb_channels, 2);
        if (rate <= 0 || channels <= 0) return false;
        const bool isFlac = std::string_view(track.file->iformat->name) == "flac";
        constexpr int64_t MaxFlacPacketFrames = 65535;  // seeking fails in a file with a single packet
        if (isMovie || (isFlac && track.stream->duration > MaxFlacPacketFrames))
            packets = std::make_unique<StreamedPackets>(track, rate);
        else
            packets = std::make_unique<BufferedPackets>(track, source, rate);
        frames = packets->frames;
        return isMovie || frames > 0;
    }

    size_t Read(std::span<int16_t> samples) override {
        size_t done = 0;
        while (done < samples.size() && (decodedOffset < decoded.size() || DecodeNext())) {
            const size_t count = std::min(samples.size() - done, decoded.size() - decodedOffset);
            std::copy_n(decoded.begin() + ptrdiff_t(decodedOffset), count, samples.begin() + ptrdiff_t(done));
            decodedOffset += count;
            done += count;
        }
        return done / size_t(channels);
    }

    void Seek(int64_t frame) override {
        packets->Seek(frame);
        track.StartCodec();  // a decoder that is only flushed mixes some old output into the first samples
        decoded.clear();
        decodedOffset = 0;
        position = -1;
        targetFrame = frame;
    }

private:
    bool HasVideo() const {
        return std::ranges::any_of(std::span(track.file->streams, track.file->nb_streams), [](const AVStream* stream) {
            return stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO &&
                   !(stream->disposition & AV_DISPOSITION_ATTACHED_PIC);
        });
    }

    // Fills `decoded` with the next samples, starting at frame `targetFrame`.
    bool DecodeNext() {
        decoded.clear();
        decodedOffset = 0;
        while (decoded.empty()) {
            if (!track.Decode([this] { return packets->Next(); })) return false;
            const AVFrame& frame = *track.frame;
            // After each cut in a movie's edit list, FFmpeg repeats up to a second of earlier packets with this flag.
            if (frame.flags & AV_FRAME_FLAG_DISCARD) position = -1;
            if (position < 0) {  // first frame after a seek or a cut
                const int64_t time = frame.best_effort_timestamp, incompletePts = packets->incompletePts;
                if (incompletePts != AV_NOPTS_VALUE && (time == incompletePts || time == AV_NOPTS_VALUE)) continue;
                position = time == AV_NOPTS_VALUE ? targetFrame : ClampTime(time);
            }
            Convert(frame);
            const int64_t count = int64_t(decoded.size()) / channels;
            if (position < targetFrame) {
                decoded.erase(decoded.begin(), decoded.begin() + std::min(targetFrame - position, count) * channels);
            } else if (position > targetFrame) {  // a movie's audio may start later than its video
                const int64_t silence = std::min<int64_t>(position - targetFrame, rate * int64_t(60));
                decoded.insert(decoded.begin(), size_t(silence * channels), 0);
            }
            position += count;
            targetFrame = std::max(targetFrame, position);
        }
        return true;
    }

    // Converts a frame to interleaved 16-bit samples in `decoded`.
    void Convert(const AVFrame& frame) {
        const InputFormat inputFormat = {frame.format, frame.ch_layout.nb_channels, frame.sample_rate};
        if (!resampler || inputFormat != resamplerInput) {
            AVChannelLayout inputLayout = frame.ch_layout, defaultLayout;
            av_channel_layout_default(&defaultLayout, channels);
            SwrContext* context = nullptr;
            swr_alloc_set_opts2(&context, inputFormat.channels == channels ? &inputLayout : &defaultLayout,
                                AV_SAMPLE_FMT_S16, rate, &inputLayout, AVSampleFormat(inputFormat.format),
                                inputFormat.rate, 0, nullptr);
            resampler.reset(context);
            resamplerInput = inputFormat;
            if (!context || swr_init(context) < 0) return resampler.reset();
        }
        decoded.resize(size_t(swr_get_out_samples(resampler.get(), frame.nb_samples) * channels));
        auto* to = reinterpret_cast<uint8_t*>(decoded.data());
        const int count = swr_convert(resampler.get(), &to, int(decoded.size()) / channels,
                                      const_cast<const uint8_t**>(frame.extended_data), frame.nb_samples);
        decoded.resize(size_t(std::max(count, 0) * channels));
    }

    struct InputFormat {
        int format = -1, channels = 0, rate = 0;
        bool operator==(const InputFormat&) const = default;
    };

    Track track;
    std::unique_ptr<PacketSource> packets;
    Resampler resampler;
    InputFormat resamplerInput;
    int64_t position = -1;    // the frame after those in `decoded`; -1 means take it from the next packet
    int64_t targetFrame = 0;  // frames before this one are not returned
    std::vector<int16_t> decoded;
    size_t decodedOffset = 0;
};

}  // namespace

std::unique_ptr<SoundDecoder> OpenSound(ByteSource& source) {
    auto sound = std::make_unique<FfmpegSound>();
    return sound->Open(source) ? std::move(sound) : nullptr;
}

}  // namespace platform
