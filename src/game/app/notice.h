// What the program itself tells the player while the game runs.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace varn {

struct Game;

// A green band across the frozen game with some lines. It goes with the next key, button or click; function keys act in
// the frame after it.
void ShowNotice(Game& game, std::string_view text);

// The lines of a text; those that are wider than so many pixels, but for a space at the end, go on in the next one.
std::vector<std::string> BreakLines(std::string_view text, int font, int width);

}  // namespace varn
