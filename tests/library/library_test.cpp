#include "library/library.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <optional>

#include "library/core/background.h"
#include "library/core/clock.h"
#include "library/core/log.h"
#include "library/core/state.h"
#include "library/files/archive.h"
#include "library/files/streams.h"
#include "library/files/write_behind.h"
#include "library/graphics/drawing.h"
#include "library/graphics/frames.h"
#include "library/graphics/masks.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/image/image_file.h"
#include "library/sound/memory_sound.h"
#include "library/sound/sound.h"
#include "library/window/window.h"
#include "platform/gpu/recording_device.h"
#include "platform/window.h"
#include "tests/support/media.h"
#include "tests/support/screen.h"

using namespace library;

TEST(Library, CanBeStartedAndEndedRepeatedly) {
    platform::UseHiddenDisplay();
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(StartLibrary());
        EXPECT_TRUE(IsLibraryStarted());
        EXPECT_TRUE(PumpMessages());
        PresentFrame();
        RequestQuit();
        EXPECT_FALSE(PumpMessages());
        EndLibrary();
        EXPECT_FALSE(IsLibraryStarted());
        EXPECT_EQ(GetMainWindow(), nullptr);
    }
    platform::UseHiddenDisplay(false);
}

TEST(Library, LimitsTheFrameRateWhetherOrNotTheScreenChanges) {
    platform::UseHiddenDisplay();
    ASSERT_TRUE(StartLibrary());
    for (const bool changesScreen : {false, true}) {
        const int64_t start = GetMillisecondTime();
        for (int i = 0; i < 40; ++i) {
            EXPECT_TRUE(NextFrame(100));
            if (changesScreen) DrawBox({i, i, 100, 100}, {255, 0, 0});
        }
        EXPECT_GE(GetMillisecondTime() - start, 300);  // the pacer may catch up on a few frames
    }
    RequestQuit();
    EXPECT_FALSE(NextFrame());
    EndLibrary();
    platform::UseHiddenDisplay(false);
}

// The initial draw screen is the front screen, which SetRenderTarget presents when switching away from it.
TEST(Library, PresentsOnlyCompleteFrames) {
    platform::UseHiddenDisplay();
    platform::gpu::UseRecordingDevice();
    SelectRenderer(Renderer::OpenGL3);
    ASSERT_TRUE(StartLibrary());
    const int texture = MakeTexture({8, 8}, {.renderTarget = true}).ValueOr(-1);
    int width = 0;  // differs in each frame, since an unchanged frame is not presented
    const auto countPresents = [&width](const auto& frame) {
        auto& device = *platform::gpu::GetRecordingDevice();
        device.calls.clear();
        DrawBox({0, 0, ++width, 9}, {255, 0, 0});
        frame();
        return device.Count(platform::gpu::RecordedCall::Present);
    };
    EXPECT_EQ(countPresents([&] { const DrawOn here(texture); }), 0);
    EXPECT_EQ(countPresents([] { EXPECT_TRUE(NextFrame()); }), 1);
    EXPECT_EQ(countPresents([&] { SetRenderTarget(texture); }), 0);
    EndLibrary();
    platform::gpu::UseRecordingDevice(false);
    platform::UseHiddenDisplay(false);
}

TEST(Library, ReportsCallsMadeBeforeStartLibrary) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(LoadTexture("hero.png").ValueOr(-1), -1);
    EXPECT_FALSE(NextFrame());
    const std::string reported = testing::internal::GetCapturedStderr();
    EXPECT_NE(reported.find("call StartLibrary first"), reported.npos) << reported;
    EXPECT_NE(reported.find("NextFrame can't be called before StartLibrary"), reported.npos) << reported;
}

TEST(Library, PrintsErrorsUnlessLoggingToAFile) {
    const support::TemporaryFolder folder;
    const auto load = [&] {
        testing::internal::CaptureStderr();
        EXPECT_FALSE(LoadSound(folder / "none.ogg"));
        return testing::internal::GetCapturedStderr();
    };
    platform::UseHiddenDisplay();
    ASSERT_TRUE(StartLibrary());
    EXPECT_EQ(load(), folder / "none.ogg: There is no such file\n");
    SetLogFilePath(folder / "Log.txt");
    SetLogFileOutput(true);
    EXPECT_EQ(load(), "");
    SetLogFileOutput(false);
    SetErrorOutput(false);
    EXPECT_EQ(load(), "");
    SetErrorOutput(true);
    EndLibrary();
    platform::UseHiddenDisplay(false);
}

