// How the game's window stands on the desktop.
#pragma once

namespace varn {

struct Game;

enum WindowMode { Framed, Frameless, FullScreen };  // frameless: as large as the display

WindowMode GetWindowMode();
void SetWindowMode(Game& game, WindowMode mode);
void StepWindowSize(Game& game);  // the next whole scale that fits the display, then frameless, then 1 again

}  // namespace varn
