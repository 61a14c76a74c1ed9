// Converts between UTF-8 and code points, and wraps text into lines. Thread-safe.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

constexpr char32_t ReplacementCharacter = 0xFFFD;

// Returns the next code point and advances `position`. Returns 0 at the end and ReplacementCharacter for an invalid
// byte.
char32_t ReadCharCode(std::string_view text, size_t& position);
void AppendCharCode(std::string& text, char32_t code);

std::optional<std::u32string> Utf8ToCodes(std::string_view text);  // returns nothing if the UTF-8 is invalid

// Splits text into lines and drops carriage returns. A line wider than `width`, not counting trailing spaces, is
// wrapped. Latin words are kept whole if they fit. `widthOf` measures a line.
std::vector<std::string> BreakLines(std::string_view text, int width,
                                    const std::function<int(std::string_view)>& widthOf);

}  // namespace platform
