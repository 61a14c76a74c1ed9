#include "platform/media/ffmpeg.h"

namespace platform {
namespace {

constexpr int BufferSize = 64 * 1024;

int ReadBytes(void* source, uint8_t* bytes, int size) {
    const size_t count = static_cast<ByteSource*>(source)->Read(std::as_writable_bytes(std::span(bytes, size_t(size))));
    return count ? int(count) : AVERROR_EOF;
}

int64_t SeekBytes(void* pointer, int64_t offset, int origin) {
    auto& source = *static_cast<ByteSource*>(pointer);
    if (origin & AVSEEK_SIZE) return source.Size();
    source.Seek(offset, origin & 3);
    return source.Tell();
}

}  // namespace

bool Track::Open(ByteSource& source, AVMediaType type, bool ignoreEditList) {
    Close();
    av_log_set_level(AV_LOG_QUIET);
    source.Seek(0, 0);
    reader = avio_alloc_context(static_cast<uint8_t*>(av_malloc(BufferSize)), BufferSize, 0, &source, ReadBytes,
                                nullptr, SeekBytes);
    file = avformat_alloc_context();
    file->pb = reader;
    AVDictionary* options = nullptr;
    if (ignoreEditList) av_dict_set(&options, "ignore_editlist", "1", 0);
    // A file that refers to other files or URLs is a playlist, not a sound or a movie. Never open what it refers to.
    av_dict_set(&options, "protocol_whitelist", "none", 0);
    const int opened = avformat_open_input(&file, nullptr, nullptr, &options);
    av_dict_free(&options);
    if (opened < 0 || avformat_find_stream_info(file, nullptr) < 0) return false;
    const int index = av_find_best_stream(file, type, -1, -1, nullptr, 0);
    if (index < 0 || file->streams[index]->disposition & AV_DISPOSITION_ATTACHED_PIC) return false;
    for (unsigned i = 0; i < file->nb_streams; ++i)
        if (int(i) != index) file->streams[i]->discard = AVDISCARD_ALL;
    stream = file->streams[index];
    return StartCodec();
}

bool Track::StartCodec(int threads) {
    const AVRational timeBase = codec ? codec->pkt_timebase : stream->time_base;
    codec.reset(avcodec_alloc_context3(avcodec_find_decoder(stream->codecpar->codec_id)));
    if (!codec || avcodec_parameters_to_context(codec.get(), stream->codecpar) < 0) return false;
    codec->pkt_timebase = timeBase;
    // Trim nothing except the padding in the last packet of a Vorbis file.
    if (codec->codec_id != AV_CODEC_ID_VORBIS) codec->flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL;
    codec->thread_count = threads;
    return avcodec_open2(codec.get(), nullptr, nullptr) >= 0;
}

void Track::Close() {
    codec.reset();
    avformat_close_input(&file);
    if (reader) av_freep(&reader->buffer);
    avio_context_free(&reader);
}

bool Track::ReadPacket() {
    do {
        av_packet_unref(packet.get());
        if (av_read_frame(file, packet.get()) < 0) return false;
    } while (packet->stream_index != stream->index);
    return true;
}

}  // namespace platform
