// Draws the tiles of the map in three passes, between which the characters are drawn: 0 the ground, 1 one row of the
// tiles that stand before characters further up, 2 what is above all. A cell is always drawn from the bottom up, so a
// tile waits for those below it.
//
// A map may also be drawn from images, one for each kind of tile. These may be larger than a cell; what lies under one,
// on the same layer and behind its cell in reading order, is not drawn.
#pragma once
#include <array>
#include <string>
#include <vector>

#include "game/play/map/view_scale.h"
#include "game/presentation/images.h"
#include "game/state/map.h"

namespace varn {

class TileRenderer {
public:
    void Begin(Game& game);                                      // a frame; loads the images that have changed
    void Draw(Game& game, int pass, int row, library::Ink ink);  // the row counts for pass 1
    int firstRow = 0, lastRow = -1;  // that show, counted as the map goes on beyond its edges

private:
    int firstColumn = 0, lastColumn = -1;
    library::Point display;  // pixels
    std::array<std::string, 32> names;
    std::array<TexturePtr, 32> images;

    struct Whole {  // where one of a map's images lies, in pixels from its cell's corner
        TexturePtr image;
        library::Rect place;
    };
    std::vector<Whole> wholes;
    library::Rect reach;  // how many cells around the screen theirs may lie
    Shared<Map::Layers> coveredLayers;
    std::vector<bool> covered;  // cells of these layers that lie under an image

    // What one call draws. Tiles of one layer don't overlap, so those with the same image stand together: a change of
    // image costs more than many tiles.
    struct AutoTile {
        int tile;
        library::Point place;
    };
    struct Layer {
        std::vector<library::TexturePart> baseTiles;
        std::vector<AutoTile> autoTiles;
    };
    using Step = std::array<Layer, 3>;
    std::vector<Step> steps = std::vector<Step>(2);  // pass 0, pass 2, then each row of pass 1

    void LoadImages(Game& game);
    Step& StepOf(int pass, int row) { return steps[pass == 1 ? size_t(2 + row - firstRow) : size_t(pass / 2)]; }
    void FindTiles(const Game& game);
    void DrawAutoTile(const Game& game, const ViewScale& scale, const AutoTile& tile, library::Ink ink) const;
    void LoadWholes(Game& game);
    void FindCovered(const Game& game);
    const Whole* FindWhole(int tile) const;  // null: nothing is drawn
    void DrawWholes(Game& game, const ViewScale& scale, int pass, int firstRow, int lastRow, library::Ink ink);
};

}  // namespace varn
