// Tests of move routes: what each step does, which steps take time, and how forced routes interrupt a character's own.
#include "game/play/map/people.h"
#include "tests/game/play/map/map_world.h"

namespace varn {
namespace {

class Routes : public MapWorld {
protected:
    using enum RouteCode;
    static MoveCommand Do(RouteCode code, std::vector<int> args = {}) { return {code, std::move(args), {}}; }
    static SharedRoute MakeRoute(std::vector<MoveCommand> commands, int flags = 0) {
        return std::make_shared<const MoveRoute>(MoveRoute{.flags = uint8_t(flags), .commands = std::move(commands)});
    }
    // Builds a map of free ground and returns its event 0, which is at (2, 2) in half tiles.
    Event& Walker() {
        BuildMap({"......", ".a....", "......", "@....."});
        FindEvent(0).speed = 6;
        return FindEvent(0);
    }
};

TEST_F(Routes, MovesAndTurnsTakeTimeAndOtherStepsRunImmediately) {
    Event& walker = Walker();
    walker.ForceRoute(game, MakeRoute({Do(StepRight), Do(ThroughOn), Do(Speed, {4}), Do(StepUp), Do(FaceDown),
                                       Do(FaceUp), Do(Speed, {9})}));
    EXPECT_EQ(PositionOf(walker), (Point{3, 2}));
    EXPECT_FALSE(walker.through);
    RunMapFrame();
    EXPECT_TRUE(walker.through);
    EXPECT_EQ(walker.speed, 4);
    EXPECT_EQ(PositionOf(walker), (Point{3, 1}));
    RunMapFrames(4);
    EXPECT_EQ(walker.direction, 2) << "a turn takes a frame";
    RunMapFrame();
    EXPECT_EQ(walker.direction, 8);
    RunMapFrame();
    EXPECT_EQ(walker.speed, 6) << "the speed is clamped to the maximum";
    EXPECT_FALSE(walker.forcedRoute);
}

TEST_F(Routes, EachStepMovesOrTurnsAsExpected) {
    const struct {
        MoveCommand command;
        Point end;
        int direction;
    } cases[] = {
        {Do(StepDown), {2, 3}, 2},
        {Do(StepLeft), {1, 2}, 4},
        {Do(StepDownLeft), {1, 3}, 1},
        {Do(StepUpRight), {3, 1}, 9},
        {Do(StepForward), {3, 2}, 6},
        {Do(StepBackward), {1, 2}, 6},
        {Do(FaceUpLeft), {2, 2}, 7},
        {Do(TurnClockwise), {2, 2}, 3},
        {Do(Jump, {2, -1}), {4, 1}, 6},
        {Do(StepTowardHero), {1, 3}, 1},
        {Do(StepAwayFromHero), {3, 1}, 9},
        {Do(FaceHero), {2, 2}, 1},
        {Do(FaceAwayFromHero), {2, 2}, 9},
        {Do(StepTowardCharacter, {-2}), {1, 3}, 1},
        {Do(StepTowardCell, {4, 1}), {3, 2}, 6},
        {Do(RouteCode(99)), {2, 2}, 6},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(int(c.command.code));
        Event& walker = Walker();
        walker.Face(6);
        walker.ForceRoute(game, MakeRoute({c.command}));
        EXPECT_EQ(PositionOf(walker), c.end);
        EXPECT_EQ(walker.direction, c.direction);
    }
}

TEST_F(Routes, StepTowardACellAtAnyDistance) {
    Event& walker = Walker();
    walker.ForceRoute(game, MakeRoute({Do(StepTowardCell, {INT32_MIN, 1})}));
    EXPECT_EQ(PositionOf(walker), (Point{1, 2}));
}

TEST_F(Routes, ABlockedStepIsRetriedOrSkipped) {
    for (const bool skips : {false, true}) {
        BuildMap({"@#.", "..."});
        Hero().ForceRoute(game, MakeRoute({Do(StepRight), Do(StepDown)}, skips ? MoveRoute::SkipBlocked : 0));
        RunMapFrames(3);
        EXPECT_EQ(Hero().y, skips ? 1 : 0);
        EXPECT_EQ(Hero().direction, skips ? 2 : 6);
    }
}

TEST_F(Routes, AnEventsOwnRouteResumesAfterAForcedOne) {
    EventPage page = Person();
    page.route = {.kind = MoveRoute::Custom,
                  .speed = 6,
                  .frequency = 0,
                  .flags = MoveRoute::Repeat,
                  .commands = {Do(StepRight), Do(StepLeft), Do(StepDown), Do(StepUp)}};
    BuildMap({"....", ".a..", "....", "@..."}, {{page}});
    Event& walker = FindEvent(0);
    while (walker.routeIndex != 2) RunMapFrame();
    const SharedRoute ownRoute = walker.route;
    walker.ForceRoute(game, MakeRoute({Do(FaceLeft), Do(Wait, {5})}));
    walker.ForceRoute(game, MakeRoute({Do(FaceRight), Do(Wait, {5})}));  // replaces the first one
    EXPECT_NE(walker.route, ownRoute);
    for (int i = 0; i < 20 && walker.forcedRoute; ++i) RunMapFrame();
    EXPECT_EQ(walker.route, ownRoute);
    EXPECT_EQ(walker.routeIndex, 2);
    EXPECT_FALSE(walker.savedRoute);
}

TEST_F(Routes, AWaitDelaysTheNextStep) {
    Event& walker = Walker();
    walker.ForceRoute(game, MakeRoute({Do(Wait, {10}), Do(StepRight)}));
    RunMapFrames(10);
    EXPECT_EQ(walker.x, 2);
    RunMapFrame();
    EXPECT_EQ(walker.x, 3);
}

TEST_F(Routes, ReadAndWriteVariables) {
    Event& walker = Walker();
    Put(V + 1, 40);
    walker.ForceRoute(game, MakeRoute({Do(SetVariable, {V + 2, V + 1}), Do(AddToVariable, {V + 2, 2}),
                                       Do(SetVariable, {1100005, 7}), Do(Opacity, {V + 1}), Do(Height, {9190003})}));
    EXPECT_EQ(Get(V + 2), 42);
    EXPECT_EQ(Get(1000005), 7) << "the event's own self variable";
    EXPECT_EQ(walker.opacity, 40);
    EXPECT_EQ(walker.height, 2);
    EXPECT_TRUE(game.state.people->refreshRequested);
    EXPECT_TRUE(reports.empty());
    Hero().ForceRoute(game, MakeRoute({Do(Opacity, {1100005}), Do(Opacity, {1600001})}));
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_NE(reports[0].find("セルフ変数を利用できません"), reports[0].npos);
    EXPECT_NE(reports[1].find("コモンセルフ変数"), reports[1].npos);
    EXPECT_EQ(Hero().opacity, 0);
}

TEST_F(Routes, SettingTheRestPatternShowsItImmediatelyInNewerData) {
    for (const int version : {305, 306}) {
        Event& walker = Walker();
        data.basic.dataVersion = version;
        data.rules = DataRules(data.basic);
        walker.ForceRoute(game, MakeRoute({Do(Rest0)}));
        EXPECT_EQ(walker.restPattern, 0);
        EXPECT_EQ(walker.pattern, version == 305);
    }
}

}  // namespace
}  // namespace varn
