// How the game's window stands on the desktop.
#pragma once
#include "game/state/settings.h"

namespace varn {

struct Game;
struct Input;

// 1 is the size that the game begins with, also where the desktop enlarges all that it shows.
double GetWindowScale();
void SetWindowScale(double scale);

WindowMode GetWindowMode();
void SetWindowMode(Game& game, WindowMode mode);
// Once a frame, for the devices as they were read: a pointer that scripts hide comes back outside the game's picture.
void UpdatePointer(const Game& game, const Input& input);
// Once a frame: a locked mouse stays in the picture wherever that covers the display.
void UpdateMouseLock(const Game& game);

void StepWindowSize(Game& game);  // the next whole scale that fits the display, then the whole of it, then 1 again

}  // namespace varn
