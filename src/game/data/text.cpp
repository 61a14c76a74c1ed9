#include "game/data/text.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <iterator>
#include <limits>

#include "platform/text_codec.h"

namespace varn {

static int CodePageOf(int characterSet) {
    // Japanese (twice), Korean, traditional and simplified Chinese, English, Western, then the system's code page.
    static constexpr int pages[] = {932, 932, 949, 950, 936, 1252, 1252, 0, 0, 0};
    return characterSet >= 0 && characterSet < int(std::size(pages)) ? pages[characterSet] : pages[1];
}

std::string LocaleTextToUtf8(std::string_view text, int characterSet) {
    return platform::CodePageToUtf8(CodePageOf(characterSet), text);
}
std::string Utf8ToLocaleText(std::string_view text, int characterSet) {
    return platform::Utf8ToCodePage(CodePageOf(characterSet), text);
}

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to) {
    if (from.empty()) return std::string(text);
    std::string result;
    for (size_t found; (found = text.find(from)) != text.npos; text.remove_prefix(found + from.size())) {
        result += text.substr(0, found);
        result += to;
    }
    return result += text;
}

std::vector<std::string_view> Lines(std::string_view text) {
    std::vector<std::string_view> lines;
    for (size_t end = 0; end != text.npos;) {
        end = text.find('\n');
        std::string_view line = text.substr(0, end);
        while (line.starts_with('\r')) line.remove_prefix(1);
        while (line.ends_with('\r')) line.remove_suffix(1);
        lines.push_back(line);
        if (end != text.npos) text.remove_prefix(end + 1);
    }
    return lines;
}

int ReadNumber(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size()));
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    constexpr int64_t limit = int64_t(std::numeric_limits<int>::max()) + 1;
    int64_t value = 0;
    for (size_t i = 0; i < text.size() && text[i] >= '0' && text[i] <= '9'; ++i)
        value = std::min(value * 10 + (text[i] - '0'), limit);
    return int(negative ? -value : std::min(value, limit - 1));
}

static constexpr std::string_view Base64Digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::string ToBase64(std::span<const std::byte> bytes) {
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (size_t at = 0; at < bytes.size(); at += 3) {
        const size_t size = std::min<size_t>(3, bytes.size() - at);
        uint32_t group = 0;
        for (size_t i = 0; i < size; ++i) group |= uint32_t(bytes[at + i]) << (16 - 8 * i);
        for (size_t i = 0; i < 4; ++i) text += i <= size ? Base64Digits[group >> (18 - 6 * i) & 63] : '=';
    }
    return text;
}

std::optional<std::string> FromBase64(std::string_view text) {
    std::string digits;
    for (const char c : text)
        if (std::string_view(" \t\r\n").find(c) == std::string_view::npos) digits += c;
    if (digits.size() % 4) return {};
    for (int i = 0; i < 2 && digits.ends_with('='); ++i) digits.pop_back();
    std::string bytes;
    uint32_t group = 0;
    int bits = 0;
    for (const char c : digits) {
        const size_t value = Base64Digits.find(c);
        if (value == Base64Digits.npos) return {};
        group = group << 6 | uint32_t(value);
        if ((bits += 6) >= 8) bytes += char(group >> (bits -= 8));
    }
    return bytes;
}

}  // namespace varn
