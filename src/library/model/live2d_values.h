// A value in a Live2D model's settings: a string, a boolean, null, or the error from a failed lookup.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace library {

struct Live2DValue {
    enum Kind : uint8_t { Null, Bool, Text, Error } kind = Null;
    std::string text = {};
    bool boolean = false;

    std::string_view GetText() const {
        return kind == Null ? "JsonNullValue" : kind == Bool ? (boolean ? "true" : "false") : std::string_view(text);
    }
    bool IsText() const { return kind == Text || kind == Error; }
    bool ToBool(bool fallback) const { return kind == Bool ? boolean : fallback; }
    // Always returns an error, because none of these kinds has members.
    static Live2DValue Find(std::string_view /*key*/) { return {Error, "JsonError:type mismatch"}; }
    bool operator==(std::string_view other) const { return IsText() && text == other; }
    bool operator==(bool other) const { return kind == Bool && boolean == other; }
};

}  // namespace library
