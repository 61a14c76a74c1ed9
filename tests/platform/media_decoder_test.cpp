#include "platform/media_decoder.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "tests/support/media.h"
#include "tests/support/support.h"

namespace platform {
namespace {

std::vector<int16_t> ReadAll(SoundDecoder& decoder, size_t framesPerRead = 1000) {
    std::vector<int16_t> all, part(framesPerRead * size_t(decoder.channels));
    while (const size_t frames = decoder.Read(part))
        all.insert(all.end(), part.begin(), part.begin() + ptrdiff_t(frames * size_t(decoder.channels)));
    return all;
}

TEST(SoundDecoder, ReadsAndSeeksInEveryFormat) {
    const struct {
        const char *extension, *options;
        int rate, channels;
    } cases[] = {
        {".mp3", "-b:a 128k", 44100, 2},
        // variable bit rate, and half as many samples per frame
        {".mp3", "-q:a 6", 22050, 1},
        {".m4a", "-c:a aac -aac_pns 0", 44100, 2},
        {".wma", "", 44100, 2},
        {".flac", "", 48000, 1},
        {".wav", "-c:a adpcm_ms", 22050, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.extension) + " " + c.options);
        const auto music = support::MakeMusic(c.rate, c.channels, 5);
        support::MemoryBytes file(support::EncodeSound(c.rate, c.channels, music, c.extension, c.options));
        const auto decoder = SoundDecoder::Open(file);
        ASSERT_TRUE(decoder);
        EXPECT_EQ(decoder->rate, c.rate);
        EXPECT_EQ(decoder->channels, c.channels);
        const auto all = ReadAll(*decoder);
        EXPECT_EQ(int64_t(all.size()), decoder->frames * c.channels);
        EXPECT_NEAR(double(all.size()), double(music.size()), 6000.0 * c.channels);  // encoders pad both ends

        for (const int64_t position : {int64_t(0), int64_t(1), int64_t(c.rate * 2 + 77), decoder->frames - 500}) {
            SCOPED_TRACE(position);
            decoder->Seek(position);
            std::vector<int16_t> part(400 * size_t(c.channels));
            ASSERT_EQ(decoder->Read(part), 400u);
            EXPECT_TRUE(std::equal(part.begin(), part.end(), all.begin() + position * c.channels));
        }
        decoder->Seek(decoder->frames + 10);
        std::vector<int16_t> part(10);
        EXPECT_EQ(decoder->Read(part), 0u);
    }
}

// Loop points count an MP3 file's Xing header frame, so it is read as silence. The length is found without decoding.
TEST(SoundDecoder, CountsTheMp3HeaderFrame) {
    const struct {
        const char* options;
        int rate, channels;
    } cases[] = {{"-b:a 128k", 44100, 2},
                 {"-b:a 64k", 44100, 1},
                 {"-q:a 5", 22050, 2},
                 {"-q:a 5 -id3v2_version 3 -metadata title=T", 24000, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.options << " " << c.rate << " " << c.channels);
        const auto music = support::MakeMusic(c.rate, c.channels, 2);
        std::vector<int16_t> all[2];
        for (const bool hasXingHeader : {false, true}) {
            support::MemoryBytes file(support::EncodeSound(
                c.rate, c.channels, music, ".mp3", std::string(c.options) + (hasXingHeader ? "" : " -write_xing 0")));
            const auto decoder = SoundDecoder::Open(file);
            ASSERT_TRUE(decoder);
            all[hasXingHeader] = ReadAll(*decoder);
            EXPECT_EQ(int64_t(all[hasXingHeader].size()), decoder->frames * c.channels);
        }
        const size_t frame = size_t((c.rate < 32000 ? 576 : 1152) * c.channels);
        ASSERT_EQ(all[1].size(), all[0].size() + frame);
        EXPECT_TRUE(
            std::all_of(all[1].begin(), all[1].begin() + ptrdiff_t(frame), [](int16_t sample) { return sample == 0; }));
        EXPECT_TRUE(std::equal(all[0].begin(), all[0].end(), all[1].begin() + ptrdiff_t(frame)));
    }
}

TEST(SoundDecoder, SeeksAccuratelyInLongFiles) {
    for (const auto& [extension, rate, options] : {std::tuple{".wma", 44100, ""},
                                                   {".wma", 22050, "-c:a wmav1 -b:a 32k"},
                                                   {".wma", 16000, "-b:a 48k"},
                                                   {".mp3", 44100, ""}}) {
        SCOPED_TRACE(testing::Message() << extension << " " << rate);
        support::MemoryBytes file(support::EncodeSound(rate, 1, support::MakeMusic(rate, 1, 60), extension, options));
        const auto decoder = SoundDecoder::Open(file);
        ASSERT_TRUE(decoder);
        const auto all = ReadAll(*decoder);
        EXPECT_EQ(int64_t(all.size()), decoder->frames);
        for (const int second : {1, 20, 45, 59}) {
            SCOPED_TRACE(second);
            decoder->Seek(int64_t(second) * rate);
            std::vector<int16_t> part(400);
            ASSERT_EQ(decoder->Read(part), 400u);
            int difference = 0;  // at low rates the decoder adds noise, which differs each time
            for (size_t i = 0; i < part.size(); ++i)
                difference += std::abs(part[i] - all[size_t(second * rate) + i]) / int(part.size());
            EXPECT_LT(difference, rate > 16000 ? 1 : 300);
        }
    }
}

TEST(SoundDecoder, DecodesFlacLosslessly) {
    for (const double seconds : {2.0, 0.05}) {  // many packets, and a single one
        const auto music = support::MakeMusic(44100, 2, seconds);
        support::MemoryBytes file(support::EncodeSound(44100, 2, music, ".flac"));
        const auto decoder = SoundDecoder::Open(file);
        ASSERT_TRUE(decoder);
        decoder->Seek(0);
        EXPECT_EQ(ReadAll(*decoder), music) << seconds;
    }
}

TEST(SoundDecoder, RejectsFilesThatAreNotMedia) {
    for (const std::string& content : {std::string(), std::string("no sound at all"), std::string(5000, '\0'),
                                       std::string("#EXTM3U\n#EXTINF:1,\nhttp://127.0.0.1:1/a.ts\n#EXT-X-ENDLIST\n")}) {
        support::MemoryBytes file(content);
        EXPECT_FALSE(SoundDecoder::Open(file));
        EXPECT_FALSE(MovieDecoder::Open(file));
    }
}

TEST(SoundDecoder, KeepsAMoviesAudioInSyncWithItsVideo) {
    for (const char* name : {"movie.mp4", "movie.mpg"}) {  // the audio starts one second late
        SCOPED_TRACE(name);
        const support::TemporaryFolder folder;
        support::RunFfmpeg(
            "-f lavfi -i color=s=32x16:r=25:d=2 -itsoffset 1 -f lavfi -i \"sine=r=48000:d=1,volume=8\" " +
            folder / name);
        support::MemoryBytes file(support::ReadText(folder / name));
        const auto decoder = SoundDecoder::Open(file);
        ASSERT_TRUE(decoder);
        EXPECT_NEAR(double(decoder->frames), 96000, 1200);
        const std::vector<int16_t> samples = ReadAll(*decoder);
        const auto isLoud = [](int16_t sample) { return sample > 10000; };
        EXPECT_NEAR(double(std::ranges::find_if(samples, isLoud) - samples.begin()), 48000, 100);
    }
}

// Cutting a part out of an MP4 movie often only adds an entry to its edit list.
TEST(SoundDecoder, KeepsAMoviesAudioInSyncAfterACut) {
    const support::TemporaryFolder folder;
    support::RunFfmpeg(
        "-f lavfi -i color=s=32x16:r=25:d=2 -itsoffset 1 -f lavfi -i \"aevalsrc='gte(t,2)*sin(2000*t)':s=48000:d=3\" " +
        folder / "movie.mp4");
    std::string bytes = support::ReadText(folder / "movie.mp4");
    // Each entry has a duration in milliseconds, a start in samples and a speed. This plays the first and third second.
    const auto toBigEndian = [](uint32_t value) {
        return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
    };
    const std::string speed = toBigEndian(1 << 16);
    const std::string entries =
        toBigEndian(2) + toBigEndian(1000) + toBigEndian(0) + speed + toBigEndian(1000) + toBigEndian(96000) + speed;
    const size_t audioEditList = bytes.rfind("elst");
    ASSERT_EQ(bytes.substr(audioEditList + 8, 4), toBigEndian(2));
    support::MemoryBytes file(bytes.replace(audioEditList + 8, entries.size(), entries));
    const auto decoder = SoundDecoder::Open(file);
    ASSERT_TRUE(decoder);
    const std::vector<int16_t> samples = ReadAll(*decoder);
    const auto isLoud = [](int16_t sample) { return sample > 10000; };
    EXPECT_NEAR(double(std::ranges::find_if(samples, isLoud) - samples.begin()), 48000, 2200);
    EXPECT_NEAR(double(samples.size()), 96000, 2200);
}

TEST(SoundDecoder, SeeksAccuratelyInAMovie) {
    const support::TemporaryFolder folder;
    support::WriteText(folder / "music.wav", support::MakeWave(48000, 1, support::MakeMusic(48000, 1, 4)));
    for (const char* name : {"movie.ogv", "movie.mp4"}) {
        support::RunFfmpeg("-f lavfi -i color=s=32x16:r=25:d=4 -i " + folder / "music.wav" + " " + folder / name);
        support::MemoryBytes file(support::ReadText(folder / name));
        const auto decoder = SoundDecoder::Open(file);
        ASSERT_TRUE(decoder);
        const std::vector<int16_t> all = ReadAll(*decoder);
        for (const int position : {10000, 100000, 175000, 190000}) {
            SCOPED_TRACE(testing::Message() << name << " " << position);
            decoder->Seek(position);
            std::vector<int16_t> part(1000);
            ASSERT_EQ(decoder->Read(part), 1000u);
            for (size_t i = 0; i < part.size(); i += 50) EXPECT_NEAR(part[i], all[size_t(position) + i], 50);
        }
    }
}

// Returns a movie whose frame number N has a luma of 16 + 4 * N.
std::string MakeMovie(const std::string& extension, const std::string& options) {
    const support::TemporaryFolder folder;
    support::RunFfmpeg("-f lavfi -i \"color=black:s=50x38:r=25:d=2,format=yuv420p,geq=lum=16+4*N:cb=100:cr=150\" " +
                       options + " " + folder / ("out" + extension));
    return support::ReadText(folder / ("out" + extension));
}

TEST(MovieDecoder, ReadsAndSeeksFramesByNumber) {
    const struct {
        const char *extension, *options;
        int tolerance;  // of the luma, which changes by 4 from frame to frame
    } cases[] = {
        {".ogv", "-c:v libtheora -q:v 9 -g 12", 3},
        {".mp4", "-c:v mpeg4 -q:v 2 -g 12", 3},
        {".mpg", "-c:v mpeg1video -q:v 2", 5},
        {".mpg", "-c:v mpeg2video -q:v 2 -bf 2", 5},
        {".mpg", "-c:v libx264 -qp 10 -f mpegts", 3},
        {".avi", "-c:v mjpeg -q:v 2 -pix_fmt yuvj420p", 3},
        {".flv", "-f lavfi -i sine=d=2 -c:v flv -q:v 2", 3},  // the audio starts before the first key frame
        {".mp4", "-vf scale=out_range=pc -color_range pc -c:v libvpx-vp9 -crf 8 -b:v 0 -deadline realtime -g 12", 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.extension);
        support::MemoryBytes file(MakeMovie(c.extension, c.options));
        const auto movie = MovieDecoder::Open(file);
        ASSERT_TRUE(movie);
        EXPECT_EQ(movie->width, 50);
        EXPECT_EQ(movie->height, 38);
        EXPECT_EQ(movie->rate, 25);
        EXPECT_EQ(movie->frames, 50);
        EXPECT_EQ(movie->isTheora, c.extension == std::string(".ogv"));

        MovieFrame frame;
        const auto expectFrame = [&](int64_t number) {
            SCOPED_TRACE(number);
            ASSERT_TRUE(movie->Read(frame));
            EXPECT_EQ(frame.number, number);
            EXPECT_NEAR(frame.luma[size_t(20 * frame.pitch + 25)], 16 + 4 * number, c.tolerance);
            EXPECT_NEAR(frame.chroma[size_t(10 * frame.pitch + 24)], 100, 4);
            EXPECT_NEAR(frame.chroma[size_t(10 * frame.pitch + 25)], 150, 4);
        };
        for (int64_t number = 0; number < 50; ++number) expectFrame(number);
        EXPECT_FALSE(movie->Read(frame));
        for (const int64_t number : {30, 5, 49, 0}) {
            ASSERT_TRUE(movie->Seek(number));
            expectFrame(number);
        }
        expectFrame(1);
    }
}

// Imitates a screen recording, which has frequent frames at first and then long pauses.
TEST(MovieDecoder, SeeksInVariableFrameRateMovies) {
    const std::string frameSelection =
        "-vf \"select=lt(n\\,10)+eq(n\\,30)+eq(n\\,45),setpts=PTS*if(lt(N\\,10)\\,1\\,4)\" -fps_mode vfr -c:v libx264 "
        "-qp 10 ";
    // FFmpeg 7 ends an MP4 file's edit list before the last frame, unless the time scale is the frame rate.
    for (const auto& [extension, options] : {std::pair{".mp4", "-video_track_timescale 25"},
                                             {".mkv", ""},
                                             {".flv", ""},
                                             {".mpg", "-f mpegts"},
                                             {".avi", "-bf 0"}}) {
        SCOPED_TRACE(extension);
        support::MemoryBytes file(MakeMovie(extension, frameSelection + options));
        const auto movie = MovieDecoder::Open(file);
        ASSERT_TRUE(movie);
        EXPECT_EQ(movie->rate, 25);
        EXPECT_EQ(movie->frames, 181);
        MovieFrame frame;
        const auto expectFrame = [&](int64_t number, int sourceFrame) {
            SCOPED_TRACE(number);
            ASSERT_TRUE(movie->Read(frame));
            EXPECT_EQ(frame.number, number);
            EXPECT_NEAR(frame.luma[size_t(20 * frame.pitch + 25)], 16 + 4 * sourceFrame, 3);
        };
        for (int number = 0; number < 10; ++number) expectFrame(number, number);
        expectFrame(120, 30);
        expectFrame(180, 45);
        EXPECT_FALSE(movie->Read(frame));
        for (const auto& [position, sourceFrame] : {std::pair{100, 9}, {5, 5}, {179, 30}, {180, 45}}) {
            ASSERT_TRUE(movie->Seek(position));
            expectFrame(position, sourceFrame);
        }
    }
}

TEST(MovieDecoder, FrameCountExtendsToTheEndOfTheLastFrame) {
    const struct {
        const char *description, *extension, *options;
        int64_t frames;
    } cases[] = {
        {"constant frame rate", ".mp4", "-c:v mpeg4", 50},
        {"variable frame rate", ".mp4", "-vf \"select=lt(n\\,10)+eq(n\\,40)\" -fps_mode vfr -c:v mpeg4", 41},
        {"video starts a second after the audio", ".mp4", "-f lavfi -i sine=d=3 -vf setpts=PTS+1/TB,fps=25 -c:v mpeg4",
         75},
        {"no timestamps", ".m2v", "-c:v mpeg2video", 50},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.description);
        support::MemoryBytes file(MakeMovie(c.extension, c.options));
        const auto movie = MovieDecoder::Open(file);
        ASSERT_TRUE(movie);
        EXPECT_EQ(movie->frames, c.frames);
    }
}

