#include "library/sound/decoders/decoder.h"

#include <cmath>
#include <cstring>

#include "tests/support/media.h"
#include "tests/support/ogg.h"
#include "tests/support/support.h"

namespace library {
namespace {

std::vector<int16_t> ReadAll(SoundReader& reader) {
    std::vector<int16_t> samples(size_t(reader.frames * reader.channels) + 100);
    samples.resize(reader.Read(samples) * size_t(reader.channels));
    return samples;
}

std::string ToLittleEndian(uint64_t value, int bytes) {
    std::string text;
    for (; bytes--; value >>= 8) text += char(value & 0xFF);
    return text;
}
std::string Chunk(const std::string& name, const std::string& content) {
    return name + ToLittleEndian(content.size(), 4) + content + std::string(content.size() & 1, '\0');
}
std::string Format(int formatTag, int channels, int rate, int frameBytes, int bits) {
    return Chunk("fmt ", ToLittleEndian(uint64_t(formatTag), 2) + ToLittleEndian(uint64_t(channels), 2) +
                             ToLittleEndian(uint64_t(rate), 4) + ToLittleEndian(uint64_t(rate * frameBytes), 4) +
                             ToLittleEndian(uint64_t(frameBytes), 2) + ToLittleEndian(uint64_t(bits), 2));
}
std::string Riff(const std::string& chunks, const std::string& name = "RIFF") {
    return name + ToLittleEndian(chunks.size() + 4, 4) + "WAVE" + chunks;
}
std::string Float(float value) { return ToLittleEndian(std::bit_cast<uint32_t>(value), 4); }

TEST(Wave, ReadsEveryVariant) {
    using namespace std::string_literals;
    const struct {
        const char* variant;
        std::string file;
        std::vector<int16_t> samples;
    } cases[] = {
        {"8 bits", Riff(Format(1, 1, 8000, 1, 8) + Chunk("data", "\x00\x80\xFF"s)), {-32768, 128, 32767}},
        {"16 bits", Riff(Format(1, 2, 8000, 4, 16) + Chunk("data", "\x01\x02\xFF\xFF"s)), {0x201, -1}},
        {"24 bits", Riff(Format(1, 1, 8000, 3, 24) + Chunk("data", "\x99\x01\x82"s)), {int16_t(0x8201)}},
        {"32 bits", Riff(Format(1, 1, 8000, 4, 32) + Chunk("data", "\x99\x99\x01\x02"s)), {0x201}},
        {"floats",
         Riff(Format(3, 1, 8000, 4, 32) + Chunk("data", Float(1.5f) + Float(-1.5f) + Float(0.5f))),
         {32767, -32768, 16384}},
        {"extra chunks with odd sizes",
         Riff(Chunk("LIST", "odd") + Format(1, 1, 8000, 2, 16) + Chunk("note", "x") + Chunk("data", "\x01\x00"s)),
         {1}},
        {"RF64",
         Riff(Chunk("ds64", ToLittleEndian(99, 8) + ToLittleEndian(4, 8) + ToLittleEndian(0, 12)) +
                  Format(1, 1, 8000, 2, 16) + "data" + ToLittleEndian(0xFFFFFFFF, 4) + "\x01\x00\x02\x00"s +
                  Chunk("junk", "junk"),
              "RF64"),
         {1, 2}},
        {"shorter than declared",
         Riff(Format(1, 1, 8000, 2, 16) + "data" + ToLittleEndian(1000, 4) + "\x01\x00\x02\x00\x03"s),
         {1, 2}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.variant);
        const auto stream = OpenMemoryStream(support::Bytes(c.file));
        auto reader = SoundReader::Open(*stream);
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->rate, 8000);
        EXPECT_EQ(reader->frames * reader->channels, int64_t(c.samples.size()));
        EXPECT_EQ(ReadAll(*reader), c.samples);
        reader->Seek(reader->frames);
        EXPECT_EQ(ReadAll(*reader).size(), 0u);
    }
}

TEST(Wave, RejectsInvalidFormats) {
    for (const auto& format : {Format(1, 0, 8000, 2, 16), Format(1, 1, 0, 2, 16), Format(1, 1, 8000, 0, 16),
                               Format(1, 2, 8000, 3, 16), Chunk("fmt ", "short"), std::string()}) {
        const std::string file = Riff(format + Chunk("data", "content"));
        const auto stream = OpenMemoryStream(support::Bytes(file));
        EXPECT_FALSE(OpenWave(*stream));
    }
}

TEST(Wave, ReadsLoopPoints) {
    const std::vector<int16_t> samples(100);
    const std::string loop =
        Chunk("smpl", std::string(44, '\0') + ToLittleEndian(20, 4) + ToLittleEndian(70, 4) + std::string(8, '\0'));
    for (const auto& [chunks, start, end] :
         {std::tuple{loop, 20, 70}, {Chunk("smpl", std::string(40, '\7')), -1, -1}}) {
        const std::string file = support::MakeWave(44100, 1, samples, chunks);
        const auto stream = OpenMemoryStream(support::Bytes(file));
        const auto reader = SoundReader::Open(*stream);
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->loop.start, start);
        EXPECT_EQ(reader->loop.end, end);
    }
}

