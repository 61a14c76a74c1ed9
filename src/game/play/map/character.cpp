#include "game/play/map/character.h"

#include "game/play/map/map_view.h"
#include "game/play/map/people.h"
#include "game/state/game.h"

namespace varn {

Character::Character(const BasicInfo& basic) {
    tall = basic.settings[BasicInfo::TallCollision] == 1;
    stepLength = basic.settings[BasicInfo::WholeTileSteps] == 1 ? 2 : 1;
    pattern = restPattern = basic.settings[BasicInfo::Patterns] == 5 ? 2 : 1;
}

Character* FindCharacter(SavedGame& state, int id) {
    if (id >= 0) return state.people->FindEvent(id);
    if (id == Hero) return &state.people->hero;
    return id <= FirstFollower && id >= LastFollower ? &state.people->hero.followers[size_t(FirstFollower - id)]
                                                     : nullptr;
}

void Character::SetOverlayGraphics(std::string_view name, int slot) {
    const size_t index = size_t(std::clamp(slot, 1, 5)) - 1;
    if (overlays.size() <= index) overlays.resize(index + 1);
    overlays[index] = name;
    while (!overlays.empty() && overlays.back().empty()) overlays.pop_back();
}

// Converts a map position in quarter pixels to a screen position in whole pixels, rounding up.
static int ToScreen(int position, const MapAxis& axis) { return (position - axis.viewPosition + 3) >> 2; }

// On a vertically looping map, wraps rows above the screen to the bottom of the map, unless zooming makes them visible.
static int WrapVertically(const Game& game, int screenY) {
    const MapAxis& axis = game.state.map.y;
    if (!axis.loops) return screenY;
    const int first = std::min(0, VisibleArea(game).top) + 1;
    return first + axis.Wrapped(screenY - first, game.run.start.tileSize);
}

library::Point Character::DrawPosition(const Game& game) const {
    const int tileSize = game.run.start.tileSize;
    const MapAxis& axisX = game.state.map.x;
    int screenX = ToScreen(drawnX, axisX) + tileSize / 2;
    if (axisX.loops) {
        const int size = axisX.cells * tileSize;
        const library::Rect view = VisibleArea(game);
        screenX = axisX.Wrapped(screenX, tileSize);
        if (screenX > view.right + std::max((size - view.Width()) / 2, 0)) screenX -= size;
    }
    const int64_t fromTop = jumpFramesLeft - halfJumpFrames, peak = int64_t{halfJumpFrames} * halfJumpFrames;
    const int arc =
        jumpFramesLeft ? int(std::max<int64_t>(3 * (fromTop * fromTop - peak) / (160 / tileSize), -BeyondAnyMap)) : 0;
    const int screenY =
        arc + ToScreen(drawnY, game.state.map.y) - std::clamp(height, -BeyondAnyMap, BeyondAnyMap) + tileSize;
    return {screenX + shake.Now().x, WrapVertically(game, screenY) + shake.Now().y};
}

int Character::DrawOrderY(const Game& game) const {
    return WrapVertically(game, ToScreen(drawnY, game.state.map.y) + game.run.start.tileSize) + shake.Now().y;
}

bool Character::Covers(const Map& map, int column, int row) const {
    const auto offsetAlong = [](const MapAxis& axis, int position, int from) {
        const int size = 2 * axis.cells;
        return axis.loops ? Wrap(position - from, size) : Wrap(position, size) - from;
    };
    const int offsetX = offsetAlong(map.x, column, x), offsetY = offsetAlong(map.y, row, y);
    return (offsetX == 0 || offsetX == 1) && (offsetY == 0 || (tall && offsetY == 1));
}

constexpr int NotDrawn = -(1 << 29);  // marks a missing drawn position; far outside any map

// A corrupt save can contain arbitrary values.
static void KeepInRange(SavedCharacter& c) {
    const auto clamp = [](auto& value, int least, int most) {
        value = std::remove_reference_t<decltype(value)>(std::clamp<int>(value, least, most));
    };
    for (int* value : {&c.x, &c.y, &c.height, &c.opacityShift.value.target}) clamp(*value, -BeyondAnyMap, BeyondAnyMap);
    for (int* value : {&c.pulse.length, &c.pulse.phase}) clamp(*value, 0, BeyondAnyMap);
    for (int* value : {&c.shiftX, &c.shiftY}) clamp(*value, 0, 23);
    clamp(c.id, LastFollower, MapEvent::MaxId);
    clamp(c.tile, -1, MapData::EmptyCell);
    for (int* value : {&c.drawnX, &c.drawnY}) clamp(*value, NotDrawn, -NotDrawn);
    clamp(c.halfJumpFrames, 0, 100);
    clamp(c.jumpFramesLeft, 0, 2 * c.halfJumpFrames);
    clamp(c.direction, 1, 9);
    clamp(c.stepLength, 1, 2);
    clamp(c.shadow, 0, 0xFF);
}

template <class Archive>
static void CharacterFields(Archive& a, SavedCharacter& c) {
    a(c.id, c.x, c.y, c.height, c.erased, c.tile);
    a.Text16(c.graphic);
    a(c.opacity, c.blend, c.direction, c.pattern, c.forcedRoute, c.through, c.route, c.savedRoute);
    a(c.moveKind, c.speed, c.frequency, c.animationSpeed, c.routeIndex, c.savedRouteIndex);
    a(c.directionFixed, c.topPriority, c.turnedAtStart);
    const bool sectionRead = a.Section([&](auto& section) {
        section(c.restPattern, c.hidden, c.tall, c.shadow, c.facingBefore);
        section(c.drawnX, c.drawnY, c.jumpFramesLeft, c.halfJumpFrames, c.routeWait);
    });
    if (!sectionRead) c.drawnX = c.drawnY = NotDrawn;
    a.Since(112, c.animatesWalking, c.animatesIdle);
    a.Since(115, c.pulse.color, c.pulse.length, c.pulse.phase, c.pulse.mode);
    a.Since(120, c.stepLength);
    a.Since(133, c.opacityShift.value.target, c.opacityShift.time.total, c.opacityShift.time.remaining);
    if (a.version >= 138) {
        int16_t count = int16_t(c.overlays.size());
        a(count);
        if constexpr (Archive::Reading) {
            if (count < 0 || count > 5) return a.Fail();
            c.overlays.resize(size_t(count));
        }
        for (std::string& overlay : c.overlays) a.Text16(overlay);
        a(c.fixedFrame, c.masked, c.shiftX, c.shiftY);
    }
    if constexpr (Archive::Reading) KeepInRange(c);
}
void Fields(SaveWriter& a, SavedCharacter& character) { CharacterFields(a, character); }
void Fields(SaveReader& a, SavedCharacter& character) { CharacterFields(a, character); }

}  // namespace varn