// Trimming an MP4 movie often only shortens its edit list.
TEST(MovieDecoder, EndsWhereTheMovieWasTrimmed) {
    std::string bytes = MakeMovie(".mp4", "-c:v libx264");
    bytes.replace(bytes.find("elst") + 12, 4, {0, 0, 1000 / 256, char(1000 % 256)});  // in milliseconds
    support::MemoryBytes file(bytes);
    const auto movie = MovieDecoder::Open(file);
    ASSERT_TRUE(movie);
    EXPECT_EQ(movie->frames, 25);
    ASSERT_TRUE(movie->Seek(24));
    MovieFrame frame;
    EXPECT_TRUE(movie->Read(frame));
    EXPECT_FALSE(movie->Read(frame));
}

// Movies on DVD have a lower frame rate than the display, so some frames are flagged to be shown for longer.
TEST(MovieDecoder, HonoursRepeatedFrameFlags) {
    std::string bytes = MakeMovie(".m2v", "-c:v mpeg2video -q:v 2");
    constexpr std::string_view Extension("\0\0\1\xB5\x8F", 5);  // starts each frame's picture coding extension
    int frameIndex = 0;
    for (size_t at = 0; (at = bytes.find(Extension, at)) != bytes.npos; at += 8)
        if (frameIndex++ % 2) bytes[at + 7] |= 2;  // shown twice
    const support::TemporaryFolder folder;
    support::WriteText(folder / "film.m2v", bytes);
    support::RunFfmpeg("-fflags +genpts -i " + folder / "film.m2v" + " -c copy " + folder / "film.vob");
    support::MemoryBytes file(support::ReadText(folder / "film.vob"));
    const auto movie = MovieDecoder::Open(file);
    ASSERT_TRUE(movie);
    EXPECT_EQ(movie->frames, 75);
    MovieFrame frame;
    ASSERT_TRUE(movie->Seek(60));
    ASSERT_TRUE(movie->Read(frame));
    EXPECT_NEAR(frame.luma[size_t(20 * frame.pitch + 25)], 16 + 4 * 40, 5);
}

