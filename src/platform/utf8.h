// UTF-8 as the numbers of its characters, and back, and as lines of a text. Serves every thread.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

constexpr char32_t BrokenCharacter = 0xFFFD;

// The next character; moves the position past it. 0 at the end, BrokenCharacter for a byte that belongs to none.
char32_t ReadCharCode(std::string_view text, size_t& position);
void AppendCharCode(std::string& text, char32_t code);

std::optional<std::u32string> Utf8ToCodes(std::string_view text);  // nothing when a byte belongs to no character

// The lines of a text, without carriage returns. One that is wider, but for a space at its end, goes on in the next.
// Latin words stay whole where they fit. `widthOf` measures a line.
std::vector<std::string> BreakLines(std::string_view text, int width,
                                    const std::function<int(std::string_view)>& widthOf);

}  // namespace platform
