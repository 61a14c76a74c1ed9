// The author's window beside the game: the end of all that is told while it runs (error reports, debug texts of
// scripts, watched variables and pictures), and a button that writes the whole of it to "DebugLog.txt" and opens that.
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
    void Open(Game& game);  // empty, at the right side of the game's window
    void Close() { window.reset(); }
    bool IsOpen() const { return window != nullptr; }

    void Update(Game& game);         // once a frame: answers the mouse and shows what is new
    void Refresh(const Game& game);  // the same without the button, also while a page stands over the game

private:
    std::shared_ptr<platform::Window> window;  // null: closed
    bool changed = false;
    size_t bytes = 0;                  // of the text, as far as it was shown
    unsigned exposed = 0, clicks = 0;  // of the window, as far as they were answered
    int wheel = 0;                     // the same
    int linesBack = 0;                 // scrolled from the end

    void SaveLog(Game& game);
};

void ToggleDebugWindow(Game& game);

}  // namespace varn
