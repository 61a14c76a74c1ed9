// The three maps, defined as ASCII art, and their tile set.
#include <algorithm>
#include <span>
#include <string_view>

#include "canvas.h"
#include "game.h"
#include "tiles.h"

namespace sample {

using varn::MapData;
using varn::TileSet;

// T tree, ^ roof, # wall, D door, ~ water, b tall grass, F fence, * flowers, ',' path, . meadow.
// M, c, S, k and w only mark the positions of events: Mira, the chest, the sign, the cat and the well.
static constexpr std::string_view Village[] = {
    "TTTTTTTTTTTTTTTTTTTTTTTTTTTTTT",  //
    "T............................T",  //
    "T..^^^^^......T......~~~~~...T",  //
    "T..^^^^^............~~~~~~~..T",  //
    "T..#####...bb.......~~~~~~~..T",  //
    "T..##D##...bb........~~~~~...T",  //
    "T....,.......................T",  //
    "T....,,,,,,,,,,,,,,,.........T",  //
    "T....*...,...M....*,.....T...T",  //
    "T........,.........,.S.......T",  //
    "T..FFFF..,...T.....,..T......T",  //
    "T..Fc.F..,.........,,,,,,,,,,,",  //
    "T..F..F..,...................*",  //
    "T..FF.F..,,,,,,,.........k...T",  //
    "T..............,......*......T",  //
    "T...T..........,......TTT....T",  //
    "T..............,.............T",  //
    "T......*.......,,,.w....T....T",  //
    "T............................T",  //
    "TTTTTTTTTTTTTTTTTTTTTTTTTTTTTT",
};

// s shelf, b bed, C counter, t table, o music box on a table, K keeper, v exit.
static constexpr std::string_view House[] = {
    "....................",  //
    "...##############...",  //
    "...##############...",  //
    "...ss,,o,,,,,,,bb...",  //
    "...,,,,,,,,,,,,bb...",  //
    "...,,K,,,,,,,,,,,...",  //
    "...CCCCC,,,,,,,,,...",  //
    "...,,,,,,,,,,,,,,...",  //
    "...,,,,,,,,,tt,,,...",  //
    "...,,,,,,,,,tt,,,...",  //
    "...,,,,,,,,,,,,,,...",  //
    "...,,,,,,,,,,,,,,...",  //
    ".........vv.........",  //
    "....................",  //
    "....................",
};

// = planks, v way back, r back rail, R front rail, i piles in the water. Other cells are empty, so the panorama shows
// through.
static constexpr std::string_view Pier[] = {
    "........................",  //
    "........................",  //
    "........................",  //
    "........................",  //
    "........................",  //
    "........................",  //
    "rrrrrrrrrrrrrrrrrrrrrrrr",  //
    "========================",  //
    "=v======================",  //
    "========================",  //
    "RRRRRRRRRRRRRRRRRRRRRRRR",  //
    "i...i...i...i...i...i...",  //
    "........................",  //
    "........................",  //
    "........................",
};

// Compares each row with the first. With no rows, all_of never calls the lambda, so rows[0] isn't
// read and the result is true.
constexpr bool IsRectangular(std::span<const std::string_view> rows) {
    return std::ranges::all_of(rows, [&](std::string_view row) { return row.size() == rows[0].size(); });
}
// MakeMap takes the width from the first row and uses it to index all the others, so a shorter row
// would be read past its end. This stops the build instead.
static_assert(IsRectangular(Village) && IsRectangular(House) && IsRectangular(Pier));

// These values index `images`, `flags` and `tags` in MakeTileSet and also select the cell numbers
// in PutAuto, so changing one changes all of these together.
enum AutoTile { Path = 1, Water = 2 };

namespace {

// Pairs the drawing that is read with the map that is written. It owns neither, so both must
// outlive it, and the map's size and layers must be set before the methods are used.
struct Sketch {
    std::span<const std::string_view> rows;
    MapData& map;

