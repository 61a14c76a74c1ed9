// Types shared between scripts and windows: the location of a command, and its request to a window.
#pragma once

namespace varn {

// The location of a command.
struct ScriptLocation {
    int map = -1;
    int event = -1;        // -1 if this isn't a map event's script
    int commonEvent = -1;  // -1 if there is none
    int line = -1;         // zero-based
};

// A script's request to the message or choice window, and the answer. The window has no reference to the script.
// Instead, the script keeps its request number, so nothing needs cleaning up when a script ends.
struct WindowRequest {
    int number = 0;          // incremented by every request
    bool open = false;       // the request has not been answered yet
    int result = 0;          // the case that the player chose
    int previousResult = 0;  // the previous request's result, since its script may not run until later in the frame

    int ResultOf(int request) const { return request == number ? result : request == number - 1 ? previousResult : -1; }
    int Ask() {
        open = true;
        previousResult = result;
        return ++number;
    }
    void Answer(int chosen = 0) {
        open = false;
        result = chosen;
    }
};

}  // namespace varn
