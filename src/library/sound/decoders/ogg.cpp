// Decodes Ogg Vorbis and Ogg Opus.
#include <opus/opusfile.h>
#define OV_EXCLUDE_STATIC_CALLBACKS
#include <vorbis/vorbisfile.h>

#include <algorithm>
#include <charconv>

#include "library/core/log.h"
#include "library/sound/decoders/decoder.h"

namespace library {
namespace {

StreamSource& Source(void* stream) { return *static_cast<StreamSource*>(stream); }
size_t ReadBytes(void* to, size_t size, void* stream) {
    return Source(stream).Read(std::span(static_cast<std::byte*>(to), size));
}
int SeekBytes(void* stream, int64_t offset, int origin) {
    Source(stream).Seek(offset, origin);
    return 0;
}

class Vorbis final : public SoundDecoder {
public:
    bool Open(StreamSource& stream) {
        const ov_callbacks callbacks = {
            .read_func = [](void* to, size_t size, size_t count,
                            void* from) { return ReadBytes(to, size * count, from) / size; },
            .seek_func = SeekBytes,
            .close_func = nullptr,
            .tell_func = [](void* from) { return long(Source(from).Tell()); },
        };
        opened = ov_open_callbacks(&stream, &file, nullptr, 0, callbacks) == 0;
        if (!opened) return false;
        const vorbis_info* info = ov_info(&file, -1);
        rate = int(info->rate);
        channels = info->channels;
        frames = ov_pcm_total(&file, -1);
        ReadLoop(*ov_comment(&file, -1));
        if (ov_streams(&file) > 1)
            Seek(0);  // otherwise a chained file would start at its last stream
        else if (ov_pcm_tell(&file) > 0)
            return false;  // audio on the last header page was skipped; fall back to the platform's decoder
        return frames > 0;
    }
    ~Vorbis() override {
        if (opened) ov_clear(&file);
    }

    size_t Read(std::span<int16_t> samples) override {
        size_t done = 0;
        while (!broken && done < samples.size()) {
            int bitstream;
            const long bytes = ov_read(&file, reinterpret_cast<char*>(&samples[done]), int((samples.size() - done) * 2),
                                       0, 2, 1, &bitstream);
            Check(bytes);
            // Corrupt data ends the sound, as does a chained stream with a different number of channels.
            if (bytes <= 0 || ov_info(&file, bitstream)->channels != channels) break;
            done += size_t(bytes) / 2;
        }
        return done / size_t(channels);
    }
    void Seek(int64_t frame) override {
        if (!broken) Check(ov_pcm_seek(&file, std::clamp<int64_t>(frame, 0, frames)));
    }

private:
    // After any error except a hole in the data, libvorbisfile's state is inconsistent and unsafe to use.
    void Check(long result) {
        if (result >= 0 || result == OV_HOLE) return;
        broken = true;
        LogFormat("The sound ends early because its Ogg Vorbis data is corrupt (error %d)", result);
    }
    void ReadLoop(const vorbis_comment& comments) {
        int64_t start = -1, length = -1;
        for (int i = 0; i < comments.comments; ++i) {
            const std::string_view text(comments.user_comments[i], size_t(comments.comment_lengths[i]));
            for (const auto& [name, value] :
                 {std::pair<std::string_view, int64_t*>{"LOOPSTART=", &start}, {"LOOPLENGTH=", &length}})
                if (text.starts_with(name)) *value = ReadNumber(text.substr(name.size()));
        }
        loop = MakeLoopArea(start, length, frames);
    }
    static int64_t ReadNumber(std::string_view text) {
        text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
        if (text.starts_with('+')) text.remove_prefix(1);
        int64_t number = 0;
        std::from_chars(text.data(), text.data() + text.size(), number);
        return number;
    }

    OggVorbis_File file = {};
    bool opened = false;
    bool broken = false;
};

class Opus final : public SoundDecoder {
public:
    bool Open(StreamSource& stream) {
        const OpusFileCallbacks callbacks = {
            .read = [](void* from, unsigned char* to, int size) { return int(ReadBytes(to, size_t(size), from)); },
            .seek = SeekBytes,
            .tell = [](void* from) { return opus_int64(Source(from).Tell()); },
            .close = nullptr,
        };
        file.reset(op_open_callbacks(&stream, &callbacks, nullptr, 0, nullptr));
        if (!file) return false;
        rate = 48000;
        channels = op_channel_count(file.get(), -1);
        frames = op_pcm_total(file.get(), -1);
        return frames > 0;
    }

    size_t Read(std::span<int16_t> samples) override {
        size_t done = 0;
        while (done + size_t(channels) <= samples.size()) {
            int bitstream;
            const int count = op_read(file.get(), &samples[done], int(samples.size() - done), &bitstream);
            if (count <= 0 || op_channel_count(file.get(), bitstream) != channels) break;
            done += size_t(count * channels);
        }
        return done / size_t(channels);
    }
    // Decodes half a second of pre-roll so that the decoder's state converges. Otherwise a loop would click.
    void Seek(int64_t frame) override {
        frame = std::clamp<int64_t>(frame, 0, frames);
        const int64_t from = std::max<int64_t>(frame - rate / 2, 0);
        op_pcm_seek(file.get(), from);
        std::vector<int16_t> preroll(size_t((frame - from) * channels));
        Read(preroll);
    }

private:
    struct Free {
        void operator()(OggOpusFile* opened) const { op_free(opened); }
    };
    std::unique_ptr<OggOpusFile, Free> file;
};

template <class Decoder>
std::unique_ptr<SoundDecoder> Open(StreamSource& stream) {
    auto decoder = std::make_unique<Decoder>();
    return decoder->Open(stream) ? std::move(decoder) : nullptr;
}

}  // namespace

std::unique_ptr<SoundDecoder> OpenVorbis(StreamSource& stream) { return Open<Vorbis>(stream); }
std::unique_ptr<SoundDecoder> OpenOpus(StreamSource& stream) { return Open<Opus>(stream); }

}  // namespace library
