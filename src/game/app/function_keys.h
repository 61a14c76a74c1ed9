// Function keys, which the runtime handles itself: window size, frame skip, frame rates, screenshots, returning to the
// title screen, and the author's tools in test play. Games can disable most of them.
#pragma once

namespace varn {

struct Game;

void HandleFunctionKeys(Game& game);  // call once per frame, after updating and drawing

}  // namespace varn
