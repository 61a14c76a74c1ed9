// The running game's state that no save holds: what the next frame must do, open windows, the transition of the
// screen, counters.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "presentation/dialogue.h"
#include "presentation/screen.h"

namespace varn {

// Where the hero goes after the scripts of this frame.
struct TransferTarget {
    int map = 0;
    int x = 0, y = 0;         // half tiles
    int direction = 0;        // keypad, 0 keeps
    bool transition = false;  // the screen changes from the old map to the new one
};

// A saved game that a script wants to go on with: loaded after the scripts of this frame.
struct LoadRequest {
    int slot = 0;
    std::string name;
    bool replay = false;
};

// What the running game wants of the program.
enum class Outcome : uint8_t { GoesOn, ToTitle, Ends };

struct Game_TransientState {
    Outcome outcome = Outcome::GoesOn;
    bool transferPending = false;
    TransferTarget transferTarget;
    std::optional<LoadRequest> load;
    bool mustDraw = false;      // this frame, however late it is: a script waits for its picture
    int extraWaitMs = 0;        // the whole game stands still so long
    int infoDisplayMode = -10;  // what the window title tells; -10: write it anew
    int64_t playSecondStartMs = 0;
    int64_t reloadToldUntilMs = 0;             // an author reads meanwhile what was loaded again
    int64_t drawTimeUs = 0;                    // of the last drawn frame
    std::array<int64_t, 5> frameStartTimes{};  // microseconds
    int eventCommandCounter = 0;               // commands run in this frame

    Dialogue dialogue;
    Screen screen;

    bool mouseLockAllowed = false;  // (143) the player may keep the mouse inside the window
    bool mouseLocked = true;        // and has it so; acts in full screen
    bool mouseInArea = false;       // it is kept there now
};

}  // namespace varn
