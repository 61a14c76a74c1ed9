// Tests of scripts in a small but complete game, with maps, a hero and events.
#include <gmock/gmock.h>

#include <filesystem>

#include "game/data/files.h"
#include "game/play/begin.h"
#include "game/play/frame.h"
#include "game/play/map/map_change.h"
#include "game/play/map/people.h"
#include "game/play/saves.h"
#include "game/play/scripts/character_fields.h"
#include "game/play/scripts/command_table.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/images.h"
#include "game/presentation/pictures.h"
#include "game/presentation/screen_effects.h"
#include "library/graphics/screens.h"
#include "library/image/image_file.h"
#include "library/library.h"
#include "platform/files.h"
#include "platform/system.h"
#include "platform/window.h"
#include "tests/game/play/scripts/script_world.h"
#include "tests/support/media.h"
#include "tests/support/screen.h"

namespace varn {
namespace {

using testing::HasSubstr;

// Maps 0 to 2 are each 20 x 15 cells of open ground.
class World : public ScriptWorld {
protected:
    World() {
        game.run.start.dataFolder = folder.path + "/";
        data.tileSets = {std::make_shared<const TileSet>()};
        constexpr int nothingPlays = -2;
        DataTable& maps = game.now.system.Edit(sys::Maps);
        maps.fields = AssignFieldIndices({{"File", true}, {"Music"}, {"Ambience"}, {"Loops"}});
        for (const char* file : {"0.map", "1.map", "2.map"}) {
            maps.entries.push_back({"", {nothingPlays, nothingPlays, 0}, {file}});
            SaveRecord(game.run.start.dataFolder + file, 'M', MapData{.name = file});
        }
        Database& changeable = game.state.changeable;
        changeable.kind = Database::Changeable;
        changeable.tables.resize(1);
        data.databases = {std::make_shared<const Database>(game.now.user), std::make_shared<const Database>(changeable),
                          std::make_shared<const Database>(game.now.system)};
        game.state.people->hero = Player(data.basic);
        RestartScripts(game);
        Enter(1, 6, 5);
    }

    static EventPage Page(uint8_t trigger, std::vector<EventCommand> commands, std::vector<Condition> conditions = {}) {
        EventPage page{.graphic = "someone.png", .start = {trigger, std::move(conditions)}};
        page.route.kind = MoveRoute::Stationary;
        page.commands = List(std::move(commands));
        return page;
    }
    // Sets the events of map 1 from their pages. They are placed on every second cell from (5, 5) downwards.
    void PutEvents(std::vector<std::vector<EventPage>> events) {
        MapData map{.name = "1.map"};
        for (int id = 0; id < int(events.size()); ++id)
            map.events.push_back(std::make_shared<const MapEvent>(
                MapEvent{.id = id, .name = "event", .x = 5, .y = 5 + id * 2, .pages = std::move(events[size_t(id)])}));
        ASSERT_TRUE(SaveRecord(game.run.start.dataFolder + "1.map", 'M', map));
        Enter(2, 6, 5);
        Enter(1, 6, 5);
    }
    void Enter(int map, int x, int y) {
        game.now.transfer = {.map = map, .x = x * 2, .y = y * 2};
        ChangeMap(game);
    }

    void RunGameFrames(int frames = 1) {
        SavedGame& state = game.state;
        for (; frames > 0; --frames) {
            game.now.commandsRun = 0;
            state.people->Update(game);
            state.people->hero.UpdateMovement(game);
            game.now.scripts->main.RunFrame(game);
            for (ParallelCommonEvent& parallel : game.now.scripts->parallel) parallel.RunFrame(game);
            state.people->hero.UpdateInput(game);
            if (game.now.transfer) ChangeMap(game);
            game.input.confirm = {};
        }
    }
    void Speak() {  // talks to the event on the hero's left
        game.state.people->hero.direction = 4;
        game.input.confirm.pressed = true;
        RunGameFrames(2);
    }
    // Runs the commands for one frame as map event 0 of map 1.
    void RunAsEvent(std::vector<EventCommand> commands) {
        interpreter.Start(game, List(std::move(commands)), 1, 0);
        RunFrames(1);
    }
    Event& FindEvent(int id) { return *game.state.people->FindEvent(id); }

