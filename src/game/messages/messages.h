// The program's built-in messages. The code refers to each one by its English text, and the catalogue supplies the
// Japanese. It is a compile error to use a text that is not in the catalogue, or to pass arguments that don't match its
// placeholders.
//     Localize("Cannot find map file %s", path);
//     Localize(isFull ? Text("/") : Text("|"));  // chosen at run time
// All functions are thread-safe.
#pragma once
#include <cstdint>
#include <iterator>
#include <string>
#include <string_view>
#include <type_traits>

#include "game/messages/catalogue.h"
#include "library/core/text.h"

namespace varn {

enum class Language : uint8_t { Japanese, English };
// Converts a language number, as stored in data files, to a Language.
constexpr Language LanguageOf(int number) { return number > 0 ? Language::English : Language::Japanese; }

void SetLanguage(Language language);  // sets the language of all subsequent messages
Language DisplayLanguage();

// Refers to one row of the catalogue.
struct Text {
    static constexpr uint16_t None = 0xFFFF;
    uint16_t row = None;

    constexpr Text() = default;  // no text; displayed as ""
    consteval Text(const char* english) : row(Find(english)) {}
    constexpr explicit operator bool() const { return row != None; }

private:
    static consteval uint16_t Find(std::string_view english) {
        for (size_t i = 0; i < std::size(Catalogue); ++i)
            if (Catalogue[i].english == english) return uint16_t(i);
        throw "the catalogue has no row for this text";
    }
};

// A Text whose placeholders are checked against `Values` at compile time.
template <class... Values>
struct TextWith : Text {
    consteval TextWith(const char* english) : Text(english) {
        if (!MatchesArguments(Catalogue[row].japanese)) throw "the arguments don't match the placeholders of this text";
    }
    constexpr TextWith(Text chosen) : Text(chosen) {}

private:
    // Checks the Japanese form, which has all the placeholders. The English form may omit trailing ones.
    static consteval bool MatchesArguments(std::string_view format) {
        const bool isNumber[] = {std::is_arithmetic_v<Values>..., false};
        size_t value = 0;
        for (size_t at = 0; (at = format.find('%', at)) != format.npos; ++at) {
            at = format.substr(at).starts_with("%I64") ? at + 4 : format.find_first_not_of("0123456789.-", at + 1);
            if (format[at] == '%') continue;
            if (value == sizeof...(Values) || isNumber[value++] != (format[at] != 's')) return false;
        }
        return value == sizeof...(Values);
    }
};

std::string_view InDisplayLanguage(Text text);  // returns the text without filling in its placeholders

// Formats the text in the display language.
template <class... Values>
std::string Localize(std::type_identity_t<TextWith<Values...>> text, const Values&... values) {
    return library::FormatText(InDisplayLanguage(text), values...);
}

}  // namespace varn
