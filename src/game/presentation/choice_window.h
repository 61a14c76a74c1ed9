// The choice window lets the player select one of the lines that a choice command has added to the dialogue, with the
// keys or, if enabled for windows, the mouse. The frame and cursor are nine-slice images, so they fit around any text.
#pragma once
#include "game/presentation/text_state.h"

namespace varn {

struct ChoiceWindow {
    void Update(Game& game);  // call once per frame, before the message window
    void Draw(Game& game);    // call after the message window
    void Close(Game& game);   // passes the selected line to the script
    void Reset(Game& game);   // closes without a result

private:
    void Open(Game& game);
    void Choose(Game& game);
    void CloseWith(Game& game, int result, int sound);
    void MoveCursor(int step);
    library::Rect FrameArea(const Game& game) const;
    library::Rect CursorArea(const Game& game, int choice) const;

    TextState text;
    bool open = false;
    int delay = 0;  // frames until the choices appear
    int line = 0;   // the line under the cursor; holds the result on closing
    std::vector<TextLine> lines;
    library::Rect area;  // bounds of the choices, in base-size pixels

    int frameOpacity = 0;  // fades in
    int cursorTick = 0;
    int pulse = 0;  // phase of the cursor's pulsing, 0 to 139
};

}  // namespace varn