    support::TemporaryFolder folder;
};

TEST_F(World, AnEventFacesTheHeroWhileTalkingAndThenTurnsBack) {
    PutEvents({{Page(StartCondition::ConfirmKey, {Line(0, Code::Set, {V + 1, 9190006}), Line(0, Code::Wait, {2})})}});
    Speak();
    EXPECT_EQ(Get(V + 1), 6);
    EXPECT_EQ(FindEvent(0).direction, 6);
    EXPECT_TRUE(game.now.scripts->main.Running());
    RunGameFrames(3);
    EXPECT_EQ(FindEvent(0).direction, 2);
    EXPECT_FALSE(game.now.scripts->main.Running());
}

TEST_F(World, AfterATransferThisEventIsGoneButItsScriptContinues) {
    EventCommand route = Line(0, Code::Route, {-1});
    route.route.emplace();
    PutEvents(
        {{Page(StartCondition::ConfirmKey,
               {Line(0, Code::Set, {1100003, 7}), Line(0, Code::Transfer, {2, 3, 4}), Line(0, Code::Query, {V + 1, 14}),
                route, Line(0, Code::Set, {V + 2, 1100003}), Line(0, Code::Set, {V + 3, 9099980})})}});
    Speak();
    EXPECT_EQ(Get(V + 1), 0);
    RunGameFrames();
    EXPECT_EQ(Get(V + 1), 2);
    EXPECT_EQ(Get(V + 2), 7);  // its self variables are still accessible
    EXPECT_EQ(Get(V + 3), 3);
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_THAT(reports[0], HasSubstr(Localize("Can't find [this Event]'s ID event.")));
}

TEST_F(World, AnUnreadableMapLeavesTheHeroInPlace) {
    const library::Point position = {game.state.people->hero.x, game.state.people->hero.y};
    const auto goThere = [&] {
        reports.clear();
        Enter(2, 3, 4);
        EXPECT_EQ(reports.size(), 1u);
    };
    for (const char* content : {"", "an editor has written half of it"}) {
        SCOPED_TRACE(content);
        support::WriteText(folder / "2.map", content);
        goThere();
        EXPECT_EQ(game.state.map.id, 1);
        EXPECT_EQ((library::Point{game.state.people->hero.x, game.state.people->hero.y}), position);
        EXPECT_EQ(game.now.outcome, Outcome::Continue);
    }
    for (int i = 0; i < 5; ++i) Enter(2, 3, 4);  // as if an event kept retrying
    EXPECT_EQ(reports.size(), 2u);
    game.now.reports = {};
    game.state.map.id = -1;  // as at the start of a game
    goThere();
    EXPECT_EQ(game.now.outcome, Outcome::Quit);
}

TEST_F(World, AMapIsFoundByAFileNameThatAScriptSet) {
    std::filesystem::create_directory(folder / "Map");
    std::filesystem::rename(folder / "2.map", folder / "Map/Town.map");
    Run({Line(0, Code::DbSetText, {Database::System, sys::Maps, 2, 0}, {"", "", "", "Map\\Town.map"})});
    Enter(2, 3, 4);
    EXPECT_EQ(game.state.map.id, 2);
    EXPECT_TRUE(reports.empty());
}

TEST_F(World, PagesChangeWhenScriptsWriteVariables) {
    PutEvents({{Page(StartCondition::ConfirmKey, {}),
                Page(StartCondition::Parallel, {Line(0, Code::Set, {V + 2, 1, 1})}, {{V + 1, Compare::Equal, 1}})}});
    RunGameFrames();
    EXPECT_EQ(FindEvent(0).page, 0);
    RunAsEvent({Line(0, Code::Set, {V + 1, 1})});  // written by a compiled step
    RunGameFrames(3);
    EXPECT_EQ(FindEvent(0).page, 1);
    EXPECT_EQ(Get(V + 2), 3);                                   // once a frame
    RunAsEvent({Line(0, Code::CopyRange, {V + 1, 1, V + 9})});  // written by a command
    RunGameFrames(2);
    EXPECT_EQ(FindEvent(0).page, 0);
    EXPECT_EQ(Get(V + 2), 3);
}

TEST_F(World, AnEndlessParallelEventDoesNotBlockOtherEvents) {
    PutEvents({{Page(StartCondition::Auto, {Line(0, Code::Message, {}, {"Hello"})})},
               {Page(StartCondition::Parallel,
                     {Line(0, Code::Loop), Line(1, Code::Set, {V + 1, 1, 1}), Line(0, Code::End)})}});
    RunGameFrames(2);
    EXPECT_EQ(game.now.dialogue.message.text, "Hello");
    EXPECT_GT(Get(V + 1), 1000000);
    EXPECT_FALSE(reports.empty());
}

TEST_F(World, AutomaticCommonAndMapEventsTakeTurns) {
    data.commonEvents[1].start.trigger = StartCondition::Automatic;
    SetCommonEvent(1, {Line(0, Code::SetText, {S, 1}, {"c"}), Line(0, Code::Wait, {1})});
    PutEvents({{Page(StartCondition::Auto, {Line(0, Code::SetText, {S, 1}, {"0"}), Line(0, Code::Wait, {1})})},
               {Page(StartCondition::Auto, {Line(0, Code::SetText, {S, 1}, {"1"}), Line(0, Code::Wait, {1})})}});
    Variables(game).Put(S, "");
    RunGameFrames(7);
    EXPECT_THAT(GetText(S), HasSubstr("c01c01"));
}

TEST_F(World, AScriptThatDeactivatesItsOwnPageRunsOnce) {
    PutEvents({{Page(StartCondition::Auto,
                     {Line(0, Code::Wait, {1}), Line(0, Code::Set, {V + 2, 1, 1}), Line(0, Code::Set, {V + 1, 1}),
                      Line(0, Code::SetText, {S, 1}, {"x"})},
                     {{V + 1, Compare::Equal, 0}})}});
    RunGameFrames(6);
    EXPECT_EQ(Get(V + 2), 1);
    EXPECT_FALSE(game.now.scripts->main.Running());
}

TEST_F(World, AScriptThatErasesItsOwnEventRunsOnce) {
    for (const int frames : {0, 10}) {  // duration of the fade
        PutEvents({{Page(StartCondition::Auto,
                         {Line(0, Code::Set, {V + 1, 1, 1}), Line(0, Code::EraseEvent, {-1, frames})})}});
        Put(V + 1, 0);
        RunGameFrames(20);
        EXPECT_EQ(Get(V + 1), 1) << frames;
        EXPECT_TRUE(FindEvent(0).erased) << frames;
    }
}

// The low four bits of a common event's trigger byte hold the kind of trigger.
TEST_F(World, CommonEventTriggersIgnoreTheHighBits) {
    const uint8_t kinds[] = {0x10 | StartCondition::OnlyCalled, 0x20 | StartCondition::ParallelAlways,
                             0x10 | StartCondition::ParallelWhile};
    for (int id = 0; id < 3; ++id) {
        data.commonEvents[size_t(id)].start = {kinds[id], {{V + 9, Compare::Equal, 1}}};
        SetCommonEvent(id, {Line(0, Code::Set, {V + 1 + id, 1, 1})});
    }
    RestartScripts(game);
    RunGameFrames(2);
    EXPECT_EQ(Get(V + 1) * 100 + Get(V + 2) * 10 + Get(V + 3), 20);
}

// A huge range or a long loop must not exhaust memory or hang the game.
TEST_F(World, ScriptResourcesAreLimited) {
    constexpr int maxInt = std::numeric_limits<int>::max(), minInt = std::numeric_limits<int>::min();
    const struct {
        const char* what;
        std::vector<EventCommand> commands;
    } cases[] = {
        {"pictures", {Line(0, Code::Picture, {1, V + 8}, {"<SQUARE>"})}},
        {"copies of a picture",
         {Line(0, Code::Picture, {1}, {"<SQUARE>"}), Line(0, Code::PictureEffect, {2, V + 8, 15, 1})}},
        {"delayed commands",
         {Line(0, Code::Loop, {1100}), Line(1, Code::ErasePicture, {1, Keep, 0, 999999}), Line(0, Code::End)}},
        {"reserved events", {Line(0, Code::Loop, {10100}), Line(1, Code::Reserve, {1}), Line(0, Code::End)}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        reports.clear();
        Put(V + 8, maxInt);
        RunAsEvent(c.commands);
        EXPECT_FALSE(reports.empty());
        EXPECT_LE(game.state.pictures->pictures.size(), 1u);
        EXPECT_FALSE(interpreter.Running());
    }
    EXPECT_EQ(game.now.scripts->reserved.size(), 10000u);
    EXPECT_EQ(game.state.pictures->pictures[0].delayed.size(), 1000u);
    game.run.start.testPlay = false;
    RunAsEvent({Line(0, Code::Fill, {minInt, V + 8, 1}),
                Line(0, Code::Set, {V + 1, 1})});  // invalid writes, which are not reported
    EXPECT_EQ(Get(V + 1), 1);
}

TEST_F(World, CalledPagesRunAsTheirOwnEvent) {
    PutEvents({{Page(StartCondition::ConfirmKey, {})},
               {Page(StartCondition::ConfirmKey, {Line(0, Code::Set, {1100001, 5})}),
                Page(StartCondition::ConfirmKey, {Line(0, Code::Set, {1100002, 6})})}});
    RunAsEvent({Line(0, Code::CallPage, {1, 1}), Line(0, Code::CallPage, {1}), Line(0, Code::Set, {V + 1, 1})});
    EXPECT_EQ(Get(1000011) * 10 + Get(1000012), 56);
    EXPECT_EQ(Get(V + 1), 1);
    RunAsEvent({Line(0, Code::CallPage, {1, 3}), Line(0, Code::CallPage, {7})});
    EXPECT_EQ(reports.size(), 2u);
}

TEST_F(World, PositionsStayOnALoopingMapDuringAStepAcrossItsEdge) {
    Enter(1, 0, 0);
    game.state.map.x.loops = game.state.map.y.loops = true;
    Player& hero = game.state.people->hero;
    hero.stepLength = 2;
    hero.through = true;
    ASSERT_TRUE(hero.Step(game, 7));
    EXPECT_THAT((std::array{Get(9099980), Get(9099981), Get(9099982), Get(9099983)}),
                testing::ElementsAre(19, 14, 38, 28));
    Enter(1, 19, 14);
    ASSERT_TRUE(hero.Step(game, 3));
    Put(9099980, 4);
    EXPECT_EQ(std::pair(Get(9099980), Get(9099981)), std::pair(4, 0)) << "writing x keeps y";
    EXPECT_TRUE(reports.empty());
}

TEST_F(World, CharactersAreReadAndWrittenByTheirFields) {
    PutEvents({{Page(StartCondition::ConfirmKey, {})}});
    const struct {
        VariableId field;
        int before, written, after;
    } cases[] = {
        {9099980, 6, 9, 9}, {9099983, 10, 7, 7},                        // the hero: x in cells, y in half tiles
        {9100000, 5, 2, 2}, {9100004, 0, 12, 12}, {9100005, -1, 3, 3},  // event 0: x, height, shadow
        {9099986, 2, 8, 8}, {9099985, 0, 4, 4},   {9099973, 10, 8, 8}   // direction; shadow; a follower's y
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.field);
        EXPECT_EQ(Get(c.field), c.before);
        Put(c.field, c.written);
        EXPECT_EQ(Get(c.field), c.after);
    }
    Variables(game).Put(9099987, "hero.png");
    EXPECT_EQ(GetText(system_id::HeroImage), "hero.png");
    EXPECT_TRUE(reports.empty());
    Get(9100010);  // no such event
    RunAsEvent({Line(0, Code::SetCharacter, {7, 0, 3})});
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_THAT(reports[0], HasSubstr("no character 1 on"));
    EXPECT_THAT(reports[1], HasSubstr("no character 7 on"));

    // In a route, "this event" is the character that follows the route.
    EventCommand route = Line(0, Code::Route, {-2});
    route.route.emplace().commands = {{.code = RouteCode::SetVariable, .args = {V + 1, 9190006}}};
    RunAsEvent({route});
    EXPECT_EQ(Get(V + 1), 8);
}

TEST_F(World, ThePartyIsAListOfImages) {
    const auto party = [&] {
        std::string images;
        for (int i = 0; i < 6; ++i) images += GetText(system_id::HeroImage + i) + ",";
        return images;
    };
    const struct {
        std::vector<int> what;  // what, member, other
        const char* image;
        const char* party;
    } cases[] = {
        {{3}, "a", "a,,,,,,"},       {{3}, "b", "a,b,,,,,"},      {{3}, "c", "a,b,c,,,,"},
        {{2, 2}, "d", "a,d,b,c,,,"}, {{0, 1}, "", "d,b,c,,,,"},   {{1, 3}, "e", "d,b,e,,,,"},
        {{4}, "b", "d,e,,,,,"},      {{5, 1, 2}, "", "e,d,,,,,"}, {{4}, "x", "e,d,,,,,"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.what) + c.image);
        RunAsEvent({Line(0, Code::Party, c.what, {c.image})});
        EXPECT_EQ(party(), c.party);
    }
    RunAsEvent({Line(0, Code::Query, {V + 1, 77}), Line(0, Code::Query, {V + 2, 78}, {"d"})});
    EXPECT_EQ(Get(V + 1) * 10 + Get(V + 2), 22);
    EXPECT_TRUE(reports.empty());
    RunAsEvent({Line(0, Code::Party, {0, 0}), Line(0, Code::Party, {0, 7})});
    EXPECT_EQ(reports.size(), 2u);
}

TEST_F(World, QueriesReturnTheStateOfTheWorld) {
    PutEvents({{Page(StartCondition::ConfirmKey, {})}, {Page(StartCondition::ConfirmKey, {})}});
    RunAsEvent({Line(0, Code::SetTiles, {1, 3, 4, 7, 2})});
    game.state.map.tileFlags.resize(100);
    game.state.map.tileFlags[TileSet::BaseTiles + 7] = TileSet::AllClosed;
    const struct {
        std::vector<int> what;  // what, a, b, c
        int answer;
    } cases[] = {
        {{4, 7, 8, 1}, 7},
        {{4, 10, 8, 1}, MapData::EmptyCell},
        {{5, 6, 8, 1}, TileSet::AllClosed},
        {{2, 2, 2}, 1},
        {{2, 6, 7}, 0},
        {{1, 8, 10}, 1},
        {{1, 9, 10}, 0},
        {{1, 10, 10}, 0},
        {{3, 10, 10}, 0},
        {{3, 2, 2}, -1},
        {{110, 6, 8, 1}, 20},
        {{12}, 20},
        {{13}, 15},
        {{14}, 1},
        {{15}, 2},
        {{17, 5, 8}, 1},
        {{17, 6, 8}, 0},
        {{30, 0}, 1},
        {{34, 0, 1}, 4},
        {{35, 0, 1}, 2},
        {{35, 0, -2}, 6},
        {{36, 1}, 1},
        {{36, 2}, 0},
        {{42}, 0},
        {{44, 5}, 5},
        {{50}, -1},
        {{73}, 3},
        {{75, 1}, 20},
        {{77}, 1},
        {{78}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.what));
        std::vector<int> args = {V + 1};
        args.insert(args.end(), c.what.begin(), c.what.end());
        RunAsEvent({Line(0, Code::Query, args)});
        EXPECT_EQ(Get(V + 1), c.answer);
    }
    EXPECT_TRUE(reports.empty());
    RunAsEvent({Line(0, Code::Query, {V + 1, 4, 47, 8, 1}), Line(0, Code::Query, {V + 1, 4, -33, 8, 1})});
    EXPECT_EQ(Get(V + 1), 7);  // coordinates wrap around
    EXPECT_EQ(reports.size(), 1u);
    RunAsEvent({Line(0, Code::EraseEvent, {0})});
    RunGameFrames(2);
    RunAsEvent({Line(0, Code::Query, {V + 1, 3, 10, 10})});
    EXPECT_EQ(Get(V + 1), -1);  // erased
}

