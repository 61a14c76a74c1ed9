#include "platform/text_codec.h"

#include <iconv.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>

namespace platform {
namespace {

constexpr char Utf8[] = "UTF-8";

// Returns iconv's name for the code page.
std::string CodePageName(int codePage) {
    switch (codePage) {
        case 1200: return "UTF-16LE";
        case 1201: return "UTF-16BE";
        case 0:
        case 65001: return Utf8;
        case 949: return "UHC";
        case 932:
        case 936:
        case 950: return "CP" + std::to_string(codePage);
        default: return "CP" + std::to_string(codePage >= 1250 && codePage <= 1258 ? codePage : 1252);
    }
}

// Returns the size in bytes of the first character, so that each unconvertible character produces a single '?'.
size_t InvalidCharacterSize(std::string_view rest, std::string_view encoding) {
    if (encoding.starts_with("UTF-16")) return 2;
    if (encoding != Utf8) return 1;
    size_t size = 1;
    while (size < rest.size() && (uint8_t(rest[size]) & 0xC0) == 0x80) ++size;
    return size;
}

std::string Convert(std::string_view bytes, const std::string& from, const std::string& to) {
    const iconv_t converter = iconv_open(to.c_str(), from.c_str());
    if (converter == iconv_t(-1)) return std::string(bytes);
    std::string result;
    const auto appendConverted = [&](std::string_view part) {
        char* in = const_cast<char*>(part.data());
        size_t inLeft = part.size();
        while (true) {
            char buffer[1024];
            char* out = buffer;
            size_t outLeft = sizeof buffer;
            const bool bufferFull = iconv(converter, &in, &inLeft, &out, &outLeft) == size_t(-1) && errno == E2BIG;
            result.append(buffer, out);
            if (!bufferFull) return part.size() - inLeft;
        }
    };
    while (!bytes.empty()) {
        bytes.remove_prefix(appendConverted(bytes));
        appendConverted({});  // flushes a character that was held back in case a combining mark follows
        if (bytes.empty()) break;
        const size_t invalidSize = std::min(bytes.size(), InvalidCharacterSize(bytes, from));
        result += to == "UTF-16LE" ? std::string_view("?\0", 2) : to == "UTF-16BE" ? std::string_view("\0?", 2) : "?";
        bytes.remove_prefix(invalidSize);
    }
    iconv_close(converter);
    return result;
}

}  // namespace

std::string CodePageToUtf8(int codePage, std::string_view bytes) {
    return Convert(bytes, CodePageName(codePage), Utf8);
}
std::string Utf8ToCodePage(int codePage, std::string_view text) { return Convert(text, Utf8, CodePageName(codePage)); }

}  // namespace platform
