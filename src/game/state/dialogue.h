// The message and choices that scripts display, and the player's answer. Scripts and windows communicate through this
// struct.
#pragma once
#include <string>
#include <vector>

#include "game/state/lazy.h"
#include "game/state/script_location.h"

namespace varn {

struct ChoiceWindow;
struct MessageWindow;

struct Dialogue {
    struct Message {
        std::string text;  // ready for display; empty if the window is closed
        WindowRequest request;
        bool heldOpen = false;        // stays open for the choices that follow
        bool closeRequested = false;  // by a script
    } message;
    struct Choices {
        std::vector<std::string> lines;  // 1 to 10, ready for display; empty if the window is closed
        WindowRequest request;
        int cancel = -1;              // the case that the cancel key selects; -1 disables cancelling
        int options = 0;              // bit mask of extra cases: 1 = left key, 2 = right key, 4 = closed by a script
        int line = -1;                // the line under the cursor; -1 if the window is closed
        bool closeRequested = false;  // by a script
    } choices;
    bool capturesKeys = false;  // a window takes this frame's key presses, so text pictures must ignore them
    Lazy<MessageWindow> messageWindow;
    Lazy<ChoiceWindow> choiceWindow;

    bool IsOpen() const { return !message.text.empty() || !choices.lines.empty(); }
};

}  // namespace varn
