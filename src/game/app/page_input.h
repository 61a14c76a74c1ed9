// The player's keys while a page stands over the frozen game.
#pragma once
#include "game/state/input.h"

namespace varn {

class PageInput {
public:
    explicit PageInput(Game& game);
    ~PageInput();  // what is held means nothing to the game that goes on

    bool Next();  // waits a moment and looks again; false when the program ends
    // What turns pages: pressed, or held long enough to repeat.
    bool Decides() const;   // decide, left button
    bool GoesDown() const;  // down, wheel
    bool GoesUp() const;
    bool AnyDown() const;
    bool Closes() const;  // cancel, Ctrl, right button

    Input input;

private:
    Game& game;
};

}  // namespace varn
