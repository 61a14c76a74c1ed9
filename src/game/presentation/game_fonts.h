// The faces of the game's texts and the icons in them.
#pragma once
#include <array>
#include <map>
#include <string>
#include <string_view>

namespace varn {

struct Game;

struct GameFonts {
    static constexpr int Slots = 4;  // that "\font[n]" chooses from

    std::string defaultFace;
    std::array<std::string, Slots> faces;
    std::map<int, std::string> icons;  // image files by number
};

void SetupFontFaces(Game& game);  // at the start, once the library runs
void LoadTextIcons(Game& game);   // finds the icon files; each is read when a text shows it
void ClearFontCache(Game& game);

// Slots 0 to 3, and 4, the face of texts that the program itself shows. An empty or missing face gives the game's own.
void SetFontSlotFace(Game& game, int slot, std::string_view face);

}  // namespace varn
