#include "game/presentation/screen_mask.h"

#include <utility>

#include "game/data/error_report.h"
#include "game/data/limits.h"
#include "game/messages/messages.h"
#include "game/state/game.h"
#include "library/graphics/masks.h"
#include "library/graphics/screens.h"

namespace varn {

void ScreenMaskLayer::EnsureExists(Game& game) {
    if (std::exchange(exists, true)) return;
    if (!library::MakeScreenMask()) return;  // the reason has been logged
    SetPerObjectMasking(game, true);
}

ScreenMaskLayer::~ScreenMaskLayer() {
    if (exists) library::DeleteScreenMask();
}

void ScreenMaskLayer::SetPerObjectMasking(Game& game, bool perObject) {
    EnsureExists(game);
    game.now.screen.masksObjects = perObject;
    library::SetMasked(!perObject);
}

void ScreenMaskLayer::Fill(Game& game, int value) {
    EnsureExists(game);
    library::FillScreenMask(value != 0);
}

void ScreenMaskLayer::DrawMaskFile(Game& game, library::Point position, int mode, bool centred, std::string_view name) {
    EnsureExists(game);
    auto known = masks.find(name);
    if (known == masks.end()) {
        known = masks.emplace(name, library::LoadMask(DataPath(game.run.start.dataFolder, name)).ValueOr(-1)).first;
        if (known->second < 0)
            ShowErrorBox(Localize("LoadGraphic ERROR: Cannot find the following files"), name,
                         Localize("File Read Error  * The game may crash if you continue"));
    }
    if (known->second < 0 || (mode != 0 && mode != 1)) return;
    position.x = limits::Clamp(position.x, limits::Pixels) * game.run.start.screenScale;
    position.y = limits::Clamp(position.y, limits::Pixels) * game.run.start.screenScale;
    if (const auto size = library::GetMaskSize(known->second); centred && size)
        position.x -= size->width / 2, position.y -= size->height / 2;
    library::DrawMask(known->second, position, mode ? library::MaskMode::Either : library::MaskMode::Both);
}

void ScreenMaskLayer::Clear() {
    masks.clear();
    if (exists) library::FillScreenMask(false);
}

void ScreenMaskLayer::EvictChanged(const IsChanged& isChanged) {
    std::erase_if(masks, [&isChanged](const auto& mask) { return isChanged(mask.first); });
}

}  // namespace varn
