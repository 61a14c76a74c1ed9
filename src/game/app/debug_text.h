// What the author of a game reads while it runs: error reports, debug texts of scripts, watched variables and pictures.
// In test play F3 shows the end of it over the game, and Shift + F3 writes all of it to "DebugLog.txt".
#pragma once
#include <string>
#include <string_view>

namespace varn {

struct Game;

struct DebugText {
    std::string text;
    bool shown = false;

    void Write(std::string_view lines) { text.append(lines) += '\n'; }
};

void ToggleDebugText(Game& game);
void DrawDebugText(Game& game);  // over the frame
void SaveDebugText(Game& game);

}  // namespace varn