TEST_F(World, AShakeIsAwaitedAtAnyFrameRate) {
    for (const int step : {1, 2}) {
        game.run.start.frameStep = step;
        RunAsEvent({Line(0, Code::Shake, {1, 1, 1, 20, 1})});
        for (int frame = 0; frame < 100 && interpreter.Running(); ++frame) RunGameFrames(), RunFrames(1);
        EXPECT_EQ(game.state.map.x.shakeRemaining, 1) << step;
    }
}

TEST_F(World, PicturesAreMovedQueriedAndErasedByNumber) {
    const auto property = [](VariableId to, int picture, int property) {
        return Line(0, Code::Query, {to, 40, picture, 0, property});
    };
    interpreter.Start(
        game,
        List({Line(0, Code::Picture, {5, 7, 1, 30, 20, 100, 50}, {"<SQUARE>"}), Line(0, Code::Query, {V + 1, 42}),
              property(V + 2, 6, 0), property(V + 3, 6, 2),
              Line(0, Code::MovePicture, {6, Keep, 40, 0, Keep, 128, 15, 10, Keep, Keep, Keep, 0, Keep, 0, 0, 0, 1}),
              Line(0, Code::WaitUntil, {1, 5, 7}), property(V + 4, 6, 0), property(V + 5, 6, 5),
              Line(0, Code::MovePicture, {6, Keep, 0, 0, Keep, Keep, 15, 10}), Line(0, Code::WaitUntil, {1}),
              Line(0, Code::ErasePicture, {5, 6}), Line(0, Code::Query, {V + 6, 42}),
              Line(0, Code::Query, {V + 7, 44, 5}), Line(0, Code::Query, {V + 8, 41, 6})}),
        1, 0);
    int frames = 0;
    for (; interpreter.Running() && frames < 100; ++frames) {
        interpreter.RunFrame(game);
        game.state.pictures->UpdateAll(game);
    }
    EXPECT_NEAR(frames, 22, 2);
    const int expected[] = {3, 100, 30, 140, 128, 1, 5, 0};
    for (int i = 0; i < 8; ++i) EXPECT_EQ(Get(V + 1 + i), expected[i]) << i;
    EXPECT_TRUE(reports.empty());
}

