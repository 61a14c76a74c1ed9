// Tests of the whole program, as the player sees it.
#include <gtest/gtest.h>
#include <filesystem>

#include "game/app/run_game.h"
#include "game/play/map/people.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/screen_effects.h"
#include "game/state/game.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "tests/support/screen.h"
#include "tests/support/support.h"

namespace varn {
namespace {

class Scene : public testing::Test {
protected:
    Scene() {
        EXPECT_TRUE(screen.Works());
        platform::FreezeClock();
        std::filesystem::copy(SAMPLE_GAME, folder.path, std::filesystem::copy_options::recursive);
        std::filesystem::remove(folder / "Lantern.ttf");  // it would stay registered in later tests
        platform::SetProgramPath(folder / "varn");
    }
    const support::VirtualScreen screen;
    const support::TemporaryFolder folder;
};

// The error is shown in the game's own window, because a message box would be hidden behind that window.
TEST_F(Scene, ReportsMissingOrCorruptFilesAtStartUp) {
    const std::string events = folder / "Data/BasicData/CommonEvent.dat",
                      tiles = folder / "Data/BasicData/TileSetData.dat";
    const std::string intact = support::ReadText(events);
    int polls = 0;
    const auto player = [&](Game& game) {
        EXPECT_EQ(game.state.map.id, -1);  // the game must not start
        if (game.state.map.id != -1) game.now.outcome = Outcome::Quit;
        InputDevices devices;
        devices.active = true;
        devices.keys[Key::Space] = ++polls % 2;
        return devices;
    };
    std::filesystem::remove(events);
    EXPECT_EQ(RunGame({folder / "varn"}, player), 1);
    EXPECT_GT(std::exchange(polls, 0), 1);

    support::WriteText(events, intact);
    std::string corrupt = support::ReadText(tiles);
    ++corrupt.back();
    support::WriteText(tiles, corrupt);
    EXPECT_EQ(RunGame({folder / "varn"}, player), 1);
    EXPECT_GT(polls, 1);
    EXPECT_TRUE(std::filesystem::exists(tiles + ".broken"));
}

TEST_F(Scene, ScriptsCanFreezeTheDisplay) {
    // Returns the colour of a pixel that changes when the view scrolls.
    const auto color = [] {
        const library::Image pixels = *library::ReadTexture(library::BackScreen);
        return pixels.Row<uint32_t>(100)[150] & 0xFFFFFF;
    };
    constexpr int house = 0, meadow = 300 * 4;
    uint32_t colors[2] = {};
    int frame = 0;
    const auto onFrame = [&](Game& game) {
        SavedGame& state = game.state;
        if (game.now.outcome != Outcome::Continue || state.map.id < 0) return InputDevices();
        const auto scrollTo = [&](int viewPosition) {
            state.map.x.viewPosition = viewPosition, state.map.y.viewPosition = 0;
        };
        switch (frame++) {
            case 0:  // remove everything else that could change the screen
                state.people->events.clear();
                game.now.scripts->main.Clear(game);
                state.pictures = {};
                state.system.scrollLocked = true;
                scrollTo(house);
                break;
            case 2: colors[0] = color(), scrollTo(meadow); break;
            case 4: colors[1] = color(), scrollTo(house); break;
            case 6: state.system.display = SystemState::FrozenMap; break;
            case 8: scrollTo(meadow); break;
            case 10:
                EXPECT_EQ(color(), colors[0]) << "a still picture";
                state.system.display = SystemState::LiveMap;
                break;
            case 12:
                EXPECT_EQ(color(), colors[1]);
                state.system.display = SystemState::LastFrame;
                scrollTo(house);
                break;
            case 14:
                EXPECT_EQ(color(), colors[1]) << "the last frame";
                state.system.display = SystemState::LiveMap;
                HoldScreen(game);
                break;
            case 16: scrollTo(meadow); break;
            case 18:
                EXPECT_EQ(color(), colors[0]) << "held";
                state.system.transitionFrames = 0;
                ShowScreen(game);
                break;
            case 20: EXPECT_EQ(color(), colors[1]); game.now.outcome = Outcome::Quit;
        }
        return InputDevices();
    };
    EXPECT_EQ(RunGame({folder / "varn"}, onFrame), 0);
    EXPECT_EQ(frame, 21);
    EXPECT_NE(colors[0], colors[1]);
}

}  // namespace
}  // namespace varn
