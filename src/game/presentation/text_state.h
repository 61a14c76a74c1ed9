// A block of text on the screen: a message, choices or a text picture. It is laid out once and then typed out, with
// each frame showing a longer prefix of the same layout. TextState is a plain value, and its copies share the layout.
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
    library::PointF position;  // top-left corner, in screen pixels
    double speed = 240;        // units per 30 frames; a one-byte character is one unit, and any other is two
    bool choices = false;      // each line is a choice, and "\!" doesn't wait
    bool waitsForKey = false;  // set at "\!", until the owner clears it
    bool autoCloses = false;   // "\^" was reached, so the window closes automatically

    // Sets an expanded string and restarts typing, even if it is unchanged. With `instantly`, it appears without
    // typing.
    void SetText(std::string_view newText, bool instantly = false);
    const std::string& Text() const { return text; }

    void Type(Game& game);  // advances typing by one frame
    bool IsTyped() const;   // returns whether the whole text has been typed

    const TextLayout& GetLayout(Game& game);
    library::Size MeasureText(Game& game) { return GetLayout(game).size; }  // the whole text, in base-size pixels

    // Draws the part typed so far, scaled and rotated about `position`.
    void DrawText(Game& game, library::Ink ink = {}, double angle = 0, library::PointF scale = {1, 1});

private:
    void Apply(const Game& game, const TypingStep& step);

    // While these values are unchanged, the previous frame's draw is repeated.
    struct DrawState {
        library::PointF position, scale;
        double angle = 0;
        int visible = -1;  // bytes of the layout's characters
        library::Rect area;
        bool operator==(const DrawState&) const = default;
    };
    DrawState lastDraw;
    library::DrawnText drawn;  // cached once `lastDraw` has been the same for two frames

    std::string text;
    std::shared_ptr<const TextLayout> layout;
    double shownUnits = 0;
    size_t typedSteps = 0;  // number of layout steps completed
    int waitFrames = 0;     // frames remaining in a "\." pause
    bool instant = false;   // between "\>" and "\<"
};

library::Size MeasureMessage(Game& game, std::string_view text);  // measures an expanded string without showing it

}  // namespace varn
