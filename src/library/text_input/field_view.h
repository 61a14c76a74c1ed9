// Draws a text field on the draw screen: as many of its lines as fit there, with the cursor among them.
#pragma once
#include "library/core/geometry.h"
#include "library/text_input/text_field.h"

namespace library {

// `scrollStart`: the first character shown; it follows the cursor. The active field also shows its cursor, and at it
// what the input method composes.
void DrawTextField(const TextField& field, int& scrollStart, Point place, const TextInputColors& colors, bool active);

}  // namespace library
