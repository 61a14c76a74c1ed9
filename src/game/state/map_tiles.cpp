// Tile queries, such as passability and terrain, and tile editing. Queries check the layers from the top down.
#include <optional>

#include "game/state/game.h"

namespace varn {
namespace {

constexpr int EmptyCell = MapData::EmptyCell;

// Returns whether a tile lets a character at (x, y) pass. The tile is the one at column x + side, row y + 1.
bool LetsPass(int flags, int x, int y, int side, int direction, int step) {
    constexpr int blockingFlags[10] = {
        0, 0, TileSet::BottomClosed, 0, TileSet::LeftClosed, 0, TileSet::RightClosed, 0, TileSet::TopClosed};
    const bool odd = x & 1, lowerHalf = !(y & 1);  // the character's feet are one row below y
    if (flags & TileSet::Quarters) {
        if (step == 2) return !(flags & TileSet::AllClosed);
        const bool right = (x + side) & 1;
        return !(flags & (right ? 1 : 2) << (lowerHalf ? 0 : 2));
    }
    if (flags & blockingFlags[direction]) {
        if (step == 2) return false;
        if (direction == Right && side == 0 && (odd || step == 1)) return false;
        if (direction == Left && ((side == 1 && odd) || (side == 0 && !odd && step == 1))) return false;
        if (step == 1 && (direction == Down ? lowerHalf : direction == Up && !lowerHalf)) return false;
    }
    return (flags & TileSet::AllClosed) != TileSet::AllClosed;
}

}  // namespace

int Map::GetTileIndex(int halfX, int halfY, int layer) const {
    return TileIndex(GetTile(layer, halfX >> 1, halfY >> 1));
}

int Map::GetTileFlags(int halfX, int halfY, int layer) const {
    const size_t index = size_t(GetTileIndex(halfX, halfY, layer));
    return index < tileFlags.size() ? tileFlags[index] : 0;
}

bool Map::CanMove(int fromX, int fromY, int direction, int step) const {
    const int feet = fromY + 1;
    if (!x.loops && (fromX < 0 || fromX >= 2 * x.cells - 1)) return false;
    if (!y.loops && (feet < 0 || feet >= 2 * y.cells)) return false;
    for (const int side : {0, 1}) {
        bool found = false;  // a cell that is empty on all layers is treated as tile 0
        for (int layer = 2; layer >= 0; --layer) {
            const size_t index = size_t(GetTileIndex(fromX + side, feet, layer));
            if (index == 0 && (layer > 0 || found)) continue;
            if (index >= tileFlags.size()) return false;
            found = true;
            if (!LetsPass(tileFlags[index], fromX, fromY, side, direction, step)) return false;
            if (!(tileFlags[index] & TileSet::AsBelow)) break;
        }
    }
    return true;
}

// A tile that is always drawn above characters, such as a treetop, is not ground, so the tile below it decides.
bool Map::IsGroundAt(int atX, int atY) const {
    if (!x.loops && (atX < 0 || atX >= 2 * x.cells)) return false;
    if (!y.loops && (atY < 0 || atY >= 2 * y.cells)) return false;
    bool found = false;  // as in CanMove
    for (int layer = 2; layer >= 0; --layer) {
        const size_t index = size_t(GetTileIndex(atX, atY, layer));
        if (index == 0 && (layer > 0 || found)) continue;
        if (index >= tileFlags.size()) return false;
        found = true;
        const int flags = tileFlags[index];
        if ((flags & TileSet::AllClosed) == TileSet::AllClosed) return false;
        if (flags & TileSet::AsBelow) continue;
        if (flags & TileSet::Quarters) return LetsPass(flags, atX, atY - 1, 0, 0, 0);
        if (!(flags & TileSet::AlwaysAbove)) break;
    }
    return true;
}

bool Map::IsCounterAt(const Game& game, int atX, int atY) const {
    if (id < 0) return false;
    const int margin = !game.data.basic.settings[BasicInfo::WholeTileSteps];
    for (int layer = 2; layer >= 0; --layer)
        for (int row = atY; row <= atY + margin; ++row)
            for (int column = atX - margin; column <= atX + margin; ++column)
                if (GetTileFlags(column, row, layer) & TileSet::Counter) return true;
    return false;
}

int Map::GetTerrainTag(int atX, int atY) const {
    const auto tag = [&](int column, int layer) {
        const size_t index = size_t(GetTileIndex(column, atY + 1, layer));
        return index < terrainTags.size() ? terrainTags[index] : 0;
    };
    for (int layer = 2; layer >= 0 && id >= 0; --layer)
        if (const int found = std::max(tag(atX, layer), tag(atX + 1, layer))) return found;
    return 0;
}

bool Map::IsBushAt(int atX, int atY) const {
    for (int layer = 2; layer >= 0 && id >= 0; --layer)
        if (GetTileFlags(atX, atY + 1, layer) & GetTileFlags(atX + 1, atY + 1, layer) & TileSet::Bush) return true;
    return false;
}

void Map::SetTiles(int layer, library::Rect cells, int tile, bool join) {
    const library::Rect mapArea = {0, 0, x.cells, y.cells};
    library::ClipRectToRect(cells, mapArea);
    if (id < 0 || cells.IsEmpty() || layer < 0 || layer > 2 || tile < 0) return;
    std::vector<int>& tiles = layers.Edit()[size_t(layer)];
    const auto cell = [&](int column, int row) -> int& { return tiles[size_t(column * y.cells + row)]; };
    for (int column = cells.left; column < cells.right; ++column)
        for (int row = cells.top; row < cells.bottom; ++row) cell(column, row) = tile;
    if (!join) return;

    // Each quarter of an autotile gets a pattern according to which of its neighbours are the same autotile.
    library::Rect affected = {cells.left - 1, cells.top - 1, cells.right + 1, cells.bottom + 1};
    library::ClipRectToRect(affected, mapArea);
    for (int column = affected.left; column < affected.right; ++column)
        for (int row = affected.top; row < affected.bottom; ++row) {
            const int autotile = cell(column, row) / EmptyCell;  // the autotile's number + 1
            if (autotile < 2) continue;                          // a base tile or an empty cell
            const auto isSameAutotile = [&](int dx, int dy) {
                const int neighbourX = column + dx, neighbourY = row + dy;
                const bool outside = neighbourX < 0 || neighbourY < 0 || neighbourX >= x.cells || neighbourY >= y.cells;
                return outside || cell(neighbourX, neighbourY) / EmptyCell == autotile;
            };
            int patterns = 0;
            for (const auto& [dx, dy] : {std::pair{-1, -1}, {1, -1}, {-1, 1}, {1, 1}}) {
                const bool vertical = isSameAutotile(0, dy), horizontal = isSameAutotile(dx, 0);
                const int pattern = vertical && horizontal ? 3 + isSameAutotile(dx, dy)
                                    : vertical             ? 1
                                    : horizontal           ? 2
                                                           : 0;
                patterns = patterns * 10 + pattern;
            }
            cell(column, row) = autotile * EmptyCell + patterns;
        }
}

}  // namespace varn
