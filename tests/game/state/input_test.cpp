#include "game/state/input.h"
#include "game/messages/messages.h"
#include "game/state/game.h"
#include "game/state/settings.h"
#include "tests/support/support.h"

using namespace varn;

namespace {

// Simulates a player at the keyboard. `Hold` runs frames with the given keys held down.
struct Player {
    Game game;
    InputDevices devices;
    Player() { devices.active = true; }

    Input& Hold(std::initializer_list<Key> keys, int frames = 1) {
        devices.keys = {};
        for (const Key key : keys) devices.keys[key] = true;
        while (frames-- > 0) game.input.Poll(game, devices);
        return game.input;
    }
};

}  // namespace

TEST(Input, TheLastDirectionPressedWins) {
    Player player;
    const struct {
        std::initializer_list<Key> keys;
        int dir8, dir4, dir4Pressed;
    } frames[] = {
        {{Key::Up}, 8, 8, 8},    {{Key::Up, Key::Down}, 2, 2, 2},   {{Key::Up}, 8, 8, 0},
        {{}, 0, 0, 0},           {{Key::Right}, 6, 6, 6},           {{Key::Right, Key::Up}, 9, 8, 8},
        {{Key::Right}, 6, 6, 0}, {{Key::Left, Key::Num2}, 1, 4, 4},
    };
    for (const auto& frame : frames) {
        SCOPED_TRACE(&frame - frames);
        const auto& input = player.Hold(frame.keys);
        EXPECT_EQ(input.dir8, frame.dir8);
        EXPECT_EQ(input.dir4, frame.dir4);
        EXPECT_EQ(input.dir4Pressed, frame.dir4Pressed);
    }
}

TEST(Input, HeldButtonsRepeat) {
    Player player;
    std::string confirm, down, direction;
    for (int frame = 1; frame <= 27; ++frame) {
        const auto& input = player.Hold({Key::Enter, Key::Down});
        if (input.confirm.repeats) confirm += std::to_string(frame) + " ";
        if (input.directionButtons[input.Down].repeats) down += std::to_string(frame) + " ";
        if (input.dir4Repeat == 2 && input.dir8Repeat == 2 && input.dirVerticalRepeat == 2)
            direction += std::to_string(frame) + " ";
    }
    EXPECT_EQ(confirm, "16 21 26 ");
    EXPECT_EQ(down, confirm);
    EXPECT_EQ(direction, "1 17 22 27 ");
}

TEST(Input, GamepadsSteerButAStuckHatIsIgnored) {
    Player player;
    player.devices.stickY = -49;
    EXPECT_EQ(player.Hold({}).dir8, 0);
    player.devices.stickY = -50;
    EXPECT_EQ(player.Hold({}).dir8, 8);
    player.devices.stickY = 0;
    player.devices.hat = 4500;
    EXPECT_EQ(player.Hold({}).dir8, 9);
    player.game.input.hatTrusted = false;
    EXPECT_EQ(player.Hold({}).dir8, 0);
    player.devices.hat = -1;
    player.Hold({});
    player.devices.hat = 18000;
    EXPECT_EQ(player.Hold({}).dir8, 2);
    player.devices.leftTrigger = 9;
    EXPECT_FALSE(player.Hold({}).pad11.held);
    player.devices.leftTrigger = 10;
    EXPECT_TRUE(player.Hold({}).pad11.held);
}

TEST(Input, AHatResolvesToOneOfFourDirections) {
    Player player;
    const struct {
        int hat, direction;
    } cases[] = {{0, 0},     {4500, 9000},   {9000, 9000},   {4500, 0},  {18000, 18000}, {13500, 9000},
                 {-1, 9000}, {22500, 27000}, {27000, 27000}, {31500, 0}, {22500, 18000}};
    for (const auto& c : cases) {
        player.devices.hat = c.hat;
        EXPECT_EQ(player.Hold({}).hatDirection, c.direction) << c.hat;
    }
    player.game.input.allowed.pad = false;
    EXPECT_EQ(player.Hold({}).hatDirection, -1);
}

TEST(Input, ScriptsCanDisableAndSimulateInput) {
    Player player;
    player.game.input.allowed.buttons[0] = false;
    EXPECT_FALSE(player.Hold({Key::Enter}).confirm.held);
    player.game.input.simulated.buttons[0] = true;
    player.game.input.simulated.keys[Key::F5] = true;
    EXPECT_TRUE(player.Hold({}).confirm.pressed);
    EXPECT_TRUE(player.game.input.KeyPressed(Key::F5));
    EXPECT_FALSE(player.Hold({}).confirm.held);  // for one frame only
    player.devices.active = false;
    player.game.input.allowed.buttons[0] = true;
    EXPECT_FALSE(player.Hold({Key::Enter}).confirm.held);
}

TEST(Input, TheMouseIsReadInGamePixels) {
    Player player;
    player.game.run.start.screenScale = 2;
    player.devices.mouse = {101, 5000};
    player.devices.mouseButtons = 1;
    EXPECT_FALSE(player.Hold({}).mouseButtons[0].held);  // pressed outside
    EXPECT_EQ(player.game.input.mouseX, 50);
    EXPECT_EQ(player.game.input.mouseY, 240);
    player.devices.mouse.y = 10;
    EXPECT_TRUE(player.Hold({}).mouseButtons[0].pressed);
    player.devices.mouse.y = -7;
    EXPECT_TRUE(player.Hold({}).mouseButtons[0].held);  // dragged outside
    player.devices.active = false;
    player.Hold({}, 3);
    EXPECT_EQ(player.game.input.mouseX, 50);
}

