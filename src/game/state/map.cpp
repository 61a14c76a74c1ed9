#include "game/state/map.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "game/data/game_data.h"
#include "game/state/game.h"

namespace varn {
namespace {

void UpdateScroll(MapAxis& axis, int tileSize, int viewPixels) {
    const int step = std::clamp(axis.scrollRemaining, -axis.scrollStep, axis.scrollStep);
    if (step) axis.viewPosition = KeepOnMap(axis, axis.viewPosition + step, tileSize, viewPixels);
    axis.scrollRemaining -= step;
}

// Oscillates from side to side. When the time is up, the shake continues until it passes through the centre.
void UpdateShake(MapAxis& axis, int frameStep, int tileSize) {
    if (axis.shakeRemaining > 0 || axis.shakeOffset) {
        const int change = axis.shakeSpeed * axis.shakePower * axis.shakeDirection * 64 / frameStep / 10;
        const int next = axis.shakeOffset + change, maxOffset = axis.shakePower * 128;
        const bool sameSide = (axis.shakeOffset > 0 && next > 0) || (axis.shakeOffset < 0 && next < 0);
        axis.shakeOffset = axis.shakeRemaining > 1 || sameSide ? next : 0;
        if (axis.shakeOffset > maxOffset) axis.shakeDirection = -1;
        if (axis.shakeOffset < -maxOffset) axis.shakeDirection = 1;
        if (axis.shakeRemaining > 0 && axis.shakeRemaining < Shake::Endless) --axis.shakeRemaining;
    }
    axis.shakePixels = axis.shakeOffset * tileSize / 2048;
}

// Returns the hero's offset from the centre of the screen.
library::Point CameraOffset(const SystemState& system) {
    const auto [x, y] = system.cameraOffset;
    return {std::clamp(x, -BeyondAnyMap, BeyondAnyMap), std::clamp(y, -BeyondAnyMap, BeyondAnyMap)};
}

}  // namespace

int KeepOnMap(const MapAxis& axis, int viewPosition, int tileSize, int viewPixels) {
    const int size = axis.cells * tileSize * 4;
    return axis.loops ? Wrap(viewPosition, size) : std::max(0, std::min(viewPosition, size - viewPixels * 4));
}

void Map::SetFile(const Database& system, MapData& file) {
    name = file.name;
    const int loop = GetNumber(system, sys::MapLoops.Of(id));
    x.loops = loop == 1 || loop == 3;
    y.loops = loop == 2 || loop == 3;
    x.cells = file.width;
    y.cells = file.height;
    layers = CopyOnWrite<Layers>(std::move(file.layers));
}

void Map::UseTileSet(const GameData& data, int number) {
    const auto set = GetTileSet(data, number);
    tileset = number;
    tileImages = set->images;
    tileFlags = set->flags;
    terrainTags = set->tags;
}

void Map::MoveView(const StartValues& start) {
    for (const auto& [axis, pixels] : {std::pair{&x, start.ViewWidth()}, {&y, start.ViewHeight()}}) {
        UpdateScroll(*axis, start.tileSize, pixels);
        UpdateShake(*axis, start.frameStep, start.tileSize);
    }
    zoom.Update();
}

void Map::Zoom::GoTo(library::Point centre, int percent, int frames) {
    const std::array target = {centre.x, centre.y, percent};
    for (size_t i = 0; i < tweens.size(); ++i) tweens[i] = {target[i], current[i]};
    // An unzoomed view has no centre. Use the zoomed view's centre, so that this point stays fixed during the zoom.
    auto& [x, y, zoom] = tweens;
    for (Tween<int>* coordinate : {&x, &y})
        if (zoom.start == 100)
            coordinate->start = coordinate->target;
        else if (zoom.target == 100)
            coordinate->target = coordinate->start;
    time = {frames, frames};
}

void Map::Zoom::Update() {
    time.Advance();
    for (size_t i = 0; i < tweens.size(); ++i) {
        current[i] = tweens[i].At(time);
        if (time.remaining <= 0) tweens[i].start = current[i];
    }
}

void Map::StartScroll(int dx, int dy, int speed) {
    const double length = std::max(1.0, std::hypot(dx, dy));
    const int step = 1 << std::clamp(speed + (speed < 8), 1, 20);
    for (const auto& [axis, delta] : {std::pair{&x, dx}, {&y, dy}}) {
        const int distance = std::clamp(delta, -(1 << 30), 1 << 30);  // adding this to `viewPosition` can't overflow
        axis->scrollRemaining = distance;
        axis->scrollStep = std::max(1, speed == 8 ? std::abs(distance) : int(step * std::abs(distance / length)));
    }
}

void Map::Follow(const Game& game, library::Point from, library::Point to) {
    if (game.state.system.scrollLocked) return;
    const int tileSize = game.run.start.tileSize;
    const auto follow = [&](MapAxis& axis, int from, int to, int pixels, int offset) {
        const int unwrapped = to / 4 - axis.viewPosition / 4,
                  position = std::max(unwrapped, axis.Wrapped(unwrapped, tileSize));
        const int offsetFromCentre = 2 * position - (pixels + 2 * offset - tileSize);
        if ((to > from && offsetFromCentre > 0) || (to < from && offsetFromCentre < 0))
            axis.viewPosition = KeepOnMap(axis, axis.viewPosition + to - from, tileSize, pixels);
    };
    const library::Point offset = CameraOffset(game.state.system);
    follow(x, from.x, to.x, game.run.start.ViewWidth(), offset.x);
    follow(y, from.y, to.y, game.run.start.ViewHeight(), offset.y);
}

library::Point UnclampedViewCentredOn(const StartValues& start, const SystemState& system, library::Point halfTile) {
    const auto centre = [&start](int position, int pixels, int offset) {
        return (2 * position + 2) * start.tileSize - 2 * pixels - 4 * offset;
    };
    const library::Point offset = CameraOffset(system);
    return {centre(halfTile.x, start.ViewWidth(), offset.x), centre(halfTile.y, start.ViewHeight(), offset.y)};
}

library::Point ViewCentredOn(const Game& game, library::Point halfTile) {
    const StartValues& start = game.run.start;
    const auto [x, y] = UnclampedViewCentredOn(start, game.state.system, halfTile);
    return {KeepOnMap(game.state.map.x, x, start.tileSize, start.ViewWidth()),
            KeepOnMap(game.state.map.y, y, start.tileSize, start.ViewHeight())};
}

}  // namespace varn
