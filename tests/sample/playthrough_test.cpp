// End-to-end tests in which the whole program plays the sample game, with its real start-up, files and frame loop, only
// faster. The game is played once with simulated input on OpenGL 3. The replay of that run is then played back with the
// other renderers, from loose files and from an encrypted archive. Screenshots are saved in playthrough/ in the build
// folder. The reference playthrough is stored next to this file: its keys in playthrough.keys and its final saved state
// in playthrough.end.
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <sstream>

#include "game/app/run_game.h"
#include "game/data/database.h"
#include "game/play/map/map_change.h"
#include "game/play/map/people.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "library/core/handles.h"
#include "library/files/archive.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/gpu/recording_device.h"
#include "platform/system.h"
#include "player.h"
#include "tests/support/screen.h"

namespace varn {
namespace {

namespace fs = std::filesystem;

// The gamepad equivalent of each key that the player presses.
struct PadKey {
    Key key;
    int hat = -1;
    uint32_t button = 0;
};
constexpr PadKey PadKeys[] = {{Key::Up, 0},       {Key::Right, 9000},   {Key::Down, 18000},
                              {Key::Left, 27000}, {Key::Enter, -1, 16}, {Key::Escape, -1, 32}};

// Serialises the state that a save would contain.
std::vector<uint8_t> SerializeState(const SavedGame& state) {
    SaveWriter a;
    WriteMap(a, state);
    a(state.system, state.variables, state.people->hero, *state.pictures);
    WriteChangeable(a, state.changeable);
    return std::move(a.bytes);
}

class WholeGame : public testing::Test {
protected:
    WholeGame() {
        platform::FreezeClock();
        platform::AssumeGpu();
        fs::create_directories(ScreenshotFolder);
        fs::copy(SAMPLE_GAME, Loose, fs::copy_options::recursive);
        fs::create_directories(Packed);
        fs::copy(SAMPLE_GAME "/Lantern.ttf", Packed);
        EXPECT_TRUE(library::PackArchive::Write(Loose + "/Data", Packed + "/Data.varn", "a key"));
        support::WriteText(Packed + "/Data.key", "a key\n");
    }
    ~WholeGame() override { platform::AssumeGpu(false); }
    // Game.ini lines that select a renderer. The default is OpenGL 3.
    static constexpr const char *OpenGL3 = "", *OpenGL2 = "Old_DirectX_Use=1\r\n", *Software = "SoftModeFlag=1\r\n";
    int Play(const std::string& gameFolder, const char* rendererSetting, PlayerHook player) {
        support::WriteText(gameFolder + "/Game.ini", rendererSetting);
        platform::SetProgramPath(gameFolder + "/varn");
        return RunGame({gameFolder + "/varn"}, std::move(player));
    }
    // Plays with a fixed random seed and returns the final saved state. `nextKey` returns the key for the next frame,
    // or nullopt to end the game.
    std::vector<uint8_t> PlayByKeys(const char* rendererSetting,
                                    const std::function<std::optional<Key>(Game&)>& nextKey) {
        bool started = false;
        std::vector<uint8_t> end;
        const auto player = [&](Game& game) {
            InputDevices devices;
            devices.active = true;
            if (game.now.outcome != Outcome::Continue) return devices;
            if (!std::exchange(started, true)) {
                game.state.variables.random.state = 1;
                game.state.replay = Replay(1);
            }
            if (const auto key = nextKey(game)) {
                devices.keys[*key] = *key != Key::None;
            } else {
                end = SerializeState(game.state);
                SaveScreenshot("end");
                game.now.outcome = Outcome::Quit;
            }
            return devices;
        };
        EXPECT_EQ(Play(Loose, rendererSetting, player), 0);
        return end;
    }
    // Returns a function that yields the reference playthrough's keys, one per frame.
    static auto ReferenceKeys() {
        return [keys = std::make_shared<std::istringstream>(support::ReadText(KeysFile)), frames = 0,
                held = 0]() mutable -> std::optional<Key> {
            if (!frames && !(*keys >> frames >> held)) return {};
            --frames;
            return Key(held);
        };
    }
    static void SaveScreenshot(const std::string& name) {
        EXPECT_TRUE(library::SaveTexture(library::BackScreen, ScreenshotFolder + "/" + name + ".png"));
    }

