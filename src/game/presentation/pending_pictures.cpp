// Bodies that are still to come.
#include "game.h"
#include "presentation/screen_effects.h"

namespace varn {

PictureImage::PictureImage(OwnedHandle whole, const ImageLayout&) : graph(std::move(whole)) {}
std::shared_ptr<const PictureImage> PictureImage::Filtered(const DoRir::GraphFilter&) const { return nullptr; }
std::shared_ptr<const PictureImage> PictureImages::Load(Game&, const std::string&, const ImageLayout&) { return {}; }
void PictureImages::Forget(std::string_view) {}
std::vector<std::string> PictureImages::Names() const { return {}; }

void PictureRecord::Show(Game&, const PictureShow&) {}
void PictureRecord::Move(Game&, const PictureMove&) {}
void PictureRecord::Erase(const PictureErase&) {}
void PictureRecord::EraseNow() {}
void PictureRecord::ApplyEffect(Game&, int, std::array<int, 4>) {}
void PictureRecord::Update(Game&) {}
void PictureRecord::Draw(Game&) {}
int PictureRecord::GetProperty(Game&, int) const { return -1; }

PictureRecord* PictureList::Find(int) { return nullptr; }
std::span<PictureRecord> PictureList::Range(int, int) { return {}; }
void PictureList::UpdateAll(Game&) {}
void PictureList::DrawLayer(Game&, int) {}
void PictureList::LoadImages(Game&) {}
void PictureList::DropImages() {}
void Fields(SaveWriter&, PictureList&) {}
void Fields(SaveReader&, PictureList&) {}
void ShowPictureCommand(Game&, int, int, const PictureShow&) {}
void ApplyToPictureRange(Game&, int, int, int, std::array<int, 4>) {}
void CopyPictureRange(Game&, int, int, int, bool) {}
std::string GetPictureText(Game&, int) { return {}; }
void ReloadPictureFile(Game&, std::string_view) {}

void SoundManager::PlayListed(Game&, int, int, int, int, int) {}
int SoundManager::PlayFile(Game&, const SoundFilePlay&) { return NothingToPlay; }
void SoundManager::PlaySystemSE(Game&, int) {}
void SoundManager::StopSE(int) {}
void SoundManager::Change(Game&, int, std::optional<int>, std::optional<int>, int) {}
void SoundManager::UpdateFades(Game&) {}
bool SoundManager::LoadListedSound(Game&, int, int) { return false; }
void SoundManager::ReleaseSound(Game&, int, int) {}
void SoundManager::UnloadIdleSounds() {}
void SoundManager::Reset(Game&) {}
void SoundManager::ResumeAfterLoad(Game&) {}
bool SoundManager::IsFading(int) const { return false; }
int SoundManager::GetPositionMs(int) const { return 0; }
int SoundManager::GetLengthMs(int) const { return 0; }
int SoundManager::CountEffects(int) const { return 0; }
std::vector<std::string> SoundManager::LoadedNames(int) const { return {}; }

void UpdateScreenEffects(Game&) {}
bool BeginScreen(Game&) { return true; }
std::array<int, 3> GetToneBrightness(const Game&) { return {255, 255, 255}; }
void FinishMap(Game&) {}
void DrawFlash(Game&) {}
void DrawTransition(Game&) {}
void FinishScreen(Game&) {}
void SetScreenFilter(Game&, int, std::array<int, 3>, int) {}
void HoldScreen(Game&) {}
void ShowScreen(Game&) {}
void CaptureScreen(Game&) {}
void UpdateMouseLock(Game&) {}

void Fields(SaveWriter&, Game_SystemState&) {}
void Fields(SaveReader&, Game_SystemState&) {}
void ApplyLoadedSystemState(Game&) {}

}  // namespace varn