TEST(Input, AReplayReproducesTheRecordedFrames) {
    Player player;
    player.game.state.replay = Replay(77);
    std::vector<int> inputLog;
    const auto logInput = [&] { inputLog.push_back(player.game.input.dir8 * 10 + player.game.input.confirm.pressed); };
    for (int frame = 0; frame < 500; ++frame) player.Hold({Key::Right}), logInput();
    for (int frame = 0; frame < 6; ++frame) player.Hold({frame % 2 ? Key::Enter : Key::Up}), logInput();
    player.Hold({});
    EXPECT_EQ(player.game.state.replay.Seed(), 77);

    const auto recorded = std::exchange(inputLog, {});
    player.game.input = {};
    player.game.state.replay.playing = true;
    for (size_t frame = 0; frame < recorded.size(); ++frame) player.Hold({Key::Left}), logInput();
    EXPECT_EQ(inputLog, recorded);
    EXPECT_FALSE(player.game.state.replay.stopRequested);
}

TEST(Replay, ReportsASeedMismatchAtItsEnd) {
    constexpr int seed = 77;
    const std::string end = Localize("Replay Completed");
    const struct {
        size_t position;
        int saved;
        std::string report;
    } cases[] = {
        {10, seed, end},
        {9, 1, end},  // seeds in the first ten entries are not compared
        {10, 1, Localize("Random Seed differs Saved=%d Current=%d", 1, seed) + '\n' + end},
    };
    for (const auto& c : cases) {
        Replay replay(seed);
        replay.entries.resize(c.position);
        replay.entries.push_back({Replay::VerifiedSeedCode, c.saved});
        EXPECT_EQ(replay.Step(seed).report, c.report);
    }
}

TEST(Input, KeysThatCloseAPageAreNotRecorded) {
    Player player;
    player.game.state.replay = Replay(77);
    std::string inputLog;
    const auto logInput = [&](const Input& input) {
        inputLog += std::to_string(input.confirm.pressed) + std::to_string(input.dir4Pressed) + ' ';
    };
    const std::initializer_list<Key> frames[] = {{Key::Right}, {Key::Enter, Key::Up}, {Key::Enter}, {}, {Key::Enter}};
    for (const auto& keys : frames) {
        logInput(player.Hold(keys));
        if (&keys != frames) continue;
        InputDevices closingInput = {.active = true};
        closingInput.keys[Key::Enter] = closingInput.keys[Key::Up] = true;
        player.game.input.ResumeAfterPage(player.game, closingInput);
        EXPECT_EQ(player.game.input.dir4, 6) << "the interrupted frame keeps its input";
    }
    EXPECT_EQ(inputLog, "06 00 00 00 10 ");

    player.Hold({});
    player.game.input = {};
    player.game.state.replay.playing = true;
    const std::string recorded = std::exchange(inputLog, "");
    for (size_t i = 0; i < std::size(frames); ++i) logInput(player.Hold({}));
    EXPECT_EQ(inputLog, recorded);
}

TEST(KeyConfig, AssigningAKeyInUseSwapsTheSlots) {
    SystemState system;
    SetKeyConfig(system, 145, 0, true);
    EXPECT_EQ(system.keyConfigKeyboard, (std::array{145, 144, 146}));
    SetKeyConfig(system, 318, 1, false);
    EXPECT_EQ(system.keyConfigPad[1], 0x400);
    EXPECT_EQ(GetKeyConfig(system, 1, false), 307);
    SetKeyConfig(system, 99, 1, true);
    EXPECT_EQ(system.keyConfigKeyboard[1], 144);
    EXPECT_EQ(GetKeyName(Key::Digit4), "4");
    EXPECT_EQ(GetKeyName(Key::Insert), "???");
}

TEST(Settings, AreParsedLenientlyAndSurviveARoundTrip) {
    const auto defaults = ParseSettings("");
    EXPECT_EQ(defaults.windowMode, Framed);
    EXPECT_EQ(defaults.soundMask, 3);
    const auto ini = ParseSettings(
        "Start=1\r\nSEandBGM = 1  # 0:no sound\nWindowModeFlag=0\nFrameSkip=27\nFrameSkip=1\nProxy=my host\n"
        "ProxyPort=8080");
    EXPECT_TRUE(ini.starting);
    EXPECT_EQ(ini.soundMask, 1);
    EXPECT_EQ(ini.windowMode, FullScreen);
    EXPECT_EQ(ini.frameSkip, 2);
    EXPECT_EQ(ini.proxy, "myhost");
    EXPECT_EQ(ini.proxyPort, "8080");
    for (const Language language : {Language::Japanese, Language::English}) {
        SetLanguage(language);
        EXPECT_EQ(ParseSettings(FormatSettings(ini)), ini) << FormatSettings(ini);
    }
    const Settings scriptSettings = {.proxy = "ClipBoard_Use=1", .clipboard = false};  // scripts can set the proxy
    EXPECT_EQ(ParseSettings(FormatSettings(scriptSettings)), scriptSettings);
}

TEST(Settings, RememberFullScreenMode) {
    const struct {
        const char* flag;
        WindowMode mode;
    } flags[] = {{"1", Framed}, {"2", Framed}, {"0", FullScreen}, {"-1", FullScreen}};
    for (const auto& c : flags)
        EXPECT_EQ(ParseSettings(std::string("WindowModeFlag=") + c.flag).windowMode, c.mode) << c.flag;
    for (const WindowMode mode : {Framed, Frameless, FullScreen})
        EXPECT_EQ(ParseSettings(FormatSettings({.windowMode = mode})).windowMode, mode == Framed ? Framed : FullScreen);
}
