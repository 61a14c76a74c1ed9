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
static int ToScreen(int fine, const MapAxis& axis) { return (fine - axis.display + 3) >> 2; }

// On a vertically looping map, wraps rows above the screen to the bottom of the map, unless zooming makes them visible.
static int GoRoundUpright(const Game& game, int row) {
    const MapAxis& axis = game.state.map.y;
    if (!axis.loops) return row;
    const int first = std::min(0, VisibleArea(game).top) + 1;
    return first + axis.Wrapped(row - first, game.run.start.tileSize);
}

library::Point Character::DrawPosition(const Game& game) const {
    const int tileSize = game.run.start.tileSize;
    const MapAxis& across = game.state.map.x;
    int column = ToScreen(fineX, across) + tileSize / 2;
    if (across.loops) {
        const int size = across.cells * tileSize;
        const library::Rect view = VisibleArea(game);
        column = across.Wrapped(column, tileSize);
        if (column > view.right + std::max((size - view.Width()) / 2, 0)) column -= size;
    }
    const int64_t fromTop = jumpLeft - jumpHalf, most = int64_t{jumpHalf} * jumpHalf;
    const int arc =
        jumpLeft ? int(std::max<int64_t>(3 * (fromTop * fromTop - most) / (160 / tileSize), -BeyondAnyMap)) : 0;
    const int row =
        arc + ToScreen(fineY, game.state.map.y) - std::clamp(height, -BeyondAnyMap, BeyondAnyMap) + tileSize;
    return {column + shake.Now().x, GoRoundUpright(game, row) + shake.Now().y};
}

int Character::DrawOrderY(const Game& game) const {
    return GoRoundUpright(game, ToScreen(fineY, game.state.map.y) + game.run.start.tileSize) + shake.Now().y;
}

bool Character::Covers(const Map& map, int column, int row) const {
    const auto way = [](const MapAxis& axis, int position, int from) {
        const int size = 2 * axis.cells;
        return axis.loops ? Wrap(position - from, size) : Wrap(position, size) - from;
    };
    const int off = way(map.x, column, x), below = way(map.y, row, y);
    return (off == 0 || off == 1) && (below == 0 || (tall && below == 1));
}

constexpr int NotDrawn = -(1 << 29);  // marks a missing drawn position; far outside any map

// A corrupt save can contain arbitrary values.
static void KeepInRange(SavedCharacter& c) {
    const auto keep = [](auto& value, int least, int most) {
        value = std::remove_reference_t<decltype(value)>(std::clamp<int>(value, least, most));
    };
    for (int* value : {&c.x, &c.y, &c.height, &c.opacityShift.value.target}) keep(*value, -BeyondAnyMap, BeyondAnyMap);
    for (int* value : {&c.pulse.length, &c.pulse.phase}) keep(*value, 0, BeyondAnyMap);
    for (int* value : {&c.shiftX, &c.shiftY}) keep(*value, 0, 23);
    keep(c.id, LastFollower, MapEvent::MaxId);
    keep(c.tile, -1, MapData::EmptyCell);
    for (int* value : {&c.fineX, &c.fineY}) keep(*value, NotDrawn, -NotDrawn);
    keep(c.jumpHalf, 0, 100);
    keep(c.jumpLeft, 0, 2 * c.jumpHalf);
    keep(c.direction, 1, 9);
    keep(c.stepLength, 1, 2);
    keep(c.shadow, 0, 0xFF);
}

template <class Archive>
static void CharacterFields(Archive& a, SavedCharacter& c) {
    a(c.id, c.x, c.y, c.height, c.erased, c.tile);
    a.Text16(c.graphic);
    a(c.opacity, c.blend, c.direction, c.pattern, c.forcedRoute, c.through, c.route, c.savedRoute);
    a(c.moveKind, c.speed, c.frequency, c.animationSpeed, c.routeIndex, c.savedRouteIndex);
    a(c.directionFixed, c.topPriority, c.turnedAtStart);
    const bool known = a.Sized([&](auto& own) {
        own(c.restPattern, c.hidden, c.tall, c.shadow, c.facingBefore);
        own(c.fineX, c.fineY, c.jumpLeft, c.jumpHalf, c.routeWait);
    });
    if (!known) c.fineX = c.fineY = NotDrawn;
    a.Since(112, c.walks, c.steps);
    a.Since(115, c.pulse.color, c.pulse.length, c.pulse.phase, c.pulse.mode);
    a.Since(120, c.stepLength);
    a.Since(133, c.opacityShift.value.target, c.opacityShift.time.total, c.opacityShift.time.left);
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
