#include "library/sound/stream.h"

#include <atomic>
#include <thread>

#include "tests/support/media.h"
#include "tests/support/support.h"

namespace library {
namespace {

std::optional<SoundReader> Read(const std::string& file) {
    const auto bytes = support::Bytes(file);
    return SoundReader::Open(
        OpenMemoryStream(std::make_shared<const std::vector<std::byte>>(bytes.begin(), bytes.end())));
}
std::shared_ptr<SoundStream> Open(const std::string& file) {
    auto reader = Read(file);
    return reader ? std::make_shared<SoundStream>(std::move(*reader)) : nullptr;
}

// A decoder that counts its seeks.
class CountingDecoder final : public platform::SoundDecoder {
public:
    CountingDecoder(SoundReader opened, std::atomic<int>& seeks) : reader(std::move(opened)), seeks(seeks) {
        rate = reader.rate;
        channels = reader.channels;
        frames = reader.frames;
        lead = reader.lead;
    }
    size_t Read(std::span<int16_t> samples) override { return reader.Read(samples); }
    void Seek(int64_t frame) override {
        ++seeks;
        reader.Seek(frame);
    }

private:
    SoundReader reader;
    std::atomic<int>& seeks;
};

// Consumes and returns up to `samples` samples, as fast as they are decoded.
std::vector<int16_t> Hear(PcmStream& stream, size_t samples) {
    std::vector<int16_t> heard;
    while (heard.size() < samples) {
        const bool complete = stream.ring.Written() >= stream.end;
        const auto content = stream.ring.Content();
        const size_t count = std::min(content.size(), samples - heard.size());
        heard.insert(heard.end(), content.begin(), content.begin() + ptrdiff_t(count));
        stream.ring.Take(count);
        if (!count && complete) break;
        if (!count) std::this_thread::yield();
    }
    return heard;
}

// Across three loop boundaries, every sample matches the result of decoding the file from the start.
TEST(SoundStream, LoopsWithoutAClick) {
    const struct {
        const char *ending, *options;
        int rate;
        int difference;  // tolerance: a decoder may round differently after a seek
    } cases[] = {
        {".wav", "", 44100, 0},
        {".ogg", "-c:a libvorbis", 44100, 0},
        {".opus", "-c:a libopus -b:a 128k", 48000, 40},
        {".mp3", "-b:a 160k", 44100, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.ending);
        const std::string file = support::EncodeSound(c.rate, 2, support::MakeMusic(c.rate, 2, 6), c.ending, c.options);
        const auto source = OpenMemoryStream(support::Bytes(file));
        auto reader = SoundReader::Open(*source);
        ASSERT_TRUE(reader);
        std::vector<int16_t> plain(size_t(reader->frames * 2));
        ASSERT_EQ(reader->Read(plain), size_t(reader->frames));

        const auto stream = Open(file);
        ASSERT_TRUE(stream);
        const PlayRange range = {12345, 198765, true};
        const auto heard = Hear(*SoundStream::Start(stream, 100000, range), 2 * 600000);
        int64_t frame = 100000, worst = 0;
        for (size_t i = 0; i < heard.size(); i += 2) {
            for (size_t side = 0; side < 2; ++side)
                worst = std::max<int64_t>(worst, std::abs(heard[i + side] - plain[size_t(frame * 2) + side]));
            if (++frame == range.end) frame = range.start;
        }
        EXPECT_LE(worst, c.difference);
        EXPECT_EQ(stream->Position(), frame);
        stream->Pause();
    }
    StopSoundStreamThread();
}

// For a very short loop in any format, the decoder seeks back only once. Seeking on every repeat would delay this
// stream and all others.
TEST(SoundStream, DecodesShortLoopsOnce) {
    const auto music = support::MakeMusic(48000, 2, 3);
    const auto other = Open(support::EncodeSound(48000, 2, music, ".opus", "-c:a libopus"));
    for (const char* ending : {".wav", ".ogg", ".opus", ".mp3", ".flac", ".wma", ".m4a"}) {
        const std::string file = support::EncodeSound(48000, 2, music, ending);
        auto reader = Read(file);
        ASSERT_TRUE(reader);
        std::vector<int16_t> plain(2 * 60000);
        ASSERT_EQ(reader->Read(plain), 60000u);
        for (const int64_t length : {1, 700}) {
            SCOPED_TRACE(testing::Message() << ending << " " << length);
            std::atomic<int> seeks = 0;
            const auto stream =
                std::make_shared<SoundStream>(SoundReader(std::make_unique<CountingDecoder>(*Read(file), seeks)));
            const auto beside = SoundStream::Start(other, 0, {0, other->Frames(), true});
            const auto output = SoundStream::Start(stream, 50000, {50000, 50000 + length, true});
            const auto heard = Hear(*output, 2 * 96000);
            ASSERT_EQ(heard.size(), 2u * 96000);
            int worst = 0;
            for (size_t i = 0; i < heard.size(); ++i)
                worst = std::max(worst, std::abs(heard[i] - plain[100000 + i % size_t(2 * length)]));
            EXPECT_LE(worst, 60);
            EXPECT_EQ(stream->Position(), 50000 + 96000 % length);
            EXPECT_EQ(seeks, 2);  // one to the start position and one to the loop start
            EXPECT_EQ(Hear(*beside, 2 * 96000).size(), 2u * 96000);
            stream->Pause();
        }
    }
    StopSoundStreamThread();
}

// No samples are lost, repeated or decoded again.
TEST(SoundStream, ResumesWithItsBufferedSamples) {
    std::vector<int16_t> ramp(30000);
    for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = int16_t(i);
    const auto stream = Open(support::MakeWave(8000, 1, ramp));
    const PlayRange range = {0, 30000};
    EXPECT_FALSE(SoundStream::Resume(stream, range));
    const auto output = SoundStream::Start(stream, 0, range);
    std::vector<int16_t> heard = Hear(*output, 10000);
    stream->Pause();
    const uint64_t decoded = output->ring.Written();
    EXPECT_FALSE(stream->Refill());
    EXPECT_EQ(stream->Position(), 10000);
    EXPECT_FALSE(SoundStream::Resume(stream, {0, 20000}));
    EXPECT_TRUE(SoundStream::Resume(stream, range));
    EXPECT_GE(output->ring.Written(), decoded);
    const auto rest = Hear(*output, 30000);
    heard.insert(heard.end(), rest.begin(), rest.end());
    EXPECT_EQ(heard, ramp);
    StopSoundStreamThread();
}

TEST(SoundStream, RangeCanChangeDuringPlayback) {
    std::vector<int16_t> ramp(30000);
    for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = int16_t(i);
    const auto stream = Open(support::MakeWave(1000, 1, ramp));
    const auto output = SoundStream::Start(stream, 0, {0, 30000});
    EXPECT_TRUE(stream->SetRange({15000, 20000, true}));
    ramp[20000] = 15000;
    ramp.resize(20001);
    EXPECT_EQ(Hear(*output, ramp.size()), ramp);
    StopSoundStreamThread();
}

TEST(SoundStream, PlaysAtTheLowestRate) {
    const std::vector<int16_t> samples = {1, 2, 3, 4, 5};
    const auto stream = Open(support::MakeWave(1, 1, samples));
    ASSERT_TRUE(stream);
    EXPECT_EQ(Hear(*SoundStream::Start(stream, 0, {0, 5}), 5), samples);
    StopSoundStreamThread();
}

TEST(SoundStream, EndsWhereItsRangeEnds) {
    std::vector<int16_t> samples(8000);
    const auto stream = Open(support::MakeWave(8000, 1, samples));
    const struct {
        int64_t from;
        PlayRange range;
        size_t heard;
    } cases[] = {
        {0, {0, 8000}, 8000}, {7000, {0, 8000}, 1000},       {10, {0, 2000}, 1990},
        {3000, {0, 2000}, 0}, {0, {8000, 9000, true}, 8000},  // a loop beyond the end is empty
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.from);
        EXPECT_EQ(Hear(*SoundStream::Start(stream, c.from, c.range), 100000).size(), c.heard);
    }
    StopSoundStreamThread();
}

}  // namespace
}  // namespace library
