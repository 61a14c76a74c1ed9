// The texts of running scripts: built from their pieces, put into variables, compared.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "game/data/limits.h"
#include "game/play/scripts/interpreter.h"
#include "game/play/scripts/script.h"

namespace varn {

void CutLongText(std::string& text);  // between characters
bool IsUtf8(std::string_view text);

// Cuts up a text whose codes stand for values alone; any other one stays General.
ScriptText CutText(std::string_view source);

// The text as it is now. It lies in the buffer, in the script or in a variable: use it before anything changes.
std::string_view BuildText(Game& game, const Interpreter::Call& call, const ScriptText& text, std::string& buffer);

// With all codes worked out, for texts that no script holds ready. Names keep the codes of drawing as they are.
std::string ExpandText(Game& game, const Interpreter::Call& call, std::string_view text, bool name = false);

// The text of a message: with what stands around all of them, and without its "@" line, which sets the face number.
std::string ExpandMessage(Game& game, const Interpreter::Call& call, std::string_view text);

enum class TextPlacement : uint8_t { Replace, Append, InFront };
inline void PutText(std::string& to, TextPlacement placement, std::string_view text) {
    switch (placement) {
        case TextPlacement::Replace: to.assign(text); break;
        case TextPlacement::Append: to.append(text); break;
        case TextPlacement::InFront: to.insert(0, text); break;
    }
    if (to.size() > limits::ScriptText) CutLongText(to);
}

enum class TextCompare : uint8_t { Equal, NotEqual, Contains, ContainsNot, BeginsWith, EndsWith, Before, After };
[[gnu::always_inline]] constexpr bool Holds(std::string_view left, TextCompare compare, std::string_view right) {
    switch (compare) {
        case TextCompare::Equal: return left == right;
        case TextCompare::NotEqual: return left != right;
        case TextCompare::Contains: return left.find(right) != left.npos;
        case TextCompare::ContainsNot: return left.find(right) == left.npos;
        case TextCompare::BeginsWith: return left.starts_with(right);
        case TextCompare::EndsWith: return left.ends_with(right);
        case TextCompare::Before: return left < right;
        case TextCompare::After: return left > right;
    }
    return false;
}

}  // namespace varn
