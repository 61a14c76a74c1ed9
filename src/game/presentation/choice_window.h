// Lets the player choose one of the lines that a choice command has put into the dialogue: by keys, or by the
// mouse when it operates windows. Both images are cut into nine parts, so that they fit around any text.
#pragma once
#include "game/presentation/text_state.h"

namespace varn {

struct ChoiceWindow {
    void Update(Game& game);  // once a frame, before the message window
    void Draw(Game& game);    // after the message window
    void Close(Game& game);   // hands the chosen line over
    void Reset(Game& game);   // closes without a result

private:
    void Open(Game& game);
    void Choose(Game& game);
    void Leave(Game& game, int result, int sound);
    void MoveCursor(int step);
    library::Rect FrameArea(const Game& game) const;
    library::Rect CursorArea(const Game& game, int choice) const;

    TextState text;
    bool open = false;
    int delay = 0;  // frames before the choices show
    int line = 0;   // under the cursor; in the end the result
    std::vector<TextLine> lines;
    library::Rect area;  // of the choices, pixels of the base size

    int frameAlpha = 0;  // fades in
    int cursorTick = 0;
    int pulse = 0;  // of the cursor's light, 0 to 139
};

}  // namespace varn
