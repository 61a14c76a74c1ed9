// A text on the screen: a message, choices, a string picture. It is laid out once and then typed: every frame shows a
// longer beginning of the same layout. A plain value; copies share the layout.
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "game/presentation/text_layout.h"
#include "library/core/geometry.h"
#include "library/core/ink.h"
#include "library/font/font.h"

namespace varn {

struct Game;

struct TextState {
    library::PointF position;  // of its top left, window pixels
    double speed = 240;        // units in 30 frames: a character of one byte is one unit, any other is two
    bool choices = false;      // each line is a choice: "\!" does not wait
    bool waitsForKey = false;  // at "\!", until the owner clears it
    bool closes = false;       // "\^" was reached: the window closes by itself

    // A prepared text. Its typing starts anew, also when it is the same text; at once: it stands there from the start.
    void SetText(std::string_view newText, bool atOnce = false);
    const std::string& Text() const { return text; }

    void Type(Game& game);  // one frame of typing
    bool IsTyped() const;   // all of it is there

    const TextLayout& GetLayout(Game& game);
    library::Size MeasureText(Game& game) { return GetLayout(game).size; }  // pixels of the base size, all of the text

    // Draws what has been typed, scaled and turned around the position.
    void DrawText(Game& game, library::Ink ink = {}, double angle = 0, library::PointF scale = {1, 1});

private:
    void Obey(const Game& game, const TypingStep& step);

    // As long as this is the same, the text is drawn as it was in the frame before.
    struct Look {
        library::PointF position, scale;
        double angle = 0;
        int visible = -1;  // bytes of the layout's characters
        library::Rect area;
        bool operator==(const Look&) const = default;
    };
    Look look;
    library::DrawnText drawn;  // when it stayed for a second frame

    std::string text;
    std::shared_ptr<const TextLayout> layout;
    double shown = 0;      // units
    size_t typed = 0;      // steps of the layout
    int waitFrames = 0;    // left at "\."
    bool instant = false;  // between "\>" and "\<"
};

library::Size MeasureMessage(Game& game, std::string_view text);  // a prepared text by itself

}  // namespace varn
