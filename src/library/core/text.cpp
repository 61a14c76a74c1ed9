#include "library/core/text.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>

#include "platform/text_codec.h"

namespace library {
namespace {

std::u32string ReadUtf32(std::string_view bytes, bool bigEndian) {
    std::u32string text;
    for (; bytes.size() >= 4; bytes.remove_prefix(4)) {
        char32_t code = 0;
        for (int i = 0; i < 4; ++i) code = code << 8 | uint8_t(bytes[size_t(bigEndian ? i : 3 - i)]);
        text += code;
    }
    return text;
}

// The bytes from 0x80 to 0xFF whose code point in ISO 8859-15 differs from the byte value.
constexpr struct {
    uint8_t byte;
    char32_t code;
} Latin9[] = {
    {0xA4, 0x20AC}, {0xA6, 0x160}, {0xA8, 0x161}, {0xB4, 0x17D},
    {0xB8, 0x17E},  {0xBC, 0x152}, {0xBD, 0x153}, {0xBE, 0x178},
};

char32_t Latin9ToCode(uint8_t byte) {
    for (const auto& c : Latin9)
        if (c.byte == byte) return c.code;
    return byte;
}

std::string_view CodeToLatin9(char32_t code, char& byte) {
    const auto match = std::ranges::find(Latin9, code, &std::remove_cvref_t<decltype(Latin9[0])>::code);
    const bool replaced = std::ranges::any_of(Latin9, [&](const auto& c) { return c.byte == code; });
    byte = match != std::end(Latin9) ? char(match->byte) : code < 0x100 && !replaced ? char(code) : '?';
    return {&byte, 1};
}

std::string ToUtf8(std::string_view bytes, TextEncoding from) {
    std::string text;
    switch (from) {
        case TextEncoding::Utf8: return std::string(bytes);
        case TextEncoding::Utf32LE:
        case TextEncoding::Utf32BE:
            for (const char32_t code : ReadUtf32(bytes, from == TextEncoding::Utf32BE)) AppendCharCode(text, code);
            return text;
        case TextEncoding::Iso8859_15:
            for (const char c : bytes) AppendCharCode(text, Latin9ToCode(uint8_t(c)));
            return text;
        case TextEncoding::Ascii:
            for (const char c : bytes) text += uint8_t(c) < 0x80 ? c : '?';
            return text;
        default: return platform::CodePageToUtf8(int(from), bytes);
    }
}

std::string FromUtf8(std::string_view text, TextEncoding to) {
    std::string bytes;
    switch (to) {
        case TextEncoding::Utf8: return std::string(text);
        case TextEncoding::Utf32LE:
        case TextEncoding::Utf32BE:
            for (size_t at = 0; at < text.size();) {
                const char32_t code = ReadCharCode(text, at);
                for (int i = 0; i < 4; ++i) bytes += char(code >> (to == TextEncoding::Utf32BE ? 24 - 8 * i : 8 * i));
            }
            return bytes;
        case TextEncoding::Iso8859_15:
        case TextEncoding::Ascii:
            for (size_t at = 0; at < text.size();) {
                const char32_t code = ReadCharCode(text, at);
                char byte;
                if (to == TextEncoding::Iso8859_15)
                    bytes += CodeToLatin9(code, byte);
                else
                    bytes += code < 0x80 ? char(code) : '?';
            }
            return bytes;
        default: return platform::Utf8ToCodePage(int(to), text);
    }
}

}  // namespace

std::string ConvertTextEncoding(std::string_view bytes, TextEncoding from, TextEncoding to) {
    return FromUtf8(from == TextEncoding::Utf8 ? bytes : std::string_view(ToUtf8(bytes, from)), to);
}

std::u16string Utf8ToWide(std::string_view text) {
    std::u16string wide;
    for (size_t at = 0; at < text.size();) {
        const char32_t code = ReadCharCode(text, at);
        if (code >= 0x10000) {
            wide += char16_t(0xD800 + ((code - 0x10000) >> 10));
            wide += char16_t(0xDC00 + ((code - 0x10000) & 0x3FF));
        } else {
            wide += char16_t(code);
        }
    }
    return wide;
}

std::string WideToUtf8(std::u16string_view text) {
    std::string result;
    for (size_t at = 0; at < text.size(); ++at) {
        char32_t code = text[at];
        if (code >= 0xD800 && code < 0xDC00 && at + 1 < text.size() && text[at + 1] >= 0xDC00 && text[at + 1] < 0xE000)
            code = 0x10000 + ((code - 0xD800) << 10) + (text[++at] - 0xDC00);
        AppendCharCode(result, code);
    }
    return result;
}

namespace detail {
namespace {

// One conversion specifier in a format string, such as "%-08.3d".
struct Conversion {
    std::string flags;
    int width = 0, precision = -1;
    char letter = 0;
};

constexpr int MaxFieldWidth = 4096;

int64_t IntegerOf(const FormatValue& value) {
    switch (value.kind) {
        case FormatValue::Integer: return value.integer;
        case FormatValue::Real: return std::abs(value.real) < 9e18 ? int64_t(value.real) : 0;
        case FormatValue::Text: break;
    }
    int64_t number = 0;
    std::from_chars(value.text.data(), value.text.data() + value.text.size(), number);
    return number;
}

std::string TextOf(const FormatValue& value) {
    switch (value.kind) {
        case FormatValue::Integer: return std::to_string(value.integer);
        case FormatValue::Real: return std::to_string(value.real);
        case FormatValue::Text: break;
    }
    return std::string(value.text);
}

// Truncates the text to at most `bytes` bytes without splitting a character.
std::string TruncateText(std::string text, size_t bytes) {
    size_t end = 0;
    for (size_t next = 0; next < text.size(); end = next)
        if (ReadCharCode(text, next); next > bytes) break;
    text.resize(end);
    return text;
}

template <class T>
std::string Print(const Conversion& c, const char* length, T value) {
    const std::string format = "%" + c.flags + "*.*" + length + c.letter;
    std::string text(512, 0);
    int size = std::snprintf(text.data(), text.size(), format.c_str(), c.width, c.precision, value);
    if (size >= int(text.size())) {
        text.resize(size_t(size) + 1);
        size = std::snprintf(text.data(), text.size(), format.c_str(), c.width, c.precision, value);
    }
    text.resize(size_t(std::max(size, 0)));
    return text;
}

std::string Convert(const Conversion& c, const FormatValue& value) {
    switch (c.letter) {
        case 'd':
        case 'i': return Print(c, "ll", (long long)IntegerOf(value));
        case 'u':
        case 'x':
        case 'X':
        case 'o': {
            auto bits = uint64_t(IntegerOf(value));
            if (value.bits == 32) bits = uint32_t(bits);
            return Print(c, "ll", (unsigned long long)bits);
        }
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G': return Print(c, "", value.kind == FormatValue::Real ? value.real : double(IntegerOf(value)));
        default: break;
    }
    std::string text;
    if (c.letter == 'c')
        AppendCharCode(text, char32_t(IntegerOf(value)));
    else
        text = c.precision < 0 ? TextOf(value) : TruncateText(TextOf(value), size_t(c.precision));
    if (const size_t width = size_t(c.width); text.size() < width)
        text.insert(c.flags.find('-') == std::string::npos ? 0 : text.size(), width - text.size(), ' ');
    return text;
}

}  // namespace

std::string FormatTextWith(std::string_view format, std::span<const FormatValue> values) {
    std::string result;
    size_t at = 0, next = 0;
    const auto isOneOf = [&](std::string_view letters) {
        return at < format.size() && letters.find(format[at]) != std::string_view::npos;
    };
    const auto readNumber = [&] {
        int64_t number = 0;
        if (isOneOf("*")) {
            ++at;
            if (next < values.size()) number = IntegerOf(values[next++]);
        } else {
            while (isOneOf("0123456789")) number = std::min<int64_t>(number * 10 + (format[at++] - '0'), MaxFieldWidth);
        }
        return int(std::clamp<int64_t>(number, -MaxFieldWidth, MaxFieldWidth));
    };
    while (at < format.size()) {
        const size_t percent = std::min(format.find('%', at), format.size());
        result += format.substr(at, percent - at);
        at = percent + 1;
        if (percent == format.size()) break;
        if (isOneOf("%")) {
            result += format[at++];
            continue;
        }
        Conversion c;
        while (isOneOf("-+ #0")) c.flags += format[at++];
        c.width = readNumber();
        if (c.width < 0) c.flags += '-', c.width = -c.width;
        if (isOneOf(".")) c.precision = (++at, readNumber());
        while (isOneOf("hlLqjztwI")) at += format.substr(at).starts_with("I64") ? 3 : 1;
        if (at >= format.size()) break;
        c.letter = format[at++];
        if (next < values.size()) result += Convert(c, values[next++]);
    }
    return result;
}

}  // namespace detail
}  // namespace library
