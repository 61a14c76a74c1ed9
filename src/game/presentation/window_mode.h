// How the game's window stands on the desktop.
#pragma once
#include "state/settings.h"

namespace varn {

struct Game;
struct Input;

// Window pixels for one of the game's, as the desktop counts them: where that shows everything twice as large, 1 are
// two.
double GetWindowScale();
void SetWindowScale(double scale);

WindowMode GetWindowMode();
void SetWindowMode(Game& game, WindowMode mode);
// Once a frame, for the devices as they were read: a pointer that scripts hide comes back outside the game's picture.
void UpdatePointer(const Game& game, const Input& input);
void UpdateMouseLock(Game& game);  // keeps the mouse in the game's area, in full screen, while it is locked

void StepWindowSize(Game& game);  // the next whole scale that fits the display, then frameless, then 1 again

}  // namespace varn
