// The orientation of characters in vertical text, as defined by Unicode (UAX 50). Thread-safe.
#pragma once

namespace platform {

enum class VerticalOrientation {
    Rotated,                  // 90 degrees clockwise, like Latin text
    Upright,                  // uses the face's vertical form, if it has one
    UprightWithVerticalForm,  // like Upright, but rotated if the face has no vertical form: brackets, long vowel marks
};
VerticalOrientation GetVerticalOrientation(char32_t code);

}  // namespace platform
