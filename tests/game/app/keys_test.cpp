#include <filesystem>
#include <limits>

#include "game/app/debug_pages.h"
#include "game/app/debug_window.h"
#include "game/app/devices.h"
#include "game/app/function_keys.h"
#include "game/app/loading_screen.h"
#include "game/app/main_loop.h"
#include "game/app/notice.h"
#include "game/app/page_input.h"
#include "game/app/reload.h"
#include "game/app/title.h"
#include "game/data/files.h"
#include "game/data/script_writer.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/text_codes.h"
#include "game/play/scripts/variables.h"
#include "game/presentation/pictures.h"
#include "game/presentation/screen_effects.h"
#include "game/presentation/sound.h"
#include "game/presentation/window_mode.h"
#include "library/core/clock.h"
#include "library/font/font.h"
#include "library/graphics/back_end.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/input/input.h"
#include "library/library.h"
#include "library/text_input/text_input.h"
#include "library/window/window.h"
#include "platform/files.h"
#include "platform/window.h"
#include "tests/game/play/failing_files.h"
#include "tests/game/play/sample_world.h"
#include "tests/support/devices.h"
#include "tests/support/screen.h"

using namespace varn;

namespace {

// Runs the sample game in a hidden window.
class RunningGame : public SampleWorld {
protected:
    RunningGame() {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        platform::UseHiddenDisplay();
        library::SelectRenderer(library::Renderer::Software);
        EXPECT_TRUE(library::StartLibrary());
        game.run.devices = [polls = 0](Game&) mutable {  // closes every notice
            InputDevices devices;
            devices.active = true;
            devices.keys[Key::Space] = ++polls % 2;
            return devices;
        };
    }
    ~RunningGame() override {
        library::EndLibrary();
        platform::UseHiddenDisplay(false);
        unsetenv("SDL_AUDIODRIVER");
    }
};

class FunctionKeys : public RunningGame {
protected:
    void Press(Key key) {
        game.input.keys = game.input.previousKeys = {};
        game.input.keys[key] = true;
        HandleFunctionKeys(game);
    }
    std::vector<std::string> TakeScreenshots() {
        std::vector<std::string> names;
        for (const auto& entry : platform::ListFolder(reports.gameFolder.path))
            if (entry.name.starts_with("ScreenShot")) names.push_back(entry.name);
        for (const std::string& name : names) std::filesystem::remove(reports.gameFolder / name);
        return names;
    }
};

}  // namespace

TEST_F(FunctionKeys, ScreenshotsAreWrittenOrTheFailureIsReported) {
    int failures = 0;
    for (int step = 1; step < 50; ++step) {
        FailFileOperation(step);
        Press(Key::Pause);
        if (!FailFileOperation(0)) break;
        const bool reported = !reports.Take().empty();
        EXPECT_EQ(TakeScreenshots().size(), reported ? 0u : 1u);
        failures += reported;
    }
    EXPECT_GE(failures, 3);
    TakeScreenshots();  // removes the screenshot from the last iteration
    Press(Key::PrintScreen);
    EXPECT_EQ(TakeScreenshots().size(), 1u);
    EXPECT_EQ(game.now.outcome, Outcome::Continue);
}

TEST_F(FunctionKeys, F3TogglesTheDebugWindowOnlyInTestPlay) {
    Press(Key::F3);
    EXPECT_FALSE(game.run.debugWindow->IsOpen());
    game.run.start.testPlay = true;
    for (const bool open : {true, false}) {
        Press(Key::F3);
        EXPECT_EQ(game.run.debugWindow->IsOpen(), open);
    }
}

TEST_F(FunctionKeys, F4CyclesTheWindowSize) {
    const library::Size before = library::GetScreenSize(), largest = library::GetLargestWindowSize();
    const library::Size screen = {largest.width * 2 / 5, largest.height * 2 / 5};  // fits at scale 2, but not at 3
    ASSERT_TRUE(library::ChangeScreenMode(screen));
    game.run.start.screenWidth = screen.width;
    game.run.start.screenHeight = screen.height;
    SetWindowMode(game, Framed);
    const auto pressF4 = [&] {
        Press(Key::F4);
        library::PumpMessages();
        return GetWindowMode();
    };
    EXPECT_EQ(pressF4(), Framed);
    EXPECT_EQ(GetWindowScale(), 2);
    EXPECT_EQ(pressF4(), Frameless);
    EXPECT_EQ(pressF4(), Framed);
    EXPECT_EQ(GetWindowScale(), 1);
    EXPECT_TRUE(library::ChangeScreenMode(before));
}