TEST(MovieDecoder, ReportsTheColourSpace) {
    const struct {
        const char *size, *options;
        bool bt709;
    } cases[] = {
        {"64x48", "-c:v libx264", false},
        {"64x48", "-c:v libx264 -colorspace bt709", true},
        {"1280x720", "-c:v libx264 -preset ultrafast", true},  // unspecified, so inferred from the size
        {"1280x534", "-c:v libx264 -preset ultrafast", true},
        {"1280x720", "-c:v libx264 -preset ultrafast -colorspace smpte170m", false},
        {"1280x720", "-c:v rawvideo -pix_fmt bgr24", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.size) + " " + c.options);
        const support::TemporaryFolder folder;
        support::RunFfmpeg("-f lavfi -i color=red:s=" + std::string(c.size) + ",format=yuv420p -frames:v 1 " +
                           c.options + " " + folder / "movie.avi");
        support::MemoryBytes file(support::ReadText(folder / "movie.avi"));
        const auto movie = MovieDecoder::Open(file);
        ASSERT_TRUE(movie);
        MovieFrame frame;
        ASSERT_TRUE(movie->Read(frame));
        EXPECT_EQ(frame.bt709, c.bt709);
    }
}

// The stream header of an AVI file gives the frame rate as `rate` / `scale`.
TEST(MovieDecoder, IgnoresAnAbsurdFrameRate) {
    std::string content = MakeMovie(".avi", "-c:v mjpeg");
    const uint32_t rate = 2000000000, scale = 1;  // both are stored in "strh"; "avih" has the microseconds per frame
    const size_t streamHeader = content.find("strh") + 8;
    std::memcpy(&content[streamHeader + 20], &scale, 4);
    std::memcpy(&content[streamHeader + 24], &rate, 4);
    support::MemoryBytes file(content);
    const auto movie = MovieDecoder::Open(file);
    ASSERT_TRUE(movie);
    EXPECT_EQ(movie->rate, 60);
}

