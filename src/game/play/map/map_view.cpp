#include "game/play/map/map_view.h"

#include <algorithm>
#include <vector>

#include "game/play/map/backdrop.h"
#include "game/play/map/character_sprite.h"
#include "game/play/map/people.h"
#include "game/play/map/tile_renderer.h"
#include "game/presentation/images.h"
#include "game/state/game.h"
#include "library/graphics/drawing.h"
#include "library/graphics/masks.h"

namespace varn {

struct MapView::Parts {
    Backdrop panorama = Backdrop(false), fog = Backdrop(true);
    TileRenderer tiles;
    std::vector<CharacterSprite> sprites;  // the events, then the followers, then the hero

    // Draw order: first the characters that can be walked through, then the ordinary ones interleaved with the tiles,
    // then those with top priority. Each kind is drawn from the top row down.
    struct DrawItem {
        int kind, row;
        size_t sprite;
        auto operator<=>(const DrawItem&) const = default;
    };
    std::vector<DrawItem> drawOrder;
};

MapView::MapView() : parts(std::make_unique<Parts>()) {}
MapView::~MapView() = default;

void MapView::ReloadChangedImages(Game& game) {
    if (changes == game.images->changes) return;
    changes = game.images->changes;
    parts->panorama.Reload(game);
    parts->fog.Reload(game);
    parts->sprites.clear();
    parts->tiles = {};
}

void MapView::UpdateScroll(Game& game) {
    ReloadChangedImages(game);
    parts->panorama.UpdateScroll(game);
    parts->fog.UpdateScroll(game);
}

void MapView::DrawPanorama(Game& game, library::Ink ink) {
    ReloadChangedImages(game);
    parts->panorama.Draw(game, ink);
}
void MapView::DrawFog(Game& game, library::Ink ink) { parts->fog.Draw(game, ink); }

void MapView::DrawGround(Game& game, library::Ink ink) {
    parts->tiles.Begin(game);
    parts->tiles.Draw(game, 0, 0, ink);
}

void MapView::DrawCharacters(Game& game, library::Ink ink) {
    Map& map = game.state.map;
    People& people = *game.state.people;
    Player& hero = people.hero;
    auto& [panorama, fog, tiles, sprites, drawOrder] = *parts;
    const size_t events = people.events.size(), followers = hero.followers.size(), count = events + followers + 1;
    const auto characterOf = [&](size_t sprite) -> Character& {
        if (sprite < events) return people.events[sprite];
        return sprite < events + followers ? hero.followers[sprite - events] : hero;
    };
    if (sprites.size() != count) sprites = std::vector<CharacterSprite>(count);

    const int tileSize = game.run.start.tileSize, rowHeight = tileSize == 48 ? 12 : 8, viewTop = map.y.viewPosition / 4;
    const library::Rect area = VisibleArea(game);
    drawOrder.clear();
    for (size_t i = 0; i < count; ++i) {
        Character& character = characterOf(i);
        if (character.hidden || (!character.HasGraphic() && character.overlays.empty()) ||
            !sprites[i].Place(game, character, area))
            continue;
        const Character& leader = i < events ? character : hero;
        const int y = character.DrawOrderY(game) + viewTop;
        drawOrder.push_back({leader.topPriority ? 2 : leader.through ? 0 : 1, (y - Wrap(y, rowHeight)) / rowHeight, i});
    }
    std::ranges::sort(drawOrder);

    const ViewScale scale(game);
    int tileRow = tiles.firstRow;
    const auto drawTilesTo = [&](int end) {
        for (; tileRow < end; ++tileRow) tiles.Draw(game, 1, tileRow, ink);
    };
    for (const auto& [kind, row, sprite] : drawOrder) {
        const int feet = row * rowHeight;
        if (kind == 1)  // first draw the tile rows that end at or above the character's feet
            drawTilesTo(std::min((feet - Wrap(feet, tileSize)) / tileSize, tiles.lastRow + 1));
        if (kind == 2) drawTilesTo(tiles.lastRow + 1);
        sprites[sprite].Draw(game, characterOf(sprite), scale, ink);
    }
    drawTilesTo(tiles.lastRow + 1);
    tiles.Draw(game, 2, 0, ink);
}

}  // namespace varn
