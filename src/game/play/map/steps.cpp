// How characters choose and take steps, and how they turn.
#include <algorithm>
#include <cmath>

#include "game/play/map/people.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {

static int Setting(const Game& game, BasicInfo::Setting setting) { return game.data.basic.settings[setting]; }
static bool FacesDiagonally(const Game& game) { return Setting(game, BasicInfo::Facings) == 8; }
static bool FleesDiagonally(const Game& game) {
    return Setting(game, BasicInfo::MoveDirections) == 8 && !game.data.rules.fleesStraight;
}

void Character::MoveTo(Game& game, int toX, int toY, Unit unit) {
    Map& map = game.state.map;
    const int width = map.x.cells, height = map.y.cells;
    if (toX / (unit + 1) >= width || toY / (unit + 1) >= height) {
        ReportLines(
            game, Localize("Error: Attempted to move character [%d] out of map[X%d Y%d](Map%d)", id, toX, toY, map.id),
            Localize("It has been moved back inside the map. The maximum position on this map is [%d,%d]", width - 1,
                     height - 1));
        toX = std::min(toX, width - 1);
        toY = std::min(toY, height - 1);
    }
    x = toX % (2 * width) * (2 - unit);
    y = toY % (2 * height) * (2 - unit);
    game.state.people->eventGrid.Add(id, x, y);
    shiftX = shiftY = facingBefore = 0;
    SnapDrawnPosition(game);
}

void Character::SnapDrawnPosition(const Game& game) {
    drawnX = x * 2 * game.run.start.tileSize + shiftX * 4;
    drawnY = y * 2 * game.run.start.tileSize + shiftY * 4;
}

// Older saves don't store the drawn position.
void Character::Resume(const Game& game) {
    const library::Point drawn = {drawnX, drawnY};
    SnapDrawnPosition(game);
    // An immediate route takes its steps without waiting for each to be drawn, so the gap can span the whole map.
    const Map& map = game.state.map;
    const int halfTiles = std::max({3, 2 * map.x.cells, 2 * map.y.cells, jumpFramesLeft ? 2 * halfJumpFrames : 0});
    const int farthest = halfTiles * 2 * game.run.start.tileSize;
    if (std::abs(drawn.x - drawnX) <= farthest && std::abs(drawn.y - drawnY) <= farthest)
        drawnX = drawn.x, drawnY = drawn.y;
    else
        jumpFramesLeft = 0;
}

bool Character::IsMoving(const Game& game) const {
    const int perHalfTile = 2 * game.run.start.tileSize;
    return drawnX != x * perHalfTile + shiftX * 4 || drawnY != y * perHalfTile + shiftY * 4;
}

// Shifts the drawn position by the same amount, so that the wrap is invisible.
void Character::WrapPosition(const Game& game) {
    const auto wrapAxis = [&](const MapAxis& axis, int& position, int& drawn) {
        const int wrapped = axis.Wrapped(position);
        drawn += (wrapped - position) * 2 * game.run.start.tileSize;
        position = wrapped;
    };
    wrapAxis(game.state.map.x, x, drawnX);
    wrapAxis(game.state.map.y, y, drawnY);
}

bool Character::CanStep(const Game& game, int fromX, int fromY, int dir) const {
    const bool needsRowAbove = tall && stepLength == 1;
    return CanEnter(game, fromX, fromY, dir) && (!needsRowAbove || CanEnter(game, fromX, fromY - 1, dir));
}

bool Character::CanEnter(const Game& game, int fromX, int fromY, int dir) const {
    const Map& map = game.state.map;
    int toX = fromX + Directions[dir].dx * stepLength, toY = fromY + Directions[dir].dy * stepLength;
    const int lowest = toY + (tall && stepLength == 1);
    if (!map.x.loops && (toX < 0 || toX >= 2 * map.x.cells - 1)) return false;
    if (!map.y.loops && (lowest < 0 || lowest >= 2 * map.y.cells)) return false;
    toX = map.x.Wrapped(toX);
    toY = map.y.Wrapped(toY);
    if (through) return true;
    if (!map.CanMove(fromX, fromY, dir, stepLength) || !map.CanMove(toX, toY, Opposite(dir), stepLength)) return false;

    // Every character is two half tiles wide. Tall characters also occupy the row above.
    const auto isAt = [&](const Character& other) {
        const int below = map.y.Wrapped(other.y - toY), right = map.x.Wrapped(other.x - toX + 1);
        return (below == 0 || (below == 1 && other.tall)) && right >= 0 && right <= 2;
    };
    const bool isHero = id == Hero, inParty = id < 0;
    const People& people = *game.state.people;
    const auto blocks = [&](const Event& event) {
        return !event.through && isAt(event) && event.id != id && (!inParty || event.HasGraphic());
    };
    const int near = people.eventGrid.FindNear(id, toX, toY);
    if (near == EventGrid::Several) {
        if (std::ranges::any_of(people.events, blocks)) return false;
    } else if (const Event* event = people.FindEvent(near); event && blocks(*event)) {
        return false;
    }
    const Player& hero = people.hero;
    return isHero || hero.through || !HasGraphic() || !isAt(hero);
}

