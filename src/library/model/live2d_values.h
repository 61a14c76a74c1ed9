// What the settings of a Live2D model hold: a text, yes or no, nothing, or an error in place of what was asked for.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace library {

struct Live2DValue {
    enum Kind : uint8_t { Nothing, Truth, Text, Error } kind = Nothing;
    std::string text = {};
    bool truth = false;

    std::string_view GetText() const {
        return kind == Nothing ? "JsonNullValue" : kind == Truth ? (truth ? "true" : "false") : std::string_view(text);
    }
    bool IsText() const { return kind == Text || kind == Error; }
    bool ToTruth(bool otherwise) const { return kind == Truth ? truth : otherwise; }
    // None of them has members.
    static Live2DValue Find(std::string_view /*key*/) { return {Error, "JsonError:type mismatch"}; }
    bool operator==(std::string_view other) const { return IsText() && text == other; }
    bool operator==(bool other) const { return kind == Truth && truth == other; }
};

}  // namespace library