TEST_F(World, ShowSetsEachZoomSeparatelyButMoveNeedsBoth) {
    const auto show = [](int zoomX, int zoomY) {
        return Line(0, Code::Picture, {1, Keep, 1, 30, 20, 0, 0, 1, 255, 0, 0, zoomX, zoomY}, {"<SQUARE>"});
    };
    const struct {
        EventCommand command;
        int zoomX, zoomY;
    } steps[] = {{show(200, 300), 200, 300},
                 {show(Keep, 50), 200, 50},
                 {show(70, Keep), 70, 50},
                 {Line(0, Code::MovePicture, {1, Keep, 0, 0, Keep, Keep, 15, 0, 150, Keep}), 70, 50}};
    for (const auto& [command, zoomX, zoomY] : steps) {
        Run({command, Line(0, Code::Query, {V + 1, 40, 1, 0, 11}), Line(0, Code::Query, {V + 2, 40, 1, 0, 12})});
        EXPECT_EQ(std::pair(Get(V + 1), Get(V + 2)), std::pair(zoomX, zoomY));
    }
}

class MovieWorld : public World {
protected:
    void SetUp() override {
        platform::UseHiddenDisplay();
        library::SelectRenderer(library::Renderer::Software);
        ASSERT_TRUE(library::StartLibrary());
    }
    void TearDown() override {
        game.state.pictures = {};
        game.images = {};
        library::EndLibrary();
        platform::UseHiddenDisplay(false);
    }
};

