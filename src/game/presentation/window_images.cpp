#include "game/presentation/window_images.h"

#include <algorithm>

#include "game/data/error_report.h"
#include "game/data/limits.h"
#include "game/messages/messages.h"
#include "game/presentation/images.h"
#include "game/state/game.h"

namespace varn {

void LoadWindowImages(Game& game) {
    const Database& database = game.now.system;
    const auto image = [&](int entry) { return LoadTexture(game, TextOr(database, sys::WindowImage.Of(entry))); };
    const auto cursor = [&](int entry) {
        const int frames = NumberOr(database, sys::WindowImageFrames.Of(entry), 1);
        return WindowImages::Cursor{image(entry), std::clamp(frames, 1, limits::Pixels)};
    };
    *game.windowImages = {cursor(0), image(1), cursor(2)};
    const auto& [choice, frames] = game.windowImages->choice;
    if (choice && choice->size.height < 3 * frames)
        ShowErrorBox(Localize("System Database type 10 [Window images], entry 2:"),
                     Localize("The choice cursor's [vertical divisions] value is greater than [image height/3]!"),
                     Localize("Please reduce [vertical divisions], or the game may crash on some systems."));
}

}  // namespace varn
