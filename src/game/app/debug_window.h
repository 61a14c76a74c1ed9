// What the author of a game reads while it runs: error reports, debug texts of scripts, watched variables and pictures.
// A small window beside the game's shows the end of it and saves all of it to "DebugLog.txt".
#pragma once
#include <string>
#include <string_view>

namespace varn {

struct Game;

struct DebugText {
    std::string text;
    bool changed = false;  // since the window showed it

    void Write(std::string_view lines) {
        text.append(lines) += '\n';
        changed = true;
    }
};

void ToggleDebugWindow(Game& game);
void UpdateDebugWindow(Game& game);  // once a frame

}  // namespace varn