bool Character::Step(Game& game, int dir, bool turnFirst, bool touches) {
    if (dir < 1 || dir > 9 || dir == 5) return false;
    const auto [dx, dy, clockwise] = Directions[dir];
    if (touches)
        if (Event* event = game.state.people->FindEvent(id)) event->TouchOnStep(game, dir);
    if (turnFirst) FaceRoughly(game, dir);
    if (!Directions[dir].IsDiagonal()) {
        const bool free = CanStep(game, x, y, dir);
        if (free) MoveOneStep(game, dir, dir);
        if (!free && dir == Left) shiftX = 0;
        if (!free && dir == Up) shiftY = 0;
        return free;
    }
    const int vertical = DirectionOf(0, dy), horizontal = DirectionOf(dx, 0);
    const bool verticalFree = CanStep(game, x, y, vertical), horizontalFree = CanStep(game, x, y, horizontal);
    if (verticalFree && horizontalFree && CanStep(game, x, y + dy * stepLength, horizontal) &&
        CanStep(game, x + dx * stepLength, y, vertical)) {
        MoveOneStep(game, dir, dir);
        return true;
    }
    if (!slidesAlongWalls && !slidesAroundCorner) return false;
    // Slide along the wall. If both axes are free, alternate between them.
    if (verticalFree && (lastStep != vertical || !horizontalFree)) {
        if (dir != 3) shiftX = 0;
        MoveOneStep(game, vertical, dir);
    } else if (horizontalFree) {
        if (dir != 3) shiftY = 0;
        MoveOneStep(game, horizontal, dir);
    }
    return verticalFree || horizontalFree;
}

void Character::MoveOneStep(Game& game, int stepDir, int requestedDir) {
    lastStep = stepDir;
    FaceRoughly(game, requestedDir);
    const auto [dx, dy, clockwise] = Directions[stepDir];
    x += dx * stepLength;
    y += dy * stepLength;
    game.state.people->eventGrid.Add(id, x, y);
    idleFrames = 0;
    if (id == Hero) game.state.people->hero.RecordStep(stepDir);
    // Next to a wall there is no space for an offset to the right or downward.
    if (dx > 0 && shiftX > 0 && !CanStep(game, x, y, Right)) shiftX = 0;
    if (dy > 0 && shiftY > 0 && !CanStep(game, x, y, Down)) shiftY = 0;
}

void Character::StepBackward(Game& game) {
    const bool fixed = std::exchange(directionFixed, true);
    Step(game, Opposite(direction), false);
    directionFixed = fixed;
}

void Character::StepRandom(Game& game, bool touches) {
    constexpr int directions[] = {Down, Left, Right, Up, 1, 3, 7, 9};
    const int count = Setting(game, BasicInfo::MoveDirections);
    if (count == 4 || count == 8) Step(game, directions[game.state.variables.random.Next() % count], false, touches);
}

// Steps diagonally if allowed. Otherwise tries the axis with the greater distance, then the other if that is blocked.
void Character::StepAlong(Game& game, int offsetX, int offsetY, bool diagonals, bool touches) {
    if (!offsetX && !offsetY) return;
    if (diagonals) {
        slidesAroundCorner = true;
        Step(game, DirectionOf(offsetX, offsetY), true, touches);
        return;
    }
    const int horizontal = std::abs(offsetX), vertical = std::abs(offsetY);
    const bool verticalFirst = horizontal == vertical ? game.state.variables.random.Next() & 1 : horizontal < vertical;
    const int directions[] = {DirectionOf(offsetX, 0), DirectionOf(0, offsetY)};
    Step(game, directions[verticalFirst], true, touches);
    if (!IsMoving(game)) Step(game, directions[!verticalFirst], true, touches);
}

static library::Point OffsetBetween(const Game& game, library::Point from, library::Point to) {
    return {game.state.map.x.Distance(from.x, to.x), game.state.map.y.Distance(from.y, to.y)};
}

int Character::DistanceToHero(const Game& game) const {
    const auto [offsetX, offsetY] = OffsetBetween(game, {game.state.people->hero.x, game.state.people->hero.y}, {x, y});
    return std::abs(offsetX) + std::abs(offsetY);
}

void Character::StepToward(Game& game, library::Point position, bool touches) {
    const int directions = Setting(game, BasicInfo::MoveDirections);
    const auto [offsetX, offsetY] = OffsetBetween(game, {x, y}, position);
    if (directions == 4 || directions == 8) StepAlong(game, offsetX, offsetY, directions == 8, touches);
}

void Character::StepTowardHero(Game& game, bool touches) {
    StepToward(game, {game.state.people->hero.x, game.state.people->hero.y}, touches);
}

