// What the message and the choice window are drawn from: images that the game's data name, read with each title.
#pragma once
#include "presentation/images.h"

namespace varn {

struct WindowImages {
    struct Cursor {
        GraphicPtr image;
        int frames = 1;  // one below the other
    };
    Cursor wait;       // tells that a message waits for a key
    GraphicPtr frame;  // around choices
    Cursor choice;     // around the chosen line
};

void LoadWindowImages(Game& game);

}  // namespace varn