TEST_F(FunctionKeys, F5CyclesTheFrameSkipUnlessTheGameDisablesIt) {
    for (const int level : {1, 2, 0}) {
        Press(Key::F5);
        EXPECT_EQ(game.state.system.frameSkipLevel, level);
        EXPECT_EQ(game.run.settings.frameSkip, level);
    }
    data.basic.settings[BasicInfo::AllowF5] = 0;
    Press(Key::F5);
    EXPECT_EQ(game.state.system.frameSkipLevel, 0);
}

TEST_F(FunctionKeys, ThePlayerCanDisableF12AndScreenshots) {
    for (const bool enabled : {false, true}) {
        game.run.settings.f12Resets = game.run.settings.screenshots = enabled;
        Press(Key::PrintScreen);
        EXPECT_EQ(TakeScreenshots().size(), size_t(enabled));
        Press(Key::F12);
        EXPECT_EQ(game.now.outcome, enabled ? Outcome::ReturnToTitle : Outcome::Continue);
    }
}

TEST_F(FunctionKeys, MusicKeepsPlayingWhenDataIsReloaded) {
    game.run.start.testPlay = true;
    game.run.start.soundMask = 3;
    game.sound->PlayListed(game, SoundManager::Music, 0);
    const int length = game.sound->GetLengthMs(SoundManager::Music);
    EXPECT_GT(length, 0);
    Press(Key::F11);
    EXPECT_EQ(game.sound->GetLengthMs(SoundManager::Music), length);
    game.sound->Reset();
}

TEST_F(RunningGame, PageKeysActImmediatelyAndRepeatWhileHeld) {
    int polls = 0;
    game.run.devices = [&](Game&) {
        InputDevices devices;
        devices.active = true;
        devices.keys[Key::Enter] = polls >= 3;
        devices.keys[Key::Down] = polls == 5;
        devices.wheel = polls == 7 ? 1 : 0;
        return devices;
    };
    std::string confirmFrames;
    PageInput keys(game);
    for (; polls < 32 && keys.Next(); ++polls) {
        if (keys.Confirms()) confirmFrames += std::to_string(polls) + " ";
        EXPECT_EQ(keys.GoesDown(), polls == 5);
        EXPECT_EQ(keys.GoesUp(), polls == 7);
    }
    EXPECT_EQ(confirmFrames, "3 16 29 ");
}

TEST_F(RunningGame, AShortPressThatClosesANoticeDoesNotReachTheGame) {
    game.run.devices = [polls = 0](Game&) mutable {
        if (++polls == 3) support::TapKey('\r');
        InputDevices devices = ReadInputDevices();
        devices.active = true;
        return devices;
    };
    ShowNotice(game, "");
    for (int frame = 0; frame < 3; ++frame) {
        library::PumpMessages();
        game.input.Poll(game);
        EXPECT_FALSE(game.input.confirm.held || game.input.KeyDown(Key::Enter));
    }
}

TEST_F(RunningGame, TheFirstGamepadIsUsedOrElseTheFirstJoystick) {
    using support::VirtualPad;
    const auto buttons = [] {
        library::PumpMessages();
        return ReadInputDevices().padButtons;
    };
    std::optional<VirtualPad> first(VirtualPad::Joystick), gamepad;
    VirtualPad second(VirtualPad::Joystick);
    buttons();
    first->Press(0);
    second.Press(1);
    EXPECT_EQ(buttons(), 0x10u);
    gamepad.emplace(VirtualPad::Gamepad);
    buttons();
    gamepad->Press(2);
    EXPECT_EQ(buttons(), 0x40u);
    gamepad.reset();
    first.reset();
    EXPECT_EQ(buttons(), 0x20u);
}

TEST_F(RunningGame, TheKeyThatClosesANoticeDoesNotStopAReplay) {
    game.state.replay.entries.push_back({100, 0});
    game.state.replay.playing = true;
    game.run.devices = [polls = 0](Game&) mutable {
        InputDevices devices;
        devices.active = true;
        devices.keys[Key::Escape] = ++polls >= 3;
        return devices;
    };
    ShowNotice(game, "");
    game.input.Poll(game);
    EXPECT_EQ(game.input.liveBits, 0);
}

