// The current map: its tiles, queries about them such as passability, and the part of it that is visible on the screen.
// The characters on the map are in `People`.
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "game/data/copy_on_write.h"
#include "game/data/records.h"
#include "game/state/grid.h"
#include "game/state/tween.h"
#include "library/core/geometry.h"

namespace varn {

struct Game;
struct Database;
struct GameData;
struct StartValues;
struct SystemState;

// Returns a tile's index into the flags and tags of its tileset.
constexpr int TileIndex(int tile) {
    return tile < MapData::EmptyCell ? tile + TileSet::BaseTiles : tile / MapData::EmptyCell - 1;
}

struct Map {
    using Layers = std::array<std::vector<int>, 3>;

    int id = -1;  // entry in system database type 0, or -1 for no map
    std::string name;
    MapAxis x = {.cells = 20}, y = {.cells = 15};
    CopyOnWrite<Layers> layers;              // same format as in MapData
    std::array<std::string, 32> tileImages;  // [0] base tiles, [1] to [31] autotiles
    std::vector<int> tileFlags;              // TileSet::Flag by tile index
    std::vector<uint8_t> terrainTags;        // by tile index
    int tileset = 0;
    int frames = 0;          // frame counter modulo 2400000; drives tile animation
    bool tilesSaved = true;  // if false, saves omit the tiles and loading takes them from the map file

    struct Zoom {  // each array holds the centre's x and y in pixels, and the zoom in percent
        std::array<int, 3> current = {0, 0, 100};
        std::array<Tween<int>, 3> tweens = {{{}, {}, {100, 100}}};
        Progress time;

        void GoTo(library::Point centre, int percent, int frames);
        void Update();  // advances by one frame
    } zoom;

    void SetFile(const Database& system, MapData& file);  // takes everything except the events and the tileset
    void UseTileSet(const GameData& data, int number);

    // These take coordinates in half tiles. `step` is the step length, 1 or 2, or 0 for a character standing still.
    bool CanMove(int x, int y, int direction, int step) const;
    bool IsGroundAt(int x, int y) const;                     // checks whether this half tile alone is walkable
    bool IsCounterAt(const Game& game, int x, int y) const;  // with half-tile steps, also checks adjacent half tiles
    int GetTerrainTag(int x, int y) const;
    int GetTileIndex(int x, int y, int layer) const;  // returns an index into flags and tags; coordinates wrap around
    int GetTileFlags(int x, int y, int layer) const;
    bool IsBushAt(int x, int y) const;  // both feet must be in a bush

    // These take coordinates in cells.
    int GetTile(int layer, int cellX, int cellY) const {
        return (*layers)[size_t(layer)][size_t(Wrap(cellX, x.cells) * y.cells + Wrap(cellY, y.cells))];
    }
    void SetTiles(int layer, library::Rect cells, int tile, bool join);  // `join` recomputes autotile edges

    // The view, in quarter pixels.
    void MoveView(const StartValues& start);                                // updates scrolling, shake and zoom
    void StartScroll(int dx, int dy, int speed);                            // speed 8 is instant
    void Follow(const Game& game, library::Point from, library::Point to);  // scrolls to follow the hero's move
    bool IsScrolling() const { return x.scrollRemaining || y.scrollRemaining; }
};

// Clamps a view position so that nothing outside the map is visible, or wraps it if the axis loops.
int KeepOnMap(const MapAxis& axis, int viewPosition, int tileSize, int viewPixels);

// Returns the view position, in quarter pixels, that centres this half tile as far as the map's edges allow.
library::Point ViewCentredOn(const Game& game, library::Point halfTile);
// Like ViewCentredOn, but ignores the map's edges. For saved games, whose map isn't loaded.
library::Point UnclampedViewCentredOn(const StartValues& start, const SystemState& system, library::Point halfTile);

}  // namespace varn
