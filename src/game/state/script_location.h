// What scripts and windows know of each other: the place of a command, and what it asks of a window.
#pragma once

namespace varn {

// Where a command stands.
struct ScriptLocation {
    int map = -1;
    int event = -1;        // -1: not the script of a map event
    int commonEvent = -1;  // -1: none
    int line = -1;         // counts from 0
};

// What a script asks of the message or the choice window, and the answer. The window does not know the script: a script
// keeps the number of its request, and one that has ended leaves nothing behind.
struct WindowRequest {
    int number = 0;     // grows with every request
    bool open = false;  // asked and not answered
    int result = 0;     // the case that the player chose
    int before = 0;     // the result of the request before: its script may have its turn later in the frame

    int ResultOf(int request) const { return request == number ? result : request == number - 1 ? before : -1; }
    int Ask() {
        open = true;
        before = result;
        return ++number;
    }
    void Answer(int chosen = 0) {
        open = false;
        result = chosen;
    }
};

}  // namespace varn
