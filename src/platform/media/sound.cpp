#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/media/ffmpeg.h"
#include "platform/media/parts.h"

namespace platform {
namespace {

// Pre-roll: the number of preceding packets that a decoder needs in order to decode a position exactly.
constexpr size_t LeadIn = 24;

// Clamps a time so that sums can't overflow. Times come from the file and may be absurd.
int64_t Cut(int64_t time) {
    constexpr int64_t Most = int64_t{1} << 56;
    return std::clamp(time, -Most, Most);
}

// The packets of an audio track, in order. Each packet's timestamp is the number of its first sample frame.
struct PacketSource {
    int64_t frames = 0;               // length
    int64_t unsure = AV_NOPTS_VALUE;  // after a seek, the packet at this time may lack data from the previous one
    virtual ~PacketSource() = default;
    virtual AVPacket* Next() = 0;          // returns null at the end
    virtual void Seek(int64_t frame) = 0;  // seeks to a packet from which the decoder can reach `frame`
};

// Streams packets from the file and positions them by its timestamps. Used for movies and long FLAC files.
class ReadPackets final : public PacketSource {
public:
    ReadPackets(Track& opened, int rate) : track(opened), unit(opened.stream->time_base), frameTime{1, rate} {
        if (track.file->start_time != AV_NOPTS_VALUE)
            start = Cut(av_rescale_q(track.file->start_time, AV_TIME_BASE_Q, unit));
        const int64_t begin = track.stream->start_time, length = Cut(track.stream->duration);
        frames = length > 0 ? ToFrame((begin == AV_NOPTS_VALUE ? start : Cut(begin)) + length)
                            : av_rescale_q(std::max<int64_t>(track.file->duration, 0), AV_TIME_BASE_Q, frameTime);
        track.codec->pkt_timebase = frameTime;
    }

    AVPacket* Next() override {
        if (!track.ReadPacket()) return nullptr;
        AVPacket* packet = track.packet.get();
        for (int64_t* time : {&packet->pts, &packet->dts})
            if (*time != AV_NOPTS_VALUE) *time = ToFrame(Cut(*time));
        return packet;
    }

    void Seek(int64_t frame) override {
        // Seek two seconds early: some formats give no timestamp for the first packet found or for their last second.
        const int64_t before = std::max<int64_t>(frame - 2 * frameTime.den, 0);
        av_seek_frame(track.file, track.stream->index, start + av_rescale_q(before, frameTime, unit),
                      AVSEEK_FLAG_BACKWARD);
    }

private:
    int64_t ToFrame(int64_t time) const { return Cut(av_rescale_q(time - start, unit, frameTime)); }

    Track& track;
    const AVRational unit, frameTime;
    int64_t start = 0;  // the file's start time
};

// Holds all packets in memory, still compressed, and positions them by counting samples, so the length and every
// position are exact. Loop points are measured from the first decoded sample.
class HeldPackets final : public PacketSource {
public:
    HeldPackets(Track& opened, ByteSource& source, int rate) : track(opened), rate(rate) {
        track.codec->pkt_timebase = {1, rate};
        while (track.ReadPacket()) packets.emplace_back(av_packet_clone(track.packet.get()));
        if (Packet info = ReadMp3Info(source)) packets.insert(packets.begin(), std::move(info));
        bool isKnown = true;
        for (const Packet& packet : packets) {
            packet->pts = packet->dts = frames;
            packet->duration = FramesIn(*packet);
            isKnown &= packet->duration > 0;
            frames += packet->duration;
        }
        // Decoding is needed if a packet's length is unknown, and to count the samples after a WMA file's last packet.
        if (!isKnown || IsWma()) CountDecoded(isKnown);
        const AVStream& stream = *track.stream;
        if (stream.codecpar->codec_id == AV_CODEC_ID_VORBIS && stream.duration > 0)  // may end mid-packet
            frames = std::min(frames, Cut(av_rescale_q(stream.duration, stream.time_base, {1, rate})));
        next = 0;
    }

    AVPacket* Next() override { return next < packets.size() ? packets[next++].get() : nullptr; }

