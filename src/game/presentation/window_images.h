// What the message and the choice window are drawn from: images that the game's data name, read with each title.
#pragma once
#include "game/presentation/images.h"

namespace varn {

struct WindowImages {
    struct Cursor {
        TexturePtr image;
        int frames = 1;  // one below the other

        // A window counts its own ticks, one for each frame of the game.
        static constexpr int TicksPerFrame = 5;
        int Next(int tick) const { return (tick + 1) % (frames * TicksPerFrame); }
        int FrameAt(int tick) const { return tick / TicksPerFrame; }
    };
    Cursor wait;       // tells that a message waits for a key
    TexturePtr frame;  // around choices
    Cursor choice;     // around the chosen line
};

void LoadWindowImages(Game& game);

}  // namespace varn
