// The map that the hero is on: its tiles, its events, and the part of it that the screen shows.
#pragma once
#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data/records.h"
#include "data/shared.h"
#include "map/crowd.h"
#include "map/event.h"

namespace varn {

struct Game;

// Place of a tile in the lists of its tileset.
constexpr int TileIndex(int tile) {
    return tile < MapData::EmptyCell ? tile + TileSet::BaseTiles : tile / MapData::EmptyCell - 1;
}

struct Game_CurrentMap {
    using Layers = std::array<std::vector<int>, 3>;

    int id = -1;  // entry of system database type 0, -1 no map
    std::string name;
    MapAxis x = {.cells = 20}, y = {.cells = 15};
    Shared<Layers> layers;                   // as MapData has them
    std::array<std::string, 32> tileImages;  // [0] base tiles, [1] to [31] autotiles
    std::vector<int> tileFlags;              // TileSet::Flag by tile index
    std::vector<uint8_t> terrainTags;        // by tile index
    int tileset = 0;
    std::vector<Game_Event> events;  // ids ascend
    Crowd crowd;                     // of the events
    bool refreshRequested = false;   // something changed that pages depend on
    int frames = 0;                  // modulo 2400000; the tiles' animation follows it
    bool tilesSaved = true;          // false: a save leaves them out and takes them from the map file

    struct Zoom {  // its centre's x and y in pixels, and percent
        std::array<int, 3> current = {0, 0, 100};
        std::array<Tween<int>, 3> way = {{{}, {}, {100, 100}}};
        Progress time;

        void GoTo(library::Point centre, int percent, int frames);
        void Update();  // one frame
    } zoom;

    bool Setup(Game& game, int map);  // false: its file can't be read, which has been shown
    void Setup(Game& game, int map, MapData file);
    void UseTileSet(const Game& game, int number);

    // After a save was read: a save has only the state of the events, the rest comes from the map's file. `game.state`
    // is the loaded one by now.
    void Restore(Game& game, MapData file);
    void PlayMapSound(Game& game);
    void RefreshEvents(Game& game);
    void Update(Game& game);  // one frame: scroll, shake, zoom, events

    Game_Event* FindEvent(int event);  // null when there is none
    const Game_Event* FindEvent(int event) const { return const_cast<Game_CurrentMap*>(this)->FindEvent(event); }
    int FindEventByName(std::string_view name) const;  // the last one, -1 when there is none
    bool Covers(const Game_Character& character, int x, int y) const;
    int FindEventAt(int x, int y) const;  // one that blocks, -1 none

    // Half tiles; `step` is 1 or 2, or 0 for one who stands.
    bool CanMove(int x, int y, int direction, int step) const;
    bool IsCounterAt(const Game& game, int x, int y) const;  // there; where people walk half tiles, also beside it
    int GetTerrainTag(int x, int y) const;
    int GetTileIndex(int x, int y, int layer) const;  // into flags and tags; the map goes round
    int GetTileFlags(int x, int y, int layer) const;
    bool IsBushAt(int x, int y) const;  // both feet

    // Cells.
    int GetTile(int layer, int x, int y) const;
    void SetTiles(int layer, library::Rect cells, int tile, bool join);  // join: edges of autotiles are made anew

    void FollowHero(const Game& game, library::Point before);  // scrolls as he moved from there, in quarter pixels
    void StartScroll(int dx, int dy, int speed);               // quarter pixels; speed 8 is at once
    bool IsScrolling() const { return x.scrollLeft || y.scrollLeft; }

private:
    bool refreshAlways = false;  // a page depends on something that changes by itself

    void TakeTiles(MapData& file);
    void MakeEvents(Game& game, const MapData& file);
};
void Fields(SaveWriter& a, Game_CurrentMap& map);
void Fields(SaveReader& a, Game_CurrentMap& map);

std::optional<MapData> ReadMapFile(const Game& game, int map);  // what is wrong with it has been shown

// A display position that shows nothing beyond the map, or lies on it when that goes round.
int KeepOnMap(const MapAxis& axis, int display, int tileSize, int viewPixels);

// The display, in quarter pixels, that has this half tile in its middle, as far as the map reaches.
library::Point DisplayAround(const Game& game, library::Point halfTile);

// Brings the hero to the pending target. True: it is another map, whose images must be loaded.
bool ChangeMap(Game& game);

}  // namespace varn
