#include "library/movie/movie.h"

#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <limits>

#include "library/core/clock.h"
#include "library/core/handles.h"
#include "library/graphics/drawing.h"
#include "library/graphics/filters.h"
#include "library/graphics/restore.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/image/image.h"
#include "library/sound/sound.h"
#include "library/sound/sound_handles.h"
#include "library/window/window.h"
#include "platform/window.h"
#include "tests/support/media.h"
#include "tests/support/screen.h"
#include "tests/support/support.h"

namespace library {
namespace {

constexpr int Frames = 25, Rate = 25;

// Plays one-second videos with each renderer. Frame N is grey with a luma of 16 + 8 * N.
class Movie : public testing::TestWithParam<Renderer> {
protected:
    static void SetUpTestSuite() {
        files = std::make_unique<support::TemporaryFolder>();
        const std::string frames =
            "-f lavfi -i \"color=black:s=32x16:r=25:d=1,format=yuv420p,geq=lum=16+8*N:cb=128:cr=128\" ";
        const std::string tone = "-f lavfi -i \"sine=r=48000:d=1\" ";
        support::RunFfmpeg(frames + tone + "-c:v libtheora -q:v 10 -c:a libvorbis " + *files / "theora.ogv");
        support::RunFfmpeg(frames + tone + "-c:v mpeg4 -q:v 1 -c:a mp2 " + *files / "mpeg4.avi");
        support::RunFfmpeg(frames + "-c:v libtheora -q:v 10 " + *files / "silent.ogv");
        const std::string longTone = "-f lavfi -i \"sine=r=48000:d=60\" ";
        support::RunFfmpeg(frames + longTone + "-c:v libtheora -q:v 10 -c:a libvorbis " + *files / "long_tone.ogv");
        support::RunFfmpeg(frames + longTone + "-c:v mpeg4 -q:v 1 -c:a mp2 " + *files / "long_tone.avi");
        support::RunFfmpeg("-f lavfi -i testsrc=s=320x240:r=25:d=1 -c:v rawvideo -pix_fmt yuv420p " +
                           *files / "large.avi");
        for (const char* name : {"theora.ogv", "mpeg4.avi", "silent.ogv"})
            support::AddToSeedCorpus(support::Bytes(support::ReadText(*files / name)));
    }
    static void TearDownTestSuite() { files.reset(); }

    void SetUp() override {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        platform::UseHiddenDisplay();
        EXPECT_TRUE(ChangeScreenMode({64, 48}));
        SelectRenderer(GetParam());
        ASSERT_TRUE(StartWindow());
        SetRunsInBackground(true);
        ASSERT_TRUE(StartGraphics());
        StartSound();
        StartMovies();
        SetRenderTarget(BackScreen);
    }
    void TearDown() override {
        EndMovies();
        EndSound();
        EndGraphics();
        EndWindow();
        platform::UseHiddenDisplay(false);
        unsetenv("SDL_AUDIODRIVER");
    }

    // Draws the movie and returns the number of the frame that it shows.
    static int DrawAndGetFrame(int texture) {
        DrawTexture(texture, {0, 0}, {.opaque = true});
        const Color color = FromARGB(ReadTexture(BackScreen, Rect{0, 0, 32, 16})->Row<uint32_t>(8)[16]);
        EXPECT_NEAR(color.red, color.blue, 3);
        return int(std::lround(color.green / 1.164 / 8));
    }
    static bool Ends(int texture) {
        return support::Eventually([texture] { return DrawAndGetFrame(texture), !GetMovieState(texture)->isPlaying; });
    }

    // Returns the audio position of the only playing movie in milliseconds, or -1 if it is silent.
    static int64_t AudioPositionMs() {
        int64_t ms = -1;
        ForEachHandle<Sound>([&ms](int sound, Sound&) {
            const SoundState state = *GetSoundState(sound);
            if (IsSoundPlaying(sound)) ms = state.ToMs(state.position);
        });
        return ms;
    }

