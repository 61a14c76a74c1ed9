// Notices and questions that the runtime itself shows to the player while the game is running.
#pragma once
#include <string_view>

namespace varn {

struct Game;

// Pauses the game and shows the text on a green banner until the next key press, button press or click. If that is a
// function key, it takes effect in the following frame.
void ShowNotice(Game& game, std::string_view text);

// Shows a question on the same banner. Returns true for confirm or the left mouse button, and false for cancel or the
// right mouse button, or if the program is exiting. Neither the game nor its replay sees this input.
bool AskInNotice(Game& game, std::string_view question);

}  // namespace varn
