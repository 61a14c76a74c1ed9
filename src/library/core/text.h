// Text conversion and formatting. All text is UTF-8. Other encodings are used only for input and output, and UTF-16
// only where text must be measured in UTF-16 code units. Thread-safe.
#pragma once
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "platform/utf8.h"

namespace library {

enum class TextEncoding : int {  // Windows code page numbers, plus four of our own (32764 to 32767)
    ShiftJIS = 932,
    GB2312 = 936,
    UHC = 949,
    Big5 = 950,
    Utf16LE = 1200,
    Utf16BE = 1201,
    Windows1252 = 1252,
    Iso8859_15 = 32764,
    Ascii = 32765,
    Utf32LE = 32766,
    Utf32BE = 32767,
    Utf8 = 65001
};

// Converts text between encodings. Characters that the target encoding can't represent become '?'.
std::string ConvertTextEncoding(std::string_view bytes, TextEncoding from, TextEncoding to);

// Conversion between UTF-8 and UTF-16. Code points above U+FFFF use surrogate pairs. Invalid input becomes U+FFFD.
std::u16string Utf8ToWide(std::string_view text);
std::string WideToUtf8(std::u16string_view text);

using platform::AppendCharCode;
using platform::ReadCharCode;
using platform::ReplacementCharacter;

namespace detail {

struct FormatValue {
    enum Kind { Integer, Real, Text } kind;
    int64_t integer = 0;
    int bits = 32;  // width of the original integer type
    double real = 0;
    std::string_view text = {};
};
FormatValue ToFormatValue(std::integral auto value) {
    return {FormatValue::Integer, int64_t(value), sizeof value > 4 ? 64 : 32};
}
FormatValue ToFormatValue(std::floating_point auto value) { return {FormatValue::Real, 0, 32, double(value)}; }
inline FormatValue ToFormatValue(std::string_view value) { return {FormatValue::Text, 0, 32, 0, value}; }

std::string FormatTextWith(std::string_view format, std::span<const FormatValue> values);

}  // namespace detail

// Formats like printf, but is safe for format strings that come from game data. Length modifiers such as "l" are
// ignored, since the argument's own type is used. An argument that doesn't match its conversion is converted, and a
// missing argument prints nothing.
std::string FormatText(std::string_view format, const auto&... values) {
    if constexpr (sizeof...(values) == 0) {
        return detail::FormatTextWith(format, {});
    } else {
        const detail::FormatValue list[] = {detail::ToFormatValue(values)...};
        return detail::FormatTextWith(format, list);
    }
}

}  // namespace library
