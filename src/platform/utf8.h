// UTF-8 as the numbers of its characters, and back. Serves every thread.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace platform {

constexpr char32_t BrokenCharacter = 0xFFFD;

// The next character; moves the position past it. 0 at the end, BrokenCharacter for a byte that belongs to none.
char32_t ReadCharCode(std::string_view text, size_t& position);
void AppendCharCode(std::string& text, char32_t code);

std::optional<std::u32string> Utf8ToCodes(std::string_view text);  // nothing when a byte belongs to no character

}  // namespace platform
