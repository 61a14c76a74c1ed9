// Converts text between code pages and UTF-8. A character that can't be converted becomes '?' and conversion continues.
// Thread-safe.
#pragma once
#include <string>
#include <string_view>

namespace platform {

// Windows code page numbers: 932, 936, 949, 950, 1250 to 1258, 1200 (UTF-16LE), 1201 (UTF-16BE), 65001 (UTF-8), and 0
// for the system's encoding, which is also UTF-8. An unknown number is treated as 1252.
std::string CodePageToUtf8(int codePage, std::string_view bytes);
std::string Utf8ToCodePage(int codePage, std::string_view text);

}  // namespace platform
