// Shows the text that a message command has put into the dialogue. It has no frame: backgrounds are pictures. A
// cursor from the window skin tells when a key is awaited.
#pragma once
#include "game/presentation/text_state.h"

namespace varn {

struct MessageWindow {
    void Update(Game& game);  // once a frame, after the choice window
    void Draw(Game& game);    // before the choice window
    void Reset(Game& game);   // closes it; a waiting script goes on

    bool IsFullyShown() const { return open && delay <= 0 && !text.waitsForKey && text.IsTyped(); }

private:
    void Open(Game& game);
    void Place(const Game& game);
    void DrawCursor(const Game& game) const;

    TextState text;
    bool open = false;
    int delay = 0;  // frames before the text shows
    int cursorTick = 0;
};

}  // namespace varn