TEST(MovieDecoder, ContinuesWhenTimestampsJumpBack) {
    const std::string part = MakeMovie(".mpg", "-c:v mpeg1video -q:v 2");
    support::MemoryBytes file(part + part);
    const auto movie = MovieDecoder::Open(file);
    ASSERT_TRUE(movie);
    EXPECT_EQ(movie->frames, 100);
    MovieFrame frame;
    for (int number = 0; number < 100; ++number) {
        ASSERT_TRUE(movie->Read(frame));
        EXPECT_EQ(frame.number, number);
        EXPECT_NEAR(frame.luma[size_t(20 * frame.pitch + 25)], 16 + 4 * (number % 50), 5);
    }
}

TEST(MovieDecoder, NumbersFramesFromTheStartOfTheMovie) {
    const support::TemporaryFolder folder;
    support::RunFfmpeg(
        "-itsoffset 1 -f lavfi -i color=s=32x16:r=25:d=1 -f lavfi -i sine=r=48000:d=2 -fps_mode passthrough " +
        folder / "late.mp4");
    support::MemoryBytes file(support::ReadText(folder / "late.mp4"));
    const auto movie = MovieDecoder::Open(file);
    ASSERT_TRUE(movie);
    EXPECT_EQ(movie->frames, 50);
    MovieFrame frame;
    EXPECT_TRUE(movie->Read(frame));
    EXPECT_EQ(frame.number, 25);
}

}  // namespace
}  // namespace platform
