// Input for a page shown over the paused game. It includes input that scripts have disabled and excludes input that
// they simulate. Typed text doesn't reach the game's text field.
#pragma once
#include "game/state/input.h"

namespace varn {

class PageInput {
public:
    explicit PageInput(Game& game);
    ~PageInput();  // the game then ignores any input that is still held

    bool Next();  // waits briefly and polls again; returns false if the program should exit
    // The next three are for turning pages. They return true on a press, and repeatedly while the button is held.
    bool Confirms() const;  // confirm or the left mouse button
    bool GoesDown() const;  // down or the mouse wheel
    bool GoesUp() const;
    bool AnyDown() const;
    bool Cancels() const;  // cancel or the right mouse button
    bool Closes() const;   // like Cancels, but also accepts Ctrl

    Input input;

private:
    Game& game;
    int textField = -1;  // the text field to reactivate afterwards, or -1
};

}  // namespace varn
