// Draws a text field on the draw screen, showing as many lines as fit and keeping the cursor visible.
#pragma once
#include "library/core/geometry.h"
#include "library/text_input/text_field.h"

namespace library {

// `scrollStart` is the first visible character and is updated to keep the cursor in view. The active field also shows
// its cursor and, at the cursor, the input method's composition.
void DrawTextField(const TextField& field, int& scrollStart, Point position, const TextInputColors& colors,
                   bool active);

}  // namespace library
