#include "map/tile_renderer.h"

#include "core/log.h"
#include "data/error_report.h"
#include "game.h"
#include "graphics/drawing.h"
#include "map/map_view.h"
#include "messages/messages.h"

namespace varn {

using DoRir::Point;
using DoRir::Rect;
using DoRir::Size;

constexpr int BaseColumns = 8, AutoTilePatterns = 5, AnimationPeriod = 20;

static int Frames(const GraphicPtr& image, int tileSize) {  // of an autotile, side by side
    return image ? std::max(1, image->size.width / tileSize) : 1;
}

void Game_MapTileRenderer::Begin(Game& game) {
    const Game_CurrentMap& map = game.state.map;
    if (names != map.tileImages) LoadImages(game);
    const int tileSize = game.start.tileSize;
    display = {map.x.display / 4 - map.x.shakePixels, map.y.display / 4 - map.y.shakePixels};
    const Rect area = VisibleArea(game);
    const auto range = [tileSize](int first, int last, int& from, int& to) {
        constexpr int most = 150;
        const auto cell = [tileSize](int pixel) { return (pixel - Wrap(pixel, tileSize)) / tileSize; };
        from = cell(first);
        to = cell(last - 1);
        if (const int beyond = to - from + 1 - most; beyond > 0) {  // those in the middle
            from += beyond / 2;
            to = from + most - 1;
        }
    };
    range(area.left + display.x, area.right + display.x, firstColumn, lastColumn);
    range(area.top + display.y, area.bottom + display.y, firstRow, lastRow);
    if (!map.x.loops) firstColumn = std::max(0, firstColumn), lastColumn = std::min(map.x.cells - 1, lastColumn);
    if (!map.y.loops) firstRow = std::max(0, firstRow), lastRow = std::min(map.y.cells - 1, lastRow);
    if (map.zoom.current[2] <= 0) lastRow = firstRow - 1;
}

void Game_MapTileRenderer::LoadImages(Game& game) {
    const int tileSize = game.start.tileSize;
    names = game.state.map.tileImages;
    const auto report = [](const std::string& what) {
        ShowErrorBox(what, TranslateMsg("「タイルセット設定」で適切なタイル用ファイルを選択してください"),
                     TranslateMsg("このままでは強制終了の可能性があります。"));
    };
    for (size_t i = 0; i < names.size(); ++i) {
        images[i] = LoadGraphic(game, names[i]);
        if (!images[i]) continue;
        const auto [width, height] = images[i]->size;
        if (i == 0 && width != BaseColumns * tileSize)
            report(DoRir::FormatText(
                TranslateMsg("基本タイルセットの横サイズが%dピクセルになっていません！ => 横%dピクセル"),
                BaseColumns * tileSize, width));
        if (i > 0 && (width < tileSize || height < AutoTilePatterns * tileSize))
            report(DoRir::FormatText(
                TranslateMsg("オートタイル「%s」が既定値より小さいサイズです！ => 横%d x 縦%dピクセル(既定 %d x %d)"),
                names[i], width, height, tileSize, AutoTilePatterns * tileSize));
    }
}

void Game_MapTileRenderer::Draw(Game& game, int pass, int row) {
    DoRir::ChangeBlendMode(0, 255);
    const ViewScale scale(game);
    const int from = pass == 1 ? std::max(row, firstRow) : firstRow, to = pass == 1 ? std::min(row, lastRow) : lastRow;
    for (int y = from; y <= to; ++y)
        for (int x = firstColumn; x <= lastColumn; ++x) DrawCell(game, scale, pass, x, y);
    for (auto& tiles : waiting) {
        for (const auto& [tile, place] : tiles) DrawTile(game, scale, tile, place);
        tiles.clear();
    }
}

void Game_MapTileRenderer::DrawCell(Game& game, const ViewScale& scale, int pass, int column, int row) {
    const Game_CurrentMap& map = game.state.map;
    const int tileSize = game.start.tileSize;
    const bool wholes = game.state.system.tilesetImageMode;
    const int baseTiles = images[0] ? BaseColumns * (images[0]->size.height / tileSize) : 0;
    const Point place = {column * tileSize - display.x, row * tileSize - display.y};
    int level = 0;  // the pass that this layer has to wait for
    for (int layer = 0; layer < 3; ++layer) {
        const int tile = map.GetTile(layer, column, row);
        if (!wholes && tile < MapData::EmptyCell && tile >= baseTiles) continue;
        const size_t index = size_t(TileIndex(tile));
        const int flags = index < map.tileFlags.size() ? map.tileFlags[index] : 0;
        level = std::max(level, flags & TileSet::AlwaysAbove ? 2 : flags & TileSet::AboveRowsAbove ? 1 : 0);
        if (level > pass) return;
        if (level < pass) continue;
        if (wholes)
            DrawWholeImage(game, scale, tile, place);
        else
            waiting[layer * 2 + (tile >= MapData::EmptyCell)].push_back({tile, place});
    }
}

void Game_MapTileRenderer::DrawTile(Game& game, const ViewScale& scale, int tile, Point place) {
    const int size = game.start.tileSize, half = size / 2;
    const Rect whole = {place.x, place.y, place.x + size, place.y + size};
    if (tile < MapData::EmptyCell) {
        const Point from = {tile % BaseColumns * size, tile / BaseColumns * size};
        return scale.Draw(*images[0], from, {size, size}, whole);
    }
    const size_t number = size_t(TileIndex(tile));
    if (number == 0 || number >= images.size() || !images[number]) return;
    const Graphic& image = *images[number];
    const int left = game.state.map.frames / AnimationPeriod % Frames(images[number], size) * size;
    const int patterns = tile % MapData::EmptyCell;
    if (const int first = patterns / 1000; patterns == first * 1111)
        return scale.Draw(image, {left, first * size}, {size, size}, whole);
    for (int quarter = 0, unit = 1000; quarter < 4; ++quarter, unit /= 10) {
        const int x = quarter % 2 * half, y = quarter / 2 * half;
        const Rect part = {place.x + x, place.y + y, place.x + x + half, place.y + y + half};
        scale.Draw(image, {left + x, patterns / unit % 10 * size + y}, {half, half}, part);
    }
}

// Each kind of tile has an image of its own, which may be larger than the cell.
void Game_MapTileRenderer::DrawWholeImage(Game& game, const ViewScale& scale, int tile, Point place) {
    constexpr int empty = MapData::EmptyCell, alsoEmpty = 104444;
    if (tile == empty || tile == alsoEmpty) return;
    const auto& list = game.state.system.tileImages;
    const size_t index = size_t(tile < empty ? tile + 33 : tile / empty);
    if (index >= list.size() || list[index].file.empty()) return;
    const TileImage& what = list[index];
    if (wholeImages.size() <= index) wholeImages.resize(index + 1);
    auto& [name, image] = wholeImages[index];
    if (name != what.file) image = LoadGraphic(game, name = what.file);
    if (!image) return;
    const int frames = std::max(1, what.frames), width = image->size.width / frames, height = image->size.height;
    const int left = game.state.map.frames / std::max(1, what.period) % frames * width;
    const Point corner = {place.x + what.x, place.y + what.y};
    scale.Draw(*image, {left, 0}, {width, height}, {corner.x, corner.y, corner.x + width, corner.y + height});
}

int DecodeTileParts(Game& game, int kind, int x, int y, int layer, bool quarter) {
    const Game_CurrentMap& map = game.state.map;
    if (layer < 0 || layer > 2) return -1;
    const int tile = map.GetTile(layer, x >> 1, y >> 1), right = x & 1, lower = y & 1;
    constexpr int units[] = {1000, 100, 10, 1};
    const int pattern = tile % MapData::EmptyCell / units[right + 2 * lower] % 10;
    const size_t autoTile = size_t(TileIndex(tile));
    const bool isAuto = autoTile > 0 && autoTile < map.tileImages.size();
    const int frames = isAuto ? Frames(LoadGraphic(game, map.tileImages[autoTile]), game.start.tileSize) : 1;
    const int frame = map.frames / AnimationPeriod % frames;
    switch (kind) {
        case 0: return quarter ? pattern + 1 : tile % 10000 + 1111;
        case 1: return frame + 1;
        case 2: return frames;
        case 3: return quarter ? 2 * frame + right + 2 * frames * (2 * pattern + lower) + 1 : -1;
        case 4: return frames * AnimationPeriod;
        default: return tile;
    }
}

}  // namespace varn
