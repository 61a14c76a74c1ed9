// The author's debug window, next to the game's. It shows the end of the debug output (error reports, debug text from
// scripts, watched variables and pictures) and has a button that saves all of it as "DebugLog.txt" and opens the file.
#pragma once
#include <cstddef>
#include <memory>

namespace platform {
class Window;
}

namespace varn {

struct Game;

class DebugWindow {
public:
    void Open(Game& game);  // clears the output and opens to the right of the game's window
    void Close() { window.reset(); }
    bool IsOpen() const { return window != nullptr; }

    void Update(Game& game);         // call once per frame: handles the mouse and shows new output
    void Refresh(const Game& game);  // like Update, but ignores the button; usable while a page is open

private:
    std::shared_ptr<platform::Window> window;  // null if closed
    bool changed = false;
    size_t bytes = 0;                      // length of the text when it was last shown
    unsigned exposeCount = 0, clicks = 0;  // the window's event counts when they were last handled
    int wheel = 0;                         // likewise
    int linesBack = 0;                     // lines scrolled back from the end

    void SaveLog(Game& game);
};

void ToggleDebugWindow(Game& game);

}  // namespace varn