TEST_F(RunningGame, AReplayReturnsToTheTitleScreenWhenItEndsOrIsCancelled) {
    for (const bool cancelled : {false, true}) {
        SCOPED_TRACE(cancelled);
        game.state.replay = Replay(1);
        game.state.replay.entries.push_back({uint8_t(cancelled ? 200 : 2), 0});
        game.state.replay.playing = true;
        game.now.outcome = Outcome::Continue;
        game.run.devices = [cancelled, polls = 0](Game& game) mutable {
            if (++polls == 100) game.now.outcome = Outcome::Quit;
            InputDevices devices;
            devices.active = true;
            devices.keys[Key::Escape] = cancelled;
            return devices;
        };
        StatusDisplay status;
        EXPECT_EQ(RunFrames(game, status), Outcome::ReturnToTitle);
        EXPECT_FALSE(game.state.replay.playing);
    }
    EXPECT_NE(reports.Take(), "") << "the player is told that the replay has ended";
}

TEST_F(FunctionKeys, DebugPagesShowPictureShapesAndTheFirstLineOfStrings) {
    library::Image page;
    bool captured = false;
    game.run.devices = [&](Game&) {  // captures the page, then closes it
        if (!std::exchange(captured, true)) page = *library::ReadTexture(library::BackScreen);
        InputDevices devices;
        devices.active = true;
        devices.keys[Key::Escape] = true;
        return devices;
    };
    game.run.start.testPlay = true;
    const auto show = [&](Key key) {
        library::SetRenderTarget(library::BackScreen);
        library::ClearScreen();
        captured = false;
        Press(key);
        constexpr int top = 260, bottom = 340;  // the string rows, excluding the changing timers above them
        return std::vector<uint8_t>(page.pixels + page.pitch * top, page.pixels + page.pitch * bottom);
    };
    const std::string longText(60, 'M');
    Variables(game).Put(TextIds, "one");
    const auto oneLine = show(Key::F9);
    Variables(game).Put(TextIds, "one\n" + longText);
    EXPECT_EQ(show(Key::F9), oneLine);
    Variables(game).Put(TextIds, "two");
    EXPECT_NE(show(Key::F9), oneLine);
    Variables(game).Put(TextIds, "\\c[2]two");
    const auto asWritten = show(Key::F9);
    Variables(game).Put(TextIds, ExpandEscapeCodes(game, "\\c[2]two"));
    EXPECT_TRUE(show(Key::F9) == asWritten);
    Variables(game).Put(TextIds, "いろはにほへとちりぬ");
    const auto untruncated = show(Key::F9);
    Variables(game).Put(TextIds, "いろはにほへとちりぬるを");
    EXPECT_TRUE(show(Key::F9) == untruncated) << "truncation must not split a character";

    const auto entry = [&](const char* text, int top) {  // returns a picture's entry, without the screen preview
        ShowPictures(game, 1, 1, {.kind = PictureKind::Text, .source = ExpandEscapeCodes(game, text)});
        show(Key::F7);
        std::vector<uint32_t> pixels;
        for (int y = top; y < 80; ++y) pixels.insert(pixels.end(), page.Row<uint32_t>(y), page.Row<uint32_t>(y) + 490);
        return pixels;
    };
    constexpr int firstLine = 20, secondLine = 32;
    EXPECT_TRUE(entry("\\sp[60]one", firstLine) == entry("one", firstLine));
    EXPECT_TRUE(entry("\none", firstLine) != entry("\ntwo", firstLine));
    EXPECT_TRUE(entry("one\ntwo", secondLine) == entry("one", secondLine));

    PictureShow quad = {.kind = PictureKind::Quad, .source = "<SQUARE>"};
    quad.changes.positions = {{{0, 0}, {320, 0}, {0, 240}, {320, 240}}};
    quad.changes.usesCorners = true;
    ShowPictures(game, 1, 1, quad);
    show(Key::F7);
    const auto pixel = [&](int x, int y) { return page.Row<uint32_t>(y)[x] & 0xFFFFFF; };
    EXPECT_EQ(pixel(510, 28), 0x693737u) << "the quad covers the top left quarter of the screen preview";
    EXPECT_NE(pixel(535, 45), 0x693737u);
}

