// What the program itself tells the player while the game runs.
#pragma once
#include <string_view>

namespace varn {

struct Game;

// A green band across the frozen game with some lines. It goes with the next key, button or click; function keys act in
// the frame after it.
void ShowNotice(Game& game, std::string_view text);

}  // namespace varn