    // Thanks to this rule, a path that reaches the border seems to continue beyond it. The village
    // path that ends at (29, 11) therefore gets no closed end there.
    bool Is(int x, int y, std::string_view letters) const {  // cells outside the map match any letter
        if (x < 0 || y < 0 || x >= map.width || y >= map.height) return true;
        return letters.find(rows[size_t(y)][size_t(x)]) != letters.npos;
    }
    // Cells are stored column by column: in the village, which is 20 cells high, (3, 2) is at 3 *
    // 20 + 2 = 62. Negative coordinates are dropped, which the trees in row 0 need because their
    // tops would be in row -1. There is no upper check, so callers must stay within the width and
    // height.
    void Put(int layer, int x, int y, int cell) {
        if (x >= 0 && y >= 0) map.layers[size_t(layer)][size_t(x * map.height + y)] = cell;
    }
    // Places an autotile. Each quarter gets one digit, determined by which of its neighbours are the same kind of tile.
    void PutAuto(AutoTile tile, int x, int y, std::string_view letters) {
        int digits = 0;
        // The order is top left, top right, bottom left, bottom right, so the top left quarter
        // ends up as the thousands digit.
        for (const auto& [dx, dy] : {std::pair{-1, -1}, {1, -1}, {-1, 1}, {1, 1}}) {
            const bool vertical = Is(x, y + dy, letters), horizontal = Is(x + dx, y, letters);
            // 4 means that both sides and the diagonal match, 3 that only the diagonal is missing,
            // 1 that just the vertical neighbour matches, 2 just the horizontal one, and 0
            // neither. The diagonal matters only when both sides match.
            const int pattern = vertical && horizontal ? (Is(x + dx, y + dy, letters) ? 4 : 3)
                                : vertical             ? 1
                                : horizontal           ? 2
                                                       : 0;
            digits = digits * 10 + pattern;
        }
        // Each autotile has its own range of cell numbers, starting at a multiple of EmptyCell.
        // The path cell at (29, 11) has matches to its left and right but none above or below, so
        // its digits are 2222 and its number is 2 * EmptyCell + 2222.
        Put(0, x, y, (tile + 1) * MapData::EmptyCell + digits);
    }
};

void PutVillageCell(Sketch& sketch, int x, int y, char letter) {
    // Relies on the left, middle and right tiles having consecutive numbers. In the roof at
    // columns 3 to 7, column 3 becomes middle - 1 and column 7 becomes middle + 1.
    const auto roof = [&](Tile middle) {
        return !sketch.Is(x - 1, y, "^") ? middle - 1 : !sketch.Is(x + 1, y, "^") ? middle + 1 : middle;
    };
    const double noise = Noise(x, y, 101);
    // Every cell gets ground first. Letters that write to layer 0 replace it, those on layer 1
    // stand on it, and letters without a case, such as the event markers, leave it as it is.
    sketch.Put(0, x, y, noise < 0.55 ? Meadow3 : noise < 0.8 ? Meadow : noise < 0.96 ? Meadow2 : Blossoms);
    switch (letter) {
        case 'T':
            sketch.Put(1, x, y, Trunk);
            // The top goes one row up, on a layer that nothing else here writes to, so it covers
            // whatever is in that cell without replacing it.
            sketch.Put(2, x, y - 1, TreeTop);
            break;
        case '^': sketch.Put(1, x, y, roof(sketch.Is(x, y - 1, "^") ? RoofMiddle : RidgeMiddle)); break;
        case '#': {
            // The wall row directly below the roof is the upper storey, with windows in even
            // columns: 4 and 6 for the house at columns 3 to 7. Rows further down become
            // HouseWall.
            const bool upper = sketch.Is(x, y - 1, "^"), window = x % 2 == 0;
            sketch.Put(1, x, y, upper ? (window ? UpperWindow : UpperWall) : HouseWall);
            break;
        }
        case ',':
        // The door's cell counts as path, so the path below it joins up with the doorstep instead
        // of ending in a border.
        case 'D': sketch.PutAuto(Path, x, y, ",D"); break;
        case '~': sketch.PutAuto(Water, x, y, "~"); break;
        case 'b': sketch.Put(0, x, y, HighGrass); break;
        case '*': sketch.Put(0, x, y, Blossoms); break;
        case 'F':
            // A post with another one beside it is part of a horizontal run. The two in row 11,
            // around the chest, have none and become vertical.
            sketch.Put(1, x, y, sketch.Is(x - 1, y, "F") || sketch.Is(x + 1, y, "F") ? FenceHorizontal : FenceVertical);
            break;
    }
}

// Cells marked '.' stay empty and are therefore impassable, according to MakeTileSet. All others
// get a floor first, and it remains visible for letters without a case, such as K.
void PutHouseCell(Sketch& sketch, int x, int y, char letter) {
    if (letter == '.') return;
    // `upper` is true when the cell above has a different letter, which tells the back half of a
    // bed, table or wall from its front half. `left` is only meaningful for beds.
    const bool left = !sketch.Is(x - 1, y, "b"), upper = !sketch.Is(x, y - 1, std::string_view(&letter, 1));
    sketch.Put(0, x, y, WoodFloor);
    switch (letter) {
        case '#': sketch.Put(0, x, y, upper ? UpperRoomWall : RoomWall); break;
        case 's': sketch.Put(1, x, y, BookShelf); break;
        case 'b':
            sketch.Put(1, x, y, upper ? (left ? BedHeadLeft : BedHeadRight) : left ? BedFootLeft : BedFootRight);
            break;
        case 'C': sketch.Put(1, x, y, ShopCounter); break;
        case 't': sketch.Put(1, x, y, upper ? TableBack : TableFront); break;
        case 'o': sketch.Put(1, x, y, TableFront); break;
        case 'v': sketch.Put(0, x, y, Mat); break;
    }
}

void PutPierCell(Sketch& sketch, int x, int y, char letter) {
    switch (letter) {
        case '=': sketch.Put(0, x, y, Planks); break;
        case 'v': sketch.Put(0, x, y, Mat); break;
        case 'r': sketch.Put(0, x, y, BackRail); break;
        case 'R': sketch.Put(0, x, y, FrontRail); break;
        case 'i': sketch.Put(0, x, y, Pile); break;
    }
}

}  // namespace

// `number` indexes the table directly, so it must be 0 to 2, and the table must keep the order of
// the enum in namespace map.
MapData MakeMap(int number) {
    const struct {
        const char* name;
        std::span<const std::string_view> rows;
        void (*put)(Sketch&, int x, int y, char letter);
        std::vector<std::shared_ptr<const varn::MapEvent>> (*events)();
    } maps[] = {{"Village", Village, PutVillageCell, MakeVillageEvents},
                {"House", House, PutHouseCell, MakeHouseEvents},
                {"Pier", Pier, PutPierCell, MakePierEvents}};
    const auto& plan = maps[number];
    MapData map;
    map.name = plan.name;
    map.width = int(plan.rows[0].size());
    map.height = int(plan.rows.size());
    // All layers start out empty, so the put functions write only the cells they need. This must
    // come before the loop, because Put indexes the layers without resizing them.
    map.layers.fill(std::vector(size_t(map.width * map.height), MapData::EmptyCell));
    map.events = plan.events();
    Sketch sketch = {plan.rows, map};
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) plan.put(sketch, x, y, plan.rows[size_t(y)][size_t(x)]);
    return map;
}

