// A text on the screen: messages, choices and string pictures. It is laid out once for each text and then typed: every
// frame shows a longer beginning of the same layout.
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/geometry.h"

namespace varn {

struct Game;
struct TextLayout;

struct TextState {
    DoRir::PointF position;    // of its top left, window pixels
    double speed = 240;        // units in 30 frames; a character of one byte is one unit, all others are two
    bool showAll = false;      // the next text stands there at once
    bool choices = false;      // each line is a choice: "\!" does not wait, empty lines take no room
    bool skipsWaits = false;   // the decide key ends a wait for a key
    bool sharp = false;        // its owner draws with hard pixels
    bool waitsForKey = false;  // at "\!", until the owner clears it
    bool closes = false;       // "\^" was reached: the window closes by itself

    void SetText(std::string_view text);  // prepared text; starts typing anew, also for the same text
    const std::string& Text() const { return text; }

    void Type(Game& game);                    // one frame of typing
    bool IsTyped() const;                     // all of it is there
    DoRir::Size MeasureText(Game& game);      // pixels of the base size, whatever is typed
    const TextLayout& GetLayout(Game& game);  // lines and what stands in them
    void DrawText(Game& game, double angle = 0, DoRir::PointF scale = {1, 1});  // turned around the position

private:
    std::string text;
    std::shared_ptr<const TextLayout> layout;
    double shown = 0;    // units
    int waitFrames = 0;  // left at "\."
    size_t next = 0;     // step of the layout
};

DoRir::Size MeasureMessage(Game& game, std::string_view text);  // a prepared text by itself

}  // namespace varn
