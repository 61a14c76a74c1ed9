// Tests that run the whole program, including start-up, in a hidden window.
#include <cstdlib>
#include <filesystem>
#include <random>

#include "game/app/devices.h"
#include "game/app/run_game.h"
#include "game/data/files.h"
#include "game/data/mix.h"
#include "game/data/paths.h"
#include "game/data/script_writer.h"
#include "game/play/saves.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/variables.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/image/image_file.h"
#include "platform/clock.h"
#include "platform/font_faces.h"
#include "platform/gpu/recording_device.h"
#include "platform/system.h"
#include "platform/window.h"
#include "tests/game/data/reports.h"
#include "tests/support/devices.h"
#include "tests/support/screen.h"

using namespace varn;

namespace {

namespace fs = std::filesystem;

class WholeProgram : public testing::Test {
protected:
    WholeProgram() {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        platform::UseHiddenDisplay();
        fs::copy(SAMPLE_GAME "/Data", reports.gameFolder / "Data", fs::copy_options::recursive);
    }
    ~WholeProgram() override {
        platform::UseHiddenDisplay(false);
        unsetenv("SDL_AUDIODRIVER");
    }
    // Plays `frames` frames, calling `frame` in each, and returns the exit code. Error reports go to the log
    // (`ReadErrorLog`).
    int Play(int frames, const std::function<void(Game&, InputDevices&)>& frame) {
        return RunGame({reports.programPath}, [=, framesLeft = frames](Game& game) mutable {
            InputDevices devices;
            devices.active = true;
            frame(game, devices);
            if (--framesLeft <= 0) game.now.outcome = Outcome::Quit;
            return devices;
        });
    }
    std::string ReadErrorLog() { return support::ReadText(reports.gameFolder / "Game_ErrorLog.txt"); }

    Reports reports;
};

}  // namespace

TEST_F(WholeProgram, AKeyTappedDuringAScriptPauseRegistersOnceAfterwards) {
    std::string enter;
    Play(25, [&, frame = 0](Game& game, InputDevices& devices) mutable {
        devices = ReadInputDevices();
        devices.active = true;
        enter += devices.keys[Key::Enter] ? '1' : '0';
        if (++frame != 20) return;
        support::TapKey('\r');
        game.now.pauseMs = 50;
    });
    EXPECT_EQ(enter, std::string(20, '0') + "10000");
}

TEST_F(WholeProgram, ASecondInstanceInTheSameFolderIsRejected) {
    const platform::Folder other(reports.gameFolder.path);
    ASSERT_TRUE(other.Lock());
    const std::string log = reports.gameFolder / "Game_ErrorLog.txt",
                      download = reports.gameFolder / "_NetDownloadData/part.png";
    support::WriteText(log, "of the first copy");
    support::WriteText(download, "half of it");
    testing::internal::CaptureStderr();
    EXPECT_EQ(Play(1, [](Game&, InputDevices&) { ADD_FAILURE(); }), 1);
    const std::string reported = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(reported.find("すでに起動") != reported.npos || reported.find("already running") != reported.npos)
        << reported;
    EXPECT_EQ(support::ReadText(log), "of the first copy");
    EXPECT_EQ(support::ReadText(download), "half of it");
    EXPECT_FALSE(fs::exists(reports.gameFolder / "Game.ini"));
}

// Settings are written while the game runs, so the next start finds them however the program exits.
TEST_F(WholeProgram, SettingsAreSavedAsTheyChange) {
    std::string savedSettings;
    EXPECT_EQ(Play(100,
                   [&, frame = 0](Game& game, InputDevices&) mutable {
                       if (++frame == 5) Variables(game).Put(system_id::FrameSkip, 2);
                       if (frame == 100) savedSettings = support::ReadText(reports.gameFolder / "Game.ini");
                   }),
              0);
    EXPECT_EQ(ParseSettings(savedSettings).frameSkip, 2);
}

TEST_F(WholeProgram, AnUnwritableSettingsFileIsReportedOnce) {
    fs::create_directories(reports.gameFolder / "Game.ini");  // a folder of that name makes the file unwritable
    EXPECT_EQ(Play(3, [](Game& game, InputDevices&) { game.run.settings.frameSkip = 1; }), 0);
    const std::string reported = ReadErrorLog();
    const size_t first = reported.find(reports.gameFolder.path);
    ASSERT_NE(first, reported.npos);
    EXPECT_EQ(reported.find(reports.gameFolder.path, first + 1), reported.npos);
}

