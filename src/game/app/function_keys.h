// The keys that work beside the game: window, frame skip, information, screenshots, back to the title, and an author's
// tools in test play. Games can switch most of them off.
#pragma once

namespace varn {

struct Game;

void HandleFunctionKeys(Game& game);  // once a frame, behind everything else

}  // namespace varn