TEST(SoundReader, DecodesAndReadsLoopPoints) {
    const auto music = support::MakeMusic(48000, 2, 1);
    const struct {
        const char* extension;
        std::string options;
        int64_t start, end;
    } cases[] = {
        {".ogg", "-c:a libvorbis -q:a 8", -1, -1},
        {".ogg", "-c:a libvorbis -metadata LOOPSTART=1000 -metadata LOOPLENGTH=500", 1000, 1500},
        {".ogg", "-c:a libvorbis -metadata LOOPSTART=1000", 1000, 48000},
        {".ogg", "-c:a libvorbis -metadata LOOPLENGTH=500", 0, 500},
        {".ogg", "-c:a libvorbis -metadata LOOPLENGTH=0", -1, -1},
        {".opus", "-c:a libopus -b:a 192k", -1, -1},
        {".opus", "-c:a libopus -b:a 192k -metadata LOOPSTART=1000 -metadata LOOPLENGTH=500", 1000, 1500},
        // The length of the NOTE tag, 49, is an ASCII "1" and directly follows the loop start.
        {".flac", "-metadata LOOPSTART=1000 -metadata NOTE=" + std::string(44, '-'), 1000, 48000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.options);
        const std::string file = support::EncodeSound(48000, 2, music, c.extension, c.options);
        const auto stream = OpenMemoryStream(support::Bytes(file));
        auto reader = SoundReader::Open(*stream);
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->rate, 48000);
        EXPECT_EQ(reader->frames, 48000);
        EXPECT_EQ(reader->loop.start, c.start);
        EXPECT_EQ(reader->loop.end, c.end);
        const auto samples = ReadAll(*reader);
        ASSERT_EQ(samples.size(), music.size());
        double difference = 0;
        for (size_t i = 0; i < music.size(); ++i) difference += std::abs(samples[i] - music[i]);
        EXPECT_LT(difference / double(music.size()), 400);
    }
}

// Returns a copy of an Ogg file in which the first samples are on the same page as the end of the headers.
std::string JoinHeadersAndSound(const std::string& file) {
    constexpr size_t GranulePosition = 6, PageNumber = 18, SegmentCount = 26, HeaderSize = 27;  // offsets within a page
    const size_t headerPage = file.rfind("OggS", file.find("\x05vorbis")),
                 soundPage = file.find("OggS", headerPage + 4);
    const size_t nextPage = file.find("OggS", soundPage + 4);
    const size_t headerSegments = uint8_t(file[headerPage + SegmentCount]),
                 soundSegments = uint8_t(file[soundPage + SegmentCount]);
    std::string joined =
        file.substr(0, headerPage + HeaderSize + headerSegments) + file.substr(soundPage + HeaderSize, soundSegments) +
        file.substr(headerPage + HeaderSize + headerSegments, soundPage - headerPage - HeaderSize - headerSegments) +
        file.substr(soundPage + HeaderSize + soundSegments, nextPage - soundPage - HeaderSize - soundSegments);
    joined.replace(headerPage + GranulePosition, 8, file, soundPage + GranulePosition, 8);
    joined[headerPage + SegmentCount] = char(headerSegments + soundSegments);
    const size_t rest = joined.size();
    joined += file.substr(nextPage);
    for (size_t page = rest; page != joined.npos; page = joined.find("OggS", page + 4)) --joined[page + PageNumber];
    support::FixOggChecksums(std::as_writable_bytes(std::span(joined)));
    return joined;
}

TEST(Ogg, KeepsSamplesThatShareAPageWithTheHeaders) {
    const std::string file = support::EncodeSound(48000, 2, support::MakeMusic(48000, 2, 3), ".ogg",
                                                  "-c:a libvorbis -metadata LOOPSTART=1000");
    std::vector<int16_t> samples[2];
    for (const bool joined : {false, true}) {
        const std::string variant = joined ? JoinHeadersAndSound(file) : file;
        const auto stream = OpenMemoryStream(support::Bytes(variant));
        auto reader = SoundReader::Open(*stream);
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->loop, (LoopArea{1000, 3 * 48000}));
        samples[joined] = ReadAll(*reader);
    }
    ASSERT_EQ(samples[1].size(), samples[0].size());
    for (size_t i = 0; i < samples[0].size(); ++i) ASSERT_NEAR(samples[1][i], samples[0][i], 1) << i;
}

