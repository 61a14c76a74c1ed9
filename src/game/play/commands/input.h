// Polling functions for the input commands that wait.
#pragma once
#include "game/play/scripts/interpreter.h"

namespace varn {

struct Game;

// Returns true once any of the buttons is pressed, and stores the pressed buttons in `to`. From bit 8 up, `buttons`
// contains the `when` argument of `WaitInput`.
bool PollInput(Game& game, int buttons, VariableId to);

// Returns true once the player has finished with the text field. Stores the text in `to` unless they cancelled.
bool PollTypedText(Game& game, Interpreter& interpreter, VariableId to);
void CloseTextField(Game& game, Interpreter& interpreter);

}  // namespace varn
