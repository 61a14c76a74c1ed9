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
        readAheadSeconds = reader.readAheadSeconds;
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
std::vector<int16_t> Consume(PcmStream& stream, size_t samples) {
    std::vector<int16_t> consumed;
    while (consumed.size() < samples) {
        const bool complete = stream.ring.Written() >= stream.end;
        const auto content = stream.ring.Content();
        const size_t count = std::min(content.size(), samples - consumed.size());
        consumed.insert(consumed.end(), content.begin(), content.begin() + ptrdiff_t(count));
        stream.ring.Consume(count);
        if (!count && complete) break;
        if (!count) std::this_thread::yield();
    }
    return consumed;
}

// Across three loop boundaries, every sample matches the result of decoding the file from the start.
TEST(SoundStream, LoopsWithoutAClick) {
    const struct {
        const char *extension, *options;
        int rate;
        int difference;  // tolerance: a decoder may round differently after a seek
    } cases[] = {
        {".wav", "", 44100, 0},
        {".ogg", "-c:a libvorbis", 44100, 0},
        {".opus", "-c:a libopus -b:a 128k", 48000, 40},
        {".mp3", "-b:a 160k", 44100, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.extension);
        const std::string file =
            support::EncodeSound(c.rate, 2, support::MakeMusic(c.rate, 2, 6), c.extension, c.options);
        const auto source = OpenMemoryStream(support::Bytes(file));
        auto reader = SoundReader::Open(*source);
        ASSERT_TRUE(reader);
        std::vector<int16_t> expected(size_t(reader->frames * 2));
        ASSERT_EQ(reader->Read(expected), size_t(reader->frames));

        const auto stream = Open(file);
        ASSERT_TRUE(stream);
        const PlayRange range = {12345, 198765, true};
        const auto consumed = Consume(*SoundStream::Start(stream, 100000, range), 2 * 600000);
        int64_t frame = 100000, largest = 0;
        for (size_t i = 0; i < consumed.size(); i += 2) {
            for (size_t side = 0; side < 2; ++side)
                largest = std::max<int64_t>(largest, std::abs(consumed[i + side] - expected[size_t(frame * 2) + side]));
            if (++frame == range.end) frame = range.start;
        }
        EXPECT_LE(largest, c.difference);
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
    for (const char* extension : {".wav", ".ogg", ".opus", ".mp3", ".flac", ".wma", ".m4a"}) {
        const std::string file = support::EncodeSound(48000, 2, music, extension);
        auto reader = Read(file);
        ASSERT_TRUE(reader);
        std::vector<int16_t> expected(2 * 60000);
        ASSERT_EQ(reader->Read(expected), 60000u);
        for (const int64_t length : {1, 700}) {
            SCOPED_TRACE(testing::Message() << extension << " " << length);
            std::atomic<int> seeks = 0;
            const auto stream =
                std::make_shared<SoundStream>(SoundReader(std::make_unique<CountingDecoder>(*Read(file), seeks)));
            const auto otherOutput = SoundStream::Start(other, 0, {0, other->Frames(), true});
            const auto output = SoundStream::Start(stream, 50000, {50000, 50000 + length, true});
            const auto consumed = Consume(*output, 2 * 96000);
            ASSERT_EQ(consumed.size(), 2u * 96000);
            int largest = 0;
            for (size_t i = 0; i < consumed.size(); ++i)
                largest = std::max(largest, std::abs(consumed[i] - expected[100000 + i % size_t(2 * length)]));
            EXPECT_LE(largest, 60);
            EXPECT_EQ(stream->Position(), 50000 + 96000 % length);
            EXPECT_EQ(seeks, 2);  // one to the start position and one to the loop start
            EXPECT_EQ(Consume(*otherOutput, 2 * 96000).size(), 2u * 96000);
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
    std::vector<int16_t> consumed = Consume(*output, 10000);
    stream->Pause();
    const uint64_t decoded = output->ring.Written();
    EXPECT_FALSE(stream->Refill());
    EXPECT_EQ(stream->Position(), 10000);
    EXPECT_FALSE(SoundStream::Resume(stream, {0, 20000}));
    EXPECT_TRUE(SoundStream::Resume(stream, range));
    EXPECT_GE(output->ring.Written(), decoded);
    const auto rest = Consume(*output, 30000);
    consumed.insert(consumed.end(), rest.begin(), rest.end());
    EXPECT_EQ(consumed, ramp);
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
    EXPECT_EQ(Consume(*output, ramp.size()), ramp);
    StopSoundStreamThread();
}

TEST(SoundStream, PlaysAtTheLowestRate) {
    const std::vector<int16_t> samples = {1, 2, 3, 4, 5};
    const auto stream = Open(support::MakeWave(1, 1, samples));
    ASSERT_TRUE(stream);
    EXPECT_EQ(Consume(*SoundStream::Start(stream, 0, {0, 5}), 5), samples);
    StopSoundStreamThread();
}

TEST(SoundStream, EndsWhereItsRangeEnds) {
    std::vector<int16_t> samples(8000);
    const auto stream = Open(support::MakeWave(8000, 1, samples));
    const struct {
        int64_t from;
        PlayRange range;
        size_t consumed;
    } cases[] = {
        {0, {0, 8000}, 8000}, {7000, {0, 8000}, 1000},       {10, {0, 2000}, 1990},
        {3000, {0, 2000}, 0}, {0, {8000, 9000, true}, 8000},  // a loop beyond the end is empty
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.from);
        EXPECT_EQ(Consume(*SoundStream::Start(stream, c.from, c.range), 100000).size(), c.consumed);
    }
    StopSoundStreamThread();
}

}  // namespace
}  // namespace library