TEST_F(MovieWorld, ScriptsWaitForTheMovieThatTheyShow) {
    for (const char* file : {"Clip.ogv", "Clip.mkv"}) {
        SCOPED_TRACE(file);
        support::RunFfmpeg("-f lavfi -i testsrc=s=32x16:r=25:d=0.2 -c:v libtheora " + folder / file);
        Put(V + 1, -1);
        Run({Line(0, Code::Picture, {1, Keep, 0, 1, 1, 0, 0}, {file}), Line(0, Code::WaitUntil, {8, 1}),
             Line(0, Code::Query, {V + 1, 40, 1, 0, 21}), Line(0, Code::ErasePicture, {1})});
        EXPECT_TRUE(support::Eventually([&] {
            game.state.pictures->UpdateAll(game);
            RunFrames(1);
            return !interpreter.Running();
        }));
        EXPECT_GE(Get(V + 1), 160) << "the position of the last frame, in ms";
    }
    EXPECT_TRUE(reports.empty());
}

// Runs complete frames, updating and drawing them as the program does.
class WholeFrames : public MovieWorld {
protected:
    void TearDown() override {
        game.now = {};
        MovieWorld::TearDown();
    }

    void Play(int frames) {
        for (; frames > 0 && PlayFrame(game) == Outcome::Continue; --frames) DrawFrame(game);
    }
    // Transfers the hero to map 1, where a parallel event runs these commands once and then deactivates itself.
    void Arrive(std::vector<EventCommand> commands) {
        commands.push_back(Line(0, Code::Set, {1100000, 1}));
        Put(1000000, 1);
        PutEvents({{Page(StartCondition::Parallel, std::move(commands), {{1100000, Compare::Equal, 0}})}});
        Put(1000000, 0);
        Enter(2, 15, 12);
        game.now.transfer = {.map = 1, .x = 12, .y = 10};
        Play(5);
    }
    int ReadSaved(VariableId id) {
        SavedGame* save = FindSave(game, 1, "Save/SaveData");
        return save ? Variables(game, *save).Number(id) : -1;
    }

    const TemporaryGameFolder gameFolder;
};

