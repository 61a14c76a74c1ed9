// What the waits of input commands ask.
#pragma once
#include "game/play/scripts/interpreter.h"

namespace varn {

struct Game;

// True once one of the buttons is pressed; the variable takes which ones.
bool TakeInput(Game& game, int buttons, VariableId to);

// True once the player has left the text field; the variable takes the text unless he cancelled.
bool TakeTypedText(Game& game, Interpreter& interpreter, VariableId to);
void CloseTextField(Game& game, Interpreter& interpreter);

}  // namespace varn
