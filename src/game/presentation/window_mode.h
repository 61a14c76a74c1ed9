// The mode and size of the game's window, and the mouse pointer's behaviour in it.
#pragma once
#include "game/state/settings.h"

namespace varn {

struct Game;
struct Input;

// A scale of 1 is the game's initial window size, even on a HiDPI display.
double GetWindowScale();
void SetWindowScale(double scale);

WindowMode GetWindowMode();
void SetWindowMode(Game& game, WindowMode mode);
// If scripts have hidden the pointer, shows it while it is outside the game's image. Call once per frame after polling.
void UpdatePointer(const Game& game, const Input& input);
// Confines a locked mouse to the game's image while the window covers the display. Call once per frame.
void UpdateMouseLock(const Game& game);

// Switches to the next integer scale that fits the display. After the largest it fills the display, then returns to 1.
void StepWindowSize(Game& game);

}  // namespace varn
