// The structs stored in a game's files: event commands, maps, tilesets and common events. Each lists its fields once,
// in file order. Loaded data is immutable, so a running script keeps the command list it started with.
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "game/data/codes.h"
#include "game/data/serialization.h"
#include "game/data/variable_ids.h"

namespace varn {

struct MoveCommand {
    RouteCode code{};
    std::vector<int> args;  // the count depends on the code
    std::string text;
};
template <class Archive>
void Fields(Archive& a, MoveCommand& command) {
    a(command.code, command.args, command.text);
}

// Describes how a character moves: its route, options and speed.
struct MoveRoute {
    enum Kind : uint8_t { Stationary, Custom, Random, TowardHero };
    enum Option : uint8_t {
        AnimatesStanding = 1,
        AnimatesMoving = 2,
        DirectionFixed = 4,
        Through = 8,
        TopPriority = 0x10,
        Tall = 0x20,
        HalfTileUp = 0x40,    // offsets the starting position
        HalfTileLeft = 0x80,  // likewise
    };
    enum Flag : uint8_t { Repeat = 1, SkipBlocked = 2, Wait = 4 };  // Wait applies only to the Route command

    uint8_t kind = Stationary;
    uint8_t animationSpeed = 3;  // 0 to 6
    uint8_t speed = 3;           // 0 to 6; the game's step table converts it to pixels per frame
    uint8_t frequency = 3;       // idles for 20 x frequency² frames between autonomous moves; 0 means no pause
    uint8_t options = AnimatesStanding | AnimatesMoving;
    uint8_t flags = SkipBlocked;
    std::vector<MoveCommand> commands;
};
template <class Archive>
void Fields(Archive& a, MoveRoute& route) {
    a(route.kind, route.animationSpeed, route.speed, route.frequency, route.options, route.flags, route.commands);
}

// One line of a script.
struct EventCommand {
    std::vector<int> args;  // starts with the command code; an empty list means code 0
    uint8_t indent = 0;     // 0 to MaxIndent
    std::vector<std::string> texts;
    std::optional<MoveRoute> route;

    static constexpr int MaxIndent = 49;

    varn::Code Code() const { return varn::Code(Arg(0)); }
    int Arg(size_t i) const { return i < args.size() ? args[i] : 0; }
    std::string_view Text(size_t i) const { return i < texts.size() ? std::string_view(texts[i]) : std::string_view(); }
};
template <class Archive>
void Fields(Archive& a, EventCommand& command) {
    a(command.args, command.indent, command.texts, command.route);
}

using CommandList = std::shared_ptr<const std::vector<EventCommand>>;  // null means an empty list

enum class Compare : uint8_t { Equal, NotEqual, Less, LessOrEqual, Greater, GreaterOrEqual, AllBits, NoBits };
constexpr bool Holds(int left, Compare compare, int right) {
    switch (compare) {
        case Compare::Equal: return left == right;
        case Compare::NotEqual: return left != right;
        case Compare::Less: return left < right;
        case Compare::LessOrEqual: return left <= right;
        case Compare::Greater: return left > right;
        case Compare::GreaterOrEqual: return left >= right;
        case Compare::AllBits: return (left & right) == right;
        case Compare::NoBits: return (left & right) == 0;
    }
    return false;
}

struct Condition {
    VariableId variable = 0;
    Compare compare = Compare::Equal;
    int value = 0;  // a number or a VariableId
};
template <class Archive>
void Fields(Archive& a, Condition& condition) {
    a(condition.variable, condition.compare, condition.value);
}

// The trigger and conditions of a page or a common event.
struct StartCondition {
    enum PageTrigger : uint8_t { ConfirmKey, Auto, Parallel, HeroTouch, EventTouch };
    enum CommonEventTrigger : uint8_t { OnlyCalled, Automatic, ParallelWhile, ParallelAlways };

    uint8_t trigger = 0;                // a PageTrigger or a CommonEventTrigger
    std::vector<Condition> conditions;  // all of these must hold

