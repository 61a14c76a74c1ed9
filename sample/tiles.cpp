// Ground, trees, houses and the pier: base tiles of 16 x 16 pixels in rows of eight, and two autotiles.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "canvas.h"
#include "pictures.h"
#include "tiles.h"

namespace sample {

static constexpr int Size = 16;

static void Grass(Canvas& tile, int seed, int tufts) {
    for (int y = 0; y < Size; ++y)
        for (int x = 0; x < Size; ++x)
            tile.Dot(x, y, MixColors(Paint('3'), Paint('4'), SmoothNoise(x / 4.0, y / 4.0, 4, 5) > 0.55 ? 0.22 : 0.0));
    for (int i = 0; i < tufts; ++i) {
        const int x = 1 + int(Noise(i, seed, 1) * 12), y = 2 + int(Noise(i, seed, 2) * 12);
        tile.Dot(x, y, '2');
        tile.Dot(x + 1, y + 1, '2');
        tile.Dot(x + 2, y, '2');
        if (i % 2 == 0) tile.Dot(x + 1, y - 1, '4');
    }
}

static void Flower(Canvas& tile, int x, int y, char petals) {
    tile.Dot(x, y + 2, '2');
    for (const auto& [dx, dy] : {std::pair{-1, 0}, {1, 0}, {0, -1}, {0, 1}}) tile.Dot(x + dx, y + dy, petals);
    tile.Dot(x, y, 'y');
}

static void TallGrass(Canvas& tile) {
    tile.Box(0, 0, Size, Size, '2');
    for (int row = 0; row < 5; ++row)
        for (int i = -1; i < 6; ++i) {
            const int x = i * 3 + row % 2 + int(Noise(i, row, 7) * 2), y = row * 4 - 1;
            tile.Art(x, y, {"4...", "34.4", "3343", ".33."});
        }
}

// A tree is two tiles high: its crown extends into the tile above the trunk.
static Canvas Tree() {
    Canvas tree(Size, 2 * Size);
    tree.Disc(8, 29, 7, 2.6, '2');
    tree.Box(6, 21, 4, 8, 'b');
    tree.Box(7, 21, 1, 8, 'c');
    tree.Dot(5, 28, 'b');
    tree.Dot(10, 28, 'a');
    tree.Box(9, 21, 1, 8, 'a');
    tree.Disc(8, 13.5, 8, 11, '1');
    const struct {
        double x, y, radius;
    } leaves[] = {{4, 19, 3.6}, {11.5, 19, 3.6}, {8, 20, 3.4}, {3.5, 14, 3.4}, {12.5, 14, 3.2},
                  {8, 14.5, 4}, {5, 9, 3.6},     {11, 9, 3.4}, {8, 6, 3.4}};
    for (const auto& leaf : leaves) {
        tree.Disc(leaf.x, leaf.y, leaf.radius, leaf.radius * 0.9, '2');
        tree.Disc(leaf.x - 0.5, leaf.y - 0.9, leaf.radius * 0.72, leaf.radius * 0.6, '3');
        tree.Disc(leaf.x - 1, leaf.y - 1.4, leaf.radius * 0.36, leaf.radius * 0.3, '4');
    }
    return tree;
}

static void Fence(Canvas& tile, bool vertical) {
    if (vertical) {
        tile.Box(7, 0, 1, Size, 'e');
        tile.Box(8, 0, 1, Size, 'b');
    } else {
        for (const int y : {5, 9}) {
            tile.Box(0, y, Size, 1, 'f');
            tile.Box(0, y + 1, Size, 1, 'c');
        }
    }
    tile.Box(6, 2, 4, 12, 'e');
    tile.Box(6, 2, 1, 12, 'f');
    tile.Box(9, 2, 1, 12, 'b');
    tile.Box(7, 1, 2, 1, 'f');
    tile.Box(5, 14, 6, 1, '2');
}

static void Sign(Canvas& tile) {
    tile.Box(5, 14, 7, 1, '2');
    tile.Box(7, 9, 2, 6, 'b');
    tile.Box(1, 2, 14, 8, 'e');
    tile.Box(1, 2, 14, 1, 'f');
    tile.Box(1, 9, 14, 1, 'b');
    tile.Box(3, 4, 4, 1, 'a');  // writing
    tile.Box(8, 4, 5, 1, 'a');
    tile.Box(3, 6, 7, 1, 'a');
    tile.Box(11, 6, 2, 1, 'a');
}

// Draws plaster between beams. The lower wall has a stone base.
static void Wall(Canvas& tile, bool window, bool upper) {
    for (int y = 0; y < Size; ++y)
        for (int x = 0; x < Size; ++x) tile.Dot(x, y, Noise(x, y, 3) > 0.93 ? 'f' : 'F');
    if (upper) {
        tile.Box(0, 0, Size, 2, 'a');  // shadow of the roof
        tile.Box(0, 2, Size, 1, 'e');
        tile.Box(0, 14, Size, 2, 'c');
        tile.Box(0, 15, Size, 1, 'b');
    }
    tile.Box(0, 0, 1, Size, 'c');
    tile.Box(Size - 1, 0, 1, Size, 'b');
    for (int x = 0; x < Size && !upper; ++x) {
        tile.Dot(x, 13, x % 5 == 4 ? 'm' : 'g');
        tile.Dot(x, 14, (x + 2) % 5 == 4 ? 'd' : 'm');
        tile.Dot(x, 15, 'd');
    }
    if (!window) return;
    tile.Box(3, 4, 10, 8, 'b');
    tile.Box(5, 5, 6, 6, 'y');
    tile.Box(5, 5, 6, 2, 'Y');
    tile.Box(8, 5, 1, 6, 'b');
    tile.Box(5, 8, 6, 1, 'b');
    tile.Box(3, 5, 2, 6, 'u');  // shutters
    tile.Box(11, 5, 2, 6, 'u');
    tile.Box(3, 7, 2, 1, 'n');
    tile.Box(11, 7, 2, 1, 'n');
    tile.Box(3, 12, 10, 1, '2');  // flowers below
    for (const int x : {4, 7, 10}) tile.Dot(x, 11, 'R');
    for (const int x : {5, 9, 12}) tile.Dot(x, 12, '4');
}

// `side` is -1 for the left end, 0 for the middle and 1 for the right end.
static void Roof(Canvas& tile, int side, bool upper) {
    for (int y = 0; y < Size; ++y)
        for (int x = 0; x < Size; ++x) {
            const int row = y / 4, in = y % 4, shift = (x + row * 2) % 4;
            const bool edge = in == 3 || (in == 2 && shift == 0);
            tile.Dot(x, y, edge ? 'r' : in == 0 && shift != 0 ? 'o' : 'R');
        }
    if (upper) {
        tile.Box(0, 0, Size, 1, 'o');
        tile.Box(0, 1, Size, 2, 'r');
    } else {
        tile.Box(0, Size - 2, Size, 1, 'b');
        tile.Box(0, Size - 1, Size, 1, 'a');
    }
    if (side == 0) return;
    const int x = side < 0 ? 0 : Size - 2;
    tile.Box(x, 0, 2, Size, 'c');
    tile.Box(side < 0 ? 0 : Size - 1, 0, 1, Size, 'b');
}

static void Boards(Canvas& tile, std::string_view paints, int seed) {  // highlight, mid-tone, shadow, gap
    for (int y = 0; y < Size; ++y)
        for (int x = 0; x < Size; ++x) {
            const int board = y / 4, in = y % 4;
            const int joint = int(Noise(board, seed, 9) * Size);
            char paint = paints[1];
            if (in == 3)
                paint = paints[3];
            else if (x == joint)
                paint = paints[2];
            else if (in == 0)
                paint = paints[0];
            else if (Noise(x / 3, y, seed) > 0.82)
                paint = paints[2];
            tile.Dot(x, y, paint);
        }
}

static void InnerWall(Canvas& tile, bool upper) {
    tile.Box(0, 0, Size, Size, 'f');
    for (int x = 1; x < Size; x += 4) tile.Box(x, 0, 1, Size, 'F');
    for (int y = 1; y < Size; y += 4)
        for (int x = 3; x < Size; x += 4) tile.Dot(x, y + (x / 4 % 2) * 2, 'e');
    if (upper) {
        tile.Box(0, 0, Size, 3, 'b');
        tile.Box(0, 3, Size, 1, 'a');
        return;
    }
    tile.Box(0, 10, Size, 1, 'b');
    tile.Box(0, 11, Size, 4, 'c');
    for (int x = 0; x < Size; x += 4) tile.Box(x, 11, 1, 4, 'b');
    tile.Box(0, 15, Size, 1, 'a');
}

static void Counter(Canvas& tile) {
    tile.Box(0, 0, Size, 7, 'e');
    tile.Box(0, 0, Size, 1, 'F');
    tile.Box(0, 6, Size, 1, 'f');
    tile.Box(0, 7, Size, 1, 'a');
    tile.Box(0, 8, Size, 7, 'c');
    tile.Box(0, 15, Size, 1, 'a');
    for (const int x : {1, 9}) tile.Frame(x, 9, 6, 5, 'b');
}

static void Shelf(Canvas& tile) {
    tile.Box(0, 0, Size, Size, 'b');
    for (const int y : {1, 8}) {
        tile.Box(1, y, 14, 6, 'a');
        static constexpr char books[] = "RRuu4yyrrs2Ru";
        for (int i = 0; i < 13; ++i) {
            const int height = 4 + (Noise(i / 2, y, 4) > 0.5);
            tile.Box(1 + i, y + 6 - height, 1, height, books[(i + y) % 13]);
        }
        tile.Box(1, y + 6, 14, 1, 'e');
    }
}

// A quilt over four tiles; the upper two have pillows.
static void Bed(Canvas& tile, bool head, bool left) {
    tile.Box(0, 0, Size, Size, 'u');
    for (int y = 0; y < Size; ++y)
        for (int x = 0; x < Size; ++x)
            if ((x / 4 + y / 4) % 2) tile.Dot(x, y, (x + y) % 4 == 0 ? 't' : 's');
    if (head) {
        tile.Box(0, 0, Size, 3, 'c');
        tile.Box(0, 0, Size, 1, 'e');
        tile.Box(0, 3, Size, 7, 'W');
        tile.Box(0, 9, Size, 1, 'w');
        tile.Box(2, 4, 12, 4, 'w');
        tile.Box(3, 4, 10, 3, 'W');
    } else {
        tile.Box(0, 13, Size, 1, 'n');
        tile.Box(0, 14, Size, 2, 'b');
    }
    tile.Box(left ? 0 : Size - 1, 0, 1, Size, 'b');
}

static void Table(Canvas& tile, bool front) {
    tile.Box(0, 0, Size, Size, 'c');
    for (const auto& [x, y] : {std::pair{3, 3}, {9, 6}, {5, 8}}) tile.Box(x, y, 4, 1, 'b');
    if (!front) return tile.Box(0, 0, Size, 1, 'f');
    tile.Box(0, 10, Size, 1, 'e');
    tile.Box(0, 11, Size, 3, 'b');
    tile.Box(0, 14, Size, 2, 'a');
}

// Draws a rope hanging between posts. The back rail has planks below the rope; the front rail shows the deck's edge.
static void Rail(Canvas& tile, bool front) {
    if (front) {
        tile.Box(0, 0, Size, 6, 'g');
        tile.Box(0, 2, Size, 1, 'm');
        tile.Box(0, 6, Size, 1, 'w');
        tile.Box(0, 7, Size, 5, 'm');
        tile.Box(0, 11, Size, 1, 'd');
        tile.Box(0, 12, Size, 1, 'k');
    } else {
        tile.Box(0, 10, Size, 6, 'g');
        tile.Box(0, 10, Size, 1, 'w');
        tile.Box(0, 13, Size, 1, 'm');
    }
    const int top = front ? 0 : 1;
    for (int x = 0; x < Size; ++x) {
        const int sag = int(std::lround(2.6 * std::sin(std::numbers::pi * (x + 0.5) / Size)));
        tile.Dot(x, top + 2 + sag, 'F');
        tile.Dot(x, top + 3 + sag, 'c');
    }
    for (const int x : {0, 14}) {
        tile.Box(x, top, 2, 11, x ? 'b' : 'c');
        tile.Box(x, top, 2, 1, 'f');
    }
}

// Draws a pile that supports the pier, with foam around it.
static void PileBelow(Canvas& tile) {
    tile.Box(6, 0, 4, 11, 'b');
    tile.Box(6, 0, 1, 11, 'm');
    tile.Box(9, 0, 1, 11, 'a');
    tile.Box(4, 10, 8, 1, 'v');
    tile.Box(3, 11, 10, 1, 't');
}

static void Step(Canvas& tile) {
    tile.Box(0, 0, Size, Size, 'g');
    tile.Box(0, 0, 8, 8, 'm');
    tile.Box(0, 0, 8, 1, 'g');
    tile.Box(0, 8, Size, 1, 'w');
    tile.Box(8, 0, Size, 1, 'w');
    for (int i = 0; i < 12; ++i) tile.Dot(int(Noise(i, 1, 6) * Size), int(Noise(i, 2, 6) * Size), 'm');
}

// Draws an autotile's five patterns. Each quarter of a cell uses the one that matches its neighbours: 0 isolated,
// 1 connected vertically, 2 connected horizontally, 3 both but not diagonally, 4 surrounded. `paint` receives the
// position in the sheet, the position in the tile and the distance to the edge.
template <class PaintDot>
static void DrawPatterns(int frame, PaintDot paint) {
    for (int pattern = 0; pattern < 5; ++pattern)
        for (int y = 0; y < Size; ++y)
            for (int x = 0; x < Size; ++x) {
                const double side = std::min(x, Size - 1 - x) + 0.5, top = std::min(y, Size - 1 - y) + 0.5;
                const double cornerRadius = 5;  // radius of an outer corner
                double edge = 99;
                if (pattern == 0)
                    edge = side < cornerRadius && top < cornerRadius
                               ? cornerRadius - std::hypot(cornerRadius - side, cornerRadius - top)
                               : std::min(side, top);
                if (pattern == 1) edge = side;
                if (pattern == 2) edge = top;
                if (pattern == 3) edge = std::hypot(side, top);
                paint(frame * Size + x, pattern * Size + y, x, y, edge);
            }
}

// Returns the colour of open water: short waves that rise and fall, out of phase with each other.
static char Ripple(int x, int y, int frame) {
    static constexpr struct {
        int x, y, start;
    } waves[] = {{2, 2, 0}, {10, 4, 2}, {5, 8, 1}, {13, 10, 3}, {1, 12, 2}, {8, 14, 0}};
    for (const auto& wave : waves) {
        const int age = (frame + wave.start) % 4, halfLength = age == 1 || age == 2 ? 2 : 1;
        const int distance = std::abs((x - wave.x - age + Size + Size / 2) % Size - Size / 2);
        if (age == 3 || distance > halfLength) continue;
        if (y == wave.y) return age == 1 && distance == 0 ? 'v' : 't';
        if (y == wave.y + 1) return 'u';
    }
    return 's';
}

void DrawTiles(const std::string& folder) {
    Canvas town(8 * Size, (TileCount + 7) / 8 * Size);
    const auto add = [&](Tile index, auto draw) {
        Canvas tile(Size, Size);
        draw(tile);
        town.Copy(tile, index % 8 * Size, index / 8 * Size);
    };
    const Canvas tree = Tree();
    add(Meadow, [](Canvas& t) { Grass(t, 1, 1); });
    add(Meadow2, [](Canvas& t) { Grass(t, 6, 3); });
    add(Meadow3, [](Canvas& t) { Grass(t, 9, 0); });
    add(Blossoms, [](Canvas& t) {
        Grass(t, 2, 0);
        Flower(t, 4, 4, 'W');
        Flower(t, 11, 6, 'Q');
        Flower(t, 6, 11, 'o');
        Flower(t, 13, 13, 'W');
    });
    add(HighGrass, TallGrass);
    add(Trunk, [&](Canvas& t) { t.Copy(tree, 0, -Size); });
    add(TreeTop, [&](Canvas& t) { t.Copy(tree, 0, 0); });
    add(FenceHorizontal, [](Canvas& t) { Fence(t, false); });
    add(FenceVertical, [](Canvas& t) { Fence(t, true); });
    add(SignPost, Sign);
    add(HouseWall, [](Canvas& t) { Wall(t, false, false); });
    add(HouseWindow, [](Canvas& t) { Wall(t, true, false); });
    add(UpperWall, [](Canvas& t) { Wall(t, false, true); });
    add(UpperWindow, [](Canvas& t) { Wall(t, true, true); });
    for (const int side : {-1, 0, 1}) {
        add(Tile(RoofMiddle + side), [&](Canvas& t) { Roof(t, side, false); });
        add(Tile(RidgeMiddle + side), [&](Canvas& t) { Roof(t, side, true); });
    }
    add(WoodFloor, [](Canvas& t) { Boards(t, "eecc", 1); });
    add(RoomWall, [](Canvas& t) { InnerWall(t, false); });
    add(UpperRoomWall, [](Canvas& t) { InnerWall(t, true); });
    add(ShopCounter, Counter);
    add(BookShelf, Shelf);
    add(BedHeadLeft, [](Canvas& t) { Bed(t, true, true); });
    add(BedHeadRight, [](Canvas& t) { Bed(t, true, false); });
    add(BedFootLeft, [](Canvas& t) { Bed(t, false, true); });
    add(BedFootRight, [](Canvas& t) { Bed(t, false, false); });
    add(TableFront, [](Canvas& t) { Table(t, true); });
    add(TableBack, [](Canvas& t) { Table(t, false); });
    add(Planks, [](Canvas& t) { Boards(t, "wggm", 2); });
    add(BackRail, [](Canvas& t) { Rail(t, false); });
    add(FrontRail, [](Canvas& t) { Rail(t, true); });
    add(Pile, PileBelow);
    add(StoneStep, Step);
    add(Mat, [](Canvas& t) {
        Boards(t, "eecc", 1);
        t.Box(0, 3, Size, 11, 'r');
        t.Box(0, 4, Size, 1, 'o');
        t.Box(0, 12, Size, 1, 'o');
        for (int x = 1; x < Size; x += 4) t.Art(x, 7, {".y", "yYy", ".y"});
    });
    add(MusicBoxOnTable, [](Canvas& t) {
        t.Art(2, 0,
              {"kkkkkkkkkkkk",  //
               "kcccccccccck",  //
               "kcRRRyyRRRck",  //
               "kcRRRyyRRRck",  //
               "kkkkkkkkkkkk",  //
               "keyyyyyyyyek",  //
               "keeeeeeeeeek",  //
               "kbbbbyybbbbk",  //
               "kkkkkkkkkkkk"});
    });
    town.Save(folder + "Tiles/Town.png");

    Canvas path(Size, 5 * Size);
    DrawPatterns(0, [&](int sheetX, int sheetY, int x, int y, double edge) {
        const double ragged = edge - 1.2 - 1.6 * Noise(x, y, 11);
        if (ragged < 0) return path.Dot(sheetX, sheetY, ragged > -0.7 ? '2' : '3');
        const double stone = Noise(x / 2, y / 2, 12);
        path.Dot(sheetX, sheetY, ragged < 1 ? 'e' : stone > 0.9 ? 'e' : stone < 0.1 ? 'F' : 'f');
    });
    path.Save(folder + "Tiles/Path.png");

    Canvas water(4 * Size, 5 * Size);
    for (int frame = 0; frame < 4; ++frame)
        DrawPatterns(frame, [&](int sheetX, int sheetY, int x, int y, double edge) {
            const double shore = edge - 1.5 + 0.7 * std::sin((frame + x + y) * std::numbers::pi / 2);
            if (edge < 1) return water.Dot(sheetX, sheetY, '2');
            if (shore < 1) return water.Dot(sheetX, sheetY, 'v');
            if (shore < 2) return water.Dot(sheetX, sheetY, 't');
            water.Dot(sheetX, sheetY, Ripple(x, y, frame));
        });
    water.Save(folder + "Tiles/Water.png");
}

}  // namespace sample
