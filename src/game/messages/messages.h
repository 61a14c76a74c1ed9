// System texts. They stand in English where they are used; the catalogue has their Japanese. A text that it lacks, or
// whose placeholders take other values than it is given, does not compile.
//     Say("Cannot find %s", path);
//     Say(on ? Text("Start") : Text("End"));  // chosen while the program runs
// Serves every thread.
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
constexpr Language LanguageOf(int number) { return number > 0 ? Language::English : Language::Japanese; }  // of files

void ChooseLanguage(Language language);  // in which all texts read from now on
Language DisplayLanguage();

// One row of the catalogue.
struct Text {
    static constexpr uint16_t None = 0xFFFF;
    uint16_t row = None;

    constexpr Text() = default;  // no text at all, which reads ""
    consteval Text(const char* english) : row(Find(english)) {}
    constexpr explicit operator bool() const { return row != None; }

private:
    static consteval uint16_t Find(std::string_view english) {
        for (size_t i = 0; i < std::size(Catalogue); ++i)
            if (Catalogue[i].english == english) return uint16_t(i);
        throw "the catalogue has no row for this text";
    }
};

// A text that takes these values.
template <class... Values>
struct TextWith : Text {
    consteval TextWith(const char* english) : Text(english) {
        if (!Takes(Catalogue[row].japanese)) throw "the placeholders of this text take other values";
    }
    constexpr TextWith(Text chosen) : Text(chosen) {}

private:
    // The Japanese form has all placeholders; the English one may leave out the last.
    static consteval bool Takes(std::string_view format) {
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

std::string_view InDisplayLanguage(Text text);  // with its placeholders as they are

// The text with its values, in the language of display.
template <class... Values>
std::string Say(std::type_identity_t<TextWith<Values...>> text, const Values&... values) {
    return library::FormatText(InDisplayLanguage(text), values...);
}

}  // namespace varn