TEST_F(WholeFrames, ATransferOutlivesItsScript) {
    const auto transferOnce = [](int variable, int map, int flags) {
        return std::vector{Page(StartCondition::Parallel,
                                {Line(0, Code::Set, {variable, 0}), Line(0, Code::Transfer, {map, 3, 4, flags})},
                                {{variable, Compare::Equal, 1}})};
    };
    const struct {
        const char* what;
        std::vector<std::vector<EventPage>> events;
    } cases[] = {
        {"without a transition", {transferOnce(V + 1, 2, 0)}},
        {"with the transition", {transferOnce(V + 1, 2, 2)}},
        {"the last transfer wins and ends the transition of the first",
         {transferOnce(V + 1, 0, 2), transferOnce(V + 2, 2, 0)}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        PutEvents(c.events);
        Run({Line(0, Code::Fill, {V + 1, int(c.events.size()), 1})});  // activates their pages
        Play(30);
        EXPECT_EQ(game.state.map.id, 2);
        EXPECT_FALSE(game.now.screen.transition.held);
    }
}

// A parallel event may move the hero by `Transfer`, in every frame or in every other one.
TEST_F(WholeFrames, ATransferIsNotHeldUpOrUndoneByLaterOnes) {
    const auto transfer = [&](int map, int flags) {
        Put(V + 1, -1);
        const auto commands = List({Line(0, Code::Transfer, {map, 8, 8, flags}), Line(0, Code::Set, {V + 1, map})});
        game.now.scripts->main.Start(game, commands, game.state.map.id, -1);
        Play(30);
        EXPECT_EQ(game.state.map.id, map);
        EXPECT_EQ(Get(V + 1), map) << "the script continues";
    };
    for (const int wait : {0, 1}) {
        PutEvents(
            {{Page(StartCondition::Parallel, {Line(0, Code::Transfer, {-1, 3, 4}), Line(0, Code::Wait, {wait})})}});
        for (const int delay : {0, 1}) {
            SCOPED_TRACE(testing::Message() << "wait " << wait << ", delay " << delay);
            Enter(2, 6, 5);
            transfer(1, 0);
            Play(delay);
            transfer(2, 2);  // with the transition
        }
    }
}

// An event at the destination sends the hero on, for example to the night version of a town.
TEST_F(WholeFrames, ATransferWaitsForTheTransitionThatReplacesItsOwn) {
    const EventCommand door = Line(0, Code::Transfer, {1, 8, 8, 2}), onward = Line(0, Code::Transfer, {0, 3, 4, 2});
    game.state.system.transitionWaits = true;
    for (const int delay : {0, 5}) {
        SCOPED_TRACE(delay);
        PutEvents(
            {{Page(StartCondition::Parallel, {Line(0, Code::Wait, {delay}), onward}, {{V + 1, Compare::Equal, 1}})}});
        Enter(2, 6, 5);
        const auto commands = List({Line(0, Code::Set, {V + 1, 1}), door, Line(0, Code::Set, {V + 1, 0})});
        game.now.scripts->main.Start(game, commands, 2, -1);
        Play(15);
        EXPECT_EQ(game.state.map.id, 0);
        EXPECT_EQ(Get(V + 1), 1);
        Play(20);
        EXPECT_EQ(Get(V + 1), 0);
    }
}

// After a transfer, the new map's parallel events first run after all other scripts of that frame.
TEST_F(WholeFrames, RequestsMadeOnArrivalCompleteBeforeTheScriptContinues) {
    Arrive({Line(0, Code::Transfer, {-1, 3, 4}), Line(0, Code::Set, {V + 1, 9099980})});
    EXPECT_EQ(Get(V + 1), 3);

    Run({Line(0, Code::Set, {V + 2, 77}), Line(0, Code::Save, {1})});
    // Load the save, or start a new game if that fails.
    Arrive({Line(0, Code::Load, {1}), Line(0, Code::Set, {V + 2, 0}), Line(0, Code::Save, {1})});
    EXPECT_EQ(Get(V + 2), 77);
    EXPECT_EQ(ReadSaved(V + 2), 77);
}

TEST_F(WholeFrames, SavesWrittenOnArrivalAreComplete) {
    Arrive({Line(0, Code::Save, {1})});
    EXPECT_EQ(ReadSaved(9099970), 6) << "x of a follower";

    Arrive({Line(0, Code::WriteSave, {1, V + 1, 77}), Line(0, Code::Title)});
    ASSERT_EQ(game.now.outcome, Outcome::ReturnToTitle);
    BeginNewGame(game);
    EXPECT_EQ(ReadSaved(V + 1), 77);
}

TEST_F(WholeFrames, AHeldScreenIsReleasedWhenItsScriptIsInterrupted) {
    const EventCommand hold = Line(0, Code::HoldScreen), show = Line(0, Code::ShowScreen),
                       endPage = Line(0, Code::Set, {V + 1, 0}), wait = Line(0, Code::Wait, {2}),
                       leave = Line(0, Code::Transfer, {2, 3, 4});
    const struct {
        const char* what;
        std::vector<EventCommand> commands;
        bool staysHeld = false;
    } cases[] = {
        {"by a transfer", {hold, leave, show}},
        {"by its condition", {endPage, hold, show}},
        {"by erasing its event", {hold, Line(0, Code::EraseEvent), wait, show}},
        {"after its last command the screen is left to another script", {hold, leave}, true},
        {"the screen is held by another script now",
         {hold, show, Line(0, Code::Reserve, {0}), wait, endPage, wait},
         true},
    };
    SetCommonEvent(0, {hold});
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        game.now.screen.transition = {};
        game.state.system.transitionFrames = 0;
        Put(V + 1, 1);
        PutEvents({{Page(StartCondition::Parallel, c.commands, {{V + 1, Compare::Equal, 1}})}});
        Play(10);
        EXPECT_EQ(game.now.screen.transition.held, c.staysHeld);
    }
}

TEST_F(WholeFrames, AParallelEventWaitsForTheTransitionOfATransfer) {
    const EventCommand transfer = Line(0, Code::Transfer, {1, 3, 4, 2}), done = Line(0, Code::Set, {V + 1, 0});
    game.state.system.transitionWaits = true;
    for (const bool arrives : {false, true}) {
        SCOPED_TRACE(arrives ? "on arrival" : "its own transfer, within the map");
        PutEvents({{Page(StartCondition::Parallel, {arrives ? Line(0, Code::WaitUntil, {4}) : transfer, done},
                         {{V + 1, Compare::Equal, 1}})}});
        if (arrives) Enter(2, 6, 5);
        Run({Line(0, Code::Set, {V + 1, 1}), arrives ? transfer : Line(0, Code::Blank)});
        Play(10);
        EXPECT_EQ(Get(V + 1), 1);
        Play(20);
        EXPECT_EQ(Get(V + 1), 0);
    }
}

TEST_F(WholeFrames, TheKeyThatEndsAScriptDoesNotStartItAgain) {
    PutEvents({{Page(StartCondition::ConfirmKey, {Line(0, Code::Set, {V + 1, 1, 1}), Line(0, Code::WaitInput)})}});
    game.state.people->hero.direction = 4;
    for (const int starts : {1, 1, 2}) {
        game.input.confirm.pressed = true;
        Play(1);
        game.input.confirm = {};
        Play(2);
        EXPECT_EQ(Get(V + 1), starts);
    }
}

// With newer data, the next step begins before the confirm button is checked, so the hero has to stop first.
TEST_F(WholeFrames, WithOlderDataTheHeroCanActWhileWalking) {
    EventPage plate = Page(StartCondition::ConfirmKey, {Line(0, Code::Set, {V + 1, 1})});
    plate.graphic.clear();
    for (const bool older : {false, true}) {
        data.rules.scriptsFirst = older;
        PutEvents({{plate}});
        Enter(1, 3, 5);
        game.input.dir8 = 6;
        game.input.confirm.pressed = true;
        Play(60);
        EXPECT_GT(game.state.people->hero.x, 10) << "the hero has walked across the event";
        EXPECT_EQ(Get(V + 1), older);
    }
}

