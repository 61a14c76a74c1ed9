// Shows the text that a message command has put into Game_TransientState. It has no frame: backgrounds are pictures. A
// cursor from the window skin tells when a key is awaited.
#pragma once
#include "presentation/graphic_cache.h"
#include "presentation/text_state.h"

namespace varn {

struct MessageWindow {
    void LoadGraphics(Game& game);
    void Update(Game& game);  // once a frame, after the choice window
    void Draw(Game& game);    // before the choice window
    void Reset(Game& game);   // closes it; a waiting script goes on

private:
    TextState text;
    GraphicPtr skin;
};

}  // namespace varn
