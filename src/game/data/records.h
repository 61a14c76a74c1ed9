// What the game's files hold: event commands, maps, tilesets, common events. Each record lists its fields once, in
// file order. Loaded records never change: a running script keeps the list it started with.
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
    std::vector<int> args;  // as many as the code takes
    std::string text;
};
template <class Archive>
void Fields(Archive& a, MoveCommand& command) {
    a(command.code, command.args, command.text);
}

// One way of moving: what the character does, how, and how fast.
struct MoveRoute {
    enum Kind : uint8_t { Stands, Own, Random, TowardHero };
    enum Option : uint8_t {
        Steps = 1,  // on the spot
        Walks = 2,  // moves its legs while it goes
        DirectionFixed = 4,
        Through = 8,
        TopPriority = 0x10,
        Tall = 0x20,
        HalfTileUp = 0x40,    // where it starts
        HalfTileLeft = 0x80,  // the same
    };
    enum Flag : uint8_t { Repeat = 1, SkipBlocked = 2, Wait = 4 };  // the move-route command reads the last one

    uint8_t kind = Stands;
    uint8_t animationSpeed = 3;  // 0 to 6
    uint8_t speed = 3;           // 0 to 6; pixels a frame come from the game's step table
    uint8_t frequency = 3;       // an own move comes after 20 x frequency² frames of rest; 0: as often as possible
    uint8_t options = Steps | Walks;
    uint8_t flags = SkipBlocked;
    std::vector<MoveCommand> commands;
};
template <class Archive>
void Fields(Archive& a, MoveRoute& route) {
    a(route.kind, route.animationSpeed, route.speed, route.frequency, route.options, route.flags, route.commands);
}

// One line of a script.
struct EventCommand {
    std::vector<int> args;  // the command's code comes first; an empty list is code 0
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

using CommandList = std::shared_ptr<const std::vector<EventCommand>>;  // null is an empty one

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

// When a page or a common event may start.
struct StartCondition {
    enum PageKind : uint8_t { DecideKey, Auto, Parallel, HeroTouch, EventTouch };
    enum CommonKind : uint8_t { OnlyCalled, Automatic, ParallelWhile, ParallelAlways };

    uint8_t kind = 0;            // one of the above
    std::vector<Condition> all;  // every one must hold

    int OfCommonEvent() const { return kind & 15; }  // its higher bits don't tell when it starts
};
template <class Archive>
void Fields(Archive& a, StartCondition& start) {
    a(start.kind, start.all);
}

// Whether all conditions hold. `getInt` reads a VariableId. A self variable is one of the event; without an event (-1)
// such a condition fails.
template <class GetInt>
bool ConditionsHold(const StartCondition& start, int event, GetInt getInt) {
    const auto isOwn = [](VariableId id) { return FindPlace(id).kind == Place::OwnEventSelf; };
    const auto read = [&](VariableId id) { return getInt(isOwn(id) ? EventSelfId(event, FindPlace(id).index) : id); };
    return std::ranges::all_of(start.all, [&](const Condition& condition) {
        if (event < 0 && (isOwn(condition.variable) || isOwn(condition.value))) return false;
        return Holds(read(condition.variable), condition.compare, read(condition.value));
    });
}

// What a map event is while the page's conditions hold. The last page that may start is the one.
struct EventPage {
    int tile = -1;          // a base tile drawn as the character, -1 none
    std::string graphic;    // image below the data folder; "T.png", "TX.png", "$.png" in the name choose its layout
    uint8_t direction = 2;  // 1 to 9 by keypad
    uint8_t pattern = 1;    // the resting column: 1 is the middle of 3, 2 that of 5
    uint8_t opacity = 255;
    uint8_t blend = 0;  // 0 normal, 1 add, 2 subtract, 3 the library's mode 11
    StartCondition start;
    MoveRoute route;
    CommandList commands;
    uint8_t shadow = 0xFF;       // entry of system database type 9; 0xFF none
    uint8_t hitX = 0, hitY = 0;  // half tiles that the hit area is wider and higher
};
template <class Archive>
void Fields(Archive& a, EventPage& page) {
    a(page.tile, page.graphic, page.direction, page.pattern, page.opacity, page.blend, page.start, page.route,
      page.commands, page.shadow, page.hitX, page.hitY);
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

    static constexpr bool IsSide(int cells) { return cells >= 1 && cells <= 2000; }

    std::string name;
    int tileset = 0;              // index into the tileset list
    int width = 20, height = 15;  // cells
    // Cell (x, y) is at x * height + y. Below 100000: base tile v. Else autotile v / 100000 - 1 with one pattern digit
    // for each quarter: thousands top left, hundreds top right, tens bottom left, units bottom right.
    std::array<std::vector<int>, 3> layers = {std::vector(300, EmptyCell), std::vector(300, EmptyCell),
                                              std::vector(300, EmptyCell)};
    std::vector<std::shared_ptr<const MapEvent>> events;  // ids ascend

    int FindEventIndex(int event) const;  // place in `events`, -1 when absent
};
template <class Archive>
void Fields(Archive& a, MapData& map) {
    a(map.name, map.tileset, map.width, map.height, map.layers, map.events);
}
bool Valid(const MapData& map);

struct TileSet {
    enum Flag : int {
        BottomClosed = 1,  // sides; all four make the tile impassable
        LeftClosed = 2,
        RightClosed = 4,
        TopClosed = 8,
        AllClosed = 0xF,
        AlwaysAbove = 0x10,  // above characters
        Quarters = 0x20,     // the first four bits are blocked quarters: bottom right, bottom left, top right, top left
        Bush = 0x40,
        Counter = 0x80,
        AboveRowsAbove = 0x100,  // above characters of the rows above
        AsBelow = 0x200,         // passable like the layer below
    };
    static constexpr int BaseTiles = 32;  // tile index of base tile 0; the autotiles come before it

    std::string name;
    std::array<std::string, 32> images;                    // [0] base tiles, [1] to [31] autotiles
    std::vector<uint8_t> tags = std::vector<uint8_t>(32);  // terrain by tile index; 0 none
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

    static constexpr int MaxId = 9999;  // as far as variable ids reach
};
template <class Archive>
void Fields(Archive& a, CommonEvent& event) {
    a(event.name, event.start, event.commands);
}
using CommonEventList = std::vector<CommonEvent>;  // index = id
bool Valid(const CommonEvent& event);
bool Valid(const CommonEventList& events);

// Where a map stands in the editor's tree.
struct MapPlace {
    int map = 0;
    int parent = -1;  // -1 at the top
};
template <class Archive>
void Fields(Archive& a, MapPlace& place) {
    a(place.map, place.parent);
}

}  // namespace varn