    static inline const std::string ScreenshotFolder = SCREENSHOT_FOLDER,
                                    KeysFile = PLAYTHROUGH_FOLDER "/playthrough.keys",
                                    EndFile = PLAYTHROUGH_FOLDER "/playthrough.end";
    const support::VirtualScreen screen;
    const support::TemporaryFolder folder;
    const std::string Loose = folder / "loose", Packed = folder / "packed";
};

TEST_F(WholeGame, ReplayIsIdenticalWithEveryRendererAndFromAnArchive) {
    ASSERT_TRUE(screen.Works());
    Replay recording;
    std::vector<uint8_t> end;
    std::shared_ptr<SamplePlayer> player;
    int section = 0;  // odd sections use the gamepad
    const auto play = [&](Game& game) {
        if (!player)
            player =
                std::make_shared<SamplePlayer>(PlaySections(game, SamplePlaythrough, [&](const std::string& error) {
                    EXPECT_EQ(error, "");
                    SaveScreenshot("played-" + std::to_string(section++));
                }));
        InputDevices devices;
        devices.active = true;
        const Key key = player->NextKey();
        if (key != Key::None && section % 2) {
            const PadKey& pad = *std::ranges::find(PadKeys, key, &PadKey::key);
            devices.hat = pad.hat;
            devices.padButtons = pad.button;
        } else if (key != Key::None) {
            devices.keys[key] = true;
        }
        if (player->Done()) {
            recording = game.state.replay;
            end = SerializeState(game.state);
            game.now.outcome = Outcome::Quit;
        }
        return devices;
    };
    ASSERT_EQ(Play(Loose, OpenGL3, play), 0);
    ASSERT_FALSE(HasFailure());

    fs::copy(Loose + "/Save", Packed + "/Save", fs::copy_options::recursive);
    recording.entries.push_back({uint8_t(recording.pendingRun), recording.pendingBits});
    recording.entries.insert(recording.entries.begin() + 1, {1, 0});  // the frame in which the replay is installed
    recording.playing = true;
    int frames = 0;
    for (const auto& entry : recording.entries)
        if (entry.code < Replay::FirstSeedCode) frames += entry.code;

    const struct {
        const char* name;
        const std::string& gameFolder;
        const char* settings;
    } runs[] = {{"software", Loose, Software},
                {"opengl2", Loose, OpenGL2},
                {"packed", Packed, OpenGL3},
                {"packed-software", Packed, Software}};
    for (const auto& run : runs) {
        SCOPED_TRACE(run.name);
        bool started = false, compared = false;
        const auto onFrame = [&](Game& game) {
            if (!started) {
                started = true;
                game.state.replay = recording;
                game.now.outcome = Outcome::ReturnToTitle;
            } else if (game.state.replay.playFrame == frames) {
                compared = true;
                EXPECT_TRUE(SerializeState(game.state) == end);
                SaveScreenshot(run.name);
                game.state.replay.playing = false;
                game.now.outcome = Outcome::Quit;
            }
            return InputDevices{};
        };
        EXPECT_EQ(Play(run.gameFolder, run.settings, onFrame), 0);
        EXPECT_TRUE(compared);
    }
    // OpenGL 2 and OpenGL 3 produce the same image.
    const auto readScreenshot = [](const char* name) {
        return support::ReadText(ScreenshotFolder + "/" + name + ".png");
    };
    EXPECT_TRUE(readScreenshot("opengl2") == readScreenshot("packed"));
}

// However the implementation changes, the reference playthrough must end in the same bytes. Only a bug fix or a change
// to the save format may alter them, and the commit must say so. Run this test with UPDATE_PLAYTHROUGH=end to update
// the final state, or with UPDATE_PLAYTHROUGH=keys to record the keys again as well.
TEST_F(WholeGame, MatchesTheReferencePlaythrough) {
    ASSERT_TRUE(screen.Works());
    const char* const setting = std::getenv("UPDATE_PLAYTHROUGH");
    const std::string update = setting ? setting : "";
    if (update == "keys") {
        std::ostringstream keys;  // each line has a number of frames and the key held during them
        int frames = 0;
        Key held = Key::None;
        std::optional<SamplePlayer> player;
        PlayByKeys(Software, [&](Game& game) -> std::optional<Key> {
            if (!player)
                player.emplace(
                    PlaySections(game, SamplePlaythrough, [](const std::string& error) { EXPECT_EQ(error, ""); }));
            const Key key = player->NextKey();
            if (frames && (key != held || player->Done())) keys << std::exchange(frames, 0) << ' ' << int(held) << '\n';
            held = key;
            ++frames;
            return player->Done() ? std::nullopt : std::optional(key);
        });
        support::WriteText(KeysFile, keys.str());
        fs::remove_all(Loose + "/Save");
    }

    const std::vector<uint8_t> end = PlayByKeys(Software, [next = ReferenceKeys()](Game&) mutable { return next(); });
    ASSERT_GT(end.size(), 1000u);
    if (!update.empty()) {
        EXPECT_TRUE(platform::WriteFile(EndFile, std::as_bytes(std::span(end))));
    }
    const std::string expected = support::ReadText(EndFile);
    const auto [here, there] = std::ranges::mismatch(end, expected, {}, {}, [](char c) { return uint8_t(c); });
    EXPECT_TRUE(here == end.end() && there == expected.end())
        << "first difference at byte " << here - end.begin() << "; got " << end.size() << " bytes, expected "
        << expected.size();
}

// Loses the GPU context every 100 frames. The frames that follow and the final state must match an undisturbed run.
TEST_F(WholeGame, RecoversFromGpuContextLoss) {
    ASSERT_TRUE(screen.Works());
    constexpr int ResetInterval = 100;  // frames
    static int restored;
    std::map<int, library::Image> referenceImages;  // by frame number
    int resets = 0, compared = 0;
    const auto play = [&](bool isDisturbed, const std::function<void(int, const library::Image&)>& checkFrame) {
        fs::remove_all(Loose + "/Save");
        return PlayByKeys(OpenGL3, [&, next = ReferenceKeys(), frame = 0, inTransition = false](Game& game) mutable {
            ++frame;
            // The frame in which the context is lost is dropped, and the next frame detects the loss. Transitions are
            // skipped, because they show the old map from a screen capture, which can't be restored.
            const bool wasInTransition = std::exchange(inTransition, game.now.screen.transition.Running());
            if (frame > ResetInterval && frame % ResetInterval == 2 && !inTransition && !wasInTransition)
                checkFrame(frame, *library::ReadTexture(library::BackScreen));
            if (isDisturbed && frame % ResetInterval == 0) platform::gpu::LoseDevice(), ++resets;
            return next();
        });
    };
    platform::gpu::SimulateLossDetection();
    const auto undisturbed = play(
        false, [&](int frame, const library::Image& actual) { referenceImages[frame] = library::CloneImage(actual); });
    restored = 0;
    library::SetGraphicsRestoreCallback([] { ++restored; });
    const auto disturbed = play(true, [&](int frame, const library::Image& actual) {
        const library::Image& expected = referenceImages[frame];
        int different = 0;
        for (int y = 0; y < actual.height; ++y)
            for (int x = 0; x < actual.width; ++x)
                different += ((actual.Row<uint32_t>(y)[x] ^ expected.Row<uint32_t>(y)[x]) & 0xFFFFFF) != 0;
        // The frames must match exactly, even though the images now have different positions in their atlas.
        if (different) SaveScreenshot("reset-" + std::to_string(frame));
        EXPECT_EQ(different, 0) << "frame " << frame;
        ++compared;
    });
    library::SetGraphicsRestoreCallback(nullptr);
    platform::gpu::SimulateLossDetection(false);
    EXPECT_GE(restored, resets);
    EXPECT_GE(compared, 20);
    EXPECT_TRUE(disturbed == undisturbed);
}

TEST_F(WholeGame, MagentaIsNotTreatedAsAColorKey) {
    ASSERT_TRUE(screen.Works());
    uint32_t actual = 0;
    const auto checkFrame = [&](Game& game) {
        library::Image magenta = library::MakeImage(1, 1, library::XRGB32);
        *magenta.Row<uint32_t>(0) = 0xFF00FF;
        library::ClearScreen();
        const int texture = library::MakeTexture(magenta).ValueOr(-1);
        library::DrawTexture(texture, {0, 0});
        library::DeleteHandle(texture);
        actual = *library::ReadTexture(library::BackScreen)->Row<uint32_t>(0) & 0xFFFFFF;
        game.now.outcome = Outcome::Quit;
        return InputDevices{};
    };
    EXPECT_EQ(Play(Loose, OpenGL3, checkFrame), 0);
    EXPECT_EQ(actual, 0xFF00FFu);
}

}  // namespace
}  // namespace varn
