// The `Query` command, with which scripts get information about the map, characters, pictures, sounds, text and system.
#include <algorithm>
#include <limits>
#include <optional>

#include "game/play/commands/characters.h"
#include "game/play/commands/values.h"
#include "game/play/map/character_sprite.h"
#include "game/play/map/map_view.h"
#include "game/play/map/people.h"
#include "game/play/scripts/character_fields.h"
#include "game/play/scripts/command_run.h"
#include "game/play/scripts/script_text.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/pictures.h"
#include "game/presentation/sound.h"
#include "game/state/grid.h"
#include "library/core/clock.h"
#include "platform/system.h"

namespace varn {
namespace {

struct QueryArguments {
    const CommandRun& run;
    Game& game;
    int what, a, b, c;
    std::string Name() const { return run.Text(0); }
};

// In test play, reports a position outside the map, but only once. Such positions wrap around to the opposite side.
void ReportOffMap(const QueryArguments& query) {
    const Map& map = query.game.state.map;
    const int width = map.x.cells * 2, height = map.y.cells * 2;
    const bool onMap = query.a >= 0 && query.a < width && query.b >= 0 && query.b < height;
    if (onMap || query.game.run.start.posErrorSuppressed || std::exchange(query.game.now.scripts->reportedOffMap, true))
        return;
    if (query.game.run.start.testPlay)
        ReportLines(
            query.game,
            Localize("Error for Test Play only: The specified position is off-screen. Safe to ignore. This error "
                     "will appear only once."),
            Localize("Specified position X %d Y %d  (map limit X %d  Y %d)", query.a, query.b, width - 1, height - 1));
}

int QueryMap(const QueryArguments& query) {
    enum What {
        TerrainTag,
        CanStand,
        TilesPassable,
        EventAt,
        TileValue,
        TileFlags,
        FirstTileProperty,  // this value and the next five are the values of TileProperty
        Width = 12,
        Height,
        MapId,
        Events,
        EventNamed,
        Ground,
        FirstQuarterProperty = 106  // this value and the next four are the first five of those, for a quarter tile
    };
    const Map& map = query.game.state.map;
    const People& people = *query.game.state.people;
    constexpr int farthest = 1 << 30;  // leaves headroom for neighbouring positions
    const int x = std::clamp(query.a, -farthest, farthest), y = std::clamp(query.b, -farthest, farthest);
    const int layer = std::clamp(query.c, 0, 2);
    switch (query.what) {
        case Width: return map.x.cells;
        case Height: return map.y.cells;
        case MapId: return map.id;
        case Events: return int(people.events.size());
        case EventNamed: return people.FindEventByName(query.Name());
        default: break;
    }
    if (map.id < 0) return 0;
    ReportOffMap(query);
    switch (query.what) {
        case TerrainTag: return map.GetTerrainTag(x, y);
        case CanStand:  // a character is two half tiles wide
            return map.CanMove(x, y, 0, 0) && people.FindEventAt(map, x, y) < 0 &&
                   people.FindEventAt(map, x + 1, y) < 0;
        case TilesPassable: return map.CanMove(x, y, 0, 0);
        case Ground: return map.IsGroundAt(x, y);
        case EventAt: {
            const auto covers = [&](const Event& event) { return !event.erased && event.Covers(map, x, y); };
            const auto found = std::ranges::find_if(people.events, covers);
            return found == people.events.end() ? -1 : found->id;
        }
        case TileValue: return map.GetTile(layer, Wrap(x, map.x.cells * 2) / 2, Wrap(y, map.y.cells * 2) / 2);
        case TileFlags: {
            const size_t tile = size_t(map.GetTileIndex(x, y, layer));
            return tile < map.tileFlags.size() ? map.tileFlags[tile] : 0;
        }
        default: {
            const bool quarter = query.what >= FirstQuarterProperty;
            const auto property = TileProperty(query.what - (quarter ? FirstQuarterProperty : FirstTileProperty));
            return GetTileProperty(query.game, property, x, y, layer, quarter);
        }
    }
}

int QueryCharacter(const QueryArguments& query) {
    enum What {
        ScreenX = 20,
        ScreenY,
        Moving,
        Jumping,
        ForcedRoute,
        Pattern,
        Opacity,
        Speed,
        Frequency,
        AnimationSpeed,
        Page,
        FrameWidth,
        FrameHeight,
        IdleFrames,
        Distance,
        DirectionTo,
        Exists,
        Tile
    };
    Game& game = query.game;
    if (query.what == Exists) return FindCharacter(game.state, CharacterId(query.run, query.a)) != nullptr;
    const Character* character = FindCharacter(query.run, query.a);
    if (!character) return 0;
    switch (query.what) {
        case ScreenX: return character->DrawPosition(game).x;
        case ScreenY: return character->DrawPosition(game).y;
        case Moving: return character->IsMoving(game);
        case Jumping: return character->IsJumping();
        case ForcedRoute: return character->forcedRoute;
        case Pattern: return character->pattern;
        case Opacity: return character->opacity;
        case Speed: return character->speed;
        case Frequency: return character->frequency;
        case AnimationSpeed: return character->animationSpeed;
        case Page: {
            const Event* event = game.state.people->FindEvent(character->id);
            return event ? event->page + 1 : 0;
        }
        case FrameWidth: return FindFrameSize(game, *character).width;
        case FrameHeight: return FindFrameSize(game, *character).height;
        case IdleFrames: return character->idleFrames;
        case Tile: return character->tile;
        default: break;
    }
    const Character* other = FindCharacter(query.run, query.b);
    if (!other) return 0;
    const int dx = game.state.map.x.Distance(character->x, other->x),
              dy = game.state.map.y.Distance(character->y, other->y);
    if (query.what == Distance) return std::max(Magnitude(dx), Magnitude(dy));
    return dx || dy ? DirectionOf(dx, dy) : 0;
}

int QueryPicture(const QueryArguments& query) {
    enum What { Property = 40, Exists, Count, UnderMouse, FreeNumber };
    Pictures& list = *query.game.state.pictures;
    const auto find = [&](int number) {
        const PictureRecord* picture = list.Find(number);
        return picture && !picture->IsRemovable() ? picture : nullptr;
    };
    switch (query.what) {
        case Property: {
            const PictureRecord* picture = find(query.a);
            return picture ? picture->GetProperty(query.game, PropertyCode(query.c)) : -1;
        }
        case Exists: return find(query.a) != nullptr;
        case Count: return int(std::ranges::count(list.pictures, false, &PictureRecord::IsRemovable));
        case UnderMouse: {
            const auto range = list.Range(query.a, query.b);
            for (auto picture = range.rbegin(); picture != range.rend(); ++picture)
                if (picture->GetProperty(query.game, PropertyCode::UnderMouse) == 1) return picture->number;
            return -1;
        }
        case FreeNumber: {
            int number = query.a;
            while (number < std::numeric_limits<int>::max() && find(number)) ++number;
            return number;
        }
        default: return 0;
    }
}

int QuerySound(const QueryArguments& query) {
    enum What { MusicEntry = 50, AmbienceEntry, MusicPosition, MusicLength, AmbiencePosition, AmbienceLength, Effects };
    const SystemState& system = query.game.state.system;
    const SoundManager& sound = *query.game.sound;
    switch (query.what) {
        case MusicEntry: return system.music.entry;
        case AmbienceEntry: return system.ambience.entry;
        case MusicPosition: return sound.GetPositionMs(SoundManager::Music);
        case MusicLength: return sound.GetLengthMs(SoundManager::Music);
        case AmbiencePosition: return sound.GetPositionMs(SoundManager::Ambience);
        case AmbienceLength: return sound.GetLengthMs(SoundManager::Ambience);
        case Effects: return sound.CountEffects(query.a);
        default: return 0;
    }
}

int QueryText(const QueryArguments& query) {
    enum What { TextWidth = 60, TextHeight };
    TextState text;
    text.SetText(ExpandText(query.game, query.run.Call(), query.run.command.Text(0)));
    const library::Size size = text.MeasureText(query.game);
    return query.what == TextWidth ? size.width : size.height;
}

int QuerySystem(const QueryArguments& query) {
    enum What {
        Milliseconds = 70,
        Microseconds,
        UsedMemory,
        CommonEvents,
        CommonEventNamed,
        VariablesInSet,
        EventSelf,
        PartyMembers,
        PartyPosition
    };
    constexpr int clockModulo = 1000000000;
    Game& game = query.game;
    const Player& player = game.state.people->hero;
    switch (query.what) {
        case Milliseconds: return int(library::GetMicrosecondTime() / 1000 % clockModulo);
        case Microseconds: return int(library::GetMicrosecondTime() % clockModulo);
        case UsedMemory: return int(platform::UsedMemory() >> 20);
        case CommonEvents: return int(game.data.commonEvents.size());
        case CommonEventNamed: return FindCommonEvent(game.data, query.Name());
        case VariablesInSet:
            return query.a >= 0 && query.a < VariableStore::Sets ? game.state.variables.SetSize(query.a) : 0;
        case EventSelf:
            if (query.c < 0 || query.c >= EventSelfNumbers) return 0;
            return game.state.variables.FindSelf(query.a < 0 ? game.state.map.id : query.a, query.b, query.c);
        case PartyMembers: return 1 + int(std::ranges::count_if(player.followers, &Character::HasGraphic));
        case PartyPosition: {
            const std::string name = query.Name();
            if (name.empty()) return 0;
            if (player.graphic == name) return 1;
            const auto found = std::ranges::find(player.followers, name, &Character::graphic);
            return found == player.followers.end() ? 0 : 2 + int(found - player.followers.begin());
        }
        default: return 0;
    }
}

int QueryNothing(const QueryArguments&) { return 0; }

struct QueryGroup {
    int first;  // its first query number; the range ends where the next group starts
    int (*handler)(const QueryArguments& query);
};
constexpr QueryGroup QueryGroups[] = {{std::numeric_limits<int>::min(), QueryNothing},
                                      {0, QueryMap},
                                      {20, QueryCharacter},
                                      {40, QueryPicture},
                                      {50, QuerySound},
                                      {60, QueryText},
                                      {70, QuerySystem},
                                      {100, QueryMap},
                                      {111, QueryNothing}};

}  // namespace

static void Query(CommandRun& run) {
    const auto [to, what, a, b, c, assign] = run.Ints<6>();
    const QueryGroup& group = std::ranges::upper_bound(QueryGroups, what, {}, &QueryGroup::first)[-1];
    const int answer = group.handler({run, run.game, what, a, b, c});
    if (to) AssignNumber(run.game, to, assign, answer);
}

constinit const CommandInfo QueryRows[] = {
    {Code::Query, "Query", "d to, n what, v a=0, v b=0, v c=0, n assign=0", "P text", '-', Query},
};
constinit const std::span<const CommandInfo> QueryCommands = QueryRows;

}  // namespace varn
