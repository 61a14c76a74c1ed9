// The per-frame update of every character: moving towards its position, animating and advancing its effects.
#include "game/play/map/people.h"
#include "game/state/game.h"

namespace varn {

// All integer divisions here truncate towards zero.
void Character::Update(Game& game) {
    const int frameStep = game.run.start.frameStep;
    if (jumpLeft > 0) {
        jumpLeft = std::max(0, jumpLeft - frameStep);
        const int halfTile = 2 * game.run.start.tileSize;
        const auto glide = [this](int fine, int to) { return int((int64_t{fine} * jumpLeft + to) / (jumpLeft + 1)); };
        fineX = glide(fineX, x * halfTile + shiftX * 4);
        fineY = glide(fineY, y * halfTile + shiftY * 4);
    } else if (slide.x || slide.y || IsMoving(game)) {
        Glide(game);
    } else {
        if (steps)
            animationTime += 0.75 * frameStep;
        else if (pattern != restPattern)
            animationTime += frameStep;
        stopCount += frameStep;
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

void Character::Glide(const Game& game) {
    const BasicInfo& basic = game.data.basic;
    const int frameStep = game.run.start.frameStep, halfTile = 2 * game.run.start.tileSize;
    const int toX = x * halfTile + shiftX * 4, toY = y * halfTile + shiftY * 4;
    const int step = (id < 0 ? basic.partyStep : basic.eventStep)[size_t(std::clamp<int>(speed, 0, 6))] * frameStep;
    const auto glide = [step](int& fine, int to, bool straight, int percent) {
        constexpr int beyondAnyStep = 1 << 24;
        const int way = straight ? step : int(std::clamp<int64_t>(int64_t{step} * percent / 100, 1, beyondAnyStep));
        fine = fine < to ? std::min(fine + way, to) : std::max(fine - way, to);
    };
    const library::Point percent = game.state.system.diagonalSpeed;
    const auto glideDown = [&] { glide(fineY, toY, fineX == toX, percent.y); };
    const bool down = toY > fineY;  // the order matters: the second axis depends on whether the first has arrived
    if (down) glideDown();
    glide(fineX, toX, fineY == toY, percent.x);
    if (!down) glideDown();

    if (x * halfTile < fineX - 4 * shiftX && fineY == toY) slidesOnce = false;
    if (fineX == toX && fineY == toY) stopCount += frameStep;
    if (walks)
        animationTime += frameStep;
    else if (steps)
        animationTime += 0.75 * frameStep;
}

void Character::Animate(const Game& game) {
    const int patterns = game.data.basic.settings[BasicInfo::Patterns], centre = patterns == 5 ? 2 : 1;
    constexpr int frames[][7] = {{0, 6, 10, 16, 24, 60, 84}, {0, 3, 5, 8, 12, 40, 63}};  // for 3 and 5 patterns
    if (animationTime <= frames[patterns == 5][std::clamp<int>(animationSpeed, 0, 6)]) return;
    animationTime = 0;
    if (!steps && stopCount > game.run.start.frameStep) {
        pattern = restPattern;
        animationStep = 0;
    } else if (game.data.basic.settings[BasicInfo::LoopPatterns]) {
        const int count = std::max(1, patterns);
        animationStep = (animationStep + 1) % count;
        pattern = int16_t((centre + animationStep) % count);
    } else {  // from the centre to one side, then to the other side and back
        constexpr int ways[][8] = {{0, 1, 0, -1}, {0, 1, 2, 1, 0, -1, -2, -1}};
        animationStep = (animationStep + 1) % (4 * centre);
        pattern = int16_t(centre + ways[centre - 1][animationStep]);
    }
}

void Character::SlideByPixels(Game& game, int dx, int dy) {
    const int length = std::exchange(stepLength, 1), half = game.run.start.tileSize / 2;
    const library::Point before = {fineX, fineY};
    dx = std::clamp(dx, -BeyondAnyMap, BeyondAnyMap);
    dy = std::clamp(dy, -BeyondAnyMap, BeyondAnyMap);
    slide.x += dx;
    slide.y += dy;

    const auto move = [&](int way, int& position, int& shift, int& fine, int forward, int side, int otherShift) {
        const int start = position * half + shift;
        if (way < 0 && shift > 0) {  // first undo the offset, which needs no collision check
            const int back = std::max(way, -shift);
            shift += back;
            way -= back;
        }
        while (way) {
            // A character that is offset on the other axis also needs the adjacent position on that axis to be free.
            const int toward = way > 0 ? forward : Opposite(forward);
            const Direction& next = Directions[toward];
            const bool free =
                CanStep(game, x, y, toward) && (otherShift <= 0 || CanStep(game, x + next.dx, y + next.dy, side));
            if (!free) shift = 0;
            if (!free) break;
            if (way > 0 && shift + way < half) {
                shift += way;
                break;
            }
            slide.crossed = true;
            if (way > 0) {
                ++position;
                way -= half - shift;
                shift = 0;
            } else {
                --position;
                way += half;
                shift = std::max(0, way);
                way = std::min(0, way);
            }
        }
        fine += (position * half + shift - start) * 4;
    };
    move(dx, x, shiftX, fineX, Right, Down, shiftY);
    move(dy, y, shiftY, fineY, Down, Right, shiftX);
    stepLength = length;
    game.state.people->eventGrid.Add(id, x, y);
    slide.doneX += (fineX - before.x) / 4;
    slide.doneY += (fineY - before.y) / 4;
    if (id == Hero) game.state.map.Follow(game, before, {fineX, fineY});
}

std::pair<library::Point, int> Character::SlideFront() const {
    const int toward = DirectionOf(slide.x, slide.y);
    const auto [dx, dy, next] = Directions[toward];
    return {{x + dx + (dx < 0 && shiftX > 0), y + dy + (dy < 0 && shiftY > 0)}, toward};
}

}  // namespace varn