// Parallel events may ask for choices in every frame, with texts that are empty most of the time.
TEST_F(WholeFrames, AChoiceSurvivesRequestsWithoutLines) {
    const auto page = Page(StartCondition::Parallel, {Line(0, Code::Choices, {0}, {""}), Line(0, Code::End)});
    PutEvents({{page}, {page}, {page}});
    game.now.scripts->main.Start(
        game, List({Line(0, Code::Choices, {-1, 0, 1, V + 1}, {"a", "b"}), Line(0, Code::End)}), 1, -1);
    Play(20);
    game.input.confirm.pressed = true;
    Play(1);
    game.input.confirm = {};
    Play(3);
    EXPECT_EQ(Get(V + 1), 1);
}

TEST_F(WholeFrames, EveryLoadRequestedInAFrameIsTried) {
    Run({Line(0, Code::Set, {V + 1, 77}), Line(0, Code::Save, {1}), Line(0, Code::Set, {V + 1, 0})});
    data.commonEvents[0].start = {StartCondition::ParallelWhile, {{V + 1, Compare::Equal, 0}}};
    SetCommonEvent(0, {Line(0, Code::Load, {2}), Line(0, Code::Wait, {10})});  // there is no such save
    RestartScripts(game);
    game.now.scripts->main.Start(game, List({Line(0, Code::Load, {1}), Line(0, Code::Save, {1})}), 1, -1);
    Play(3);
    EXPECT_EQ(ReadSaved(V + 1), 77);
}

// A parallel event that keeps trying a missing save runs before the main script in every frame.
TEST_F(WholeFrames, ALoadIsNotHeldUpByOthersThatFail) {
    const std::vector tries(20, Line(0, Code::Load, {2}));
    PutEvents({{Page(StartCondition::Parallel, tries)}});
    Run({Line(0, Code::Set, {V + 1, 77}), Line(0, Code::Save, {1}), Line(0, Code::Set, {V + 1, 0})});
    game.now.scripts->main.Start(game, List({Line(0, Code::Load, {1})}), 1, -1);
    Play(3);
    EXPECT_EQ(Get(V + 1), 77);
}

TEST_F(WholeFrames, MissingImagesAreRetriedAfterALoad) {
    EXPECT_FALSE(LoadTexture(game, "Late.png"));
    ASSERT_TRUE(library::WritePNG(folder / "Late.png", library::MakeImage(2, 2, library::ARGB32), 1));
    Run({Line(0, Code::Save, {1}), Line(0, Code::Load, {1})});
    Play(1);
    EXPECT_TRUE(LoadTexture(game, "Late.png"));
}

// Relies on the sanitizer to detect overflows.
TEST_F(World, ExtremeValuesDoNotOverflow) {
    PutEvents({{Page(StartCondition::ConfirmKey, {})}});
    support::WriteText(folder / "tiles.txt", "1,2\n3,4");
    const std::string before = platform::ProgramPath();
    platform::SetProgramPath(folder / "varn");
    constexpr int maxInt = std::numeric_limits<int>::max(), minInt = std::numeric_limits<int>::min();
    Put(V + 1, maxInt);
    Put(V + 2, minInt);
    EventCommand route = Line(0, Code::Route, {0});
    route.route.emplace().commands = {{.code = RouteCode::StepTowardCell, .args = {V + 2, V + 1}}};
    RunAsEvent({route, Line(0, Code::Picture, {1, Keep, 1, 9, 9}, {"<SQUARE>"}),
                Line(0, Code::PictureEffect, {1, Keep, 3, V + 1, V + 1, 3, V + 1}),
                Line(0, Code::PictureEffect, {1, Keep, 7, 9, 9, V + 2, V + 1}),
                Line(0, Code::Filter, {1, V + 1, V + 2, 0, V + 2}), Line(0, Code::Scroll, {1, V + 2, V + 1, 8}),
                Line(0, Code::LoadTiles, {0, V + 1, V + 1}, {"tiles.txt"}),
                Line(0, Code::CharacterEffect, {0, 3, V + 2, V + 1, 4, V + 1}),
                Line(0, Code::CharacterEffect, {0, 5, 9, 9, 9, V + 1}), Line(0, Code::Set, {9100004, V + 2}),
                Line(0, Code::Query, {V + 3, 21, 0}), Line(0, Code::Query, {V + 3, 0, V + 1, V + 1})});
    for (int i = 0; i < 3; ++i) {
        RunGameFrames();
        game.state.pictures->UpdateAll(game);
        UpdateScreenEffects(game);
    }
    EXPECT_EQ(reports.size(), 1u);  // for a position outside the map
    platform::SetProgramPath(before);
}

