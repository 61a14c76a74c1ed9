#include "game/play/map/tile_renderer.h"

#include "game/data/error_report.h"
#include "game/messages/messages.h"
#include "game/play/map/map_view.h"
#include "game/presentation/images.h"
#include "game/state/game.h"
#include "library/core/log.h"
#include "library/graphics/drawing.h"

namespace varn {

using library::Point;
using library::Rect;
using library::Size;

constexpr int BaseColumns = 8, AutoTilePatterns = 5, AnimationPeriod = 20;
constexpr int EachQuarter = 1111;  // the patterns of an autotile's quarters are one digit each

static int Frames(const TexturePtr& image, int tileSize) {  // an autotile's frames are side by side
    return image ? std::max(1, image->size.width / tileSize) : 1;
}

void TileRenderer::Begin(Game& game) {
    const Map& map = game.state.map;
    const int tileSize = game.run.start.tileSize;
    viewPosition = {map.x.viewPosition / 4 - map.x.shakePixels, map.y.viewPosition / 4 - map.y.shakePixels};
    if (game.state.system.mapFromImages)
        LoadSeparateImages(game);
    else if (names != map.tileImages)
        LoadImages(game);
    const Rect area = VisibleArea(game), extraMargin = game.state.system.mapFromImages ? margin : Rect{};
    const auto range = [tileSize](int first, int last, int before, int after, int& from, int& to) {
        constexpr int maxCells = 150;
        const auto cell = [tileSize](int pixel) { return (pixel - Wrap(pixel, tileSize)) / tileSize; };
        from = cell(first);
        to = cell(last - 1);
        if (const int excess = to - from + 1 - maxCells; excess > 0) {  // keep only the middle cells
            from += excess / 2;
            to = from + maxCells - 1;
        }
        from -= before;
        to += after;
    };
    range(area.left + viewPosition.x, area.right + viewPosition.x, extraMargin.left, extraMargin.right, firstColumn,
          lastColumn);
    range(area.top + viewPosition.y, area.bottom + viewPosition.y, extraMargin.top, extraMargin.bottom, firstRow,
          lastRow);
    if (!map.x.loops) firstColumn = std::max(0, firstColumn), lastColumn = std::min(map.x.cells - 1, lastColumn);
    if (!map.y.loops) firstRow = std::max(0, firstRow), lastRow = std::min(map.y.cells - 1, lastRow);
    if (map.zoom.current[2] <= 0) lastRow = firstRow - 1;
    if (!game.state.system.mapFromImages) FindTiles(game);
}

void TileRenderer::LoadImages(Game& game) {
    const int tileSize = game.run.start.tileSize;
    names = game.state.map.tileImages;
    const auto report = [](const std::string& what) {
        ShowErrorBox(what, Localize("Please choose a suitable tile file in the \"Tile Set Settings\""),
                     Localize("The game may crash unless this is fixed."));
    };
    for (size_t i = 0; i < names.size(); ++i) {
        images[i] = LoadTexture(game, names[i]);
        if (!images[i]) continue;
        const auto [width, height] = images[i]->size;
        if (i == 0 && width != BaseColumns * tileSize)
            report(Localize("The standard tile set horizontal size is not %d pixels! => Horizontal %d Pixels",
                            BaseColumns * tileSize, width));
        if (i > 0 && (width < tileSize || height < AutoTilePatterns * tileSize))
            report(Localize("The auto tile [%s] is too small! => %d x %d pixels (required: %d x %d)", names[i], width,
                            height, tileSize, AutoTilePatterns * tileSize));
    }
}

static int PassOf(const Map& map, int tile) {
    const size_t index = size_t(TileIndex(tile));
    const int flags = index < map.tileFlags.size() ? map.tileFlags[index] : 0;
    return flags & TileSet::AlwaysAbove ? 2 : flags & TileSet::AboveRowsAbove ? 1 : 0;
}

void TileRenderer::FindTiles(const Game& game) {
    const Map& map = game.state.map;
    const int tileSize = game.run.start.tileSize;
    const int emptyPass = PassOf(map, MapData::EmptyCell);
    const int baseTiles = images[0] ? BaseColumns * (images[0]->size.height / tileSize) : 0;
    batches.resize(std::max(batches.size(), size_t(std::max(0, lastRow - firstRow + 1) + 2)));
    for (Batch& batch : batches)
        for (Layer& layer : batch) layer.baseTiles.clear(), layer.autoTiles.clear();
    for (int column = firstColumn; column <= lastColumn; ++column)
        for (int row = firstRow; row <= lastRow; ++row) {
            const Point position = {column * tileSize - viewPosition.x, row * tileSize - viewPosition.y};
            int pass = 0;  // the earliest pass in which this layer can be drawn
            for (int layer = 0; layer < 3; ++layer) {
                const int tile = map.GetTile(layer, column, row);
                if (tile == MapData::EmptyCell) {
                    pass = std::max(pass, emptyPass);
                    continue;
                }
                const bool isAuto = tile >= MapData::EmptyCell;
                if (!isAuto && tile >= baseTiles) continue;
                pass = std::max(pass, PassOf(map, tile));
                auto& [bases, autos] = GetBatch(pass, row)[size_t(layer)];
                if (isAuto) {
                    const size_t number = size_t(TileIndex(tile));  // 0 means an empty cell
                    if (number > 0 && number < images.size() && images[number]) autos.push_back({tile, position});
                } else {
                    const Point from = {tile % BaseColumns * tileSize, tile / BaseColumns * tileSize};
                    bases.push_back({library::AreaAt(from, {tileSize, tileSize}), position});
                }
            }
        }
}

void TileRenderer::Draw(Game& game, int pass, int row, library::Ink ink) {
    const ViewScale scale(game);
    const bool isRow = pass == 1;
    if (isRow && (row < firstRow || row > lastRow)) return;
    if (game.state.system.mapFromImages)
        return DrawSeparateImages(game, scale, pass, isRow ? row : firstRow, isRow ? row : lastRow, ink);
    for (const Layer& layer : GetBatch(pass, row)) {
        if (!layer.baseTiles.empty()) scale.Draw(*images[0], layer.baseTiles, ink);
        for (const AutoTile& tile : layer.autoTiles) DrawAutoTile(game, scale, tile, ink);
    }
}

void TileRenderer::DrawAutoTile(const Game& game, const ViewScale& scale, const AutoTile& autoTile,
                                library::Ink ink) const {
    const auto& [tile, position] = autoTile;
    const int size = game.run.start.tileSize, half = size / 2;
    const TexturePtr& image = images[size_t(TileIndex(tile))];
    const int left = game.state.map.frames / AnimationPeriod % Frames(image, size) * size;
    const int patterns = tile % MapData::EmptyCell;
    if (const int first = patterns / 1000; patterns == first * EachQuarter)
        return scale.Draw(*image, {left, first * size}, {size, size}, library::AreaAt(position, {size, size}), ink);
    for (int quarter = 0, unit = 1000; quarter < 4; ++quarter, unit /= 10) {
        const int x = quarter % 2 * half, y = quarter / 2 * half;
        const Rect part = {position.x + x, position.y + y, position.x + x + half, position.y + y + half};
        scale.Draw(*image, {left + x, patterns / unit % 10 * size + y}, {half, half}, part, ink);
    }
}

static size_t SeparateImageIndex(int tile) { return size_t(TileIndex(tile)) + 1; }

const TileRenderer::SeparateImage* TileRenderer::FindSeparateImage(int tile) const {
    constexpr int alsoEmpty = MapData::EmptyCell + 4 * EachQuarter;  // as if joined to empty cells on all sides
    const size_t index = SeparateImageIndex(tile);
    const bool drawn = tile != MapData::EmptyCell && tile != alsoEmpty && index < separateImages.size();
    return drawn && separateImages[index].image ? &separateImages[index] : nullptr;
}

void TileRenderer::LoadSeparateImages(Game& game) {
    const auto& list = game.state.system.tileImages;
    const int tileSize = game.run.start.tileSize;
    if (separateImages.size() != list.size()) {
        separateImages.clear();
        margin = {};
        for (const TileImage& from : list) {
            auto& [image, area] = separateImages.emplace_back(LoadTexture(game, from.file));
            if (!image) continue;
            const auto [width, height] = image->size;
            area = {from.x, from.y, from.x + width / std::max(1, from.frames), from.y + height};
            const auto growMargin = [tileSize](int& cells, int pixels) {
                constexpr int maxMargin = 512;  // in cells; enough for the largest images
                cells = std::max(cells, std::min((pixels + tileSize - 1) / tileSize, maxMargin));
            };
            growMargin(margin.left, area.right - tileSize);
            growMargin(margin.top, area.bottom - tileSize);
            growMargin(margin.right, -area.left);
            growMargin(margin.bottom, -area.top);
        }
        covered.clear();
    }
    if (covered.empty() || &*coveredLayers != &*game.state.map.layers) FindCovered(game);
}

void TileRenderer::FindCovered(const Game& game) {
    const Map& map = game.state.map;
    const int width = map.x.cells, height = map.y.cells, tileSize = game.run.start.tileSize;
    coveredLayers = map.layers;
    covered.assign(size_t(3 * width * height), false);
    for (int layer = 0; layer < 3; ++layer)
        for (int row = 0; row < height; ++row)
            for (int column = 0; column < width; ++column) {
                const int tile = map.GetTile(layer, column, row);
                const SeparateImage* separateImage = tile < MapData::EmptyCell ? FindSeparateImage(tile) : nullptr;
                const auto coveredAt = [&](int x, int y) { return covered[size_t((layer * width + x) * height + y)]; };
                if (!separateImage || coveredAt(column, row)) continue;
                const int right = std::min(width, column + separateImage->area.right / tileSize);
                const int bottom = std::min(height, row + separateImage->area.bottom / tileSize);
                for (int y = row; y < bottom; ++y)
                    for (int x = y == row ? column + 1 : column; x < right; ++x) coveredAt(x, y) = true;
            }
}

void TileRenderer::DrawSeparateImages(Game& game, const ViewScale& scale, int pass, int from, int to,
                                      library::Ink ink) {
    const Map& map = game.state.map;
    const int tileSize = game.run.start.tileSize;
    for (int layer = 0; layer < 3; ++layer)
        for (int row = from; row <= to; ++row)
            for (int column = firstColumn; column <= lastColumn; ++column) {
                const int x = Wrap(column, map.x.cells), y = Wrap(row, map.y.cells);
                const int tile = map.GetTile(layer, x, y);
                const SeparateImage* separateImage = FindSeparateImage(tile);
                if (!separateImage || covered[size_t((layer * map.x.cells + x) * map.y.cells + y)]) continue;
                int tilePass = 0;
                for (int below = 0; below <= layer; ++below)
                    tilePass = std::max(tilePass, PassOf(map, map.GetTile(below, x, y)));
                if (tilePass != pass) continue;
                const TileImage& tileImage = game.state.system.tileImages[SeparateImageIndex(tile)];
                const auto [left, top, right, bottom] = separateImage->area;
                const Point corner = {column * tileSize - viewPosition.x, row * tileSize - viewPosition.y};
                const int frame = map.frames / std::max(1, tileImage.period) % std::max(1, tileImage.frames);
                scale.Draw(*separateImage->image, {frame * (right - left), 0}, {right - left, bottom - top},
                           {corner.x + left, corner.y + top, corner.x + right, corner.y + bottom}, ink);
            }
}

int GetTileProperty(Game& game, TileProperty property, int x, int y, int layer, bool quarter) {
    const Map& map = game.state.map;
    if (layer < 0 || layer > 2) return -1;
    const int tile = map.GetTile(layer, x >> 1, y >> 1), right = x & 1, lower = y & 1;
    constexpr int units[] = {1000, 100, 10, 1};
    const int pattern = tile % MapData::EmptyCell / units[right + 2 * lower] % 10;
    const size_t autoTile = size_t(TileIndex(tile));
    const bool isAuto = autoTile > 0 && autoTile < map.tileImages.size();
    const int frames = isAuto ? Frames(LoadTexture(game, map.tileImages[autoTile]), game.run.start.tileSize) : 1;
    const int frame = map.frames / AnimationPeriod % frames;
    switch (property) {
        case TileProperty::Pattern: return quarter ? pattern + 1 : tile % 10000 + EachQuarter;
        case TileProperty::Frame: return frame + 1;
        case TileProperty::FrameCount: return frames;
        case TileProperty::ImageCell: return quarter ? 2 * frame + right + 2 * frames * (2 * pattern + lower) + 1 : -1;
        case TileProperty::CycleLength: return frames * AnimationPeriod;
        default: return tile;
    }
}

}  // namespace varn
