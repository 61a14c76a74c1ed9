// The game's rendering state: the screen transition, captures, the mask, and the images used to draw the map and the
// pictures. It is reset on returning to the title screen and on loading a game.
#pragma once
#include <string>

#include "game/state/lazy.h"
#include "game/state/tween.h"
#include "library/core/owned_handle.h"

namespace varn {

class MapView;
class PictureImages;
struct Game;
struct ScreenMaskLayer;

// A transition from a captured old image to the current frame.
struct Transition {
    bool holdRequested = false;  // capture this frame as the old image
    bool held = false;           // the old image is displayed until the script shows the screen again
    int request = 0;             // incremented by every request to hold the screen
    Progress time = {-1, 0};     // -1 means finished
    library::OwnedHandle oldImage;
    library::OwnedHandle wipe;  // determines which areas change first; without it, the screen fades evenly
    std::string wipeName;       // the wipe image's file name

    bool Running() const { return time.remaining >= 0; }
};

struct Screen {
    Transition transition;
    library::OwnedHandle frozenMap;            // drawn instead of the map while it is frozen; otherwise empty
    library::OwnedHandle mapCapture, capture;  // "<MAP_SCREENSHOT>" and "<SCREENSHOT>"
    bool captured = false;                     // a capture was made in this frame
    bool isFiltered = false;                   // the screen filters apply to this frame
    Lazy<PictureImages> images;
    Lazy<ScreenMaskLayer> mask;
    bool masksObjects = false;  // the mask applies individually to each character, each picture and the map
    Lazy<MapView> map;          // resources for drawing the map; replaced when the map changes
    // Draws the last frame if it was skipped because the window wasn't visible (see EnsureScreenDrawn). Null if it was
    // drawn.
    void (*drawSkippedFrame)(Game& game) = nullptr;
};

}  // namespace varn