// Performs each load as the frame loop does, after the frame's scripts have run.
TEST_F(World, LoadingRestoresTheSavedStateAndStopsRunningScripts) {
    const TemporaryGameFolder gameFolder;
    data.commonEvents[2].start.trigger = StartCondition::ParallelAlways;
    Put(V + 1, 5);
    Put(1000034, 6);
    Put(system_id::FrameSkip, 1);
    RunAsEvent({Line(0, Code::Save, {3, V + 2}), Line(0, Code::Set, {V + 1, 9}),
                Line(0, Code::ReadSave, {3, V + 1, V + 3}), Line(0, Code::WriteSave, {3, V + 4, 77}),
                Line(0, Code::ReadSave, {3, V + 4, V + 5}), Line(0, Code::ReadSave, {3, system_id::IsSavedGame, V + 6}),
                Line(0, Code::ReadSave, {4, system_id::IsSavedGame, V + 7}), Line(0, Code::Load, {3, 0, V + 8}),
                Line(0, Code::Set, {V + 9, 1})});
    const int expected[] = {9, 1, 5, 0, 77, 1, 0};
    for (int i = 0; i < 7; ++i) EXPECT_EQ(Get(V + 1 + i), expected[i]) << i;
    RunAsEvent(
        {Line(0, Code::ReadSave, {3, 1000034, V + 10}), Line(0, Code::ReadSave, {3, system_id::MapName, S + 1})});
    EXPECT_EQ(Get(V + 10), 6);  // a self variable of an event on the save's map
    EXPECT_EQ(GetText(S + 1), "1.map");
    // A save has no running event.
    RunAsEvent({Line(0, Code::ReadSave, {3, 1100004, V + 10}), Line(0, Code::WriteSave, {5, 1100004, 1}),
                Line(0, Code::ReadSave, {-1, S, S + 1})});
    EXPECT_EQ(Get(V + 10), 0);
    EXPECT_FALSE(platform::FileExists(gameFolder / "Save/SaveData05.sav"));
    EXPECT_TRUE(GetText(S + 1).starts_with("ERROR"));

    game.run.start.testPlay = false;
    LoadRequest request = std::exchange(game.now.loadRequests, {}).at(0);
    EXPECT_TRUE(LoadSaveFile(game, request.slot, request.name, LoadMode::Play));
    EXPECT_EQ(Get(V + 1), 5);
    EXPECT_EQ(Get(V + 4), 77);
    EXPECT_EQ(Get(system_id::FrameSkip), 1);  // the player's choice
    EXPECT_FALSE(game.now.scripts->main.Running());
    ASSERT_EQ(game.now.scripts->parallel.size(), 1u);  // restarted
    EXPECT_TRUE(game.now.scripts->parallel[0].interpreter);

    // If a load fails, the script continues.
    Put(V + 8, 1);
    RunAsEvent({Line(0, Code::Load, {4, 0, V + 8}), Line(0, Code::Set, {V + 9, 1})});
    request = std::exchange(game.now.loadRequests, {}).at(0);
    EXPECT_FALSE(LoadSaveFile(game, request.slot, request.name, LoadMode::Play));
    RunFrames(1);
    EXPECT_EQ(Get(V + 8) * 10 + Get(V + 9), 1);
}

// A map's parallel events run as soon as the hero arrives, separately from the other scripts of that frame.
TEST_F(World, SaveCommandsWorkInTheFirstFrameOfAMap) {
    const TemporaryGameFolder gameFolder;
    game.run.start.testPlay = false;
    const auto arrive = [&](int from, std::vector<EventCommand> commands) {
        PutEvents({{Page(StartCondition::Parallel, std::move(commands), {{V + 1, Compare::Equal, 1}})}});
        Enter(2, 6, 5);
        Put(V + 1, 1);
        game.state.map.id = from;
        game.now.transfer = {.map = 1};
        if (PlayFrame(game) == Outcome::Continue) PlayFrame(game);
    };
    for (const int from : {-1, 2}) {  // from the title screen, or from another map
        SCOPED_TRACE(from);
        Enter(2, 6, 5);
        Put(V + 2, 7);
        ASSERT_TRUE(WriteSaveFile(game, 3, "Save/SaveData"));
        Put(V + 2, 0);
        // Continue from the save, or create one if there is none.
        arrive(from, {Line(0, Code::Load, {3}), Line(0, Code::Set, {V + 1, 0}), Line(0, Code::Save, {3})});
        EXPECT_EQ(Get(V + 2), 7);

        arrive(from, {Line(0, Code::WriteSave, {3, V + 2, 8}), Line(0, Code::Title)});
        BeginNewGame(game);
        RunAsEvent({Line(0, Code::ReadSave, {3, V + 2, V + 3})});
        EXPECT_EQ(Get(V + 3), 8);
    }
}

TEST_F(World, SystemVariablesTakeEffectImmediately) {
    Put(system_id::MapScrollX, 5000);  // clamped to the map: 20 cells of 32 pixels exactly fill the screen
    EXPECT_EQ(Get(system_id::MapScrollX), 0);
    Put(system_id::FrameSkip, 9);
    EXPECT_EQ(Get(system_id::FrameSkip), 2);
    EXPECT_EQ(game.run.settings.frameSkip, 2);
    Put(system_id::HeroShadow, 3);
    EXPECT_EQ(Get(9099985), 3);
    EXPECT_EQ(Get(system_id::DownloadSecondsLeft), -1);  // without a download
    Variables(game).Put(system_id::PanoramaImage, "sky.png\n2\n0\n4");
    EXPECT_EQ(Get(system_id::PanoramaNumber), -2);
    Put(system_id::RuntimeVersion, 5);  // read-only
    EXPECT_EQ(Get(system_id::RuntimeVersion), 306);
    EXPECT_EQ(reports.size(), 1u);
    for (int frame = 0; frame < 9; ++frame) Put(system_id::ConfirmKeyCode, 5);  // invalid key: reported three times
    EXPECT_EQ(reports.size(), 4u);
    EXPECT_EQ(GetText(system_id::MapName), "1.map");
    Put(system_id::ChoicesX, std::numeric_limits<int>::min());  // clamped to a position far off screen
    EXPECT_EQ(Get(system_id::ChoicesX), -500000);

    // For the language, -1 means the game's initial language, and lower values mean Japanese.
    data.basic.settings[BasicInfo::Language] = 0;
    for (const auto& [characterSet, written, language] :
         {std::array{0, 1, 1}, {0, -1, 0}, {2, -1, 1}, {2, -2, 0}, {2, 9, 1}}) {
        data.basic.settings[BasicInfo::CharacterSet] = characterSet;
        Put(system_id::ShownLanguage, written);
        EXPECT_EQ(DisplayLanguage(), LanguageOf(language)) << characterSet << " " << written;
    }
}

}  // namespace
}  // namespace varn