TEST_F(FunctionKeys, TheReloadNoticeStaysVisibleForAWhile) {
    const auto cornerBrightness = [&] {
        game.state.system.playFrames = 0;
        library::SetRenderTarget(library::BackScreen);
        library::DrawBox({0, 0, 640, 480}, {255, 255, 255});
        StatusDisplay().Draw(game);
        const library::Image image = *library::ReadTexture(library::BackScreen, library::Rect{2, 2, 3, 3});
        return *image.Row<uint32_t>(0) & 0xFF;
    };
    game.run.start.testPlay = true;
    EXPECT_EQ(cornerBrightness(), 255u);
    Press(Key::F11);
    Press(Key::None);
    EXPECT_LT(cornerBrightness(), 100u) << "the screen is darkened behind the notice";
    game.now.reloadNoticeUntilMs = library::GetMillisecondTime();
    EXPECT_EQ(cornerBrightness(), 255u);
}

TEST_F(FunctionKeys, TheDebugOverlayIsShownOnlyInTestPlay) {
    for (const bool isTestPlay : {false, true}) {
        game.run.start.testPlay = isTestPlay;
        game.run.titleBar = {};
        library::SetRenderTarget(library::BackScreen);
        library::DrawBox({0, 0, 640, 480}, {255, 255, 255});
        Press(Key::F8);
        StatusDisplay().Draw(game);
        EXPECT_TRUE(game.run.titleBar.showsRates);
        const library::Image image = *library::ReadTexture(library::BackScreen, library::Rect{600, 200, 601, 201});
        EXPECT_EQ((*image.Row<uint32_t>(0) & 0xFF) < 100, isTestPlay) << "darkened while the key is held";
    }
}

TEST_F(RunningGame, TheDebugOverlayShowsTheCurrentLineOfAParallelEvent) {
    SetLanguage(Language::English);
    const auto row = [&](int frames, int width) {
        data.commonEvents = CommonEventList(2);
        data.commonEvents[0].start.trigger = StartCondition::ParallelAlways;
        data.commonEvents[0].commands = List({Line(0, Code::Call, {1})});
        data.commonEvents[1].commands = List(std::vector(3, Line(0, Code::Wait, {1})));
        CompileCommonEvents(game);
        RestartScripts(game);
        while (frames-- > 0) game.now.scripts->parallel[0].RunFrame(game);
        library::SetRenderTarget(library::BackScreen);
        library::ClearScreen();
        DrawDebugOverlay(game);
        const library::Image image = *library::ReadTexture(library::BackScreen, library::Rect{0, 22, width, 34});
        return std::vector<uint8_t>(image.pixels, image.pixels + image.pitch * 12);
    };
    EXPECT_FALSE(row(1, 640) == row(0, 640));
    EXPECT_TRUE(row(1, 160) == row(0, 160)) << "nothing is drawn over the heading";
    EXPECT_TRUE(row(1, 640) == row(3, 640)) << "the line is the event's own, not that of the event it called";
}

TEST_F(RunningGame, TheWindowStaysResponsiveWhileAScriptPausesTheGame) {
    static int passes = 0;
    library::AddPumpStep([] {
        if (++passes == 10) library::RequestQuit();
    });
    game.now.pauseMs = 3000;
    const int frames = game.state.system.playFrames;
    StatusDisplay status;
    RunFrames(game, status);
    EXPECT_EQ(game.state.system.playFrames, frames) << "the window closes before the game resumes";
}

TEST_F(RunningGame, ExtremeMousePositionsAndWindowScalesAreSafe) {
    constexpr VariableId mouseX = system_id::MouseX, mouseY = system_id::MouseY;
    constexpr VariableId scale = system_id::WindowScale;
    game.run.start.screenScale = 2;
    for (const int number : {std::numeric_limits<int>::max(), std::numeric_limits<int>::min()})
        for (const VariableId id : {mouseX, mouseY, scale}) Variables(game).Put(id, number);
    EXPECT_EQ(game.input.mouseX, 0);
    EXPECT_GE(Variables(game).Number(scale), 0);
    Variables(game).Put(scale, 100);
}

TEST_F(RunningGame, ScriptsCannotWriteToADisabledClipboard) {
    constexpr VariableId clipboard = system_id::Clipboard;
    for (const bool allowed : {true, false}) {
        library::WriteClipboardText("the player's");
        game.run.settings.clipboard = allowed;
        Variables(game).Put(clipboard, "the game's");
        EXPECT_EQ(library::ReadClipboardText(), allowed ? "the game's" : "the player's");
    }
}