    static std::unique_ptr<support::TemporaryFolder> files;
};
std::unique_ptr<support::TemporaryFolder> Movie::files;

INSTANTIATE_TEST_SUITE_P(Software, Movie, testing::Values(Renderer::Software));
INSTANTIATE_TEST_SUITE_P(OpenGL3, Movie, testing::Values(Renderer::OpenGL3));
INSTANTIATE_TEST_SUITE_P(OpenGL2, Movie, testing::Values(Renderer::OpenGL2));

TEST_P(Movie, PlaysFromFirstFrameToLast) {
    for (const char* name : {"theora.ogv", "mpeg4.avi", "silent.ogv"}) {
        SCOPED_TRACE(name);
        const int texture = LoadTexture(*files / name).ValueOr(-1);
        ASSERT_GE(texture, 0);
        const Size size = GetTextureSize(texture).value_or(Size{});
        EXPECT_EQ(size, (Size{32, 16}));
        EXPECT_EQ(GetMovieState(texture)->frames, Frames);
        EXPECT_EQ(GetMovieState(texture)->framePeriod, 1000000 / Rate);
        EXPECT_EQ(DrawAndGetFrame(texture), 0);
        EXPECT_FALSE(GetMovieState(texture)->isPlaying);

        bool hasSound = false;
        const int64_t begin = GetMicrosecondTime();
        PlayMovie(texture, false);
        EXPECT_TRUE(GetMovieState(texture)->isPlaying);
        int last = 0;
        EXPECT_TRUE(support::Eventually([&] {
            const int shown = DrawAndGetFrame(texture);
            EXPECT_GE(shown, last);
            if (const int64_t audioMs = AudioPositionMs(); audioMs >= 0) {
                hasSound = true;
                EXPECT_NEAR(double(GetMovieState(texture)->time), double(audioMs), 250);
            }
            last = shown;
            return !GetMovieState(texture)->isPlaying;
        }));
        EXPECT_GE(GetMicrosecondTime() - begin, 900000);
        EXPECT_EQ(hasSound, name != std::string_view("silent.ogv"));
        EXPECT_TRUE(
            support::Eventually([texture] { return DrawAndGetFrame(texture) == Frames - 1; }));  // the last frame stays

        PlayMovie(texture, false);  // restarts from the beginning
        EXPECT_LT(GetMovieState(texture)->time, 500);
        DeleteHandle(texture);  // while it is playing
        EXPECT_FALSE(GetMovieState(texture));
    }
}

// A fade from a still image to a movie made from it must show no colour shift.
TEST_P(Movie, UsesTheColorMatrixOfItsFile) {
    const std::string red = "-f lavfi -i color=red:s=64x48:d=0.1,format=rgb24 ";
    for (const char* coding : {"bt709", "smpte170m"}) {
        SCOPED_TRACE(coding);
        const std::string file = *files / (coding + std::string(".mp4"));
        support::RunFfmpeg(red + "-vf scale=out_color_matrix=" + coding + ",format=yuv420p -colorspace " + coding +
                           " -c:v libx264 -qp 4 " + file);
        DrawTexture(LoadTexture(file).ValueOr(-1), {0, 0}, {.opaque = true});
        const Color color = GetPixel(BackScreen, {20, 20}).value_or(Color{});
        EXPECT_GE(color.red, 250);
        EXPECT_LE(color.green, 4);
        EXPECT_LE(color.blue, 4);
    }
}

TEST_P(Movie, FrameIsUpToDateWithoutBeingDrawn) {
    const int texture = LoadTexture(*files / "silent.ogv").ValueOr(-1), other = MakeTexture({32, 16}).ValueOr(-1);
    SeekMovie(texture, 10 * 1000 / Rate);
    EXPECT_TRUE(CopyTexture(texture, {0, 0, 32, 16}, other));
    EXPECT_EQ(DrawAndGetFrame(other), 10);
    SeekMovie(texture, 20 * 1000 / Rate);
    SetSecondTexture({.texture = texture, .kind = SecondTexture::CrossFade, .ratio = 255});
    EXPECT_EQ(DrawAndGetFrame(other), 20);
}

TEST_P(Movie, KeepsWrittenPixelsUntilItsNextFrame) {
    const int texture = LoadTexture(*files / "silent.ogv").ValueOr(-1),
              other = LoadTexture(*files / "silent.ogv").ValueOr(-1);
    SeekMovie(other, 10 * 1000 / Rate);
    EXPECT_TRUE(CopyTexture(other, {0, 0, 32, 16}, texture));
    EXPECT_EQ(DrawAndGetFrame(texture), 10);
    SeekMovie(texture, 20 * 1000 / Rate);
    EXPECT_EQ(DrawAndGetFrame(texture), 20);
}

TEST_P(Movie, PlaysInTheCellsOfASpriteSheet) {
    const std::vector<int> cells = LoadSheet(*files / "silent.ogv", {.columns = 2}).ValueOr({});
    ASSERT_EQ(cells.size(), 2u);
    DeleteHandle(cells[0]);
    Size callbackSize;
    SetMovieFrameCallback(cells[1], [&](int movie, int64_t) { callbackSize = GetTextureSize(movie).value_or(Size{}); });
    for (const int frame : {10, 20}) {
        SeekMovie(cells[1], frame * 1000 / Rate);
        EXPECT_NEAR(GetPixel(cells[1], {8, 8}).value_or(Color{}).green, frame * 8 * 1.164, 3);
    }
    EXPECT_EQ(callbackSize, (Size{32, 16}));
}

TEST_P(Movie, KeepsItsFrameAfterContextLoss) {
    if (!UsesGpu()) return;
    const int texture = LoadTexture(*files / "silent.ogv").ValueOr(-1);
    SetMovieFrameCallback(texture, [](int movie, int64_t) { (void)FilterTexture(movie, Invert{}); });
    SeekMovie(texture, 10 * 1000 / Rate);
    EXPECT_EQ(DrawAndGetFrame(texture), 17);
    RestoreGraphics();
    EXPECT_EQ(DrawAndGetFrame(texture), 17);
}

TEST_P(Movie, SeeksPausesAndLoops) {
    for (const char* name : {"theora.ogv", "mpeg4.avi"}) {
        SCOPED_TRACE(name);
        const int texture = LoadTexture(*files / name).ValueOr(-1);
        for (const int frame : {10, 24, 3}) {
            EXPECT_TRUE(SeekMovie(texture, frame * 1000 / Rate));
            EXPECT_EQ(DrawAndGetFrame(texture), frame);
            EXPECT_EQ(GetMovieState(texture)->time, frame * 1000 / Rate);
        }
        EXPECT_FALSE(SeekMovie(texture, 1000));
        EXPECT_FALSE(SeekMovie(texture, -1));

        SeekMovie(texture, 200);
        SetMovieVolume(texture, 5000);
        SetMovieSpeed(texture, 0.25);
        PlayMovie(texture, false);
        EXPECT_TRUE(support::Eventually([&] { return DrawAndGetFrame(texture) > 5; }));
        PauseMovie(texture);
        const int time = GetMovieState(texture)->time;
        WaitMilliseconds(100);
        EXPECT_EQ(GetMovieState(texture)->time, time);
        EXPECT_FALSE(GetMovieState(texture)->isPlaying);

        SetMovieSpeed(texture, 4);
        SeekMovie(texture, 900);
        PlayMovie(texture, true);
        EXPECT_TRUE(support::Eventually([&] { return DrawAndGetFrame(texture) < 10; }));  // it has looped
        EXPECT_TRUE(GetMovieState(texture)->isPlaying);
        PauseMoviesOnDeactivate();
        EXPECT_TRUE(GetMovieState(texture)->isPlaying);
        ResumeMoviesAfterActivate();
        const int pausedAt = GetMovieState(texture)->time;
        EXPECT_TRUE(support::Eventually([&] { return GetMovieState(texture)->time != pausedAt; }));
    }  // the movies are still playing when EndMovies is called
}

TEST_P(Movie, AudioContinuesAfterTheLastFrame) {
    const int texture = LoadTexture(*files / "long_tone.ogv").ValueOr(-1);
    DrawAndGetFrame(texture);  // the first draw may be slow
    const auto waitFor = [&](int64_t ms) {
        return support::Eventually([&] { return DrawAndGetFrame(texture), AudioPositionMs() > ms; });
    };
    SeekMovie(texture, 900);
    PlayMovie(texture);  // plays once, the initial mode
    EXPECT_TRUE(waitFor(1300));
    PauseMoviesOnDeactivate();
    EXPECT_EQ(AudioPositionMs(), -1);
    ResumeMoviesAfterActivate();
    EXPECT_GT(AudioPositionMs(), 1200);
    EXPECT_TRUE(waitFor(1600));
    PauseMovie(texture);
    PlayMovie(texture, false);
    EXPECT_GT(AudioPositionMs(), 1500);
    EXPECT_EQ(DrawAndGetFrame(texture), Frames - 1);
    PauseMovie(texture);

    // When the movie loops, the audio loops independently.
    PlayMovie(texture, true);
    EXPECT_TRUE(waitFor(1900));
    const int64_t before = GetMillisecondTime();
    SeekMovie(texture, 400);
    const int64_t audioMs = AudioPositionMs();
    EXPECT_GE(audioMs, 400);
    EXPECT_LE(audioMs, 420 + GetMillisecondTime() - before);
    PauseMovie(texture);
    PlayMovie(texture);
    EXPECT_TRUE(waitFor(1100));
    EXPECT_TRUE(GetMovieState(texture)->isPlaying);  // it still loops
}

TEST_P(Movie, AudioRestartsWithEachLoop) {
    const int texture = LoadTexture(*files / "long_tone.avi").ValueOr(-1);
    PlayMovie(texture, true);
    // Move the audio ahead, which advances the video into its second loop.
    ForEachHandle<Sound>([](int sound, Sound&) { SetSoundPosition(sound, GetSoundState(sound)->ToFrames(1200)); });
    EXPECT_TRUE(GetMovieState(texture)->isPlaying);
    EXPECT_LT(AudioPositionMs(), 1200);
}

TEST_P(Movie, LastFrameLastsItsFullDuration) {
    const int texture = LoadTexture(*files / "silent.ogv").ValueOr(-1);
    SetMovieSpeed(texture, 0.001);
    SeekMovie(texture, (Frames - 1) * 1000 / Rate);
    PlayMovie(texture, false);
    EXPECT_EQ(DrawAndGetFrame(texture), Frames - 1);
    EXPECT_TRUE(GetMovieState(texture)->isPlaying);
    SetMovieSpeed(texture, 1);
    EXPECT_TRUE(Ends(texture));
}

TEST_P(Movie, KeepsTimeWhileNotDrawn) {
    const auto play = [](bool loops, double speed) {
        const int texture = LoadTexture(*files / "silent.ogv").ValueOr(-1);
        DrawAndGetFrame(texture);
        SetMovieSpeed(texture, speed);
        PlayMovie(texture, loops);
        return texture;
    };
    const int once = play(false, 1), looping = play(true, 10.5), seeking = play(false, 0.1);
    WaitMilliseconds(1200);
    EXPECT_EQ(DrawAndGetFrame(once), Frames - 1);

    PauseMovie(looping);
    const int frame = GetMovieState(looping)->time * Rate / 1000;
    EXPECT_EQ(DrawAndGetFrame(looping), frame);
    SetMovieSpeed(looping, 1);
    PlayMovie(looping);
    EXPECT_TRUE(support::Eventually([&] { return DrawAndGetFrame(looping) != frame; }));

    SeekMovie(seeking, 0);
    EXPECT_LT(GetMovieState(seeking)->time, 100);
}

TEST_P(Movie, HandlesZeroInvalidAndExtremeSpeeds) {
    const int texture = LoadTexture(*files / "theora.ogv").ValueOr(-1);
    for (const double speed : {-1.0, -std::numeric_limits<double>::infinity(), std::nan("")})
        SetMovieSpeed(texture, speed);  // ignored
    PlayMovie(texture, true);
    EXPECT_TRUE(support::Eventually([&] { return DrawAndGetFrame(texture) > 3 && AudioPositionMs() > 0; }));
    SetMovieSpeed(texture, 0);
    const int time = GetMovieState(texture)->time;
    WaitMilliseconds(200);
    EXPECT_EQ(GetMovieState(texture)->time, time);
    EXPECT_EQ(AudioPositionMs(), -1);
    EXPECT_TRUE(GetMovieState(texture)->isPlaying);
    for (const double speed : {1e-300, 1e300, std::numeric_limits<double>::infinity()}) {
        SetMovieSpeed(texture, speed);
        WaitMilliseconds(20);
        DrawAndGetFrame(texture);
    }
    SetMovieSpeed(texture, 1);
    EXPECT_TRUE(support::Eventually([&] { return DrawAndGetFrame(texture), AudioPositionMs() > 0; }));
}

TEST_P(Movie, StopsWhenItsFileIsTruncated) {
    const std::string path = *files / "gone.avi";
    support::WriteText(path, support::ReadText(*files / "large.avi"));
    const int texture = LoadTexture(path).ValueOr(-1);
    PlayMovie(texture, true);
    EXPECT_TRUE(support::Eventually([&] {
        return DrawTexture(texture, {0, 0}, {.opaque = true}), GetMovieState(texture)->time > 100;
    }));
    ASSERT_EQ(truncate(path.c_str(), 0), 0);
    EXPECT_TRUE(support::Eventually([&] {
        return DrawTexture(texture, {0, 0}, {.opaque = true}), !GetMovieState(texture)->isPlaying;
    }));
    EXPECT_TRUE(SeekMovie(texture, 0));
    DrawTexture(texture, {0, 0}, {.opaque = true});
}

TEST_P(Movie, PlaysFromMemory) {
    for (const char* name : {"theora.ogv", "mpeg4.avi"}) {
        SCOPED_TRACE(name);
        const int texture =
            LoadTexture(support::Bytes(support::ReadText(*files / name))).ValueOr(-1);  // outlives the bytes
        ASSERT_GE(texture, 0);
        SeekMovie(texture, 400);
        EXPECT_EQ(DrawAndGetFrame(texture), 10);
        EXPECT_TRUE(support::Eventually([&] {
            if (!GetMovieState(texture)->isPlaying) SeekMovie(texture, 400), PlayMovie(texture, false);
            return DrawAndGetFrame(texture) > 15 &&
                   AudioPositionMs() > 400;  // may take several attempts on a busy machine
        }));
        DeleteHandle(texture);
    }
}

TEST_P(Movie, InvalidFilesAndHandlesAreRejected) {
    support::WriteText(*files / "text.ogv", "no movie");
    EXPECT_EQ(LoadTexture(*files / "text.ogv").ValueOr(-1), -1);
    EXPECT_EQ(LoadTexture(support::Bytes("no movie")).ValueOr(-1), -1);
    const int texture = MakeTexture(Size{8, 8}).ValueOr(-1);
    for (const int notAMovie : {texture, -1}) {
        PlayMovie(notAMovie, false);
        EXPECT_FALSE(GetMovieState(notAMovie));
        EXPECT_FALSE(SeekMovie(notAMovie, 0));
    }
}

TEST_P(Movie, CallbackRunsForEachNewFrame) {
    const int texture = LoadTexture(*files / "silent.ogv").ValueOr(-1);
    std::vector<int64_t> reported;
    SetMovieFrameCallback(texture, [&](int movie, int64_t frame) {
        EXPECT_EQ(movie, texture);
        reported.push_back(frame);
        (void)FilterTexture(movie, Invert{});
        if (frame == 20) SeekMovie(movie, 80);
        if (frame == Frames - 1) SetMovieFrameCallback(movie, {});
    });
    const auto uninvertedFrame = [&] { return 30 - DrawAndGetFrame(texture); };  // undoes the callback's inversion
    SeekMovie(texture, 400);
    const int tenth = uninvertedFrame();
    EXPECT_EQ(uninvertedFrame(), tenth);
    EXPECT_EQ(reported, (std::vector<int64_t>{10}));
    SeekMovie(texture, 400);
    EXPECT_EQ(uninvertedFrame(), tenth);
    SeekMovie(texture, 800);
    EXPECT_EQ(uninvertedFrame(), tenth + 10);
    EXPECT_EQ(uninvertedFrame(), tenth - 8);  // the callback has moved it to frame 2
    EXPECT_EQ(reported, (std::vector<int64_t>{10, 10, 20, 2}));
    SeekMovie(texture, 960);
    uninvertedFrame();
    EXPECT_EQ(reported.back(), Frames - 1);
    SeekMovie(texture, 0);
    EXPECT_EQ(DrawAndGetFrame(texture), 0);
    EXPECT_EQ(reported.size(), 5u);
}

}  // namespace
}  // namespace library
