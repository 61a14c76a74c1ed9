// Draws the map: panorama, tiles, characters among them, fog. Between the parts others draw their pictures.
// Another map has another view.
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
    void UpdateScroll(Game& game);  // one frame of panorama and fog

    // In this order.
    void DrawPanorama(Game& game, library::Ink ink);
    void DrawGround(Game& game, library::Ink ink);
    void DrawCharacters(Game& game, library::Ink ink);  // and the tiles before and above them
    void DrawFog(Game& game, library::Ink ink);

private:
    struct Parts;
    std::unique_ptr<Parts> parts;
    int changes = 0;  // Images::changes that the parts were made for

    void FollowImages(Game& game);
};

// Choose a panorama or fog: an entry of system database type 13, -1 none, or up to four lines with the file, the drift
// x and y, and the follow rate, where missing lines change nothing.
void ChooseBackdrop(const Game& game, BackdropSettings& backdrop, int number);
void DescribeBackdrop(BackdropSettings& backdrop, std::string_view text);

// The part of the map that the screen may show, in pixels of the unzoomed screen. It reaches beyond that when the view
// is zoomed out, or zoomed in about a point beside the screen.
library::Rect VisibleArea(const Game& game);

// What the tiles of a cell are drawn from: 0 the pattern of a quarter (from 1) or of all (digits, from 1), 1 the frame
// of an autotile (from 1), 2 its frames, 3 the piece of a quarter's image (from 1), 4 frames of the game until it
// begins again, 5 the tile. Half tiles.
int DecodeTileParts(Game& game, int kind, int x, int y, int layer, bool quarter);

}  // namespace varn
