// The message and the choices that scripts show, and what the player answered. Scripts and windows leave each other
// word here.
#pragma once
#include <string>
#include <vector>

#include "game/state/part.h"
#include "game/state/script_location.h"

namespace varn {

struct ChoiceWindow;
struct MessageWindow;

struct Dialogue {
    struct Message {
        std::string text;  // prepared; none: closed
        WindowRequest request;
        bool held = false;    // stays open for the choices that follow
        bool closes = false;  // a script asks it to go
    } message;
    struct Choices {
        std::vector<std::string> lines;  // 1 to 10, prepared; none: closed
        WindowRequest request;
        int cancel = -1;      // the case of the cancel key, -1 not allowed
        int options = 0;      // 1 left key, 2 right key, 4 forced end
        int line = -1;        // under the cursor, -1 none open
        bool closes = false;  // a script asks them to go
    } choices;
    bool hasKeys = false;  // in this frame: they are not for the text pictures below
    Part<MessageWindow> messageWindow;
    Part<ChoiceWindow> choiceWindow;

    bool IsOpen() const { return !message.text.empty() || !choices.lines.empty(); }
};

}  // namespace varn
