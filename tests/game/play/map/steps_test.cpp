// Tests of steps, jumps, turns and collisions. Positions are in half tiles: a character on cell (2, 1) is at (4, 2).
#include "game/play/map/people.h"
#include "tests/game/play/map/map_world.h"

namespace varn {
namespace {

class Steps : public MapWorld {};

TEST_F(Steps, StopAtObstacles) {
    const struct {
        const char* what;
        Sketch rows;
        int direction, times, length;
        Point end;
    } cases[] = {
        {"free ground", {"@..", "..."}, 6, 2, 1, {2, 0}},
        {"whole tiles", {"@..", "..."}, 6, 2, 2, {4, 0}},
        {"the edge", {"@.", ".."}, 6, 5, 1, {2, 0}},
        {"the lower edge", {"@", ".", "."}, 2, 9, 1, {0, 4}},
        {"a wall", {"@.#", "..."}, 6, 9, 1, {2, 0}},
        {"a wall below: the feet stop, the head doesn't", {".", "@", "#"}, 2, 9, 1, {0, 2}},
        {"a wall above: the upper half of the body overlaps it", {"#", "@", "."}, 8, 9, 1, {0, 1}},
        {"a person", {"@.a", "..."}, 6, 9, 1, {2, 0}},
        {"no diagonal step around a corner", {"@.", "#."}, 3, 1, 1, {1, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BuildMap(c.rows);
        Hero().stepLength = int16_t(c.length);
        for (int i = 0; i < c.times; ++i) Hero().Step(game, c.direction);
        EXPECT_EQ(PositionOf(Hero()), c.end);
    }
    EXPECT_TRUE(reports.empty());
}

// A character with `slidesAlongWalls` set moves along the wall when a diagonal step is blocked.
TEST_F(Steps, DiagonalsSlideAlongWalls) {
    BuildMap({"...@", "####"});
    EXPECT_TRUE(Hero().Step(game, 1));
    EXPECT_EQ(PositionOf(Hero()), (Point{5, 0}));
    EXPECT_EQ(Hero().direction, 1);
    Hero().slidesAlongWalls = false;
    EXPECT_FALSE(Hero().Step(game, 1));

    BuildMap({"..", "@.", ".."}, {}, 0);
    EXPECT_TRUE(Hero().Step(game, 9));
    EXPECT_EQ(PositionOf(Hero()), (Point{1, 1}));
}

TEST_F(Steps, CharactersBlockEachOther) {
    EventPage ghost = Person();
    ghost.graphic.clear();
    BuildMap({"@ab"}, {{ghost}});
    EXPECT_TRUE(Hero().CanStep(game, 0, 0, 6)) << "the hero passes through an invisible event";
    EXPECT_FALSE(FindEvent(1).CanStep(game, 4, 0, 4)) << "other events are blocked by it";
    EXPECT_TRUE(FindEvent(0).CanStep(game, 2, 0, 4)) << "an invisible event passes through the hero";
    Hero().MoveTo(game, 2, 0, Character::HalfTiles);
    EXPECT_FALSE(FindEvent(1).CanStep(game, 4, 0, 4));
    FindEvent(1).through = true;
    EXPECT_TRUE(FindEvent(1).CanStep(game, 4, 0, 4));

    FindEvent(1).through = false;
    FindEvent(1).MoveTo(game, -5, 0, Character::HalfTiles);
    EXPECT_TRUE(Hero().CanStep(game, 1, 0, 4)) << "an event outside the map doesn't block the opposite edge";
    EXPECT_EQ(game.state.people->FindEventAt(map, 1, 0), -1);
    FindEvent(1).MoveTo(game, 4, 0, Character::HalfTiles);
    EXPECT_EQ(game.state.people->FindEventAt(map, 2, 0), -1);
    EXPECT_EQ(game.state.people->FindEventAt(map, 5, 0), 1);
    EXPECT_EQ(game.state.people->FindEventAt(map, 6, 0), -1);
}

TEST_F(Steps, TallCharactersAlsoOccupyTheRowAbove) {
    BuildMap({".a.", "...", "@.."});
    FindEvent(0).tall = true;
    Hero().MoveTo(game, 0, 1, Character::HalfTiles);  // a half tile below the event
    EXPECT_TRUE(Hero().CanStep(game, 0, 1, 6));
    Hero().tall = true;
    EXPECT_FALSE(Hero().CanStep(game, 0, 1, 6));
}

TEST_F(Steps, WrapAroundALoopingMap) {
    BuildMap({"....", "@..."}, {}, 3);
    Hero().Step(game, 4);
    EXPECT_EQ(Hero().x, -1);
    RunMapFrames(20);
    EXPECT_EQ(PositionOf(Hero()), (Point{7, 2}));
    EXPECT_FALSE(Hero().IsMoving(game));
    Hero().MoveTo(game, 7, 0, Character::HalfTiles);
    for (int i = 0; i < 2; ++i) Walk(6);
    EXPECT_EQ(Hero().x, 1);
}

// A character blocks its new position immediately, and its old position is free again in the next frame.
TEST_F(Steps, CollisionsUseCurrentPositions) {
    BuildMap({"a.....b", "......@"}, {}, 3);
    for (int i = 0; i < 3; ++i) {
        RunMapFrame();
        EXPECT_TRUE(FindEvent(1).Step(game, 4));
        EXPECT_TRUE(FindEvent(1).Step(game, 4));
    }
    RunMapFrame();
    EXPECT_EQ(FindEvent(1).x, 6);
    EXPECT_TRUE(FindEvent(0).Step(game, 6));
    FindEvent(0).MoveTo(game, 4, 0, Character::HalfTiles);
    EXPECT_FALSE(FindEvent(1).CanStep(game, 6, 0, 4));
    FindEvent(0).MoveTo(game, 12, 0, Character::HalfTiles);
    RunMapFrame();
    EXPECT_TRUE(FindEvent(1).CanStep(game, 6, 0, 4));
    FindEvent(1).MoveTo(game, 0, 0, Character::HalfTiles);
    EXPECT_FALSE(FindEvent(1).CanStep(game, 0, 0, 4)) << "blocked across the edge of the looping map";
}

TEST_F(Steps, PositionsOutsideTheMapAreReported) {
    BuildMap({"@...", "....", "...."});
    Hero().MoveTo(game, 25, 1, Character::Cells);
    EXPECT_EQ(PositionOf(Hero()), (Point{6, 2}));
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_NE(reports[0].find("[X25 Y1](Map1)"), reports[0].npos);
    EXPECT_NE(reports[0].find("[3,2]"), reports[0].npos);
}

TEST_F(Steps, TowardAndAwayFromTheHero) {
    const struct {
        Point event, hero;
        int toward, away, turned, turnedAway;  // directions
    } cases[] = {
        {{4, 4}, {12, 4}, 6, 4, 6, 4},
        {{4, 4}, {4, 12}, 2, 8, 2, 8},
        {{8, 8}, {2, 2}, 7, 3, 7, 3},
        {{8, 8}, {1, 6}, 7, 6, 4, 6},  // almost directly to the left
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.event << " " << c.hero);
        BuildMap(Sketch(8, "........"));
        Hero().MoveTo(game, c.hero.x, c.hero.y, Character::HalfTiles);
        Character character(data.basic);
        character.id = 9;
        const auto step = [&](auto move) {
            character.MoveTo(game, c.event.x, c.event.y, Character::HalfTiles);
            move();
            return DirectionOf(character.x - c.event.x, character.y - c.event.y);
        };
        EXPECT_EQ(step([&] { character.StepTowardHero(game); }), c.toward);
        EXPECT_EQ(step([&] { character.StepAwayFromHero(game); }), c.away);
        character.MoveTo(game, c.event.x, c.event.y, Character::HalfTiles);
        character.TurnTowardHero(game);
        EXPECT_EQ(character.direction, c.turned);
        character.TurnAwayFromHero(game);
        EXPECT_EQ(character.direction, c.turnedAway);
    }
}

TEST_F(Steps, TurnsRespectTheNumberOfFacings) {
    const struct {
        int facings, from, clockwise, counterclockwise;
    } cases[] = {{8, 2, 1, 3}, {8, 9, 6, 8}, {4, 2, 4, 6}, {4, 6, 2, 8}};
    BuildMap({"@"});
    for (const auto& c : cases) {
        data.basic.settings[BasicInfo::Facings] = c.facings;
        Hero().Face(c.from);
        Hero().Turn(game, true);
        EXPECT_EQ(Hero().direction, c.clockwise);
        Hero().Face(c.from);
        Hero().Turn(game, false);
        EXPECT_EQ(Hero().direction, c.counterclockwise);
    }
    Hero().Face(6);
    Hero().FaceRoughly(game, 1);  // with four facings, turns sideways if it was facing the opposite side
    EXPECT_EQ(Hero().direction, 4);
    data.basic.settings[BasicInfo::Facings] = 8;
    for (const auto& [x, y, facing] : {std::array{0, -3, 8}, {3, 3, 3}, {-5, 1, 4}, {0, 0, 8}}) {
        Hero().FaceByVector(game, x, y);
        EXPECT_EQ(Hero().direction, facing);
    }
    Hero().directionFixed = true;
    Hero().Turn(game, true);
    EXPECT_EQ(Hero().direction, 8);
}

TEST_F(Steps, TakeTheTimeGivenByTheSpeedTable) {
    const struct {
        int speed, frameStep, direction, percent, frames;
    } cases[] = {{3, 1, 6, 100, 8}, {3, 2, 6, 100, 4}, {6, 1, 2, 100, 1}, {3, 1, 3, 100, 8}, {3, 1, 3, 50, 16}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.speed << ' ' << c.frameStep << ' ' << c.direction << ' ' << c.percent);
        BuildMap({"@..", "...", "..."});
        game.run.start.frameStep = c.frameStep;
        game.state.system.diagonalSpeed = {c.percent, c.percent};
        Hero().speed = int16_t(c.speed);
        Hero().Step(game, c.direction);
        int frames = 0;
        for (; Hero().IsMoving(game) && frames < 99; ++frames) Hero().Update(game);
        EXPECT_EQ(frames, c.frames);
    }
}

TEST_F(Steps, JumpsRiseAndLand) {
    BuildMap({"@...", "...."});
    Hero().Jump(game, 4, 0);
    EXPECT_EQ(PositionOf(Hero()), (Point{4, 0}));
    int frames = 0, highest = 0;
    const int ground = Hero().DrawOrderY(game);
    for (; Hero().IsJumping(); ++frames) {
        Hero().Update(game);
        highest = std::max(highest, ground - Hero().DrawPosition(game).y);
    }
    EXPECT_EQ(frames, 16);
    EXPECT_EQ(highest, 3 * 8 * 8 / 5);
    EXPECT_FALSE(Hero().IsMoving(game));
    Hero().Jump(game, 9, 0);  // a jump off the map only turns the character
    EXPECT_FALSE(Hero().IsJumping());
    Hero().Jump(game, 0, 0);
    EXPECT_EQ(Hero().jumpFramesLeft, 12);
}

TEST_F(Steps, SlideByPixelsUntilBlocked) {
    BuildMap({"#@..#"});
    const struct { int pixels, x, shift; } slides[] = {{20, 3, 4}, {-6, 2, 14}, {-30, 2, 0}, {200, 6, 0}, {-1, 5, 15}};
    for (const auto& [pixels, x, shift] : slides) {
        Hero().SlideByPixels(game, pixels, 0);
        EXPECT_EQ(Hero().x, x) << pixels;
        EXPECT_EQ(Hero().shiftX, shift) << pixels;
        EXPECT_FALSE(Hero().IsMoving(game));
    }
}

TEST_F(Steps, ShakesSwingBackAndForth) {
    BuildMap({"@"});
    Hero().shake = {.amplitude = {8, 7}, .swings = 2, .halfSwing = 4, .countdown = 9};
    std::vector<int> horizontal, vertical;
    for (int i = 0; i < 17; ++i) {
        Hero().Update(game);
        const auto [x, y] = Hero().shake.Now();
        horizontal.push_back(x);
        vertical.push_back(y);
    }
    EXPECT_EQ(horizontal, (std::vector{0, -2, -4, -6, -8, -6, -4, -2, 0, 2, 4, 6, 8, 6, 4, 2, 0}));
    EXPECT_EQ(vertical, (std::vector{0, -2, -4, -6, -7, -5, -3, -1, 0, 2, 4, 6, 7, 5, 3, 1, 0}));
}

TEST_F(Steps, PatternsAnimateWhileWalking) {
    BuildMap({"@......."});
    Hero().animationSpeed = 0;  // a new pattern every frame
    std::vector<int> patterns;
    for (int i = 0; i < 5; ++i) {
        RunMapFrame(6);
        patterns.push_back(Hero().pattern);
    }
    EXPECT_EQ(patterns, (std::vector{1, 2, 1, 0, 1}));
    RunMapFrames(20);
    EXPECT_EQ(Hero().pattern, Hero().restPattern);
}

TEST_F(Steps, OverlaysAreStoredInTheirSlots) {
    Character character;
    character.SetOverlayGraphics("Hat", 3);
    EXPECT_EQ(character.overlays, (std::vector<std::string>{"", "", "Hat"}));
    character.SetOverlayGraphics("Scarf", 0);
    character.SetOverlayGraphics("", 3);
    EXPECT_EQ(character.overlays, (std::vector<std::string>{"Scarf"}));
}

}  // namespace
}  // namespace varn