TEST_F(RunningGame, TheClipboardAndWindowTitleGetCodesAsWritten) {
    const std::string written = "\\c[2]Save\\Old\\f[30]";
    game.run.settings.clipboard = true;
    for (const VariableId id : {system_id::Clipboard, system_id::TitleAddition})
        Variables(game).Put(id, ExpandEscapeCodes(game, written));
    StatusDisplay().Draw(game);
    EXPECT_EQ(library::ReadClipboardText(), written);
    const std::string title = support::TitleOf(library::GetMainWindow()->Handle());
    EXPECT_TRUE(title.ends_with(written)) << title;
}

TEST_F(RunningGame, ThePlayerIsAskedOnceBeforeAGameReadsTheClipboard) {
    const auto read = [&] { return Variables(game).Text(system_id::Clipboard); };
    library::WriteClipboardText("the player's");
    game.run.settings.clipboard = true;
    EXPECT_EQ(read(), "") << "there is no way to ask the player yet";

    game.run.ask = AskInNotice;
    game.state.replay.playing = false;
    const int field = game.now.scripts->lastTextField = library::MakeTextInput({.maxLength = 8});
    library::ActivateTextInput(field);
    InputDevices walk = {.active = true};
    walk.keys[Key::Right] = 1;
    game.input.Poll(game, walk);
    game.input.allowed.keys.fill(false);  // the player can answer even if scripts have disabled all input
    game.input.allowed.buttons.fill(false);
    game.input.allowed.mouse = false;
    const int recorded = game.state.replay.pendingRun;
    const struct {
        Key key;
        int mouseButtons;
        const char* text;
    } answers[] = {
        {Key::Enter, 0, "the player's"}, {Key::Escape, 0, ""}, {Key::None, 1, "the player's"}, {Key::None, 2, ""}};
    for (const auto& answer : answers) {
        SCOPED_TRACE(&answer - answers);
        game.run.clipboardConsent.reset();
        int polls = 0;
        game.run.devices = [&](Game&) {  // the input is still held, then released, pressed and released
            InputDevices devices = {.active = true};
            const bool down = polls < 2 || (polls >= 4 && polls < 6);
            if (answer.key != Key::None) devices.keys[answer.key] = down;
            if (down) devices.mouseButtons = answer.mouseButtons;
            library::PushInputChar('z');
            ++polls;
            return devices;
        };
        EXPECT_EQ(read(), answer.text);
        const int firstReadPolls = polls;
        EXPECT_GT(firstReadPolls, 6);
        EXPECT_EQ(read(), answer.text);
        EXPECT_EQ(polls, firstReadPolls);
        EXPECT_TRUE(game.input.dir4 == 6 && !game.input.confirm.held && !game.input.cancel.held);
    }
    EXPECT_EQ(game.state.replay.pendingRun, recorded);
    library::PumpMessages();
    EXPECT_EQ(library::GetTextInputText(field), "");
    library::PushInputChar('a');
    library::PumpMessages();
    EXPECT_EQ(library::GetTextInputText(field), "a") << "the text field is active again";
}

TEST_F(RunningGame, InputHeldWhileReturningToTheTitleScreenIsIgnored) {
    InputDevices devices;
    devices.active = true;
    devices.mouseButtons = 1;
    for (const Key key : {Key::F12, Key::Enter, Key::Down}) devices.keys[key] = true;
    game.input.Poll(game, devices);
    HandleFunctionKeys(game);
    EXPECT_EQ(game.now.outcome, Outcome::ReturnToTitle);
    const int field = library::MakeTextInput({.maxLength = 8});  // as if a script were waiting for text input
    game.now.scripts->textFields.push_back(field);
    LoadingScreen loading(data, 1);
    ASSERT_TRUE(StartTitle(game, loading, false));
    EXPECT_EQ(library::GetTextInputState(field), library::TextInputState::None);

    const Input& input = game.input;
    game.input.Poll(game, devices);
    EXPECT_FALSE(input.KeyPressed(Key::F12) || input.mouseButtons[0].pressed);
    EXPECT_FALSE(input.confirm.held || input.dir4);  // so a replay of the new game doesn't record them either
    game.input.Poll(game, {.active = true});
    game.input.Poll(game, devices);
    EXPECT_TRUE(input.KeyPressed(Key::F12) && input.mouseButtons[0].pressed && input.confirm.pressed);
    EXPECT_EQ(input.dir4, 2);
}

