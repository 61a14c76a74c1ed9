// The map that the hero is on: its tiles, what they say about a place, and the part of it that the screen shows. Who
// stands on it is told by `People`.
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "game/data/records.h"
#include "game/data/shared.h"
#include "game/state/grid.h"
#include "game/state/tween.h"
#include "library/core/geometry.h"

namespace varn {

struct Game;
struct Database;
struct GameData;
struct StartValues;

// Place of a tile in the lists of its tileset.
constexpr int TileIndex(int tile) {
    return tile < MapData::EmptyCell ? tile + TileSet::BaseTiles : tile / MapData::EmptyCell - 1;
}

struct Map {
    using Layers = std::array<std::vector<int>, 3>;

    int id = -1;  // entry of system database type 0, -1 no map
    std::string name;
    MapAxis x = {.cells = 20}, y = {.cells = 15};
    Shared<Layers> layers;                   // as MapData has them
    std::array<std::string, 32> tileImages;  // [0] base tiles, [1] to [31] autotiles
    std::vector<int> tileFlags;              // TileSet::Flag by tile index
    std::vector<uint8_t> terrainTags;        // by tile index
    int tileset = 0;
    int frames = 0;          // modulo 2400000; the tiles' animation follows it
    bool tilesSaved = true;  // false: a save leaves them out and takes them from the map file

    struct Zoom {  // its centre's x and y in pixels, and percent
        std::array<int, 3> current = {0, 0, 100};
        std::array<Tween<int>, 3> way = {{{}, {}, {100, 100}}};
        Progress time;

        void GoTo(library::Point centre, int percent, int frames);
        void Update();  // one frame
    } zoom;

    void TakeFile(const Database& system, MapData& file);  // all but its events and tileset
    void UseTileSet(const GameData& data, int number);

    // Half tiles; `step` is 1 or 2, or 0 for one who stands.
    bool CanMove(int x, int y, int direction, int step) const;
    bool IsGroundAt(int x, int y) const;                     // that half tile by itself could be stood on
    bool IsCounterAt(const Game& game, int x, int y) const;  // there; where people walk half tiles, also beside it
    int GetTerrainTag(int x, int y) const;
    int GetTileIndex(int x, int y, int layer) const;  // into flags and tags; the map goes round
    int GetTileFlags(int x, int y, int layer) const;
    bool IsBushAt(int x, int y) const;  // both feet

    // Cells.
    int GetTile(int layer, int cellX, int cellY) const {
        return (*layers)[size_t(layer)][size_t(Wrap(cellX, x.cells) * y.cells + Wrap(cellY, y.cells))];
    }
    void SetTiles(int layer, library::Rect cells, int tile, bool join);  // join: edges of autotiles are made anew

    // The view, in quarter pixels.
    void MoveView(const StartValues& start);                                // one frame: scrolls, shakes, zooms
    void StartScroll(int dx, int dy, int speed);                            // speed 8 is at once
    void Follow(const Game& game, library::Point from, library::Point to);  // the hero, who is drawn there now
    bool IsScrolling() const { return x.scrollLeft || y.scrollLeft; }
};

// A display position that shows nothing beyond the map, or lies on it when that goes round.
int KeepOnMap(const MapAxis& axis, int display, int tileSize, int viewPixels);

// The display, in quarter pixels, that has this half tile in its middle, as far as the map reaches.
library::Point DisplayAround(const Game& game, library::Point halfTile);

}  // namespace varn
