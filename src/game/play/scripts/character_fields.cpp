#include "game/play/scripts/character_fields.h"

#include <algorithm>

#include "game/data/variable_ids.h"
#include "game/play/map/people.h"
#include "game/play/scripts/scripts.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {
namespace {

enum Field { CellX, CellY, HalfTileX, HalfTileY, Height, Shadow, Facing, Image, ShiftX, ShiftY };
static_assert(Image == CharacterImageField);

constexpr int NoShadow = 0xFF;

// A step across the edge of a looping map is only wrapped by the character's next update.
library::Point PositionOnMap(const Map& map, const Character& character) {
    return {map.x.Wrapped(character.x), map.y.Wrapped(character.y)};
}

// An event's shadow comes from its page. The party's shadows are system settings, which persist across maps.
int ReadShadow(const SystemState& system, const Character& character) {
    if (character.id == Hero) return system.heroShadow;
    if (character.id < Hero) return system.followerShadows[size_t(FirstFollower - character.id)];
    return character.shadow == NoShadow ? -1 : character.shadow;
}

void WriteShadow(SystemState& system, Character& character, int value) {
    if (character.id == Hero)
        system.heroShadow = int16_t(std::clamp(value, -1, NoShadow));
    else if (character.id < Hero)
        system.followerShadows[size_t(FirstFollower - character.id)] = value;
    else
        character.shadow = value < 0 ? NoShadow : std::min(value, NoShadow);
}

}  // namespace

int RunningEvent(const Game& game) {
    const Interpreter::Call* call = game.now.scripts->RunningCall();
    return call && call->mapId == game.state.map.id ? call->eventId : -1;
}

void ReportMissingCharacter(Game& game, int character) {
    if (character == ThisEvent)
        Report(game, "Can't find [this Event]'s ID event.");
    else
        Report(game, "There is no character %d on this map.", character);
}

void PlaceCharacter(Game& game, Character& character, int x, int y, bool halfTiles) {
    character.MoveTo(game, x, y, halfTiles ? Character::HalfTiles : Character::Cells);
    if (character.id != Hero || game.state.system.scrollLocked) return;
    const library::Point view = ViewCentredOn(game, {character.x, character.y});
    game.state.map.x.viewPosition = view.x;
    game.state.map.y.viewPosition = view.y;
}

std::optional<int> ReadCharacterField(Game&, SavedGame& state, int id, int field) {
    const Character* character = FindCharacter(state, id);
    if (!character) return {};
    const auto [x, y] = PositionOnMap(state.map, *character);
    switch (field) {
        case CellX: return x / 2;
        case CellY: return y / 2;
        case HalfTileX: return x;
        case HalfTileY: return y;
        case Height: return character->height;
        case Shadow: return ReadShadow(state.system, *character);
        case Facing: return character->direction;
        case ShiftX: return character->shiftX;
        case ShiftY: return character->shiftY;
        default: return 0;
    }
}

// A saved game has no map loaded for collision checks, so its characters are simply placed at the new position. Loading
// the game keeps the view inside the map.
bool WriteCharacterField(Game& game, SavedGame& state, int id, int field, int value) {
    Character* character = FindCharacter(state, id);
    if (!character) return false;
    const bool live = &state == &game.state;
    const int position = std::clamp(value, -BeyondAnyMap, BeyondAnyMap);
    const auto moveTo = [&](int x, int y) {
        if (live) return PlaceCharacter(game, *character, x, y, true);
        character->x = x;
        character->y = y;
        character->SnapDrawnPosition(game);
        if (id != Hero || state.system.scrollLocked) return;
        const library::Point view = UnclampedViewCentredOn(game.run.start, state.system, {x, y});
        state.map.x.viewPosition = view.x;
        state.map.y.viewPosition = view.y;
    };
    const auto shift = [&](int Character::*axis, int x, int y) {
        if (live) return character->SlideByPixels(game, x, y);
        character->*axis = position;
        character->SnapDrawnPosition(game);
    };
    const library::Point before = PositionOnMap(state.map, *character);
    switch (field) {
        case CellX: moveTo(position * 2, before.y); break;
        case CellY: moveTo(before.x, position * 2); break;
        case HalfTileX: moveTo(position, before.y); break;
        case HalfTileY: moveTo(before.x, position); break;
        case Height: character->height = std::clamp(value, -BeyondAnyMap, BeyondAnyMap); break;
        case Shadow: WriteShadow(state.system, *character, value); break;
        case Facing:
            if (value >= 1 && value <= 9 && value != 5) character->Face(value);
            break;
        case ShiftX: shift(&Character::shiftX, position - character->shiftX, 0); break;
        case ShiftY: shift(&Character::shiftY, 0, position - character->shiftY); break;
        default: break;
    }
    character->facingBefore = 0;
    return true;
}

std::optional<std::string> ReadCharacterImage(SavedGame& state, int id) {
    const Character* character = FindCharacter(state, id);
    return character ? std::optional(character->graphic) : std::nullopt;
}

bool WriteCharacterImage(SavedGame& state, int id, std::string_view image) {
    Character* character = FindCharacter(state, id);
    if (!character) return false;
    character->graphic = image;
    character->facingBefore = 0;
    return true;
}

}  // namespace varn