TEST_F(RunningGame, PlayTimeStartsAtZero) {
    LoadingScreen loading(data, 1);
    ASSERT_TRUE(StartTitle(game, loading, false));
    EXPECT_EQ(Variables(game).Number(system_id::PlayMilliseconds), 0) << "as read by scripts in the first frame";
    StatusDisplay().CountUpdate(game);
    library::WaitMilliseconds(3);
    EXPECT_GT(Variables(game).Number(system_id::PlayMilliseconds), 0);
}

TEST_F(RunningGame, TheTitleScreenUsesTheCurrentSmoothingSetting) {
    const bool smooth = data.basic.settings[BasicInfo::Smoothing] == 1;
    game.run.start.smooth = !smooth;  // as if the data had a different setting at start-up
    library::SetSmoothWindow(!smooth);
    library::SetWindowScaleRate(1.5, 1.5);
    LoadingScreen loading(data, 1);
    ASSERT_TRUE(StartTitle(game, loading, false));
    EXPECT_EQ(ScreenInk(game).smooth, smooth);
    EXPECT_EQ(library::GetAppearance().smooth, smooth) << "the setting also applies to window scaling";
}

TEST_F(FunctionKeys, ReloadingAppliesChangesToTheFogInTheDatabase) {
    game.state.system.fog = {.number = 0, .driftX = 99, .image = "Before.png"};
    game.run.start.testPlay = true;
    Press(Key::F11);
    EXPECT_EQ(game.state.system.fog.image, GetText(game.now.system, sys::BackdropImage.Of(0)));
    EXPECT_NE(game.state.system.fog.driftX, 99);
}

// The author may be saving the data in an editor while the game is running.
TEST_F(FunctionKeys, ReloadingUsesTheFilesThatAreReadable) {
    std::filesystem::copy(data.folder, reports.gameFolder / "Data", std::filesystem::copy_options::recursive);
    data.folder = game.run.start.dataFolder = reports.gameFolder / "Data/";
    std::filesystem::remove(data.folder + "BasicData/TileSetData.dat");
    std::filesystem::remove_all(data.folder + "Maps");
    ASSERT_GT(data.commonEvents.size(), 2u);
    CommonEventList events(2);
    events[1].start.trigger = StartCondition::ParallelAlways;
    ASSERT_TRUE(SaveRecord(data.folder + "BasicData/CommonEvent.dat", 'C', events));
    game.now.scripts->reserved.push_back({.commonEvent = 2});
    game.run.start.testPlay = true;
    Press(Key::F11);
    EXPECT_NE(reports.Take(), "");
    EXPECT_EQ(game.now.scripts->commonScripts->size(), 2u);
    EXPECT_EQ(game.now.scripts->parallel.size(), 1u);
    game.now.scripts->main.RunFrame(game);
    EXPECT_EQ(game.now.outcome, Outcome::Continue);
}

TEST_F(FunctionKeys, NoticesAndDebugPagesRestoreTheScreen) {
    const auto centerColor = [] {
        const library::Image image = *library::ReadTexture(library::BackScreen, library::Rect{320, 240, 321, 241});
        return *image.Row<uint32_t>(0) & 0xFFFFFF;
    };
    library::SetRenderTarget(library::BackScreen);
    library::DrawBox({0, 0, 640, 480}, {255, 0, 0});
    const uint32_t before = centerColor();
    ShowNotice(game, "");
    EXPECT_EQ(centerColor(), before);
    game.run.start.testPlay = true;
    for (const Key key : {Key::F7, Key::F9}) {
        Press(key);
        EXPECT_EQ(centerColor(), before);
    }
}

