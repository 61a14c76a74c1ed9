// The running game's state that no save holds: what the next frame must do, open windows, the transition of the
// screen, counters.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "presentation/dialogue.h"
#include "presentation/owned_handle.h"
#include "presentation/picture_images.h"
#include "presentation/tween.h"

namespace varn {

// Where the hero goes after the scripts of this frame.
struct TransferTarget {
    int map = 0;
    int x = 0, y = 0;         // half tiles
    int direction = 0;        // keypad, 0 keeps
    bool transition = false;  // the screen changes from the old map to the new one
};

// A change of the screen: the old picture gives way to what is drawn now.
struct ScreenTransition {
    bool wanted = false;      // a script holds the screen: this frame becomes the old picture
    bool held = false;        // the old picture stands until the script shows the new one
    Progress time = {-1, 0};  // -1: over
    OwnedHandle old;          // the old picture
    OwnedHandle rule;         // image that tells which parts change first; none: all fade alike
    std::string ruleName;     // its file

    bool Running() const { return time.left >= 0; }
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
    bool saveRestorePending = false;  // a save was laid over the game: scripts stop, the scene is made anew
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
    ScreenTransition transition;
    OwnedHandle filterScreen;               // where filtered frames are drawn
    OwnedHandle stillMap;                   // what shows instead of the map, none while it lives
    OwnedHandle mapCapture, screenCapture;  // "<MAP_SCREENSHOT>" and "<SCREENSHOT>"
    bool screenCaptured = false;            // in this frame
    PictureImages pictureImages;

    bool masksObjects = false;         // each character, picture and the map say whether the mask cuts them
    bool reloadTiles = false;          // the tiles' graphics and flags changed
    bool reloadEventGraphics = false;  // the characters' images changed
    bool reloadBackdrops = false;      // so did those of panorama or fog
    bool mouseLockAllowed = false;     // (143) the player may keep the mouse inside the window
    bool mouseLocked = true;           // and has it so; acts in full screen
    bool mouseInArea = false;          // it is kept there now
};

}  // namespace varn
