// Tests of the map itself: its tiles, its view and what a save stores of it.
#include "game/play/map/map_change.h"
#include "game/play/map/map_view.h"
#include "game/play/map/people.h"
#include "game/play/scripts/scripts.h"
#include "tests/game/play/map/map_world.h"

namespace varn {
namespace {

class Maps : public MapWorld {
protected:
    // Creates a map with one special tile surrounded by free ground.
    void BuildSpecialTileMap(int flags) {
        BuildMap({"...", "...", "..."});
        map.tileFlags[TileSet::BaseTiles + Special] = flags;
        map.SetTiles(0, {1, 1, 2, 2}, Special, false);
    }
};

// Coordinates are in half tiles. The special cell covers columns 2-3 and rows 2-3; the feet are one row below y.
TEST_F(Maps, TilesBlockMovementBySideAndQuarter) {
    const struct {
        const char* what;
        int flags, x, y, direction, step;
        bool free;
    } cases[] = {
        {"all closed", TileSet::AllClosed, 2, 1, 0, 0, false},
        {"beside it", TileSet::AllClosed, 4, 1, 0, 0, true},
        {"right side, leaving", TileSet::RightClosed, 3, 1, 6, 1, false},
        {"right side, inside the tile", TileSet::RightClosed, 2, 1, 6, 1, false},
        {"right side, whole steps", TileSet::RightClosed, 2, 1, 6, 2, false},
        {"right side, opposite direction", TileSet::RightClosed, 2, 1, 4, 1, true},
        {"left side", TileSet::LeftClosed, 2, 1, 4, 1, false},
        {"left side from the right", TileSet::LeftClosed, 1, 1, 4, 1, false},
        {"top from the lower half", TileSet::TopClosed, 2, 2, 8, 1, true},
        {"top from the upper half", TileSet::TopClosed, 2, 1, 8, 1, false},
        {"bottom", TileSet::BottomClosed, 2, 2, 2, 1, false},
        {"top left quarter", TileSet::Quarters | 8, 2, 1, 0, 1, false},
        {"top left quarter, half a tile further right", TileSet::Quarters | 8, 3, 1, 0, 1, true},
        {"bottom right quarter", TileSet::Quarters | 1, 3, 2, 0, 1, false},
        {"a quarter stops whole steps", TileSet::Quarters | 8, 3, 2, 0, 2, false},
    };
    for (const auto& c : cases) {
        BuildSpecialTileMap(c.flags);
        EXPECT_EQ(map.CanMove(c.x, c.y, c.direction, c.step), c.free) << c.what;
    }
}

TEST_F(Maps, UpperTilesDeterminePassabilityUnlessTheyDeferToLowerOnes) {
    BuildMap({"...", ".#.", "..."});
    EXPECT_FALSE(map.CanMove(2, 1, 0, 0));
    map.SetTiles(2, {1, 1, 2, 2}, Special, false);
    EXPECT_TRUE(map.CanMove(2, 1, 0, 0)) << "a bridge over the wall";
    map.tileFlags[TileSet::BaseTiles + Special] = TileSet::AsBelow;
    EXPECT_FALSE(map.CanMove(2, 1, 0, 0));
    map.SetTiles(0, {1, 1, 2, 2}, MapData::EmptyCell, false);
    EXPECT_TRUE(map.CanMove(2, 1, 0, 0));
    map.tileFlags[0] = TileSet::AllClosed;
    map.SetTiles(2, {1, 1, 2, 2}, MapData::EmptyCell, false);
    EXPECT_FALSE(map.CanMove(2, 1, 0, 0)) << "every layer is empty";
}

TEST_F(Maps, ReportWhetherEachHalfTileIsGround) {
    const struct {
        int below, flags, x, y;
        bool ground;
    } cases[] = {
        {Wall, 0, 3, 3, true},
        {Wall, TileSet::AlwaysAbove, 3, 3, false},
        {Wall, TileSet::AsBelow, 2, 2, false},
        {Free, TileSet::AlwaysAbove | TileSet::AllClosed, 2, 2, false},
        {Free, TileSet::Quarters | 4, 3, 2, false},
        {Free, TileSet::Quarters | 4, 2, 2, true},
        {Free, TileSet::Quarters | 4, 3, 3, true},
        {Free, 0, 5, 5, true},  // ground, although a character wouldn't fit there
        {Free, 0, 6, 5, false},
    };
    BuildMap({"...", "...", "..."});
    map.SetTiles(2, {1, 1, 2, 2}, Special, false);
    for (const auto& c : cases) {
        map.SetTiles(0, {1, 1, 2, 2}, c.below, false);
        map.tileFlags[TileSet::BaseTiles + Special] = c.flags;
        EXPECT_EQ(map.IsGroundAt(c.x, c.y), c.ground) << &c - cases;
    }
}

TEST_F(Maps, PlayTheirMusicAtItsListedVolume) {
    game.run.start.soundMask = 0;
    DataTable& music = game.now.system.Edit(sys::Music);
    music.fields = AssignFieldIndices({{"File", true}, {"Volume"}});
    music.entries.assign(1 + sys::SpareSoundEntries, {.numbers = {80}, .texts = {"Town.ogg"}});
    BuildMap({"."});
    for (const auto& [entry, volume] : {std::pair{0, 80}, {0, 80}, {-2, 20}}) {  // start, same entry, "no change"
        game.now.system.Edit(sys::Maps).entries[1].numbers[0] = entry;
        PlayMapSound(game);
        EXPECT_EQ(Get(system_id::MusicVolume), volume);
        Put(system_id::MusicVolume, 20);
    }
}

TEST_F(Maps, ReportTerrainTagsAndTileIndices) {
    BuildMap({"....", "...."});
    EXPECT_EQ(map.GetTileIndex(-1, 0, 0), TileSet::BaseTiles);
    map.terrainTags[TileSet::BaseTiles + Special] = 5;
    map.terrainTags[TileSet::BaseTiles + Wall] = 3;
    map.SetTiles(1, {1, 0, 2, 1}, Special, false);
    map.SetTiles(1, {2, 0, 3, 1}, Wall, false);
    EXPECT_EQ(map.GetTerrainTag(3, 0), 5) << "the larger of the tags under the two feet";
    EXPECT_EQ(map.GetTerrainTag(4, 0), 3);
    EXPECT_EQ(map.GetTerrainTag(0, 0), 0);
    for (const auto& [tile, index] :
         {std::pair{100000, 0}, {199999, 0}, {200000, 1}, {3299999, 31}, {0, 32}, {99999, 100031}})
        EXPECT_EQ(TileIndex(tile), index);
}

TEST_F(Maps, AutotilesJoinTheirNeighbours) {
    BuildMap({".....", ".....", ".....", "....."});
    constexpr int lake = (Lake + 1) * MapData::EmptyCell;
    map.SetTiles(0, {1, 1, 4, 3}, lake, true);
    const std::vector<std::pair<Point, int>> cells = {
        {{1, 1}, lake + 214}, {{2, 1}, lake + 2244}, {{3, 1}, lake + 2041}, {{1, 2}, lake + 1402}};
    for (const auto& [cell, tile] : cells) EXPECT_EQ(map.GetTile(0, cell.x, cell.y), tile) << cell;
    map.SetTiles(0, {2, 1, 3, 2}, 0, true);
    EXPECT_EQ(map.GetTile(0, 1, 1), lake + 11) << "the neighbouring autotile gets an edge";
}

TEST_F(Maps, TheViewFollowsTheHeroWithinTheMap) {
    game.run.start.screenWidth = 160, game.run.start.screenHeight = 96;  // 5 x 3 cells
    BuildMap(Sketch(3, "@.........."));
    Hero().MoveTo(game, 0, 0, Character::Cells);
    EXPECT_EQ(ViewCentredOn(game, {0, 0}), (Point{0, 0}));
    Hero().speed = 6;
    std::vector<int> viewPositions;
    for (int i = 0; i < 10; ++i) {
        for (int half = 0; half < 2; ++half) Walk(6);
        viewPositions.push_back(map.x.viewPosition / 128);
    }
    EXPECT_EQ(viewPositions, (std::vector{0, 0, 1, 2, 3, 4, 5, 6, 6, 6}));
    EXPECT_EQ(map.x.viewPosition, ViewCentredOn(game, {Hero().x, Hero().y}).x);
    game.state.system.scrollLocked = true;
    for (int i = 0; i < 10; ++i) Walk(4);
    EXPECT_EQ(map.x.viewPosition, 6 * 128);
}

TEST_F(Maps, ScrollInAStraightLine) {
    game.run.start.screenWidth = 160, game.run.start.screenHeight = 96;
    BuildMap(Sketch(20, "@..................."));
    map.StartScroll(512, 0, 4);
    int frames = 0;
    for (; map.IsScrolling(); ++frames) RunMapFrame();
    EXPECT_EQ(frames, 16);
    EXPECT_EQ(map.x.viewPosition, 512);
    map.StartScroll(-300, 900, 8);
    RunMapFrame();
    EXPECT_EQ(map.x.viewPosition, 212);
    EXPECT_EQ(map.y.viewPosition, 900);
    map.StartScroll(100000, 0, 8);
    RunMapFrame();
    EXPECT_EQ(map.x.viewPosition, 15 * 128);

    BuildMap(Sketch(20, "@..................."), {}, 1);
    map.x.viewPosition = 19 * 128;
    Run({Line(0, Code::Scroll, {2, 2, 0, 4})});
    EXPECT_EQ(map.x.scrollRemaining, 128) << "on a looping map the target is one cell away, across the edge";
}

TEST_F(Maps, ShakesEndAtZeroOffset) {
    BuildMap({"@"});
    map.x.shakePower = map.x.shakeSpeed = 4;
    map.x.shakeRemaining = 40;
    RunMapFrame();
    EXPECT_EQ(map.x.shakeOffset, 102);
    int maxOffset = 0;
    for (int i = 0; i < 39; ++i, RunMapFrame()) maxOffset = std::max(maxOffset, map.x.shakeOffset);
    EXPECT_EQ(maxOffset, 612);
    for (int i = 0; i < 20; ++i) RunMapFrame();
    EXPECT_EQ(map.x.shakeOffset, 0);
}

TEST_F(Maps, ZoomMovesToItsTarget) {
    BuildMap({"@"});
    auto& zoom = map.zoom;
    zoom.GoTo({100, 40}, 200, 4);
    std::vector<int> percents;
    for (int i = 0; i < 5; ++i, percents.push_back(zoom.current[2])) RunMapFrame();
    EXPECT_EQ(percents, (std::vector{125, 150, 175, 200, 200}));
    EXPECT_EQ(zoom.current[0], 100);

    // The centre of the zoom stays fixed while zooming in and out.
    zoom = {};
    for (const int percent : {200, 100}) {
        Run({Line(0, Code::Zoom, {percent, 300, 90, 4})});
        for (int i = 0; i < 5; ++i) {
            RunMapFrame();
            EXPECT_EQ((Point{zoom.current[0], zoom.current[1]}), (Point{300, 90}));
        }
        EXPECT_EQ(zoom.current[2], percent);
    }
}

TEST_F(Maps, BackdropsComeFromTheDatabaseOrAString) {
    auto& images = game.now.system.Edit(sys::Backdrops);
    images.fields = AssignFieldIndices({{"File", true}, {"X"}, {"Y"}, {"Follow"}});
    images.entries = {{"", {8, -4, 2}, {"Sky.png"}}};
    BackdropSettings sky;
    SetBackdrop(game, sky, 0);
    EXPECT_EQ(sky.image, "Sky.png");
    EXPECT_EQ((std::array{sky.driftX, sky.driftY, sky.followRate}), (std::array{8, -4, 2}));
    ParseBackdrop(sky, "Sea.png\r\n10\r\n-5");
    EXPECT_EQ(sky.image, "Sea.png");
    EXPECT_EQ((std::array{sky.number, sky.driftX, sky.driftY, sky.followRate}), (std::array{-2, 10, -5, 2}));
    ParseBackdrop(sky, "Sea.png\n1\n2\n5000");
    EXPECT_EQ(sky.followRate, 999);
    ParseBackdrop(sky, "");
    EXPECT_EQ(sky.number, -1);

    // When a script selects a backdrop by number, its drift comes from the database unless the command overrides it.
    BackdropSettings& fog = game.state.system.fog;
    Run({Line(0, Code::Set, {system_id::FogNumber, 0})});
    EXPECT_EQ(fog.image, "Sky.png");
    EXPECT_EQ(fog.driftX, 8);
    fog.driftX = 5;
    Run({Line(0, Code::Set, {system_id::FogNumber, 0})});
    EXPECT_EQ(fog.driftX, 5) << "writing the same number again changes nothing";
    Run({Line(0, Code::Backdrop, {1, 0, 3})});
    EXPECT_EQ((std::array{fog.driftX, fog.driftY, fog.followRate}), (std::array{3, -4, 2}));
    Run({Line(0, Code::Backdrop, {1}, {"Mist.png"})});
    EXPECT_EQ((std::array{fog.number, fog.driftX, fog.followRate}), (std::array{-2, 0, 0}));
    Run({Line(0, Code::Set, {system_id::FogNumber, -1})});
    EXPECT_EQ(fog.number, -1);
}

class MapSaves : public Maps {
protected:
    std::vector<uint8_t> Save(SavedGame& state) {
        SaveWriter writer;
        WriteMap(writer, state);
        writer(state.people->hero);
        return writer.bytes;
    }
    bool Load(std::span<const uint8_t> bytes, int version = FormatVersion) {
        SaveReader reader(bytes, version);
        game.state.map = {};
        game.state.people->hero = Player(data.basic);
        ReadMap(reader, game.state);
        reader(game.state.people->hero);
        if (reader.Ok()) RestoreMap(game, mapData);
        return reader.Ok();
    }
};

TEST_F(MapSaves, RestoreTheStateOfTheMapAndItsCharacters) {
    game.run.start.screenWidth = game.run.start.screenHeight = 64;
    EventPage second = Person();
    second.start.conditions = {{V + 7, Compare::Equal, 1}};
    BuildMap({"@.....", "..a...", "....b."}, {{Person(), second}});
    map.SetTiles(0, {5, 0, 6, 1}, Wall, false);
    map.tileFlags[TileSet::BaseTiles] = TileSet::Bush;
    map.x.viewPosition = 64;
    map.zoom.GoTo({1, 2}, 150, 0);
    for (const int direction : {6, 6, 2}) Walk(direction);
    Hero().SetOverlayGraphics("Scarf.png", 2);
    FindEvent(0).graphic = "Other.png";
    FindEvent(0).Step(game, 6);
    FindEvent(0).ForceRoute(game, std::make_shared<const MoveRoute>(MoveRoute{
                                      .commands = {{RouteCode::Wait, {50}, {}}, {RouteCode::StepDown, {}, {}}}}));
    FindEvent(1).SlideByPixels(game, 5, 0);
    RunMapFrame();

    const auto bytes = Save(game.state);
    ASSERT_TRUE(Load(bytes));
    EXPECT_EQ(Save(game.state), bytes);
    EXPECT_EQ(PositionOf(Hero()), (Point{2, 1}));
    EXPECT_FALSE(Hero().IsMoving(game));
    EXPECT_EQ(FindEvent(0).graphic, "Other.png");
    EXPECT_EQ(FindEvent(0).page, 0);
    EXPECT_TRUE(FindEvent(0).forcedRoute);
    EXPECT_EQ(FindEvent(1).shiftX, 5);
    EXPECT_EQ(map.GetTile(0, 5, 0), Wall);
    ASSERT_TRUE(FindEvent(0).commands) << "an event's commands come from the map file";

    for (size_t size = 0; size < bytes.size(); size += 7) EXPECT_FALSE(Load(std::span(bytes).first(size))) << size;
    EXPECT_TRUE(reports.empty());
}

TEST_F(MapSaves, KeepTheTilesetThatAScriptSelected) {
    TileSet winter = *data.tileSets[0];
    winter.tags.assign(winter.tags.size(), 7);
    data.tileSets.push_back(std::make_shared<const TileSet>(winter));
    BuildMap({"@.", ".."});
    Run({Line(0, Code::TileSet, {0, 1})});
    EXPECT_EQ(map.GetTerrainTag(0, 0), 7);
    ASSERT_TRUE(Load(Save(game.state)));
    EXPECT_EQ(map.GetTerrainTag(0, 0), 7);
    const auto bytes = Save(game.state);
    data.tileSets.pop_back();  // the author has since removed the tileset
    ASSERT_TRUE(Load(bytes));
    EXPECT_EQ(map.GetTerrainTag(0, 0), 0);
}

// A script opens a chest and saves immediately, before the chest has switched to its new page.
TEST_F(MapSaves, ApplyAPendingPageChangeAfterLoading) {
    EventPage open = Person();
    open.graphic = "Open.png";
    open.start.conditions = {{V + 7, Compare::Equal, 1}};
    open.direction = 8;
    BuildMap({"@abcd"}, {{Person(), open}, {Person()}, {Person(StartCondition::Auto)}, {open}});
    FindEvent(1).graphic = "Other.png";
    FindEvent(2).Erase(0);
    RunMapFrame();
    Run({Line(0, Code::Set, {V + 7, 1})});
    EXPECT_EQ(FindEvent(0).graphic, "Someone.png");
    ASSERT_TRUE(Load(Save(game.state)));
    RunMapFrame();
    EXPECT_EQ(FindEvent(0).graphic, "Open.png");
    EXPECT_EQ(FindEvent(0).direction, 8);
    EXPECT_EQ(FindEvent(3).direction, 8) << "it had no active page";
    EXPECT_EQ(FindEvent(1).graphic, "Other.png");
    EXPECT_EQ(TakeTriggeredEvents(), "") << "the automatic event was erased";
}

// The ghost has left its initial position, and the hero is now standing there.
TEST_F(MapSaves, IgnoreTheInitialPositionsInTheMapFile) {
    EventPage ghost = Person(StartCondition::EventTouch), open = Person();
    ghost.route.options |= MoveRoute::Through;
    open.start.conditions = {{9100000, Compare::Equal, 4}};  // x of the ghost
    BuildMap({"@a...", "b...."}, {{ghost}, {Person(), open}});
    FindEvent(0).MoveTo(game, 4, 0, Character::Cells);
    Hero().MoveTo(game, 1, 0, Character::Cells);
    RunMapFrame();
    ASSERT_EQ(FindEvent(1).page, 1);
    FindEvent(1).graphic = "Other.png";
    ASSERT_TRUE(Load(Save(game.state)));
    RunMapFrame();
    EXPECT_EQ(TakeTriggeredEvents(), "");
    EXPECT_EQ(FindEvent(1).graphic, "Other.png") << "its page has not changed";
}

TEST_F(MapSaves, KeepScriptChangesToCharacters) {
    EventPage talker = Person();
    talker.commands = List({Line(0, Code::Wait, {100})});
    BuildMap({"@abc"}, {{talker}});
    Run({Line(0, Code::SetCharacter, {0, 13, 1}), Line(0, Code::SetCharacter, {1, 5, 2}),
         Line(0, Code::SetCharacter, {1, 6, 0}), Line(0, Code::SetCharacter, {-2, 11, 1}),
         Line(0, Code::EraseEvent, {2, 60})});
    RunMapFrames(3);
    Hero().Face(6);
    Confirm();
    RestartScripts(game);
    game.now.scripts->main.RunFrame(game);
    EXPECT_EQ(FindEvent(0).direction, 4);
    ASSERT_TRUE(Load(Save(game.state)));
    EXPECT_EQ(FindEvent(0).direction, 2) << "it had only turned temporarily to face the hero";
    RunMapFrames(100);
    EXPECT_TRUE(FindEvent(0).hidden);
    EXPECT_EQ(FindEvent(1).pattern, 2);
    EXPECT_TRUE(Hero().tall);
    EXPECT_EQ(FindEvent(2).page, -1) << "it was fading out";
}

// Older saves have empty blocks where newer ones store additional fields.
TEST_F(MapSaves, OlderSavesTakeMissingFieldsFromThePage) {
    EventPage guard = Person();
    guard.route.options |= MoveRoute::Tall;
    guard.shadow = 3;
    guard.pattern = 2;
    BuildMap({"@a"}, {{guard}});
    map.x.scrollRemaining = 77;
    auto bytes = Save(game.state);
    // Find the guard's block and the map's block by their first values. Each block is preceded by its count.
    for (const std::vector<int>& first : {std::vector{2, 0, 1, 3}, {0, 77}}) {
        const auto found = std::ranges::search(
            bytes, std::span(reinterpret_cast<const uint8_t*>(first.data()), first.size() * sizeof(int)));
        ASSERT_FALSE(found.empty());
        const auto count = found.begin() - 4;
        const auto size = 4 * platform::ReadLittleEndian<ptrdiff_t>(&*count, 4);
        std::fill(count, found.begin(), 0);
        bytes.erase(found.begin(), found.begin() + size);
    }
    ASSERT_TRUE(Load(bytes));
    EXPECT_EQ(map.x.scrollRemaining, 0);
    EXPECT_TRUE(FindEvent(0).tall);
    EXPECT_EQ(FindEvent(0).shadow, 3);
    EXPECT_EQ(FindEvent(0).restPattern, 2);
    EXPECT_EQ(FindEvent(0).drawnX, 128) << "the guard is drawn at its own position";
}

// Saves while the hero is jumping and the view is following, scrolling and shaking.
TEST_F(MapSaves, ResumeInTheMiddleOfAMove) {
    game.run.start.screenWidth = game.run.start.screenHeight = 64;
    BuildMap({"@.........", "..........", "..........", ".........."});
    Run({Line(0, Code::Shake, {2, 1, 1, 100000}), Line(0, Code::Scroll, {0, 0, 2, 1})});
    Hero().Jump(game, 12, 0);
    RunMapFrames(3);
    const auto bytes = Save(game.state);
    const auto snapshot = [&] {
        return std::array{Hero().drawnX, Hero().jumpFramesLeft, map.x.viewPosition, map.y.viewPosition,
                          map.y.shakeRemaining};
    };
    RunMapFrames(4);
    const auto inTheAir = snapshot();
    RunMapFrames(60);
    const auto landed = snapshot();
    EXPECT_NE(inTheAir, landed);
    EXPECT_GT(landed[2], 0);
    EXPECT_GT(landed[3], 0);
    ASSERT_TRUE(Load(bytes));
    RunMapFrames(4);
    EXPECT_EQ(snapshot(), inTheAir);
    RunMapFrames(60);
    EXPECT_EQ(snapshot(), landed);
}

// With system variable 50 the hero's position is several steps ahead of where they are drawn.
TEST_F(MapSaves, KeepTheHeroInViewDuringARouteThatStartsAtOnce) {
    game.run.start.screenWidth = game.run.start.screenHeight = 64;
    BuildMap({"@........."});
    game.state.system.immediateMoveRoute = true;
    const std::vector<MoveCommand> steps(12, {RouteCode::StepRight, {}, {}});
    Hero().ForceRoute(game, std::make_shared<const MoveRoute>(MoveRoute{.commands = steps}));
    RunMapFrames(12);
    game.state.system.immediateMoveRoute = false;  // a script may reset it once the route has started
    const auto bytes = Save(game.state);
    RunMapFrames(200);
    const int viewPosition = map.x.viewPosition;
    ASSERT_TRUE(Load(bytes));
    RunMapFrames(200);
    EXPECT_EQ(map.x.viewPosition, viewPosition);
}

// The followers repeat a step one frame after the hero, and a script may save in between.
TEST_F(MapSaves, KeepTheFollowersPendingStep) {
    BuildMap({"@....", "....."});
    Hero().inUnison = true;
    RunMapFrame(6);
    ASSERT_TRUE(Load(Save(game.state)));
    RunMapFrames(30);
    EXPECT_EQ(PositionOf(Hero()), (Point{1, 0}));
    EXPECT_EQ(PositionOf(Hero().followers[0]), (Point{1, 0}));
}

TEST_F(MapSaves, CanOmitTheTiles) {
    BuildMap({"@..#", "...."});
    map.SetTiles(0, {0, 0, 4, 2}, Counter, false);
    const size_t sizeWithTiles = Save(game.state).size();
    map.tilesSaved = false;
    const auto bytes = Save(game.state);
    EXPECT_EQ(bytes.size(), sizeWithTiles - 3 * 8 * 4 + 4);
    ASSERT_TRUE(Load(bytes));
    EXPECT_EQ(map.GetTile(0, 3, 0), Wall) << "the tiles are reloaded from the map file";
}

// The map was edited after the save: events were removed and added, and it is larger.
TEST_F(MapSaves, CanBeLoadedAfterTheMapWasEdited) {
    BuildMap({"@abc"});
    FindEvent(2).graphic = "Other.png";
    map.tilesSaved = false;
    const auto bytes = Save(game.state);
    BuildMap({"@a.cd", "....."});
    ASSERT_TRUE(Load(bytes));
    EXPECT_EQ(reports.size(), 1u);
    EXPECT_EQ(game.state.people->events.size(), 4u);
    EXPECT_EQ(FindEvent(2).graphic, "Other.png");
    EXPECT_EQ(FindEvent(3).graphic, "Someone.png");
    EXPECT_EQ(map.x.cells, 5);
    RunMapFrames(3);
    Put(V + 1, 9);
    Run({Line(0, Code::Query, {V + 1, 30, 1}), Line(0, Code::CallPage, {1, 1})});
    EXPECT_EQ(Get(V + 1), 0) << "a removed event has no pages";
    EXPECT_EQ(reports.size(), 2u);

    BuildMap({"@a"});
    map.tilesSaved = true;
    const auto small = Save(game.state);
    BuildMap({"@a..b", "....c"});
    reports.clear();
    ASSERT_TRUE(Load(small));
    EXPECT_EQ(map.x.cells, 2) << "the saved size applies until the hero enters the map again";
    RunMapFrames(3);
    EXPECT_TRUE(reports.empty()) << "events outside the saved size cause no errors";
}

}  // namespace
}  // namespace varn
