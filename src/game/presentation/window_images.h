// The images of the message and choice windows. The game's data names them, and they are loaded for each title screen.
#pragma once
#include "game/presentation/images.h"

namespace varn {

struct WindowImages {
    struct Cursor {
        TexturePtr image;
        int frames = 1;  // number of animation frames, stacked vertically

        // Each window keeps its own tick count, which advances once per game frame.
        static constexpr int TicksPerFrame = 5;
        int Next(int tick) const { return (tick + 1) % (frames * TicksPerFrame); }
        int FrameAt(int tick) const { return tick / TicksPerFrame; }
    };
    Cursor wait;       // indicates that a message is waiting for a key
    TexturePtr frame;  // drawn around the choices
    Cursor choice;     // drawn around the selected line
};

void LoadWindowImages(Game& game);

}  // namespace varn
