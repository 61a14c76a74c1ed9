// Where the characters and images of a prepared text stand, and in which order they are typed.
//
// Positions are layout units: window pixels when the text is drawn at its own size. Sizes that other code asks for are
// pixels of the game's base size.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "game/data/tokens.h"
#include "game/presentation/fonts.h"
#include "game/presentation/images.h"
#include "library/core/geometry.h"
#include "library/image/color_format.h"

namespace varn {

struct Game;

struct TextLine {
    int top = 0, height = 0, width = 0;  // pixels of the base size
    int end = 0;                         // how far the pen came, layout units
};

// Characters of one look side by side, or one image. Its bytes in `characters` say how much of it has been typed.
struct TextPiece {
    int line = 0;
    int alignment = 0;  // 0 left, 1 centre, 2 right
    int x = 0, y = 0;
    int begin = 0, end = 0;  // in TextLayout::characters

    FontLook font;
    library::Color color, edgeColor, shadowColor;
    int shadow = 0;  // pixels to the right and down

    TexturePtr image;
    library::Size size;  // of the image
    bool sharp = false;  // drawn with hard pixels

    bool LooksLike(const TextPiece& other) const;
};

// One character or code in the order of reading.
struct TypingStep {
    int units = 0;    // typed when so many are shown
    int visible = 0;  // from then on: bytes of `characters`
    Token token = {};
    int value = 0;
};

struct TextLayout {
    // What a layout hangs on beside its text.
    struct Settings {
        int fontSize = 0, thickness = 0, shadow = 0, rubySize = 0, fontChanges = 0;
        bool operator==(const Settings&) const = default;
    };
    Settings settings;
    std::string characters;
    std::vector<TextPiece> pieces;
    std::vector<TypingStep> steps;
    std::vector<TextLine> lines;
    int widest = 0;      // of the lines' ends
    library::Size size;  // pixels of the base size
};

TextLayout::Settings CurrentTextSettings(const Game& game);

// Choices: each line stands for one; a line without text has no height.
TextLayout MakeTextLayout(Game& game, std::string_view text, bool choices);

library::Color GetTextColor(const Game& game, int index);  // of the game's text colours; black for others

}  // namespace varn