TEST(Library, ProgramCanExitWithoutEndLibrary) {
    support::VirtualScreen desktop;
    ASSERT_TRUE(desktop.Works());
    EXPECT_EXIT(std::exit(StartLibrary() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(Library, ProgramCanExitDuringBackgroundLoads) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a fresh process has done no lookups before StartLibrary
    const auto startAndExit = [] {
        static const support::TemporaryFolder folder;  // destroyed after the library has ended
        platform::UseHiddenDisplay();
        EXPECT_TRUE(StartLibrary());
        support::WriteText(folder / "Data/packed.png", "The threads only have to look for it");
        support::WriteText(folder / "loose.png", "and at it.");
        EXPECT_TRUE(PackArchive::Write(folder / "Data", folder / "Data.varn"));
        SetArchiveSettings({.on = true});
        const InBackground here;
        for (int i = 0; i < 2000; ++i) (void)LoadTexture(folder / (i % 2 ? "Data/packed.png" : "Loose.png"));
        std::exit(testing::Test::HasFailure());
    };
    EXPECT_EXIT(startAndExit(), testing::ExitedWithCode(0), "");
}

// A global in the program. It is constructed before the globals of libraries linked after it, and destroyed after them.
static struct ExitHook {
    std::function<void()> run;
    ~ExitHook() {
        if (run) run();
    }
} exitHook;

TEST(Library, IsUsableFromDestructorsOfGlobals) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    std::optional<support::TemporaryFolder> newFolder;
    if (!std::getenv("EXIT_TEST_FOLDER"))
        setenv("EXIT_TEST_FOLDER", (newFolder.emplace() / "").c_str(), 1);  // for the fresh process
    const std::string folder = std::getenv("EXIT_TEST_FOLDER");
    // Called once while the library is running, and again from the global's destructor.
    const auto useLibrary = [folder](const std::string& when) {
        const std::string name(40, when[0]);  // too long for the small-string optimisation
        LogFormat("%s words", when);
        (void)ProgramFolder();
        (void)WriteWholeFile(folder + when + ".key", support::Bytes(name));
        (void)WriteBehind(platform::Folder(folder), when + ".sav", support::Bytes(when));
        (void)ReadKeyFile(folder + "early.key");
        (void)PackArchive::Write(folder + "Data", folder + "Data.varn", name);
        (void)WritePNG(folder + "last.png", MakeImage(8, 8, ARGB32), 1);
    };
    const auto startAndExit = [&] {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        platform::UseHiddenDisplay();
        support::WriteText(folder + "Data/packed.txt", "a");
        SetLogFilePath(folder + "Log.txt");
        SetLogFileOutput(true);
        if (!StartLibrary()) return;
        useLibrary("early");
        const int texture = (InBackground(), LoadTexture(folder + "last.png").ValueOr(-1));
        const int sound =
            LoadSound(support::Bytes(support::MakeWave(8000, 1, support::MakeMusic(8000, 1, 1)))).ValueOr(-1);
        exitHook.run = [=] { useLibrary("last"), DeleteHandle(texture), DeleteHandle(sound); };
        std::exit(0);
    };
    EXPECT_EXIT(startAndExit(), testing::ExitedWithCode(0), "");
    unsetenv("EXIT_TEST_FOLDER");
    EXPECT_EQ(support::ReadText(folder + "last.sav"), "last");
    EXPECT_NE(support::ReadText(folder + "Log.txt").find("last words\n"), std::string::npos);
}

TEST(Library, LogsSystemInformationAndAbortMessages) {
    support::VirtualScreen desktop;
    const support::TemporaryFolder folder;
    const auto runProgram = [&] {
        SetLogFilePath(folder / "Log.txt");
        SetLogFileOutput(true);
        EXPECT_TRUE(StartLibrary());
        SetRenderTarget(BackScreen);
        DrawLog();
        const auto image = ReadTexture(BackScreen);
        int brightPixels = 0;
        for (int x = 0; x < image->width; ++x) brightPixels += (image->Row<uint32_t>(12)[x] & 0xFFFFFF) > 0x808080;
        if (brightPixels > 5) std::fprintf(stderr, "The log is seen");
        AbortWithMessage("Lost %d of %s", 3, "lanterns");
    };
    EXPECT_EXIT(runProgram(), testing::ExitedWithCode(1), "The log is seen");
    const std::string log = support::ReadText(folder / "Log.txt");
    for (const char* part : {"System: ", "Processor: ", "Memory: ", "Started in ", "Lost 3 of lanterns\n"})
        EXPECT_NE(log.find(part), log.npos) << part << " in\n" << log;
}

TEST(Library, EveryLoaderLogsWhyItFailed) {
    const support::TemporaryFolder folder;
    support::WriteText(folder / "Data/packed.dat", std::string(5000, 'a'));
    ASSERT_TRUE(PackArchive::Write(folder / "Data", folder / "Data.varn"));
    std::string archive = support::ReadText(folder / "Data.varn");
    archive[ArchiveHeader::Size + 5] ^= 1;  // corrupts the packed file's contents
    support::WriteText(folder / "Data.varn", archive);
    support::WriteText(folder / "text.dat", "neither a picture nor a sound");
    support::WriteText(folder / "hole.dat", "BM");
    ASSERT_EQ(truncate((folder / "hole.dat").c_str(), int64_t{1} << 42), 0);

    using Load = Result<int> (*)(const std::string& path);
    const struct {
        const char* what;
        Load load;
        const char *wrongTypeError, *tooLargeError;
    } loads[] = {
        {"texture", [](auto& path) { return LoadTexture(path); }, "The file is not a supported image",
         "The image file is larger"},
        {"wipe", [](auto& path) { return LoadWipe(path); }, "The file is not an image", "The image file is larger"},
        {"mask", [](auto& path) { return LoadMask(path); }, "The file is not an image",
         "The file is larger than 1 GiB"},
        {"sound", [](auto& path) { return LoadSound(path); }, "The file is not a supported sound",
         "The file is larger than 1 GiB"},
        {"sound on disk", [](auto& path) { return LoadSound(path, {.storage = SoundOptions::OnDisk}); },
         "The file is not a supported sound", "The file is not a supported sound"},
        {"parts",
         [](auto& path) {
             const SoundPart parts[] = {{.path = path}};
             return LoadSound(parts);
         },
         "The file is not a supported sound", "The file is larger than 1 GiB"},
        {"samples", [](auto& path) { return LoadMemorySound(path); }, "The file is not a supported sound",
         "The file is not a supported sound"},
    };
    platform::UseHiddenDisplay();
    SetLogFilePath(folder / "Log.txt");
    SetLogFileOutput(true);
    ASSERT_TRUE(StartLibrary());
    SetArchiveSettings({.on = true});
    for (const auto& [what, load, wrongTypeError, tooLargeError] : loads)
        for (const auto& [file, error] : {std::pair{"none.dat", "There is no such file"},
                                          {"Data/packed.dat", "The file is corrupt in the archive"},
                                          {"text.dat", wrongTypeError},
                                          {"hole.dat", tooLargeError}}) {
            EXPECT_FALSE(load(folder / file)) << what;
            const std::string line = GetLastLogLines(1)[0];
            EXPECT_NE(line.find(folder / file + ": " + error), line.npos) << what << ": " << line;
        }
    EXPECT_FALSE(LoadSound(support::Bytes("no sound"), {.name = "Town.ogg"}));
    EXPECT_TRUE(GetLastLogLines(1)[0].ends_with(": Town.ogg: The file is not a supported sound, or is corrupt"));
    SetArchiveSettings({});
    EndLibrary();
    SetLogFileOutput(false);
    platform::UseHiddenDisplay(false);
}

TEST(Library, ExitsWhenTheDisplayServerDies) {
    std::optional<support::VirtualScreen> desktop(std::in_place);
    ASSERT_TRUE(desktop->Works());
    const auto runProgram = [&] {
        alarm(60);                                    // fail instead of hanging
        SetMainWindowTitle("Ends with its desktop");  // unique title: the display number may be reused
        if (!StartLibrary()) return;
        desktop.reset();
        while (PumpMessages()) PresentFrame();
    };
    EXPECT_EXIT(runProgram(), testing::ExitedWithCode(1), "");
}

TEST(Library, ProgramCanExitWhileMinimized) {
    support::VirtualScreen desktop;
    ASSERT_TRUE(desktop.Works());
    const auto runProgram = [&] {
        alarm(60);  // fail instead of hanging
        SetRunsInBackground(false);
        if (!StartLibrary()) return;
        while (PumpMessages() && !IsMainWindowActive()) continue;
        desktop.RunXdotool("getactivewindow windowminimize");
        while (PumpMessages() && IsMainWindowActive()) continue;
        std::exit(0);
    };
    EXPECT_EXIT(runProgram(), testing::ExitedWithCode(0), "");
}

TEST(Library, DoesNotStartWithoutADisplay) {
    for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER"}) unsetenv(name);
    EXPECT_FALSE(StartLibrary());
    EXPECT_FALSE(IsLibraryStarted());
}
