// Debug pages for authors, available only in test play. The game is paused while a page is open.
#pragma once

namespace varn {

struct Game;

void DrawDebugOverlay(Game& game);  // draws what is running and loaded over the current frame

// Lists every picture with its position, appearance and movement, and the commands that last showed and moved it.
void ShowPictureDebugPage(Game& game);
void ShowSystemVariablePage(Game& game);  // lists every variable and string with its name

}  // namespace varn
