// Draws the map's tiles in three passes, with the characters drawn in between. Pass 0 draws the ground. Pass 1 draws,
// one row at a time, the tiles that appear in front of characters in the rows above. Pass 2 draws the tiles that appear
// above everything. A cell's layers are always drawn bottom first, so a tile's pass is never earlier than that of the
// tiles below it.
//
// A map can also be drawn from separate images, one per kind of tile. An image can be larger than a cell. The tiles
// that it covers are not drawn if they are on the same layer and come after its cell in reading order.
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
    void Begin(Game& game);                                      // starts a frame and loads any changed images
    void Draw(Game& game, int pass, int row, library::Ink ink);  // `row` applies only to pass 1
    int firstRow = 0, lastRow = -1;  // visible rows; not wrapped at the edges of a looping map

private:
    int firstColumn = 0, lastColumn = -1;
    library::Point viewPosition;  // map coordinates of the screen's top-left pixel, in pixels
    std::array<std::string, 32> names;
    std::array<TexturePtr, 32> images;

    struct SeparateImage {  // a tile's own image and its area, in pixels from its cell's top-left corner
        TexturePtr image;
        library::Rect area;
    };
    std::vector<SeparateImage> separateImages;
    library::Rect margin;  // margin around the screen, in cells, from which these images can extend into view
    CopyOnWrite<Map::Layers> coveredLayers;
    std::vector<bool> covered;  // whether each cell of `coveredLayers` is covered by an image

    // The tiles for one call to Draw. Tiles in one layer don't overlap, so the base tiles, which share an image, are
    // drawn together: switching images costs more than drawing many tiles.
    struct AutoTile {
        int tile;
        library::Point position;
    };
    struct Layer {
        std::vector<library::TexturePart> baseTiles;
        std::vector<AutoTile> autoTiles;
    };
    using Batch = std::array<Layer, 3>;
    std::vector<Batch> batches = std::vector<Batch>(2);  // pass 0, pass 2, then each row of pass 1

    void LoadImages(Game& game);
    Batch& GetBatch(int pass, int row) { return batches[pass == 1 ? size_t(2 + row - firstRow) : size_t(pass / 2)]; }
    void FindTiles(const Game& game);
    void DrawAutoTile(const Game& game, const ViewScale& scale, const AutoTile& tile, library::Ink ink) const;
    void LoadSeparateImages(Game& game);
    void FindCovered(const Game& game);
    const SeparateImage* FindSeparateImage(int tile) const;  // returns null if there is nothing to draw
    void DrawSeparateImages(Game& game, const ViewScale& scale, int pass, int firstRow, int lastRow, library::Ink ink);
};

}  // namespace varn
