// Bodies that are still to come.
#include "game.h"
#include "map/map_view.h"

namespace varn {

void Game_CurrentMap::PlayMapSound(Game&) {}
void PlayEffect(Game&, int) {}

struct MapView::Parts {};
MapView::MapView() = default;
MapView::~MapView() = default;
void MapView::Reset() {}
void MapView::UpdateScroll(Game&) {}
void MapView::DrawPanorama(Game&) {}
void MapView::DrawGround(Game&) {}
void MapView::DrawCharacters(Game&) {}
void MapView::DrawFog(Game&) {}
int DecodeTileParts(Game&, int, int, int, int, bool) { return 0; }

}  // namespace varn
