// Draws the map: the panorama, the tiles with the characters among them, and the fog. The caller draws pictures between
// these stages. A new view is created for each map.
#pragma once
#include <memory>
#include <string_view>

#include "library/core/geometry.h"
#include "library/core/ink.h"

namespace varn {

struct Game;
struct BackdropSettings;

class MapView {
public:
    MapView();
    ~MapView();
    void UpdateScroll(Game& game);  // advances the panorama and fog by one frame

    // Call these in this order.
    void DrawPanorama(Game& game, library::Ink ink);
    void DrawGround(Game& game, library::Ink ink);
    void DrawCharacters(Game& game, library::Ink ink);  // also draws the tiles in front of and above them
    void DrawFog(Game& game, library::Ink ink);

private:
    struct Parts;
    std::unique_ptr<Parts> parts;
    int changes = 0;  // the value of Images::changes that `parts` is up to date with

    void ReloadChangedImages(Game& game);
};

// These select a panorama or fog. `number` is an entry in system database type 13, -1 for none, or -2 to keep the
// current image. `text` has up to four lines: file, drift x, drift y and follow rate. If any of the last three is
// missing, that setting is unchanged.
void SetBackdrop(const Game& game, BackdropSettings& backdrop, int number);
void ParseBackdrop(BackdropSettings& backdrop, std::string_view text);

// Returns the part of the map that may be visible, in unzoomed screen pixels. It extends beyond the screen when the
// view is zoomed out, or zoomed in on an off-screen point.
library::Rect VisibleArea(const Game& game);

// The properties of a tile that the Query command can read, in its order.
enum class TileProperty : int {
    Pattern,      // the autotile pattern (from 1) of the quarter or, without `quarter`, of all four as one digit each
    Frame,        // the autotile's current animation frame (from 1)
    FrameCount,   // its number of animation frames
    ImageCell,    // the quarter's cell in the autotile image (from 1), or -1 without `quarter`
    CycleLength,  // the length of the animation cycle, in game frames
    Value,        // the tile value
};

// Returns a property of the tile at (x, y), in half tiles, or -1 if `layer` is invalid.
int GetTileProperty(Game& game, TileProperty property, int x, int y, int layer, bool quarter);

}  // namespace varn
