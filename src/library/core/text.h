// Text: UTF-8 everywhere. Other encodings exist only where bytes come in or go out, UTF-16 only inside rules that count
// in its units. Serves every thread.
#pragma once
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "platform/utf8.h"

namespace library {

enum class TextEncoding : int {  // Windows code page numbers, and four of our own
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

// What the target can't say becomes '?'.
std::string ConvertTextEncoding(std::string_view bytes, TextEncoding from, TextEncoding to);

// A character beyond 16 bits becomes two units and back; broken input becomes U+FFFD.
std::u16string Utf8ToWide(std::string_view text);
std::string WideToUtf8(std::u16string_view text);

using platform::AppendCharCode;
using platform::ReadCharCode;

namespace detail {

struct FormatValue {
    enum Kind { Integer, Real, Text } kind;
    int64_t integer = 0;
    int bits = 32;  // width of the integer as it was given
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

// The rules of printf; lengths such as "l" may stand or not, the value's own type counts. A value of another kind than
// its letter is converted, a missing one prints nothing: formats may come from game data.
std::string FormatText(std::string_view format, const auto&... values) {
    if constexpr (sizeof...(values) == 0) {
        return detail::FormatTextWith(format, {});
    } else {
        const detail::FormatValue list[] = {detail::ToFormatValue(values)...};
        return detail::FormatTextWith(format, list);
    }
}

}  // namespace library
