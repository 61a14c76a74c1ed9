// Pages for authors, in test play only. The game stands still while one is open.
#pragma once

namespace varn {

struct Game;

void DrawDebugOverlay(Game& game);  // over one frame: what runs and what is loaded

void ShowPictureDebugPage(Game& game);    // every picture: place, look, motion, who showed and moved it last
void ShowSystemVariablePage(Game& game);  // every variable and text with its name

}  // namespace varn
