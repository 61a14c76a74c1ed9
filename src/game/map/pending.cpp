// Bodies that are still to come.
#include "game.h"
#include "map/map_view.h"

namespace varn {

Game_Character::Game_Character(const BasicInfoData&) {}
bool Game_Character::IsMoving(const Game&) const { return false; }
void Game_Character::SetOverlayGraphics(std::string_view, int) {}
void Game_Character::MoveTo(const Game&, int, int, Unit) {}
bool Game_Character::CanStep(const Game&, int, int, int) const { return false; }
bool Game_Character::Step(Game&, int, bool) { return false; }
void Game_Character::StepBackward(Game&) {}
void Game_Character::StepRandom(Game&) {}
void Game_Character::StepTowardPlayer(Game&) {}
void Game_Character::StepAwayFromPlayer(Game&) {}
void Game_Character::StepTowardCharacter(Game&, int) {}
void Game_Character::StepTowardCell(Game&, int, int) {}
void Game_Character::Jump(Game&, int, int) {}
void Game_Character::SlideByPixels(Game&, int, int) {}
void Game_Character::Face(int) {}
void Game_Character::FaceByVector(const Game&, int, int) {}
void Game_Character::Turn(const Game&, bool) {}
void Game_Character::TurnTowardPlayer(const Game&) {}
void Game_Character::TurnAwayFromPlayer(const Game&) {}
void Game_Character::ForceRoute(Game&, SharedRoute) {}
void Game_Character::RunMoveRoute(Game&) {}
void Game_Character::Update(Game&) {}
DoRir::Point Game_Character::DrawPlace(const Game&) const { return {}; }
int Game_Character::DrawOrderY(const Game&) const { return 0; }
Game_Character* FindCharacter(Game_SaveSnapshot&, int) { return nullptr; }
void Fields(SaveWriter&, Game_Character&) {}
void Fields(SaveReader&, Game_Character&) {}

Game_Player::Game_Player(const BasicInfoData&) {}
void Game_Player::ResetFollowers() {}
void Game_Player::UpdateMovement(Game&) {}
void Game_Player::UpdateInput(Game&) {}
void Fields(SaveWriter&, Game_Player&) {}
void Fields(SaveReader&, Game_Player&) {}

Game_Event::Game_Event(Game&, std::shared_ptr<const MapEvent>) {}
void Game_Event::Refresh(Game&) {}
void Game_Event::Update(Game&) {}
void Game_Event::RequestStart() {}
void Game_Event::Erase(int frames) { fadeFrames = fadeLeft = fadeStart = frames; }
bool Game_Event::IsWalkOver(const Game&) const { return false; }

bool Game_CurrentMap::Setup(Game&, int) { return false; }
void Game_CurrentMap::Restore(Game&, MapData) {}
void Game_CurrentMap::PlayMapSound(Game&) {}
void Game_CurrentMap::RefreshEvents(Game&) {}
void Game_CurrentMap::Update(Game&) {}
Game_Event* Game_CurrentMap::FindEvent(int) { return nullptr; }
int Game_CurrentMap::FindEventByName(std::string_view) const { return -1; }
int Game_CurrentMap::FindEventAt(const Game&, int, int) const { return -1; }
bool Game_CurrentMap::CanMove(int, int, int, int) const { return false; }
bool Game_CurrentMap::IsCounterAt(const Game&, int, int) const { return false; }
int Game_CurrentMap::GetTerrainTag(int, int) const { return 0; }
int Game_CurrentMap::GetTileIndex(int, int, int) const { return 0; }
int Game_CurrentMap::GetTile(int, int, int) const { return 0; }
void Game_CurrentMap::SetTiles(int, DoRir::Rect, int, bool) {}
void Game_CurrentMap::StartScroll(int, int, int) {}
void Fields(SaveWriter&, Game_CurrentMap&) {}
void Fields(SaveReader&, Game_CurrentMap&) {}
std::optional<MapData> ReadMapFile(const Game&, int) { return {}; }
bool ChangeMap(Game&) { return false; }

struct MapView::Parts {};
MapView::MapView() = default;
MapView::~MapView() = default;
void MapView::Reset() {}
void MapView::UpdateScroll(Game&) {}
void MapView::DrawPanorama(Game&) {}
void MapView::DrawGround(Game&) {}
void MapView::DrawCharacters(Game&) {}
void MapView::DrawFog(Game&) {}

}  // namespace varn
