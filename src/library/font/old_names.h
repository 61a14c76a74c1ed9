// The calls of before on the new ones, until their last callers use these.
#pragma once
#include "font/font.h"
#include "graphics/old_names.h"

namespace library {

inline int DrawTextWithFont(int x, int y, std::string_view text, int color, int font, int edgeColor = 0) {
    DrawText(text, {x, y}, {.font = font, .color = SplitColorCode(color), .edge = SplitColorCode(edgeColor)}, OldInk());
    return 0;
}
inline int DrawScaledTextWithFont(float x, float y, PointF scale, std::string_view text, int color, int font,
                                  int edgeColor = 0) {
    DrawText(text, {x, y},
             {.font = font, .color = SplitColorCode(color), .edge = SplitColorCode(edgeColor), .scale = scale},
             OldInk());
    return 0;
}
struct TextTurn {
    PointF scale = {1, 1};
    PointF centre;
    double angle = 0;
};
inline int DrawRotatedTextWithFont(float x, float y, const TextTurn& turn, std::string_view text, int color, int font,
                                   int edgeColor = 0) {
    DrawText(text, {x, y},
             {font, SplitColorCode(color), SplitColorCode(edgeColor), turn.scale, turn.centre, turn.angle}, OldInk());
    return 0;
}
int DrawFormattedText(int x, int y, int color, std::string_view format, const auto&... values) {
    return DrawTextWithFont(x, y, FormatText(format, values...), color, DefaultFont);
}

}  // namespace library
