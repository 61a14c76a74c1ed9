// String operations for running scripts: building strings from their pieces, storing them and comparing them.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "game/data/limits.h"
#include "game/play/scripts/interpreter.h"
#include "game/play/scripts/script.h"

namespace varn {

void TruncateText(std::string& text);  // truncates to limits::ScriptText bytes, at a character boundary
bool IsUtf8(std::string_view text);

// Splits a string into pieces if all its codes are variables with a literal index. Any other code makes it General.
ScriptText ParseText(std::string_view source);

// Returns the string's current value. The view points into `buffer`, the script or a variable, so use it before any of
// them changes.
std::string_view BuildText(Game& game, const Interpreter::Call& call, const ScriptText& text, std::string& buffer);

// Expands the codes in a string that wasn't split at compile time. If `substitutionsOnly` is set, formatting codes stay
// as written.
std::string ExpandText(Game& game, const Interpreter::Call& call, std::string_view text,
                       bool substitutionsOnly = false);

// Expands a message and adds the standard prefix and suffix. A first line such as "@5" sets the face and is removed.
std::string ExpandMessage(Game& game, const Interpreter::Call& call, std::string_view text);

enum class TextPlacement : uint8_t { Replace, Append, Prepend };
inline void PutText(std::string& to, TextPlacement placement, std::string_view text) {
    switch (placement) {
        case TextPlacement::Replace: to.assign(text); break;
        case TextPlacement::Append: to.append(text); break;
        case TextPlacement::Prepend: to.insert(0, text); break;
    }
    if (to.size() > limits::ScriptText) TruncateText(to);
}

enum class TextCompare : uint8_t { Equal, NotEqual, Contains, DoesNotContain, BeginsWith, EndsWith, Before, After };
[[gnu::always_inline]] constexpr bool Holds(std::string_view left, TextCompare compare, std::string_view right) {
    switch (compare) {
        case TextCompare::Equal: return left == right;
        case TextCompare::NotEqual: return left != right;
        case TextCompare::Contains: return left.find(right) != left.npos;
        case TextCompare::DoesNotContain: return left.find(right) == left.npos;
        case TextCompare::BeginsWith: return left.starts_with(right);
        case TextCompare::EndsWith: return left.ends_with(right);
        case TextCompare::Before: return left < right;
        case TextCompare::After: return left > right;
    }
    return false;
}

}  // namespace varn
