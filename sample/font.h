// The game's own typeface: 95 letters made of dots, as a font file and for lettering in pictures.
#pragma once
#include <string>
#include <string_view>

#include "canvas.h"

namespace sample {

void WriteFont(const std::string& path);

// `scale` dots of the picture for each dot of a letter, `space` more between letters.
void DrawText(Canvas& canvas, std::string_view text, int x, int y, int scale, char paint, int space = 0);

}  // namespace sample
