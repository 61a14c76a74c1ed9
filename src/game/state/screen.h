// What lies between the running game and its picture, and is made anew with every title and every load: the change from
// an old picture to a new one, captures, the mask, and the images that the map and the pictures are drawn from.
#pragma once
#include <string>

#include "game/state/part.h"
#include "game/state/tween.h"
#include "library/core/owned_handle.h"

namespace varn {

class MapView;
class PictureImages;
struct Game;
struct ScreenMaskLayer;

// The old picture gives way to what is drawn now.
struct Transition {
    bool wanted = false;        // a script holds the screen: this frame becomes the old picture
    bool held = false;          // the old picture stands until the script shows the new one
    int request = 0;            // incremented by every request to hold the screen
    Progress time = {-1, 0};    // -1: over
    library::OwnedHandle old;   // the old picture
    library::OwnedHandle wipe;  // image that tells which parts change first; none: all fade alike
    std::string wipeName;       // its file

    bool Running() const { return time.left >= 0; }
};

struct Screen {
    Transition transition;
    library::OwnedHandle stillMap;             // what shows instead of the map, none while it lives
    library::OwnedHandle mapCapture, capture;  // "<MAP_SCREENSHOT>" and "<SCREENSHOT>"
    bool captured = false;                     // in this frame
    bool filters = false;                      // this frame goes through the screen's filters
    Part<PictureImages> images;
    Part<ScreenMaskLayer> mask;
    bool masksObjects = false;  // each character, picture and the map say whether the mask cuts them
    Part<MapView> map;          // what the map is drawn from; another map has another one
    // Draws the last frame, which was left out since nobody sees it: see NeedScreen. Null: it was drawn.
    void (*drawLeftOut)(Game& game) = nullptr;
};

}  // namespace varn
