#include "movie/movie.h"

#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <limits>

#include "core/clock.h"
#include "core/handles.h"
#include "graphics/drawing.h"
#include "graphics/filters.h"
#include "graphics/graphs.h"
#include "graphics/screens.h"
#include "image/base_image.h"
#include "platform/window.h"
#include "sound/sound.h"
#include "sound/sound_handles.h"
#include "support/media.h"
#include "support/screen.h"
#include "support/support.h"
#include "window/window.h"

namespace library {
namespace {

constexpr int Frames = 25, Rate = 25;

// Movies of a second, drawn by the processor or by a device. Each picture is as grey as its number says.
class Movie : public testing::TestWithParam<int> {
protected:
    static void SetUpTestSuite() {
        files = std::make_unique<support::TemporaryFolder>();
        const std::string pictures =
            "-f lavfi -i \"color=black:s=32x16:r=25:d=1,format=yuv420p,geq=lum=16+8*N:cb=128:cr=128\" ";
        const std::string tone = "-f lavfi -i \"sine=r=48000:d=1\" ";
        support::RunFfmpeg(pictures + tone + "-c:v libtheora -q:v 10 -c:a libvorbis " + *files / "theora.ogv");
        support::RunFfmpeg(pictures + tone + "-c:v mpeg4 -q:v 1 -c:a mp2 " + *files / "mpeg4.avi");
        support::RunFfmpeg(pictures + "-c:v libtheora -q:v 10 " + *files / "silent.ogv");
        const std::string longTone = "-f lavfi -i \"sine=r=48000:d=60\" ";
        support::RunFfmpeg(pictures + longTone + "-c:v libtheora -q:v 10 -c:a libvorbis " + *files / "long_tone.ogv");
        support::RunFfmpeg("-f lavfi -i testsrc=s=320x240:r=25:d=1 -c:v rawvideo -pix_fmt yuv420p " +
                           *files / "large.avi");
        for (const char* name : {"theora.ogv", "mpeg4.avi", "silent.ogv"})
            support::KeepGoodFile(support::Bytes(support::ReadText(*files / name)));
    }
    static void TearDownTestSuite() { files.reset(); }

    void SetUp() override {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        platform::UseHiddenDisplay();
        ChangeScreenMode(64, 48, 32, 60);
        SelectGraphicsApi(GetParam());
        ASSERT_EQ(StartUpMainWindow(), 0);
        SetRunInBackgroundFlag(true);
        ASSERT_EQ(InitGraphics(), 0);
        ASSERT_EQ(StartSoundSystem(), 0);
        ASSERT_EQ(InitMovieSystem(), 0);
        SetDrawScreen(BackScreen);
    }
    void TearDown() override {
        TerminateMovieSystem();
        EndSoundSystem();
        TerminateGraphics();
        ShutDownMainWindow();
        platform::UseHiddenDisplay(false);
        unsetenv("SDL_AUDIODRIVER");
    }

    // The number of the picture that a draw shows.
    static int Shown(int graph) {
        DrawGraph(graph, {0, 0}, {.opaque = true});
        const Color color = FromARGB(ReadGraph(BackScreen, Rect{0, 0, 32, 16})->Row<uint32_t>(8)[16]);
        EXPECT_NEAR(color.red, color.blue, 3);
        return int(std::lround(color.green / 1.164 / 8));
    }
    static bool Ends(int graph) {
        return support::Eventually([graph] { return Shown(graph), GetGraphMoviePlayState(graph) == 0; });
    }

