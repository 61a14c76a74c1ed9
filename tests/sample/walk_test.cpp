// The whole program plays the sample game: its own start, its own files, its own frames, only faster. One walk by the
// keys with the graphics device; then its recording with the other ways to draw, from loose files and from an archive.
// Pictures of it stand in the build folder, in walk/.
#include <filesystem>

#include "app/run_game.h"
#include "data/database.h"
#include "files/archive.h"
#include "game.h"
#include "graphics/screens.h"
#include "interpreter/variable_store.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/system.h"
#include "player.h"
#include "support/screen.h"

namespace varn {
namespace {

namespace fs = std::filesystem;

enum Maps { Village, House, Pier };
constexpr VariableId PrologueSeen = 2000000, LampLit = 2000002, Coins = 2000004, SaveSlot = 9000025;
constexpr VariableId OilInBag = 1100000000, KeysInBag = 1100000200;
constexpr VariableId MiraAsked = 1000020;  // self variable 0 of event 2

bool Is(Game& game, VariableId id, int value) { return Game_VariableStore::GetInt(game, id) == value; }
bool StandsAt(const Game& game, int map, int x, int y) {
    const Game_Player& hero = game.state.player;
    return game.state.map.id == map && hero.x == 2 * x && hero.y == 2 * y;
}

const std::vector<Stretch> Walk = {
    {"!", "the title picture is gone",
     [](Game& g) { return StandsAt(g, Village, 9, 7) && Is(g, PrologueSeen, 1) && !g.state.pictures.Find(5); }},
    {"R3 D1 R !", "Mira has given oil", [](Game& g) { return Is(g, MiraAsked, 1) && Is(g, OilInBag, 1); }},
    {"L5 D6 L2 U3 L !", "the chest is open", [](Game& g) { return Is(g, Coins, 5) && Is(g, KeysInBag, 1); }},
    {"X #2 !", "there is a save", [](Game& g) { return Is(g, SaveSlot, 1); }},
    {"D3 R2 U5 L2 U3 U !", "the door leads into the house", [](Game& g) { return StandsAt(g, House, 9, 11); }},
    {"L4 U4 U !", "the keeper answers across the counter", [](Game& g) { return StandsAt(g, House, 5, 7); }},
    {"X #3 !", "the save is the game again", [](Game& g) { return StandsAt(g, Village, 5, 11) && Is(g, Coins, 5); }},
    {"D3 R2 U5 L2 U3 R23 D5 R1", "the pier lies behind the rule's transition",
     [](Game& g) { return StandsAt(g, Pier, 2, 8); }},
    {"R9 R !", "the lamp burns", [](Game& g) { return Is(g, LampLit, 1) && Is(g, OilInBag, 0); }},
    {"D1 L20", "the pier goes round", [](Game& g) { return StandsAt(g, Pier, 15, 9); }},
};

// All that a save would hold.
std::vector<uint8_t> Saved(const Game_SaveSnapshot& state) {
    SaveWriter a;
    a(state.map, state.system, state.variables, state.player, state.pictures);
    WriteVarDBSave(a, state.varDB);
    return std::move(a.bytes);
}

class WholeGame : public testing::Test {
protected:
    WholeGame() {
        platform::StepClock();
        fs::create_directories(Pictures);
        fs::copy(SAMPLE_GAME, Loose, fs::copy_options::recursive);
        fs::create_directories(Packed);
        fs::copy(SAMPLE_GAME "/Lantern.ttf", Packed);
        EXPECT_EQ(DoRir::PackArchive::Write(Loose + "/Data", Packed + "/Data.varn"), 0);
    }
    int Play(const std::string& home, bool inSoftware, PlayerHook player) {
        support::WriteText(home + "/Game.ini", inSoftware ? "SoftModeFlag=1\r\n" : "SoftModeFlag=0\r\n");
        platform::SetProgramPath(home + "/varn");
        return RunGame({home + "/varn"}, std::move(player));
    }
    static void Photograph(const std::string& name) {
        DoRir::SaveDrawScreenRegionAsPng({0, 0, 640, 480}, Pictures + "/" + name + ".png", 6);
    }

    static inline const std::string Pictures = WALK_PICTURES;
    const support::VirtualScreen screen;
    const support::TemporaryFolder folder;
    const std::string Loose = folder / "loose", Packed = folder / "packed";
};

TEST_F(WholeGame, IsTheSameInEveryWayToPlayIt) {
    ASSERT_TRUE(screen.Works());
    Game_InputReplay recording;
    std::vector<uint8_t> end;
    std::shared_ptr<Player> player;
    const auto walk = [&](Game& game) {
        if (!player)
            player = std::make_shared<Player>(
                PlayWalk(game, Walk, [](size_t i) { Photograph("played-" + std::to_string(i)); }));
        InputDevices devices;
        devices.active = true;
        if (const int key = player->NextKey()) devices.keys[size_t(key)] = 1;
        if (player->Done()) {
            recording = game.state.replay;
            end = Saved(game.state);
            game.transient.sceneMode = -1;
        }
        return devices;
    };
    ASSERT_EQ(Play(Loose, false, walk), 0);
    ASSERT_FALSE(HasFailure());

    fs::copy(Loose + "/Save", Packed + "/Save", fs::copy_options::recursive);
    recording.entries.push_back({uint8_t(recording.pendingRun), recording.pendingBits});
    recording.entries.insert(recording.entries.begin() + 1, {1, 0});  // the frame in which it is put in
    recording.playing = true;
    int frames = 0;
    for (const auto& entry : recording.entries)
        if (entry.code < Game_InputReplay::FirstRunless) frames += entry.code;

    const struct {
        const char* name;
        const std::string& home;
        bool inSoftware;
    } ways[] = {{"software", Loose, true}, {"packed", Packed, false}, {"packed-software", Packed, true}};
    for (const auto& way : ways) {
        SCOPED_TRACE(way.name);
        bool started = false, compared = false;
        const auto watch = [&](Game& game) {
            if (!started) {
                started = true;
                game.state.replay = recording;
                game.transient.sceneMode = 0;
            } else if (game.state.replay.playFrame == frames) {
                compared = true;
                EXPECT_TRUE(Saved(game.state) == end);
                Photograph(way.name);
                game.state.replay.playing = false;
                game.transient.sceneMode = -1;
            }
            return InputDevices{};
        };
        EXPECT_EQ(Play(way.home, way.inSoftware, watch), 0);
        EXPECT_TRUE(compared);
    }
}

}  // namespace
}  // namespace varn
