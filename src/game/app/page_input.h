// The player's keys while a page stands over the frozen game: also those that scripts forbid, and none that they
// simulate. What is typed doesn't reach the game's text field.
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
    bool Cancels() const;  // cancel, right button
    bool Closes() const;   // the same, or Ctrl

    Input input;

private:
    Game& game;
    int textField = -1;  // that the player goes on with afterwards
};

}  // namespace varn
