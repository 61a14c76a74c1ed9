// What the program itself tells and asks the player while the game runs.
#pragma once
#include <string_view>

namespace varn {

struct Game;

// A green band across the frozen game with some lines. It goes with the next key, button or click; function keys act in
// the frame after it.
void ShowNotice(Game& game, std::string_view text);

// The same band with a question. True for yes: decide or the left button. Cancel or the right button is no, as is the
// program's end. The game and its recording notice nothing.
bool AskInNotice(Game& game, std::string_view question);

}  // namespace varn