void Character::StepTowardCharacter(Game& game, int character) {
    const Character* target = FindCharacter(game.state, character);
    if (!target) return;
    const int offset = target->shiftX >= game.run.start.tileSize / 4;
    StepToward(game, {target->x + offset, target->y + offset});
}

void Character::StepTowardCell(Game& game, int cellX, int cellY) {
    const auto toHalfTiles = [](int cell) { return 2 * std::clamp(cell, -BeyondAnyMap, BeyondAnyMap); };
    StepToward(game, {toHalfTiles(cellX), toHalfTiles(cellY)});
}

void Character::StepAwayFromHero(Game& game) {
    const Player& hero = game.state.people->hero;
    auto [offsetX, offsetY] = OffsetBetween(game, {hero.x, hero.y}, {x, y});
    if (!FleesDiagonally(game)) return StepAlong(game, offsetX, offsetY, false);
    const int horizontal = std::abs(offsetX), vertical = std::abs(offsetY);
    if (3 * horizontal < vertical) offsetX = 0;  // ignore an axis whose distance is much smaller
    if (3 * vertical < horizontal) offsetY = 0;
    StepAlong(game, offsetX, offsetY, true);
}

void Character::Jump(Game& game, int dx, int dy) {
    const auto toHalfTiles = [this](int steps) { return std::clamp(steps, -BeyondAnyMap, BeyondAnyMap) * stepLength; };
    const int offsetX = toHalfTiles(dx), offsetY = toHalfTiles(dy);
    if (offsetX || offsetY) {
        Face(std::abs(offsetX) > std::abs(offsetY) ? DirectionOf(offsetX, 0) : DirectionOf(0, offsetY));
        if (!CanStep(game, x + offsetX, y + offsetY, 0)) return;
    }
    if (animatesWalking || animatesIdle) pattern = restPattern;
    animationTime = 0;
    facingBefore = idleFrames = 0;
    x += offsetX;
    y += offsetY;
    game.state.people->eventGrid.Add(id, x, y);
    halfJumpFrames = (int(std::hypot(offsetX, offsetY)) - speed + 15) / 2;
    jumpFramesLeft = 2 * halfJumpFrames;
}

void Character::Face(int dir) {
    if (directionFixed || dir < 1 || dir > 9 || dir == 5) return;
    direction = int16_t(dir);
    idleFrames = 0;
}

void Character::FaceRoughly(const Game& game, int dir) {
    const Direction& vector = Directions[dir];
    if (vector.IsDiagonal() && !FacesDiagonally(game)) {
        const int horizontal = DirectionOf(vector.dx, 0);
        dir = direction == Opposite(horizontal) ? horizontal : DirectionOf(0, vector.dy);
    }
    Face(dir);
}

void Character::FaceByVector(const Game& game, int dx, int dy) {
    if (!FacesDiagonally(game)) return;
    constexpr int clockwise[] = {8, 9, 6, 3, 2, 1, 4, 7};
    const int tenths = int(std::atan2(dx, -dy) / 3.1415926535 * 1800 + 3600) % 3600;
    Face(clockwise[(tenths + 225) / 450 % 8]);
}

void Character::Turn(const Game& game, bool clockwise) {
    const int step = FacesDiagonally(game) ? 1 : 2;  // in eighths of a full turn
    if (step == 2 && Directions[direction].IsDiagonal()) return;
    int dir = direction;
    for (int eighths = clockwise ? step : 8 - step; eighths > 0; --eighths) dir = Directions[dir].clockwise;
    Face(dir);
}

void Character::FaceAlong(const Game& game, int offsetX, int offsetY, bool diagonals) {
    const int horizontal = std::abs(offsetX), vertical = std::abs(offsetY);
    if (!horizontal && !vertical) return;
    const bool diagonal = diagonals && offsetX && offsetY && 3 * horizontal >= vertical && 3 * vertical >= horizontal;
    if (diagonal) return FaceRoughly(game, DirectionOf(offsetX, offsetY));
    Face(vertical < horizontal ? DirectionOf(offsetX, 0) : DirectionOf(0, offsetY));
}

// A hero who is at least halfway to the next half tile is treated as being there.
library::Point Character::OffsetFromHero(const Game& game) const {
    const Player& hero = game.state.people->hero;
    const auto offsetAlong = [&](const MapAxis& axis, int from, int to, int shift) {
        const int shortest = axis.Distance(from, to);
        return shortest != to - from ? shortest : to - from - (shift >= game.run.start.tileSize / 4);
    };
    return {offsetAlong(game.state.map.x, hero.x, x, hero.shiftX),
            offsetAlong(game.state.map.y, hero.y, y, hero.shiftY)};
}

void Character::TurnTowardHero(const Game& game) {
    const auto [offsetX, offsetY] = OffsetFromHero(game);
    FaceAlong(game, -offsetX, -offsetY, true);
}

void Character::TurnAwayFromHero(const Game& game) {
    const auto [offsetX, offsetY] = OffsetFromHero(game);
    FaceAlong(game, offsetX, offsetY, FleesDiagonally(game));
}

}  // namespace varn
