// Lets the player choose one of the lines that a choice command has put into Game_TransientState.
#pragma once
#include "presentation/graphic_cache.h"
#include "presentation/text_state.h"

namespace varn {

struct ChoiceWindow {
    void LoadGraphics(Game& game);  // frame and cursor
    void ReleaseGraphics();
    void Update(Game& game);  // once a frame, before the message window
    void Draw(Game& game);    // after the message window
    void Close(Game& game);   // hands the chosen line over
    void Reset(Game& game);   // closes without a result

private:
    TextState text;
    GraphicPtr frame, cursor;
};

}  // namespace varn