    int GetCommonEventTrigger() const { return trigger & 15; }  // the higher bits aren't part of the trigger
};
template <class Archive>
void Fields(Archive& a, StartCondition& start) {
    a(start.trigger, start.conditions);
}

// Returns whether all conditions hold. `getInt` reads a VariableId. Self variables are those of map event `event`; if
// that is -1, any condition on a self variable fails.
template <class GetInt>
bool ConditionsHold(const StartCondition& start, int event, GetInt getInt) {
    const auto isOwn = [](VariableId id) { return DecodeVariableId(id).kind == VariableAddress::OwnEventSelf; };
    const auto read = [&](VariableId id) {
        return getInt(isOwn(id) ? EventSelfId(event, DecodeVariableId(id).index) : id);
    };
    return std::ranges::all_of(start.conditions, [&](const Condition& condition) {
        if (event < 0 && (isOwn(condition.variable) || isOwn(condition.value))) return false;
        return Holds(read(condition.variable), condition.compare, read(condition.value));
    });
}

// A map event's appearance and behaviour under given conditions. The last page whose conditions hold is active.
struct EventPage {
    int tile = -1;          // base tile to draw as the character, or -1 for none
    std::string graphic;    // image in the data folder; "T.png", "TX.png" or "$.png" selects its layout
    uint8_t direction = 2;  // numeric keypad direction, 1 to 9
    uint8_t pattern = 1;    // sprite sheet column when idle; the middle is 1 of 3 columns or 2 of 5
    uint8_t opacity = 255;
    uint8_t blend = 0;  // 0 normal, 1 add, 2 subtract, 3 multiply (`library::Blend::Fade`)
    StartCondition start;
    MoveRoute route;
    CommandList commands;
    uint8_t shadow = 0xFF;                   // entry in system database type 9, or 0xFF for none
    uint8_t hitMarginX = 0, hitMarginY = 0;  // extends the hit area on each side, in half tiles
};
template <class Archive>
void Fields(Archive& a, EventPage& page) {
    a(page.tile, page.graphic, page.direction, page.pattern, page.opacity, page.blend, page.start, page.route,
      page.commands, page.shadow, page.hitMarginX, page.hitMarginY);
}

struct MapEvent {
    int id = 0;  // 0 to MaxId
    std::string name;
    int x = 0, y = 0;  // cells
    std::vector<EventPage> pages;

    static constexpr int MaxId = 8999;
};
template <class Archive>
void Fields(Archive& a, MapEvent& event) {
    a(event.id, event.name, event.x, event.y, event.pages);
}

struct MapData {
    static constexpr int EmptyCell = 100000;

    static constexpr bool IsValidSize(int cells) { return cells >= 1 && cells <= 2000; }

    std::string name;
    int tileset = 0;              // index into the tileset list
    int width = 20, height = 15;  // cells
    // Cell (x, y) is at index x * height + y. A value v below 100000 is base tile v. Otherwise it is autotile
    // v / 100000 - 1, and its last four digits are the patterns of its quarters: top left, top right, bottom left and
    // bottom right.
    std::array<std::vector<int>, 3> layers = {std::vector(300, EmptyCell), std::vector(300, EmptyCell),
                                              std::vector(300, EmptyCell)};
    std::vector<std::shared_ptr<const MapEvent>> events;  // in ascending order of id

    int FindEventIndex(int event) const;  // returns the index into `events`, or -1 if absent
};
template <class Archive>
void Fields(Archive& a, MapData& map) {
    a(map.name, map.tileset, map.width, map.height, map.layers, map.events);
}
bool Valid(const MapData& map);

struct TileSet {
    enum Flag : int {
        BottomClosed = 1,  // blocked sides; all four make the tile impassable
        LeftClosed = 2,
        RightClosed = 4,
        TopClosed = 8,
        AllClosed = 0xF,
        AlwaysAbove = 0x10,  // drawn above characters
        Quarters = 0x20,     // bits 0 to 3 block quarters instead: bottom right, bottom left, top right, top left
        Bush = 0x40,
        Counter = 0x80,
        AboveRowsAbove = 0x100,  // drawn in front of characters in the rows above
        AsBelow = 0x200,         // uses the passability of the layer below
    };
    static constexpr int BaseTiles = 32;  // tile index of base tile 0; the autotiles come before it

    std::string name;
    std::array<std::string, 32> images;                    // [0] base tiles, [1] to [31] autotiles
    std::vector<uint8_t> tags = std::vector<uint8_t>(32);  // terrain tag by tile index; 0 means none
    std::vector<int> flags = std::vector<int>(32);         // by tile index
};
template <class Archive>
void Fields(Archive& a, TileSet& set) {
    a(set.name, set.images, set.tags, set.flags);
}
using TileSetList = std::vector<std::shared_ptr<const TileSet>>;
bool Valid(const TileSetList& sets);

struct CommonEvent {
    std::string name;
    StartCondition start;
    CommandList commands;

    static constexpr int MaxId = 9999;  // limited by the range of variable ids
};
template <class Archive>
void Fields(Archive& a, CommonEvent& event) {
    a(event.name, event.start, event.commands);
}
using CommonEventList = std::vector<CommonEvent>;  // index = id
bool Valid(const CommonEvent& event);
bool Valid(const CommonEventList& events);

// A map's position in the editor's map tree.
struct MapTreeNode {
    int map = 0;
    int parent = -1;  // -1 for a top-level map
};
template <class Archive>
void Fields(Archive& a, MapTreeNode& node) {
    a(node.map, node.parent);
}

}  // namespace varn
