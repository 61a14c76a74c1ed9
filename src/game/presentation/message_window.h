// The message window shows the text that a message command has added to the dialogue. It has no frame, since games use
// pictures as backgrounds. The wait cursor indicates that it is waiting for a key.
#pragma once
#include "game/presentation/text_state.h"

namespace varn {

struct MessageWindow {
    void Update(Game& game);  // call once per frame, after the choice window
    void Draw(Game& game);    // call before the choice window
    void Reset(Game& game);   // closes the window; a waiting script continues

    bool IsFullyShown() const { return open && delay <= 0 && !text.waitsForKey && text.IsTyped(); }

private:
    void Open(Game& game);
    void Place(const Game& game);
    void DrawCursor(const Game& game) const;

    TextState text;
    bool open = false;
    int delay = 0;  // frames until the text appears
    int cursorTick = 0;
};

}  // namespace varn