// Scripts can read settings but not fonts, so only a link to a settings file could leak data.
TEST_F(WholeProgram, SymbolicLinksAreFollowedForFontsButNotForSettings) {
    const support::TemporaryFolder outside;
    support::WriteText(outside / "settings", "httpProxy=name:password@host\n");
    for (const char* name : {"Game.ini", "Music.sf2"})
        fs::create_symlink(outside / "settings", reports.gameFolder / name);
    fs::create_symlink(SAMPLE_GAME "/Lantern.ttf", reports.gameFolder / "Lantern.ttf");
    const auto check = [&](Game& game, InputDevices&) {
        EXPECT_EQ(Variables(game).Text(system_id::ProxyAddress), "");
        EXPECT_TRUE(game.run.start.soundFonts.at(0).ends_with("Music.sf2"));
    };
    EXPECT_EQ(Play(1, check), 0);
    EXPECT_FALSE(platform::ListFaces("Lantern", {}).empty());
}

TEST_F(WholeProgram, OversizedFontsAreNotLoaded) {
    for (const char* name : {"first.ttf", "hole.ttf"}) support::WriteText(reports.gameFolder / name, "x");
    fs::resize_file(reports.gameFolder / "hole.ttf", platform::File::MaxWholeSize);
    EXPECT_EQ(Play(1, [](Game&, InputDevices&) {}), 0);
    std::error_code error;
    for (const auto& open : fs::directory_iterator("/proc/self/fd"))  // fonts are kept as in-memory files
        EXPECT_NE(fs::file_size(open, error), platform::File::MaxWholeSize);
}

TEST_F(WholeProgram, TheSoftwareRendererIsUsedIfOpenGLFailsAndScriptsCanDetectIt) {
    support::WriteText(reports.gameFolder / "Game.ini", "Old_DirectX_Use=1\r\n");  // use OpenGL even without a GPU
    int drawnInSoftware = -1;
    const auto checkRenderer = [&](Game& game, InputDevices&) {
        drawnInSoftware = Variables(game).Number(system_id::DrawnInSoftware);
    };
    EXPECT_EQ(Play(1, checkRenderer), 0);
    EXPECT_EQ(drawnInSoftware, 0);
    setenv("SDL_VIDEO_EGL_DRIVER", "/nothing/here.so", 1);
    EXPECT_EQ(Play(1, checkRenderer), 0);
    unsetenv("SDL_VIDEO_EGL_DRIVER");
    EXPECT_EQ(drawnInSoftware, 1);
}

TEST_F(WholeProgram, TheSoftwareRendererIsUsedOnceAfterACrashDuringStartUp) {
    const std::string ini = reports.gameFolder / "Game.ini";
    support::WriteText(ini, "Old_DirectX_Use=1\r\n");  // use OpenGL even without a GPU
    std::string iniDuringStart;                        // the file as a crash would leave it
    const auto startsInSoftware = [&] {
        bool software = false;
        const auto firstFrame = [&](Game& game, InputDevices&) {
            software = Variables(game).Number(system_id::DrawnInSoftware) == 1;
            iniDuringStart = support::ReadText(ini);
        };
        EXPECT_EQ(Play(1, firstFrame), 0);
        return software;
    };
    EXPECT_FALSE(startsInSoftware());
    support::WriteText(ini, iniDuringStart);
    EXPECT_TRUE(startsInSoftware());
    EXPECT_FALSE(startsInSoftware()) << "the previous start succeeded";
}

