// Small helpers for the texts of a game.
#pragma once
#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace varn {

// Between UTF-8 and the code page of a game's character set, which its BasicInfo names.
std::string LocaleTextToUtf8(std::string_view text, int characterSet);
std::string Utf8ToLocaleText(std::string_view text, int characterSet);

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to);
std::vector<std::string_view> Lines(std::string_view text);  // without carriage returns
int ReadNumber(std::string_view text);  // white space, sign, digits; 0 when there are none; clamped to int

std::string ToBase64(std::span<const std::byte> bytes);
std::optional<std::string> FromBase64(std::string_view text);  // white space counts for nothing; none when broken

}  // namespace varn
