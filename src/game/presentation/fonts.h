// The faces of the game's texts, the fonts made of them, and the icons between the words.
#pragma once
#include <array>
#include <compare>
#include <map>
#include <string>
#include <string_view>

#include "library/core/owned_handle.h"

namespace varn {

struct Game;

struct FontLook {
    int face = 0;  // slot 0 to 3
    int size = 0;  // pixels
    int thickness = 5;
    int edge = 0;  // width, 0 to 9
    bool smooth = true;
    auto operator<=>(const FontLook&) const = default;
};

struct Fonts {
    static constexpr int Slots = 4;  // that "\font[n]" chooses from

    std::string defaultFace;  // of the game's character set
    std::array<std::string, Slots> faces;
    bool smooth = true;
    bool pixelFont = false;  // laid out at half the size and enlarged

    std::map<FontLook, library::OwnedHandle> made;
    int changes = 0;  // grows whenever a text may look different

    int Enlarged() const { return pixelFont ? 2 : 1; }
};

void SetupFontFaces(Game& game);  // at the start, once the library runs
void ClearFontCache(Game& game);
int GetFont(Game& game, const FontLook& look);

// Slots 0 to 3, and 4, the face of texts that the program itself shows. An empty or missing face gives the game's own.
void SetFontSlotFace(Game& game, int slot, std::string_view face);

}  // namespace varn