// A GPU driver compiles a shader program on the first draw of each kind, which takes longer than a frame.
TEST_F(WholeProgram, AllShaderProgramsAreWarmedUpBeforeAScriptNeedsThem) {
    ScriptWriter script;
    for (const bool masked : {false, true}) {
        int number = 1;
        if (masked) script.Do(Code::Mask, {1, 0}).Do(Code::Mask, {3, 0});  // an empty mask, applied to every draw
        for (const int blend : {0, 1, 2, 3, 4})
            for (const int percent : {50, 100, 150})
                script.Do(Code::Picture,
                          {number++, Keep, 0, 1, 1, 8, 8, 1, 255, blend, 0, 100, 100, 0, 0, percent, percent, percent},
                          {"Pictures/Mira.png"});
        for (const EffectCode filter : {EffectCode::TurnHue, EffectCode::Blur, EffectCode::Invert, EffectCode::Levels})
            script.Do(Code::PictureEffect, {1, number - 1, int(filter), 9, 5, 5});
        script.Do(Code::PictureText, {number++, Keep, 8, 8}, {"text"});
        script.Do(Code::Picture, {number++, Keep, 1, 40, 40, 8, 8}, {"Window/Frame.png"});
        script.Do(Code::Flash, {50, 50, 50, 100});
        for (const int percent : {150, 50}) script.Do(Code::Tone, {percent, percent, percent}).Do(Code::Wait, {2});
        for (const int filter : {1, 3, 6, 8}) script.Do(Code::Filter, {filter, 16, 5, 5}).Do(Code::Wait, {2});
        for (const int wipe : {-1, 0}) script.Do(Code::Transition, {wipe, 3}).Do(Code::HoldScreen).Do(Code::ShowScreen);
    }
    constexpr int last = 1000;
    script.Do(Code::PictureText, {last, Keep, 8, 8}, {"the end"});

    platform::AssumeGpu();
    platform::gpu::UseRecordingDevice();
    const auto count = [] { return platform::gpu::GetRecordingDevice()->CountPrograms(); };
    int warmedUp = 0;
    EXPECT_EQ(Play(100,
                   [&, frame = 0](Game& game, InputDevices&) mutable {
                       if (++frame == 10) {
                           while (library::WarmUpDraw(1000)) {
                           }
                           warmedUp = count();
                           game.now.scripts->main.Start(game, script, game.state.map.id, 1);
                       }
                       if (frame == 100) {
                           EXPECT_EQ(count(), warmedUp);
                           EXPECT_TRUE(game.state.pictures->Find(last));
                       }
                   }),
              0);
    platform::gpu::UseRecordingDevice(false);
    platform::AssumeGpu(false);
}

TEST_F(WholeProgram, NothingIsDrawnWhileMinimisedExceptForScreenshots) {
    support::VirtualScreen desktop;
    ASSERT_TRUE(desktop.Works());
    platform::UseHiddenDisplay(false);
    support::WriteText(reports.gameFolder / "Game.ini", "SoftModeFlag=1\r\n");
    constexpr int square = 1000;  // drawn above all other pictures
    ScriptWriter script;
    script.Do(Code::Picture, {square, Keep, 1, 400, 300, 0, 0, 1, 255, 0, 0, 100, 100, 0, 0, 100, 0, 0}, {"<SQUARE>"})
        .Do(Code::Wait, {5})
        .Do(Code::Screenshot, {}, {"red.png"})
        .Do(Code::MovePicture, {square, Keep, 70, 0});
    int hiddenFrames = 0;
    double pictureX = 0;
    const auto frame = [&, frames = 0](Game& game, InputDevices&) mutable {
        if (++frames == 30) desktop.RunXdotool("getactivewindow windowminimize");
        if (library::IsScreenVisible()) return;
        if (++hiddenFrames == 5) game.now.scripts->main.Start(game, script, game.state.map.id, 1);
        if (hiddenFrames < 30) return;
        EXPECT_TRUE(game.now.screen.drawSkippedFrame);
        const PictureRecord* picture = game.state.pictures->Find(square);
        pictureX = picture ? picture->x.drawnFrom : 0;
        game.now.outcome = Outcome::Quit;
    };
    EXPECT_EQ(Play(1000, frame), 0);
    EXPECT_EQ(hiddenFrames, 30);
    EXPECT_EQ(pictureX, 70) << "the position used for mouse hit tests is still updated";
    const std::string file = support::ReadText(reports.gameFolder / "red.png");
    const auto image = library::LoadImage(support::Bytes(file));
    ASSERT_TRUE(image);
    const uint8_t* pixel = image->At(200, 150);
    EXPECT_TRUE(pixel[2] > 250 && !pixel[1] && !pixel[0]) << "the square is red";
}

