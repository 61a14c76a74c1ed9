// The typefaces of the game's text, and a cache of the fonts created from them.
#pragma once
#include <array>
#include <compare>
#include <map>
#include <string>
#include <string_view>

#include "library/core/owned_handle.h"

namespace varn {

struct Game;

struct FontStyle {
    int face = 0;  // slot 0 to 3
    int size = 0;  // pixels
    int thickness = 5;
    int outline = 0;  // outline width, 0 to 9
    bool smooth = true;
    auto operator<=>(const FontStyle&) const = default;
};

struct Fonts {
    static constexpr int Slots = 4;  // number of typefaces that "\font[n]" can select

    std::string defaultFace;  // the default for the game's character set
    std::array<std::string, Slots> faces;
    bool smooth = true;
    bool pixelFont = false;  // text is laid out at half size and then scaled up

    std::map<FontStyle, library::OwnedHandle> cache;
    int changes = 0;  // incremented whenever the appearance of text may have changed

    int PixelFontScale() const { return pixelFont ? 2 : 1; }
};

void SetupFontFaces(Game& game);  // call at start-up, after the library is initialised
void ClearFontCache(Game& game);
int GetFont(Game& game, const FontStyle& style);

// Sets the typeface of slot 0 to 3, or of slot 4, which is used for the program's own text. If `face` is empty or not
// installed, the game's default is used.
void SetFontSlotFace(Game& game, int slot, std::string_view face);

}  // namespace varn
