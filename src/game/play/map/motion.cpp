// The per-frame update of every character: moving towards its position, animating and advancing its effects.
#include "game/play/map/people.h"
#include "game/state/game.h"

namespace varn {

// All integer divisions here truncate towards zero.
void Character::Update(Game& game) {
    const int frameStep = game.run.start.frameStep;
    if (jumpFramesLeft > 0) {
        jumpFramesLeft = std::max(0, jumpFramesLeft - frameStep);
        const int perHalfTile = 2 * game.run.start.tileSize;
        const auto approach = [this](int drawn, int to) {
            return int((int64_t{drawn} * jumpFramesLeft + to) / (jumpFramesLeft + 1));
        };
        drawnX = approach(drawnX, x * perHalfTile + shiftX * 4);
        drawnY = approach(drawnY, y * perHalfTile + shiftY * 4);
    } else if (slide.x || slide.y || IsMoving(game)) {
        MoveDrawnPosition(game);
    } else {
        if (animatesIdle)
            animationTime += 0.75 * frameStep;
        else if (pattern != restPattern)
            animationTime += frameStep;
        idleFrames += frameStep;
    }
    if (tint.left > 0) --tint.left;
    if (const int cycle = pulse.length * (pulse.mode == 0 ? 2 : 1); cycle > 0 && pulse.mode < 2)
        pulse.phase = (pulse.phase + 1) % cycle;
    shake.Update();
    opacityShift.time.Advance();
    Animate(game);
    if (routeWait > 0)
        routeWait -= frameStep;
    else if (forcedRoute && id != Hero)  // Player::UpdateMovement runs the hero's route after moving
        RunMoveRoute(game);
    recentMoves = recentMoves << 1 | IsMoving(game);
}

void Character::MoveDrawnPosition(const Game& game) {
    const BasicInfo& basic = game.data.basic;
    const int frameStep = game.run.start.frameStep, perHalfTile = 2 * game.run.start.tileSize;
    const int toX = x * perHalfTile + shiftX * 4, toY = y * perHalfTile + shiftY * 4;
    const int step = (id < 0 ? basic.partyStep : basic.eventStep)[size_t(std::clamp<int>(speed, 0, 6))] * frameStep;
    const auto approach = [step](int& drawn, int to, bool straight, int percent) {
        constexpr int beyondAnyStep = 1 << 24;
        const int distance =
            straight ? step : int(std::clamp<int64_t>(int64_t{step} * percent / 100, 1, beyondAnyStep));
        drawn = drawn < to ? std::min(drawn + distance, to) : std::max(drawn - distance, to);
    };
    const library::Point percent = game.state.system.diagonalSpeed;
    const auto approachY = [&] { approach(drawnY, toY, drawnX == toX, percent.y); };
    const bool down = toY > drawnY;  // the order matters: the second axis depends on whether the first has arrived
    if (down) approachY();
    approach(drawnX, toX, drawnY == toY, percent.x);
    if (!down) approachY();

    if (x * perHalfTile < drawnX - 4 * shiftX && drawnY == toY) slidesAroundCorner = false;
    if (drawnX == toX && drawnY == toY) idleFrames += frameStep;
    if (animatesWalking)
        animationTime += frameStep;
    else if (animatesIdle)
        animationTime += 0.75 * frameStep;
}

void Character::Animate(const Game& game) {
    const int patterns = game.data.basic.settings[BasicInfo::Patterns], centre = patterns == 5 ? 2 : 1;
    constexpr int frames[][7] = {{0, 6, 10, 16, 24, 60, 84}, {0, 3, 5, 8, 12, 40, 63}};  // for 3 and 5 patterns
    if (animationTime <= frames[patterns == 5][std::clamp<int>(animationSpeed, 0, 6)]) return;
    animationTime = 0;
    if (!animatesIdle && idleFrames > game.run.start.frameStep) {
        pattern = restPattern;
        animationStep = 0;
    } else if (game.data.basic.settings[BasicInfo::LoopPatterns]) {
        const int count = std::max(1, patterns);
        animationStep = (animationStep + 1) % count;
        pattern = int16_t((centre + animationStep) % count);
    } else {  // from the centre to one side, then to the other side and back
        constexpr int patternOffsets[][8] = {{0, 1, 0, -1}, {0, 1, 2, 1, 0, -1, -2, -1}};
        animationStep = (animationStep + 1) % (4 * centre);
        pattern = int16_t(centre + patternOffsets[centre - 1][animationStep]);
    }
}

void Character::SlideByPixels(Game& game, int dx, int dy) {
    const int savedStepLength = std::exchange(stepLength, 1), halfTilePixels = game.run.start.tileSize / 2;
    const library::Point before = {drawnX, drawnY};
    dx = std::clamp(dx, -BeyondAnyMap, BeyondAnyMap);
    dy = std::clamp(dy, -BeyondAnyMap, BeyondAnyMap);
    slide.x += dx;
    slide.y += dy;

    const auto move = [&](int distance, int& position, int& shift, int& drawn, int forward, int side, int otherShift) {
        const int start = position * halfTilePixels + shift;
        if (distance < 0 && shift > 0) {  // first undo the offset, which needs no collision check
            const int back = std::max(distance, -shift);
            shift += back;
            distance -= back;
        }
        while (distance) {
            // A character that is offset on the other axis also needs the adjacent position on that axis to be free.
            const int dir = distance > 0 ? forward : Opposite(forward);
            const Direction& next = Directions[dir];
            const bool free =
                CanStep(game, x, y, dir) && (otherShift <= 0 || CanStep(game, x + next.dx, y + next.dy, side));
            if (!free) shift = 0;
            if (!free) break;
            if (distance > 0 && shift + distance < halfTilePixels) {
                shift += distance;
                break;
            }
            slide.enteredHalfTile = true;
            if (distance > 0) {
                ++position;
                distance -= halfTilePixels - shift;
                shift = 0;
            } else {
                --position;
                distance += halfTilePixels;
                shift = std::max(0, distance);
                distance = std::min(0, distance);
            }
        }
        drawn += (position * halfTilePixels + shift - start) * 4;
    };
    move(dx, x, shiftX, drawnX, Right, Down, shiftY);
    move(dy, y, shiftY, drawnY, Down, Right, shiftX);
    stepLength = savedStepLength;
    game.state.people->eventGrid.Add(id, x, y);
    slide.doneX += (drawnX - before.x) / 4;
    slide.doneY += (drawnY - before.y) / 4;
    if (id == Hero) game.state.map.Follow(game, before, {drawnX, drawnY});
}

std::pair<library::Point, int> Character::SlideFront() const {
    const int dir = DirectionOf(slide.x, slide.y);
    const auto [dx, dy, clockwise] = Directions[dir];
    return {{x + dx + (dx < 0 && shiftX > 0), y + dy + (dy < 0 && shiftY > 0)}, dir};
}

}  // namespace varn
