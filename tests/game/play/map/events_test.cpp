// Tests of event triggers, page selection, autonomous movement and the hero's followers.
#include "game/play/map/map_change.h"
#include "game/play/map/people.h"
#include "game/play/scripts/scripts.h"
#include "tests/game/play/map/map_world.h"

namespace varn {
namespace {

using Start = StartCondition;

class Events : public MapWorld {};

constexpr int Switch = V + 7;  // a variable used in page conditions
Start StartIf(uint8_t kind, int value) { return {kind, {{Switch, Compare::GreaterOrEqual, value}}}; }

EventPage PressurePlate(uint8_t trigger) {  // returns an invisible page that characters can walk over
    EventPage page = {.start = {trigger, {}}, .commands = List({Line(0, Code::Blank)})};
    page.route.options |= MoveRoute::Through;
    return page;
}

class Triggers : public MapWorld {
protected:
    static EventPage WithHitArea(EventPage page, int x, int y) {
        page.hitMarginX = uint8_t(x), page.hitMarginY = uint8_t(y);
        return page;
    }
};

TEST_F(Triggers, TheHeroTriggersEventsByConfirmKeyOrTouch) {
    const EventPage talker = Person(), touchEvent = Person(Start::HeroTouch), plate = PressurePlate(Start::HeroTouch);
    const struct {
        const char* what;
        Sketch rows;
        EventPage page;
        int direction;
        bool confirms;
        const char* started;
    } cases[] = {
        {"confirm while facing it", {"@a"}, talker, 6, true, "a"},
        {"confirm while facing away", {"@a"}, talker, 2, true, ""},
        {"no confirm key", {"@a"}, talker, 6, false, ""},
        {"confirm across a counter", {"@Ca"}, talker, 6, true, "a"},
        {"confirm across a wall", {"@#a"}, talker, 6, true, ""},
        {"confirm on top of it", {"@a"}, PressurePlate(Start::ConfirmKey), 6, true, "a"},
        {"bump into it", {"@a"}, touchEvent, 6, false, "a"},
        {"pass by", {"@..", "...", "..a"}, touchEvent, 6, false, ""},
        {"step onto a plate", {"@a"}, plate, 6, false, "a"},
        {"stop short of a plate", {"@..a"}, plate, 6, false, ""},
        {"bump into an event-touch event", {"@a"}, Person(Start::EventTouch), 6, false, "a"},
        {"an event with a wide hit area", {"@..a", "...."}, WithHitArea(touchEvent, 4, 0), 6, false, "a"},
        {"a parallel event is never triggered", {"@a"}, Person(Start::Parallel), 6, true, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BuildMap(c.rows, {{c.page}});
        for (int i = 0; i < 2; ++i) Walk(c.direction);
        Walk(0);
        if (c.confirms) Confirm();
        EXPECT_EQ(TakeTriggeredEvents(), c.started);
    }
}

// A script relocates the hero in the middle of a step, which must not count as arriving at the new position.
TEST_F(Triggers, PlacingTheHeroOnAnEventDoesNotTriggerIt) {
    BuildMap({"@..a"}, {{PressurePlate(Start::HeroTouch)}});
    RunMapFrames(3, 6);
    ASSERT_TRUE(Hero().IsMoving(game));
    Hero().MoveTo(game, 3, 0, Character::Cells);
    RunMapFrames(3);
    EXPECT_EQ(TakeTriggeredEvents(), "");
}

// The hero is at cell (0, 0) while the map is being opened.
TEST_F(Triggers, TheHerosPositionBeforeATransferTriggersNothing) {
    BuildMap({"a..@b"}, {{PressurePlate(Start::EventTouch)}, {Person(Start::Auto)}});
    ASSERT_TRUE(FindEvent(0).startRequested);
    game.now.transfer = {.map = 1, .x = 6, .y = 0};
    EXPECT_FALSE(ChangeMap(game));
    EXPECT_EQ(TakeTriggeredEvents(), "b");
}

TEST_F(Triggers, WholeStepsReachOnlyStraightAcrossCounters) {
    data.basic.settings[BasicInfo::WholeTileSteps] = 1;
    for (const auto& [rows, started] : {std::pair{Sketch{".@", ".C", ".a"}, "a"}, {Sketch{".@", "C.", ".a"}, ""}}) {
        BuildMap(rows);
        Confirm();
        EXPECT_EQ(TakeTriggeredEvents(), started);
    }
}

TEST_F(Triggers, NothingStartsWhileAScriptRuns) {
    BuildMap({"@a", ".."}, {{Person(Start::HeroTouch)}});
    game.now.scripts->main.Start(game, List({Line(0, Code::Wait, {100}), Line(0, Code::Blank)}), 1, 0);
    ASSERT_TRUE(game.now.scripts->main.Running());
    RunMapFrames(3, 6);
    Confirm();
    EXPECT_EQ(TakeTriggeredEvents(), "");
    EXPECT_EQ(Hero().direction, 2) << "the hero doesn't move either";
}

TEST_F(Triggers, EventsTriggerByWalkingIntoTheHero) {
    EventPage hunter = Person(Start::EventTouch);
    hunter.route = {.kind = MoveRoute::Custom,
                    .frequency = 0,
                    .flags = MoveRoute::Repeat,
                    .commands = {{RouteCode::StepLeft, {}, {}}}};
    BuildMap({"@..a"}, {{hunter}});
    RunMapFrames(8);
    EXPECT_EQ(TakeTriggeredEvents(), "");
    RunMapFrames(40);
    EXPECT_EQ(FindEvent(0).x, 2);
    EXPECT_EQ(TakeTriggeredEvents(), "a");

    // A step forced by a script doesn't trigger the event.
    FindEvent(0).ForceRoute(game,
                            std::make_shared<const MoveRoute>(MoveRoute{.commands = {{RouteCode::StepLeft, {}, {}}}}));
    FindEvent(0).moveKind = MoveRoute::Stationary;
    TakeTriggeredEvents();
    RunMapFrames(3);
    EXPECT_EQ(TakeTriggeredEvents(), "");
}

TEST_F(Triggers, DisabledDirectionsDoNotMoveTheHero) {
    BuildMap({"...", ".@.", "..."});
    game.input.allowed.hero[4] = false;  // down
    Walk(1);
    EXPECT_EQ(PositionOf(Hero()), (Point{1, 2}));
    game.input.allowed.hero[5] = false;  // left
    Walk(1);
    EXPECT_EQ(PositionOf(Hero()), (Point{1, 2}));
}

TEST_F(Events, PageConditionsCanReferToLaterEvents) {
    EventPage open = Person();
    open.graphic = "Open.png";
    open.start.conditions = {{9100010, Compare::Equal, 2}};  // x of the second event
    open.route.options |= MoveRoute::HalfTileLeft;
    BuildMap({"@ab"}, {{Person(), open}});
    EXPECT_EQ(FindEvent(0).graphic, "Open.png");
    EXPECT_EQ(FindEvent(0).x, 1);
    EXPECT_TRUE(reports.empty());
}

TEST_F(Events, UseTheLastPageWhoseConditionsHold) {
    EventPage first = Person(), second = Person(Start::HeroTouch), third = Person(Start::Auto);
    second.graphic = "Second.png", second.start = StartIf(Start::HeroTouch, 1), second.direction = 2;
    third.start = StartIf(Start::Auto, 2), third.direction = 4;
    BuildMap({"@.a"}, {{first, second, third}});
    EXPECT_EQ(FindEvent(0).page, 0);
    FindEvent(0).Face(6);
    Put(Switch, 1);
    RunMapFrame();
    EXPECT_EQ(FindEvent(0).page, 1);
    EXPECT_EQ(FindEvent(0).graphic, "Second.png");
    EXPECT_EQ(FindEvent(0).direction, 6) << "both pages start facing down, so the event keeps facing right";
    Put(Switch, 2);
    RunMapFrame();
    EXPECT_EQ(FindEvent(0).direction, 4);
    EXPECT_EQ(TakeTriggeredEvents(), "a") << "the page starts automatically";
    Put(Switch, 0);
    RunMapFrame();
    EXPECT_EQ(FindEvent(0).page, 0);
    EXPECT_EQ(TakeTriggeredEvents(), "");
}

TEST_F(Events, ThatAreErasedStayErased) {
    BuildMap({"@a"});
    FindEvent(0).Erase(10);
    RunMapFrames(5);
    EXPECT_EQ(FindEvent(0).opacity, 127);
    Walk(6);
    Confirm();
    EXPECT_EQ(TakeTriggeredEvents(), "");
    RunMapFrames(10);
    EXPECT_TRUE(FindEvent(0).erased);
    EXPECT_EQ(FindEvent(0).page, -1);
    game.state.people->refreshRequested = true;
    Walk(6);
    EXPECT_EQ(Hero().x, 1);
}

TEST_F(Events, ParallelScriptsRepeat) {
    EventPage clock = Person(Start::Parallel);
    clock.commands = List({Line(0, Code::Set, {V + 1, 1, 1}), Line(0, Code::Wait, {2})});  // V1 += 1, wait
    BuildMap({"@.a"}, {{clock}});
    RunMapFrames(9);
    EXPECT_GE(Get(V + 1), 3);
    EXPECT_LE(Get(V + 1), 5);

    FindEvent(0).Erase(20);  // stops the script at once, not when the event has faded out
    Put(V + 1, 0);
    RunMapFrames(9);
    EXPECT_EQ(Get(V + 1), 0);
}

TEST_F(Events, MoveAutonomously) {
    const struct {
        uint8_t kind;
        bool comesNearer;
    } cases[] = {{MoveRoute::Stationary, false}, {MoveRoute::Random, false}, {MoveRoute::TowardHero, true}};
    for (const auto& c : cases) {
        EventPage page = Person();
        page.route.kind = c.kind;
        page.route.frequency = 0;
        BuildMap({"@.......", "........", ".....a.."}, {{page}});
        const Point start = PositionOf(FindEvent(0));
        bool moved = false;
        int nearest = 99;
        for (int i = 0; i < 600; ++i) {
            RunMapFrame();
            moved |= PositionOf(FindEvent(0)) != start;
            nearest = std::min(nearest, FindEvent(0).x + FindEvent(0).y);
        }
        EXPECT_EQ(moved, c.kind != MoveRoute::Stationary);
        EXPECT_TRUE(!c.comesNearer || nearest <= 2) << nearest;
    }
}

TEST_F(Events, FollowersRetraceTheHerosPath) {
    BuildMap({"@.....", "......", "......"});
    game.state.system.followerSpacing = 2;
    for (const int step : {6, 6, 6, 6, 2, 2}) Walk(step);
    const auto& followers = Hero().followers;
    EXPECT_EQ(PositionOf(Hero()), (Point{4, 2}));
    EXPECT_EQ(PositionOf(followers[0]), (Point{4, 0}));
    EXPECT_EQ(PositionOf(followers[1]), (Point{2, 0}));
    EXPECT_EQ(PositionOf(followers[2]), (Point{0, 0}));
    Hero().inUnison = true;
    Walk(4);
    EXPECT_EQ(PositionOf(followers[0]), (Point{3, 0}));
    EXPECT_EQ(PositionOf(followers[1]), (Point{1, 0}));
    Hero().ResetFollowers();
    EXPECT_EQ(PositionOf(followers[4]), PositionOf(Hero()));
}

TEST_F(Events, FollowersSlideAfterTheHero) {
    for (const bool inUnison : {false, true}) {
        BuildMap({"@..........."});
        game.state.system.followerSpacing = 0;
        Hero().inUnison = inUnison;
        for (int i = 0; i < 40; ++i) {
            Hero().SlideByPixels(game, 4, 0);
            RunMapFrame();
        }
        EXPECT_EQ(Hero().x, 10);
        EXPECT_EQ(Hero().followers[0].x * 16 + Hero().followers[0].shiftX, inUnison ? 160 : 156);
        EXPECT_EQ(Hero().followers[4].x * 16 + Hero().followers[4].shiftX, inUnison ? 160 : 140);
    }
}

}  // namespace
}  // namespace varn