// A save holds the pictures of the menu that wrote it. An automatic event erases them before the player sees them.
TEST_F(WholeProgram, ALoadedGameIsNotDrawnBeforeItsScriptsHaveRun) {
    platform::FreezeClock();
    support::WriteText(reports.gameFolder / "Game.ini", "SoftModeFlag=1\r\n");
    constexpr int menu = 200000, loaded = VariableIds;
    ScriptWriter saveAndLoad, afterLoad;
    saveAndLoad.Do(Code::Picture, {menu, Keep, 1, 40, 40, 0, 0, 1, 255, 0, 0, 100, 100, 0, 0, 100, 0, 0}, {"<SQUARE>"})
        .Do(Code::Set, {loaded, 1})
        .Do(Code::Save, {1})
        .Do(Code::Load, {1});
    afterLoad.Do(Code::Set, {loaded, 2}).Do(Code::ErasePicture, {menu});
    const CommonEventList events = {
        {"After a load", {StartCondition::Automatic, {{loaded, Compare::Equal, 1}}}, afterLoad}};
    ASSERT_TRUE(SaveRecord(reports.gameFolder / "Data/BasicData/CommonEvent.dat", 'C', events));
    int state = 0, framesWithMenu = 0;
    const auto frame = [&, frames = 0](Game& game, InputDevices&) mutable {
        if (++frames == 5) game.now.scripts->main.Start(game, saveAndLoad, game.state.map.id, 1);
        state = Variables(game).Number(loaded);
        const auto screen = library::ReadTexture(library::BackScreen);
        const uint8_t* pixel = screen->At(20, 20);
        framesWithMenu += pixel[2] > 250 && !pixel[1] && !pixel[0];  // red
    };
    EXPECT_EQ(Play(10, frame), 0);
    EXPECT_EQ(state, 2);
    EXPECT_EQ(framesWithMenu, 0);
}

// Files are untrusted: any byte of the data files or a save may be wrong even though the checksum test passes.
TEST_F(WholeProgram, CorruptDataFilesAndSavesDoNotCrashTheGame) {
    platform::FreezeClock();
    support::WriteText(reports.gameFolder / "Game.ini", "SoftModeFlag=1\r\n");
    const std::string save = reports.gameFolder / "Save/Data01.sav";
    EXPECT_EQ(Play(60, [](Game& game, InputDevices&) { WriteSaveFile(game, 1, "Save/Data"); }), 0);
    const std::string intactSave = support::ReadText(save);
    ASSERT_FALSE(intactSave.empty());

    std::minstd_rand random(7);
    const auto corrupt = [&](std::span<std::byte> bytes) {
        for (int i = 0; i < 3 && !bytes.empty(); ++i) bytes[random() % bytes.size()] ^= std::byte(1 << random() % 8);
    };
    constexpr struct {
        const char* name;
        char kind;
    } files[] = {{"BasicData/Game.dat", 'G'},        {"BasicData/CommonEvent.dat", 'C'},
                 {"BasicData/DataBase.dat", 'D'},    {"BasicData/CDataBase.project", 'P'},
                 {"BasicData/SysDataBase.dat", 'D'}, {"BasicData/TileSetData.dat", 'T'},
                 {"Maps/Village.map", 'M'}};
    int completedRuns = 0;
    for (int round = 0; round < 14; ++round) {
        SCOPED_TRACE(round);
        const auto& file = files[size_t(round) % std::size(files)];
        const std::string path = reports.gameFolder / "Data/" + file.name, intact = support::ReadText(path);
        auto body = ReadFileBody(path, file.kind, {});
        ASSERT_TRUE(body);
        corrupt(std::span(body->file).last(body->bytes.size()));
        ASSERT_TRUE(WriteFileBody(path, file.kind, body->bytes));

        std::string bytes = intactSave;
        const auto plain = std::as_writable_bytes(std::span(bytes)).subspan(20);
        ScrambleFileBuffer(plain, {uint8_t(bytes[0]), uint8_t(bytes[3]), uint8_t(bytes[9])});
        corrupt(plain.subspan(40));
        bytes[0] = bytes[3] = bytes[9] = 0;  // marks the save as having no scrambling and no checksum
        support::WriteText(save, bytes);
        const int code = Play(400, [&, frame = 0](Game& game, InputDevices& devices) mutable {
            constexpr Key keys[] = {Key::Enter, Key::Left, Key::Up, Key::Enter, Key::Right, Key::Down, Key::Escape};
            ++frame;
            devices.keys[keys[size_t(frame / 9) % std::size(keys)]] = frame % 3 != 0;
            if (frame == 200) game.now.loadRequests = {{.slot = 1, .name = "Save/Data"}};
            completedRuns += frame == 400;
        });
        EXPECT_TRUE(code == 0 || code == 1);
        support::WriteText(path, intact);
    }
    EXPECT_GT(completedRuns, 5);
}