TEST(LockedMouse, StaysInsideTheGameAreaInBothFullScreenModes) {
    support::VirtualScreen screen;
    ASSERT_TRUE(screen.Works());
    library::SelectRenderer(library::Renderer::Software);
    library::SetMainWindowTitle("locked mouse");
    ASSERT_TRUE(library::StartLibrary());
    const auto pumpUntil = [](const std::function<bool()>& isTrue) {
        return support::Eventually([&] { return library::PumpMessages() && isTrue(); });
    };
    Game game;
    game.run.mouse.allowed = true;
    for (const WindowMode mode : {Frameless, FullScreen}) {
        SetWindowMode(game, mode);
        ASSERT_TRUE(pumpUntil([&] { return library::GetMainWindow()->State().clientArea.Width() == screen.Width; }));
        for (const bool locked : {true, false}) {
            game.run.mouse.locked = locked;
            // The game is centred on the display, with black bars on both sides.
            EXPECT_TRUE(pumpUntil([&] {
                UpdateMouseLock(game);
                screen.RunXdotool("mousemove 640 400 mousemove 0 400");
                library::PumpMessages();
                return (library::GetMousePosition().x >= 0) == locked;
            })) << mode;
        }
    }
    SetWindowMode(game, Framed);
    library::EndLibrary();
}

TEST(Mouse, ScriptsMoveItOnlyWhileTheGameIsActive) {
    support::VirtualScreen screen;
    ASSERT_TRUE(screen.Works());
    library::SelectRenderer(library::Renderer::Software);
    library::SetMainWindowTitle("moved mouse");
    ASSERT_TRUE(library::StartLibrary());
    const support::TemporaryFolder folder;
    const auto waitForActive = [](bool active) {
        return support::Eventually([&] { return library::PumpMessages() && library::IsMainWindowActive() == active; });
    };
    {
        Game game;
        const auto isMoved = [&] {
            screen.RunXdotool("mousemove 5 5");
            Variables(game).Put(system_id::MouseX, 100);
            screen.RunXdotool("getmouselocation >" + (folder / "place"));
            return !support::ReadText(folder / "place").starts_with("x:5 y:5 ");
        };
        ASSERT_TRUE(waitForActive(true));
        EXPECT_TRUE(isMoved());
        const auto other = platform::Window::Open({.title = "other"});
        ASSERT_TRUE(waitForActive(false));
        EXPECT_FALSE(isMoved()) << "the player is using another program";
    }
    library::EndLibrary();
}

TEST(DebugWindow, TheMouseWheelScrollsBack) {
    support::VirtualScreen screen;
    ASSERT_TRUE(screen.Works());
    library::SelectRenderer(library::Renderer::Software);
    library::SetMainWindowTitle("debug window");
    ASSERT_TRUE(library::StartLibrary());
    {
        Game game;
        DebugWindow& window = *game.run.debugWindow;
        window.Open(game);
        // The debug window is the only light area on the screen. Its old lines have far more dark pixels than its new
        // ones, so the number of dark pixels near its top shows which lines are visible.
        library::Point corner;
        const auto found = [&] {
            library::PumpMessages();
            window.Update(game);
            for (int y = 4; y < screen.Height; y += 8)
                for (int x = 4; x < screen.Width; x += 8)
                    if (screen.PixelAt(x, y) == 0xFAFAFA) return corner = {x, y}, true;
            return false;
        };
        ASSERT_TRUE(support::Eventually(found));
        std::optional<PageInput> notice;
        const auto countDarkPixels = [&] {
            library::PumpMessages();
            notice ? void(notice->Next()) : window.Update(game);
            int dark = 0;
            for (int y = corner.y; y < corner.y + 40; y += 2)
                for (int x = corner.x; x < corner.x + 80; x += 2) dark += screen.PixelAt(x, y) < 0x808080;
            return dark;
        };
        std::string lines;
        for (int i = 0; i < 60; ++i) lines += i < 20 ? "MMMMMMMMMMMM\n" : ".\n";
        game.run.debugText += lines;
        EXPECT_TRUE(support::Eventually([&] { return countDarkPixels() < 40; }));
        for (const bool isPaused : {false, true}) {
            SCOPED_TRACE(isPaused ? "while the game is paused for a report" : "while the game is running");
            if (isPaused) notice.emplace(game);
            screen.RunXdotool("mousemove " + std::to_string(corner.x + 50) + " " + std::to_string(corner.y + 90) +
                              " click --repeat 20 4");
            EXPECT_TRUE(support::Eventually([&] { return countDarkPixels() > 100; }));
            game.run.debugText += "new\n";
            EXPECT_TRUE(support::Eventually([&] { return countDarkPixels() < 40; }));
        }
        window.Close();
    }
    library::EndLibrary();
}