    void Seek(int64_t frame) override {
        const auto after =
            std::ranges::upper_bound(packets, frame, {}, [](const Packet& packet) { return packet->pts; });
        next = size_t(after - packets.begin());
        next -= std::min(next, LeadIn);
        unsure = next ? packets[next]->pts : AV_NOPTS_VALUE;
    }

private:
    bool IsWma() const {
        const AVCodecID kind = track.stream->codecpar->codec_id;
        return kind == AV_CODEC_ID_WMAV1 || kind == AV_CODEC_ID_WMAV2;
    }

    // Returns an MP3 file's info frame, in which the encoder describes the file, or null if there is none. The demuxer
    // drops this frame, but it plays as silence before the music, and loop points include it.
    Packet ReadMp3Info(ByteSource& source) const {
        constexpr int64_t LongestFrame = 2881;
        if (std::string_view(track.file->iformat->name) != "mp3" || packets.empty()) return nullptr;
        const int64_t end = packets[0]->pos, begin = std::max<int64_t>(end - LongestFrame, 0);
        if (end <= begin) return nullptr;
        std::string bytes(size_t(end - begin), '\0');
        source.Seek(begin, 0);
        if (source.Read(std::as_writable_bytes(std::span(bytes))) != bytes.size()) return nullptr;
        for (const char* name : {"Xing", "Info", "VBRI"})
            for (const size_t before : {36, 21, 13}) {  // header plus side information, by version and channel count
                const size_t at = bytes.rfind(name) - before;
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
        const AVCodecParameters& kind = *track.stream->codecpar;
        const bool isOld = kind.codec_id == AV_CODEC_ID_WMAV1;
        const int flags = isOld ? 2 : 4;
        const bool continues = kind.extradata_size > flags && kind.extradata[flags] & 2;
        const int length = rate <= 16000 ? 512 : rate <= 22050 || (rate <= 32000 && isOld) ? 1024 : 2048;
        const int count = continues && packet.size ? (packet.data[0] & 15) - (&packet == packets[0].get()) : 1;
        return int64_t{count} * length;
    }

    // Decodes to find the length and, unless `isKnown`, the positions of all packets.
    void CountDecoded(bool isKnown) {
        if (isKnown) Seek(frames);
        int64_t position = -1;
        const auto feed = [&] {
            AVPacket* packet = Next();
            if (packet && !isKnown) packet->pts = packet->dts = std::max<int64_t>(position, 0);
            return packet;
        };
        while (track.Decode(feed)) {
            const AVFrame& frame = *track.frame;
            const int64_t time = frame.best_effort_timestamp;
            if (position < 0 && unsure != AV_NOPTS_VALUE && (time == unsure || time == AV_NOPTS_VALUE)) continue;
            if (position < 0) position = time == AV_NOPTS_VALUE ? 0 : Cut(time);
            position += av_rescale(frame.nb_samples, rate, std::max(frame.sample_rate, 1));
        }
        frames = std::max<int64_t>(position, 0);
        unsure = AV_NOPTS_VALUE;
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
        const bool isMovie = HasPictures();
        if (isMovie && !track.Open(source, AVMEDIA_TYPE_AUDIO)) return false;
        rate = track.codec->sample_rate;
        channels = std::min(track.codec->ch_layout.nb_channels, 2);
        if (rate <= 0 || channels <= 0) return false;
        const bool isFlac = std::string_view(track.file->iformat->name) == "flac";
        constexpr int64_t LongestFlacPacket = 65535;  // in frames; seeking fails in a file with a single packet
        if (isMovie || (isFlac && track.stream->duration > LongestFlacPacket))
            packets = std::make_unique<ReadPackets>(track, rate);
        else
            packets = std::make_unique<HeldPackets>(track, source, rate);
        frames = packets->frames;
        return isMovie || frames > 0;
    }

    size_t Read(std::span<int16_t> samples) override {
        size_t done = 0;
        while (done < samples.size() && (readyAt < ready.size() || DecodeNext())) {
            const size_t count = std::min(samples.size() - done, ready.size() - readyAt);
            std::copy_n(ready.begin() + ptrdiff_t(readyAt), count, samples.begin() + ptrdiff_t(done));
            readyAt += count;
            done += count;
        }
        return done / size_t(channels);
    }

    void Seek(int64_t frame) override {
        packets->Seek(frame);
        track.StartCodec();  // a decoder that is only flushed mixes some old output into the first samples
        ready.clear();
        readyAt = 0;
        position = -1;
        wanted = frame;
    }

private:
    bool HasPictures() const {
        return std::ranges::any_of(std::span(track.file->streams, track.file->nb_streams), [](const AVStream* stream) {
            return stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO &&
                   !(stream->disposition & AV_DISPOSITION_ATTACHED_PIC);
        });
    }

    // Fills `ready` with the next samples, starting at frame `wanted`.
    bool DecodeNext() {
        ready.clear();
        readyAt = 0;
        while (ready.empty()) {
            if (!track.Decode([this] { return packets->Next(); })) return false;
            const AVFrame& frame = *track.frame;
            // After each cut in a movie's edit list, FFmpeg repeats up to a second of earlier packets with this flag.
            if (frame.flags & AV_FRAME_FLAG_DISCARD) position = -1;
            if (position < 0) {  // first frame after a seek or a cut
                const int64_t time = frame.best_effort_timestamp, unsure = packets->unsure;
                if (unsure != AV_NOPTS_VALUE && (time == unsure || time == AV_NOPTS_VALUE)) continue;
                position = time == AV_NOPTS_VALUE ? wanted : Cut(time);
            }
            Convert(frame);
            const int64_t count = int64_t(ready.size()) / channels;
            if (position < wanted) {
                ready.erase(ready.begin(), ready.begin() + std::min(wanted - position, count) * channels);
            } else if (position > wanted) {  // a movie's audio may start later than its video
                const int64_t silence = std::min<int64_t>(position - wanted, rate * int64_t(60));
                ready.insert(ready.begin(), size_t(silence * channels), 0);
            }
            position += count;
            wanted = std::max(wanted, position);
        }
        return true;
    }

    // Converts a frame to interleaved 16-bit samples in `ready`.
    void Convert(const AVFrame& frame) {
        const Form form = {frame.format, frame.ch_layout.nb_channels, frame.sample_rate};
        if (!resampler || form != resamplerFrom) {
            AVChannelLayout from = frame.ch_layout, usual;
            av_channel_layout_default(&usual, channels);
            SwrContext* made = nullptr;
            swr_alloc_set_opts2(&made, form.channels == channels ? &from : &usual, AV_SAMPLE_FMT_S16, rate, &from,
                                AVSampleFormat(form.format), form.rate, 0, nullptr);
            resampler.reset(made);
            resamplerFrom = form;
            if (!made || swr_init(made) < 0) return resampler.reset();
        }
        ready.resize(size_t(swr_get_out_samples(resampler.get(), frame.nb_samples) * channels));
        auto* to = reinterpret_cast<uint8_t*>(ready.data());
        const int count = swr_convert(resampler.get(), &to, int(ready.size()) / channels,
                                      const_cast<const uint8_t**>(frame.extended_data), frame.nb_samples);
        ready.resize(size_t(std::max(count, 0) * channels));
    }

    struct Form {
        int format = -1, channels = 0, rate = 0;
        bool operator==(const Form&) const = default;
    };

    Track track;
    std::unique_ptr<PacketSource> packets;
    Resampler resampler;
    Form resamplerFrom;
    int64_t position = -1;  // the frame after those in `ready`; -1 means take it from the next packet
    int64_t wanted = 0;     // frames before this one are not returned
    std::vector<int16_t> ready;
    size_t readyAt = 0;
};

}  // namespace

std::unique_ptr<SoundDecoder> OpenSound(ByteSource& source) {
    auto sound = std::make_unique<FfmpegSound>();
    return sound->Open(source) ? std::move(sound) : nullptr;
}

}  // namespace platform