varn::TileSet MakeTileSet() {
    constexpr int closed = TileSet::AllClosed, crown = TileSet::AlwaysAbove | TileSet::AsBelow;
    enum Terrain : uint8_t { None, Grassy, Firm, Wooden, Wet };
    const struct {
        int tile;
        int flags;
        Terrain tag;
    } rules[] = {
        {Meadow, 0, Grassy},
        {Meadow2, 0, Grassy},
        {Meadow3, 0, Grassy},
        {Blossoms, 0, Grassy},
        {HighGrass, TileSet::Bush, Grassy},
        {Trunk, closed, None},
        {TreeTop, crown, None},
        {FenceHorizontal, closed, None},
        {FenceVertical, closed, None},
        {SignPost, 0, None},
        {HouseWall, closed, None},
        {HouseWindow, closed, None},
        {UpperWall, closed, None},
        {UpperWindow, closed, None},
        {RoofLeft, closed, None},
        {RoofMiddle, closed, None},
        {RoofRight, closed, None},
        {RidgeLeft, TileSet::AlwaysAbove, None},
        {RidgeMiddle, TileSet::AlwaysAbove, None},
        {RidgeRight, TileSet::AlwaysAbove, None},
        {WoodFloor, 0, Firm},
        {Mat, 0, Firm},
        {MusicBoxOnTable, 0, None},
        {RoomWall, closed, None},
        {UpperRoomWall, closed, None},
        {ShopCounter, closed | TileSet::Counter, None},
        {BookShelf, closed, None},
        {BedHeadLeft, closed, None},
        {BedHeadRight, closed, None},
        {BedFootLeft, closed, None},
        {BedFootRight, closed, None},
        {TableFront, closed, None},
        {TableBack, closed, None},
        {Planks, 0, Wooden},
        {BackRail, closed, None},
        {FrontRail, closed, None},
        {Pile, closed, None},
        {StoneStep, TileSet::Quarters | 8, Firm},  // its top left quarter is blocked
    };
    TileSet set;
    set.name = "Bay";
    set.images[0] = "Tiles/Town.png";
    set.images[Path] = "Tiles/Path.png";
    set.images[Water] = "Tiles/Water.png";
    // The ordinary tiles come after the first BaseTiles entries, where the autotiles have theirs.
    // The vectors must be this long before the loop writes to them. Tiles without a rule keep
    // flags and tag 0.
    set.flags.resize(TileSet::BaseTiles + TileCount);
    set.tags.resize(TileSet::BaseTiles + TileCount);
    for (const auto& rule : rules) {
        set.flags[size_t(TileSet::BaseTiles + rule.tile)] = rule.flags;
        set.tags[size_t(TileSet::BaseTiles + rule.tile)] = rule.tag;
    }
    set.flags[0] = closed;  // empty cells are impassable
    // Only the water is closed. The path's flags stay 0, so it can be walked on.
    set.flags[Water] = closed;
    set.tags[Path] = Firm;
    set.tags[Water] = Wet;
    return set;
}

}  // namespace sample