    // Where the sound track of the one movie is, in ms; -1: it is silent.
    static int64_t Heard() {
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

INSTANTIATE_TEST_SUITE_P(Software, Movie, testing::Values(0));
INSTANTIATE_TEST_SUITE_P(Direct3D11, Movie, testing::Values(3));
INSTANTIATE_TEST_SUITE_P(Old, Movie, testing::Values(1));

TEST_P(Movie, PlaysFromItsFirstPictureToItsLast) {
    for (const char* name : {"theora.ogv", "mpeg4.avi", "silent.ogv"}) {
        SCOPED_TRACE(name);
        const int graph = LoadGraph(*files / name).Or(-1);
        ASSERT_GE(graph, 0);
        const Size size = GetGraphSize(graph).value_or(Size{});
        EXPECT_EQ(size, (Size{32, 16}));
        EXPECT_EQ(GetGraphMovieFrameCount(graph), Frames);
        EXPECT_EQ(GetGraphMovieFramePeriodUs(graph), 1000000 / Rate);
        EXPECT_EQ(Shown(graph), 0);
        EXPECT_EQ(GetGraphMoviePlayState(graph), 0);

        bool hasSound = false;
        const int64_t begin = GetMicrosecondTime();
        PlayGraphMovie(graph, 1);
        EXPECT_EQ(GetGraphMoviePlayState(graph), 1);
        int last = 0;
        EXPECT_TRUE(support::Eventually([&] {
            const int shown = Shown(graph);
            EXPECT_GE(shown, last);
            if (const int64_t heard = Heard(); heard >= 0) {
                hasSound = true;
                EXPECT_NEAR(double(GetGraphMovieTime(graph)), double(heard), 250);
            }
            last = shown;
            return GetGraphMoviePlayState(graph) == 0;
        }));
        EXPECT_GE(GetMicrosecondTime() - begin, 900000);
        EXPECT_EQ(hasSound, name != std::string_view("silent.ogv"));
        EXPECT_EQ(Shown(graph), Frames - 1);  // it stays

        PlayGraphMovie(graph, 1);  // from the beginning
        EXPECT_LT(GetGraphMovieTime(graph), 500);
        DeleteHandle(graph);  // while it plays
        EXPECT_FALSE(GetGraphMoviePlayState(graph));
    }
}

TEST_P(Movie, GoesWhereItIsSent) {
    for (const char* name : {"theora.ogv", "mpeg4.avi"}) {
        SCOPED_TRACE(name);
        const int graph = LoadGraph(*files / name).Or(-1);
        for (const int frame : {10, 24, 3}) {
            EXPECT_TRUE(SeekGraphMovie(graph, frame * 1000 / Rate));
            EXPECT_EQ(Shown(graph), frame);
            EXPECT_EQ(GetGraphMovieTime(graph), frame * 1000 / Rate);
        }
        EXPECT_FALSE(SeekGraphMovie(graph, 1000));
        EXPECT_FALSE(SeekGraphMovie(graph, -1));

        SeekGraphMovie(graph, 200);
        SetGraphMovieVolume(5000, graph);
        SetGraphMoviePlaySpeed(graph, 0.25);
        PlayGraphMovie(graph, 1);
        EXPECT_TRUE(support::Eventually([&] { return Shown(graph) > 5; }));
        PauseGraphMovie(graph);
        const int time = GetGraphMovieTime(graph);
        WaitMilliseconds(100);
        EXPECT_EQ(GetGraphMovieTime(graph), time);
        EXPECT_EQ(GetGraphMoviePlayState(graph), 0);

        SetGraphMoviePlaySpeed(graph, 4);
        SeekGraphMovie(graph, 900);
        PlayGraphMovie(graph, 3);
        EXPECT_TRUE(support::Eventually([&] { return Shown(graph) < 10; }));  // round and round
        EXPECT_EQ(GetGraphMoviePlayState(graph), 1);
        PauseMoviesOnDeactivate();
        EXPECT_EQ(GetGraphMoviePlayState(graph), 1);
        ResumeMoviesAfterActivate();
        const int held = GetGraphMovieTime(graph);
        EXPECT_TRUE(support::Eventually([&] { return GetGraphMovieTime(graph) != held; }));
    }  // the end of the movie system finds them playing
}

TEST_P(Movie, KeepsItsSoundBehindTheLastPicture) {
    const int graph = LoadGraph(*files / "long_tone.ogv").Or(-1);
    Shown(graph);  // the first draw may take long
    const auto waitFor = [&](int64_t ms) { return support::Eventually([&] { return Shown(graph), Heard() > ms; }); };
    SeekGraphMovie(graph, 900);
    PlayGraphMovie(graph, -1);  // once, as it was opened
    EXPECT_TRUE(waitFor(1300));
    PauseMoviesOnDeactivate();
    EXPECT_EQ(Heard(), -1);
    ResumeMoviesAfterActivate();
    EXPECT_GT(Heard(), 1200);
    EXPECT_TRUE(waitFor(1600));
    PauseGraphMovie(graph);
    PlayGraphMovie(graph, 1);
    EXPECT_GT(Heard(), 1500);
    EXPECT_EQ(Shown(graph), Frames - 1);
    PauseGraphMovie(graph);

    // In a loop the sound goes round by itself.
    PlayGraphMovie(graph, 3);
    EXPECT_TRUE(waitFor(1900));
    const int64_t before = GetMillisecondTime();
    SeekGraphMovie(graph, 400);
    const int64_t heard = Heard();
    EXPECT_GE(heard, 400);
    EXPECT_LE(heard, 420 + GetMillisecondTime() - before);
    PauseGraphMovie(graph);
    PlayGraphMovie(graph, -1);
    EXPECT_TRUE(waitFor(1100));
    EXPECT_EQ(GetGraphMoviePlayState(graph), 1);  // it still loops
}

TEST_P(Movie, GoesAtAnySpeed) {
    const int graph = LoadGraph(*files / "theora.ogv").Or(-1);
    for (const double speed : {-1.0, -std::numeric_limits<double>::infinity(), std::nan("")})
        SetGraphMoviePlaySpeed(graph, speed);  // it stays as it was
    PlayGraphMovie(graph, 3);
    EXPECT_TRUE(support::Eventually([&] { return Shown(graph) > 3 && Heard() > 0; }));
    SetGraphMoviePlaySpeed(graph, 0);
    const int time = GetGraphMovieTime(graph);
    WaitMilliseconds(200);
    EXPECT_EQ(GetGraphMovieTime(graph), time);
    EXPECT_EQ(Heard(), -1);
    EXPECT_EQ(GetGraphMoviePlayState(graph), 1);
    for (const double speed : {1e-300, 1e300, std::numeric_limits<double>::infinity()}) {
        SetGraphMoviePlaySpeed(graph, speed);
        WaitMilliseconds(20);
        Shown(graph);
    }
    SetGraphMoviePlaySpeed(graph, 1);
    EXPECT_TRUE(support::Eventually([&] { return Shown(graph), Heard() > 0; }));
}

TEST_P(Movie, IsOverWhenItsFileIsGone) {
    const std::string path = *files / "gone.avi";
    support::WriteText(path, support::ReadText(*files / "large.avi"));
    const int graph = LoadGraph(path).Or(-1);
    PlayGraphMovie(graph, 3);
    EXPECT_TRUE(support::Eventually([&] {
        return DrawGraph(graph, {0, 0}, {.opaque = true}), GetGraphMovieTime(graph) > 100;
    }));
    ASSERT_EQ(truncate(path.c_str(), 0), 0);
    EXPECT_TRUE(support::Eventually([&] {
        return DrawGraph(graph, {0, 0}, {.opaque = true}), GetGraphMoviePlayState(graph) == 0;
    }));
    EXPECT_TRUE(SeekGraphMovie(graph, 0));
    DrawGraph(graph, {0, 0}, {.opaque = true});
}

TEST_P(Movie, PlaysFromMemory) {
    for (const char* name : {"theora.ogv", "mpeg4.avi"}) {
        SCOPED_TRACE(name);
        const int graph = LoadGraph(support::Bytes(support::ReadText(*files / name))).Or(-1);  // gone by now
        ASSERT_GE(graph, 0);
        SeekGraphMovie(graph, 400);
        EXPECT_EQ(Shown(graph), 10);
        PlayGraphMovie(graph, 1);
        EXPECT_TRUE(support::Eventually([&] { return Shown(graph) > 15 && Heard() > 400; }));
        DeleteHandle(graph);
    }
}

TEST_P(Movie, IsOneThatCanBeRead) {
    support::WriteText(*files / "text.ogv", "no movie");
    EXPECT_EQ(LoadGraph(*files / "text.ogv").Or(-1), -1);
    EXPECT_EQ(LoadGraph(support::Bytes("no movie")).Or(-1), -1);
    const int graph = MakeGraph(Size{8, 8}).Or(-1);
    for (const int silent : {graph, -1}) {
        PlayGraphMovie(silent, 1);
        EXPECT_FALSE(GetGraphMoviePlayState(silent));
        EXPECT_FALSE(SeekGraphMovie(silent, 0));
        EXPECT_EQ(GetGraphMovieTime(silent), 0);
    }
}

TEST_P(Movie, TellsOfEachNewPicture) {
    const int graph = LoadGraph(*files / "silent.ogv").Or(-1);
    std::vector<int64_t> told;
    SetMovieFrameCallback(graph, [&](int of, int64_t frame) {
        EXPECT_EQ(of, graph);
        told.push_back(frame);
        (void)ApplyGraphFilter(of, Invert{});
        if (frame == 20) SeekGraphMovie(of, 80);
        if (frame == Frames - 1) SetMovieFrameCallback(of, {});
    });
    const auto seen = [&] { return 30 - Shown(graph); };  // as grey as its number says, inverted
    SeekGraphMovie(graph, 400);
    const int tenth = seen();
    EXPECT_EQ(seen(), tenth);
    EXPECT_EQ(told, (std::vector<int64_t>{10}));
    SeekGraphMovie(graph, 400);
    EXPECT_EQ(seen(), tenth);
    SeekGraphMovie(graph, 800);
    EXPECT_EQ(seen(), tenth + 10);
    EXPECT_EQ(seen(), tenth - 8);  // where the call has sent it
    EXPECT_EQ(told, (std::vector<int64_t>{10, 10, 20, 2}));
    SeekGraphMovie(graph, 960);
    seen();
    EXPECT_EQ(told.back(), Frames - 1);
    SeekGraphMovie(graph, 0);
    EXPECT_EQ(Shown(graph), 0);
    EXPECT_EQ(told.size(), 5u);
}

}  // namespace
}  // namespace library
