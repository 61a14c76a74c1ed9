#include "platform/utf8.h"

#include <cstdint>

namespace platform {

char32_t ReadCharCode(std::string_view text, size_t& position) {
    if (position >= text.size()) return 0;
    const auto first = uint8_t(text[position++]);
    if (first < 0x80) return first;
    const int trailingBytes = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
    if (first < 0xC2 || first > 0xF4 || position + size_t(trailingBytes) > text.size()) return ReplacementCharacter;
    char32_t code = first & (0x3F >> trailingBytes);
    for (int i = 0; i < trailingBytes; ++i) {
        const auto next = uint8_t(text[position + size_t(i)]);
        if ((next & 0xC0) != 0x80) return ReplacementCharacter;
        code = code << 6 | (next & 0x3F);
    }
    constexpr char32_t Lowest[] = {0, 0x80, 0x800, 0x10000};
    if (code < Lowest[trailingBytes] || code > 0x10FFFF || (code >= 0xD800 && code < 0xE000))
        return ReplacementCharacter;
    position += size_t(trailingBytes);
    return code;
}

void AppendCharCode(std::string& text, char32_t code) {
    if (code > 0x10FFFF || (code >= 0xD800 && code < 0xE000)) code = ReplacementCharacter;
    if (code < 0x80) {
        text += char(code);
        return;
    }
    const int trailingBytes = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    text += char((0xFF00 >> (trailingBytes + 1)) | (code >> (6 * trailingBytes)));
    for (int i = trailingBytes - 1; i >= 0; --i) text += char(0x80 | ((code >> (6 * i)) & 0x3F));
}

std::optional<std::u32string> Utf8ToCodes(std::string_view text) {
    std::u32string codes;
    for (size_t at = 0; at < text.size();) {
        const size_t start = at;
        codes += ReadCharCode(text, at);
        if (at == start + 1 && uint8_t(text[start]) >= 0x80) return std::nullopt;
    }
    return codes;
}

std::vector<std::string> BreakLines(std::string_view text, int width,
                                    const std::function<int(std::string_view)>& widthOf) {
    const auto isLatin = [](char letter) { return letter > ' ' && letter <= '~'; };
    std::vector<std::string> lines(1);
    for (size_t at = 0; at < text.size();) {
        const size_t start = at;
        const char32_t code = ReadCharCode(text, at);
        if (code == '\n') lines.emplace_back();
        if (code == '\n' || code == '\r') continue;

        std::string& line = lines.back();
        const size_t end = line.size();
        line += text.substr(start, at - start);
        if (end == 0 || code == ' ' || widthOf(line) <= width) continue;
        size_t next = end;  // where the next line begins
        if (isLatin(line[end]))
            while (next > 0 && isLatin(line[next - 1])) --next;
        if (next == 0) next = end;
        std::string rest = line.substr(next);
        line.resize(next);
        lines.push_back(std::move(rest));
    }
    return lines;
}

}  // namespace platform
