// The sample game's pixel font: 95 characters, available as a TrueType file and for drawing text into images.
#pragma once
#include <string>
#include <string_view>

#include "canvas.h"

namespace sample {

void WriteFont(const std::string& path);

// Draws each font pixel as `scale` x `scale` canvas pixels, with `space` extra pixels between characters.
void DrawText(Canvas& canvas, std::string_view text, int x, int y, int scale, char paint, int space = 0);

}  // namespace sample
