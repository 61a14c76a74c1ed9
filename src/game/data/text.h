// Small string helpers.
#pragma once
#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace varn {

// These convert between UTF-8 and the code page of a game's character set (see BasicInfo).
std::string LocaleTextToUtf8(std::string_view text, int characterSet);
std::string Utf8ToLocaleText(std::string_view text, int characterSet);

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to);
std::vector<std::string_view> Lines(std::string_view text);  // strips carriage returns from the ends of each line
// Parses optional white space, an optional sign and digits. Returns 0 if there are no digits, and clamps to int.
int ReadNumber(std::string_view text);

std::string ToBase64(std::span<const std::byte> bytes);
std::optional<std::string> FromBase64(std::string_view text);  // ignores white space; returns nothing if invalid

}  // namespace varn
