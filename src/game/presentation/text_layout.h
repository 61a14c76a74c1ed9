// Text layout: the positions of the characters and images of an expanded string, and the order in which they are typed.
//
// Positions are in layout units, which are screen pixels when the text is drawn at its natural size. Sizes that other
// code uses are in base-size pixels.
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
    int top = 0, height = 0, width = 0;  // in base-size pixels
    int end = 0;                         // the furthest pen position, in layout units
};

// A run of characters in the same style, or one image. Its range in `characters` determines how much has been typed.
struct TextPiece {
    int line = 0;
    int alignment = 0;  // 0 left, 1 centre, 2 right
    int x = 0, y = 0;
    int begin = 0, end = 0;  // byte range in TextLayout::characters

    FontStyle font;
    library::Color color, outlineColor, shadowColor;
    int shadow = 0;  // shadow offset to the right and down, in pixels

    TexturePtr image;
    library::Size size;  // size of the image
    bool sharp = false;  // drawn with nearest-neighbour scaling

    bool HasSameStyle(const TextPiece& other) const;
};

// One character or code, in reading order.
struct TypingStep {
    int units = 0;    // the step is reached once this many units are shown
    int visible = 0;  // bytes of `characters` that are visible after this step
    Token token = {};
    int value = 0;
};

struct TextLayout {
    // The settings that a layout depends on, besides its text.
    struct Settings {
        int fontSize = 0, thickness = 0, shadow = 0, rubySize = 0, fontChanges = 0;
        bool operator==(const Settings&) const = default;
    };
    Settings settings;
    std::string characters;
    std::vector<TextPiece> pieces;
    std::vector<TypingStep> steps;
    std::vector<TextLine> lines;
    int widest = 0;      // the largest `end` of any line
    library::Size size;  // in base-size pixels
};

TextLayout::Settings CurrentTextSettings(const Game& game);

// Lays out a string. If `choices` is set, each line is one choice, and empty lines have no height.
TextLayout MakeTextLayout(Game& game, std::string_view text, bool choices);

library::Color GetTextColor(const Game& game, int index);  // returns one of the game's text colours; black if invalid

}  // namespace varn