TEST(Ogg, EndsWhereTheChannelCountChanges) {
    for (const char* options : {"-c:a libvorbis", "-c:a libopus"}) {
        SCOPED_TRACE(options);
        const std::string file = support::EncodeSound(48000, 2, support::MakeMusic(48000, 2, 0.5), ".ogg", options) +
                                 support::EncodeSound(48000, 1, support::MakeMusic(48000, 1, 0.5), ".ogg",
                                                      options + std::string(" -serial_offset 7"));
        const auto stream = OpenMemoryStream(support::Bytes(file));
        auto reader = SoundReader::Open(*stream);
        ASSERT_TRUE(reader);
        std::vector<int16_t> samples(2 * 48000);
        EXPECT_EQ(reader->Read(samples), 24000u);
    }
}

// Plays a full-scale tone on each channel in turn.
TEST(SoundReader, DownmixesEachChannelToTheCorrectSide) {
    enum Side : uint8_t { None, Left, Right, Both };
    const struct {
        const char* name;
        std::vector<Side> sides;  // in WAVE channel order
    } layouts[] = {
        {"3.0", {Left, Right, Both}},
        {"quad", {Left, Right, Left, Right}},
        {"5.0", {Left, Right, Both, Left, Right}},
        {"5.1", {Left, Right, Both, None, Left, Right}},
        {"7.1", {Left, Right, Both, None, Left, Right, Left, Right}},
    };
    constexpr size_t ToneLength = 12000;  // frames
    for (const auto& [name, sides] : layouts) {
        const size_t channels = sides.size();
        std::vector<int16_t> samples(ToneLength * channels * channels);
        std::string channelMap = " -af \"channelmap=";
        for (size_t speaker = 0; speaker < channels; ++speaker) {
            channelMap += (speaker ? "|" : "") + std::to_string(speaker);
            for (size_t i = ToneLength * speaker; i < ToneLength * (speaker + 1); ++i)
                samples[i * channels + speaker] = int16_t(32767 * std::sin(double(i) * 0.02));
        }
        channelMap += std::string(":") + name + "\" ";
        for (const auto& [extension, options] : {std::pair{"", ""},
                                                 {".ogg", "-c:a libvorbis"},
                                                 {".opus", "-c:a libopus -mapping_family 1"},
                                                 {".flac", ""}}) {
            SCOPED_TRACE(std::string(name) + extension);
            const std::string file =
                *extension ? support::EncodeSound(48000, int(channels), samples, extension, channelMap + options)
                           : support::MakeWave(48000, int(channels), samples);
            const auto stream = OpenMemoryStream(support::Bytes(file));
            auto reader = SoundReader::Open(*stream);
            ASSERT_TRUE(reader);
            ASSERT_EQ(reader->channels, 2);
            const auto decoded = ReadAll(*reader);
            ASSERT_GE(decoded.size(), ToneLength * channels * 2);
            for (size_t speaker = 0; speaker < channels; ++speaker) {
                int peaks[2] = {};
                for (size_t i = ToneLength * speaker + 4000; i < ToneLength * speaker + 8000; ++i)
                    for (const size_t side : {0, 1})
                        peaks[side] = std::max(peaks[side], std::abs(decoded[i * 2 + side]));
                for (const int side : {0, 1}) {
                    if (sides[speaker] & 1 << side)
                        EXPECT_GT(peaks[side], 5000) << speaker;
                    else
                        EXPECT_LT(peaks[side], 600) << speaker;
                }
            }
        }
    }
}

TEST(SoundReader, DownmixesWithoutClipping) {
    const std::vector<int16_t> loudest(6 * 100, -32768);
    const std::string file = support::MakeWave(48000, 6, loudest);
    const auto stream = OpenMemoryStream(support::Bytes(file));
    auto reader = SoundReader::Open(*stream);
    ASSERT_TRUE(reader);
    EXPECT_EQ(ReadAll(*reader), std::vector<int16_t>(2 * 100, -32768));
}

// The first codebook has too many short codewords, so the file opens but no samples can be decoded.
TEST(Ogg, IsSilentWithCorruptCodebooks) {
    std::string file = support::EncodeSound(48000, 2, support::MakeMusic(48000, 2, 1), ".ogg", "-c:a libvorbis");
    const size_t setup = file.find("\x05vorbis");
    ASSERT_NE(setup, file.npos);
    std::fill_n(file.begin() + ptrdiff_t(setup) + 17, 8, '\0');
    support::FixOggChecksums(std::as_writable_bytes(std::span(file)));
    const auto stream = OpenMemoryStream(support::Bytes(file));
    auto reader = SoundReader::Open(*stream);
    ASSERT_TRUE(reader);
    std::vector<int16_t> samples(2000);
    for (const int64_t position : {0, 24000, 0}) {
        reader->Seek(position);
        EXPECT_EQ(reader->Read(samples), 0u);
        EXPECT_EQ(reader->Read(samples), 0u);
    }
}

}  // namespace
}  // namespace library
