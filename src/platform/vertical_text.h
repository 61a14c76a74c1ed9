// How characters stand in vertical text: Unicode's vertical orientation (UAX 50). Serves every thread.
#pragma once

namespace platform {

enum class VerticalOrientation {
    Rotated,        // by a quarter clockwise, as Latin words
    Upright,        // in the form that the face has for vertical text, if any
    UprightInForm,  // the same, but turned where the face has none: brackets, long vowels
};
VerticalOrientation GetVerticalOrientation(char32_t code);

}  // namespace platform
