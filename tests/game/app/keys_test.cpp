#include <filesystem>

#include "app/function_keys.h"
#include "app/loading_screen.h"
#include "app/notice.h"
#include "data/files.h"
#include "failing_files.h"
#include "font/font.h"
#include "game/app/sample_world.h"
#include "graphics/drawing.h"
#include "graphics/screens.h"
#include "library.h"
#include "platform/files.h"
#include "platform/window.h"
#include "text_input/text_input.h"

using namespace varn;

namespace {

// The sample game in a window that nobody sees.
class FunctionKeys : public SampleWorld {
protected:
    FunctionKeys() {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        platform::UseHiddenDisplay();
        DoRir::SelectGraphicsApi(0);
        EXPECT_EQ(DoRir::LibraryStartUp(), 0);
        game.player = [polls = 0](Game&) mutable {  // closes every notice
            InputDevices devices;
            devices.active = true;
            devices.keys[Key::Space] = ++polls % 2;
            return devices;
        };
    }
    ~FunctionKeys() override {
        DoRir::LibraryShutDown();
        platform::UseHiddenDisplay(false);
        unsetenv("SDL_AUDIODRIVER");
    }
    void Press(int key) {
        game.input.keys = game.input.previousKeys = {};
        game.input.keys[size_t(key)] = 1;
        HandleFunctionKeys(game);
    }
    std::vector<std::string> TakeScreenshots() {
        std::vector<std::string> names;
        for (const auto& entry : platform::ListFolder(reports.home.path))
            if (entry.name.starts_with("ScreenShot")) names.push_back(entry.name);
        for (const std::string& name : names) platform::DeleteFile(reports.home / name);
        return names;
    }
};

}  // namespace

TEST_F(FunctionKeys, ScreenshotsAreWholeOrThePlayerIsTold) {
    int failures = 0;
    for (int step = 1; step < 50; ++step) {
        FailFileStep(step);
        Press(Key::Pause);
        if (!FailFileStep(0)) break;
        const bool told = !reports.Take().empty();
        EXPECT_EQ(TakeScreenshots().size(), told ? 0u : 1u);
        failures += told;
    }
    EXPECT_GE(failures, 3);
    TakeScreenshots();  // the one that ended the loop
    Press(Key::Print);
    EXPECT_EQ(TakeScreenshots().size(), 1u);
    EXPECT_EQ(game.transient.sceneMode, 1);
}

TEST_F(FunctionKeys, MusicGoesOnWhenTheAuthorsFilesAreReadAgain) {
    game.start.testPlay = true;
    game.start.soundMask = 3;
    game.sound.PlayListed(game, SoundManager::Music, 0);
    const int length = game.sound.GetLengthMs(SoundManager::Music);
    EXPECT_GT(length, 0);
    Press(Key::F11);
    EXPECT_EQ(game.sound.GetLengthMs(SoundManager::Music), length);
    game.sound.Reset();
}

TEST_F(FunctionKeys, WhatIsHeldOnTheWayToTheTitleMeansNothingThere) {
    InputDevices devices;
    devices.active = true;
    devices.mouseButtons = 1;
    for (const int key : {Key::F12, Key::Enter, Key::Down}) devices.keys[size_t(key)] = 1;
    game.input.Poll(game, devices);
    HandleFunctionKeys(game);
    EXPECT_EQ(game.transient.sceneMode, 0);
    const int field = DoRir::CreateTextInputHandle({.maxLength = 8});  // of a script that waits for a text
    LoadingScreen loading(data, 1);
    ASSERT_TRUE(StartTitle(game, loading, false));
    EXPECT_EQ(DoRir::QueryTextInputState(field), -1);

    const Game_InputState& input = game.input;
    game.input.Poll(game, devices);
    EXPECT_FALSE(input.KeyPressed(Key::F12) || input.mouseButtons[0].pressed);
    EXPECT_FALSE(input.decide.held || input.dir4);  // also not for a recording of the new game
    game.input.Poll(game, {.active = true});
    game.input.Poll(game, devices);
    EXPECT_TRUE(input.KeyPressed(Key::F12) && input.mouseButtons[0].pressed && input.decide.pressed);
    EXPECT_EQ(input.dir4, 2);
}

// An author saves in one program while another one plays.
TEST_F(FunctionKeys, ReloadingTakesWhatCanBeRead) {
    std::filesystem::copy(data.folder, reports.home / "Data", std::filesystem::copy_options::recursive);
    data.folder = game.start.dataFolder = reports.home / "Data/";
    platform::DeleteFile(data.folder + "BasicData/TileSetData.dat");
    ASSERT_GT(data.commonEvents.size(), 2u);
    ASSERT_TRUE(SaveRecord(data.folder + "BasicData/CommonEvent.dat", 'C', CommonEventList(2)));
    game.scripts.reserved.push_back({.commonEvent = 2});
    game.start.testPlay = true;
    Press(Key::F11);
    EXPECT_NE(reports.Take(), "");
    EXPECT_EQ(game.scripts.common.size(), 2u);
    game.state.system.mainInterpreter.RunFrame(game);
    EXPECT_EQ(game.transient.sceneMode, 1);
}

TEST_F(FunctionKeys, NoticesKeepWordsWholeAndTheScreenAsItWas) {
    const int font = DoRir::CreateFontToHandle({.size = 20});
    const int width = DoRir::GetTextWidthWithFont("one two t", font);
    EXPECT_EQ(BreakLines("one two three\nfour", font, width), (std::vector<std::string>{"one two ", "three", "four"}));

    const auto middle = [] {
        DoRir::BASEIMAGE image = DoRir::MakeBaseImage(1, 1, DoRir::XRGB32);
        EXPECT_EQ(DoRir::ReadDrawScreenToBaseImage({320, 240, 321, 241}, image), 0);
        return *image.Row<uint32_t>(0) & 0xFFFFFF;
    };
    DoRir::SelectDrawScreen(DoRir::BackScreen);
    DoRir::RenderBox(0, 0, 640, 480, DoRir::MakeColorCode(255, 0, 0), true);
    const uint32_t before = middle();
    ShowNotice(game, "");
    EXPECT_EQ(middle(), before);
}
