// Expands the codes in an author's strings; docs/text-codes.md lists them. Substitution codes such as "\v[3]" are
// replaced with a value when the string is used. Formatting codes such as "\c[2]" become tokens for the text layout.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace varn {

struct Game;

// The script that a string belongs to, and what the string is used for.
struct EscapeContext {
    int event = -1, commonEvent = -1, map = -1;  // the script's owner, used for "\self[n]" and "\cself[n]"
    bool substitutionsOnly = false;  // for names and URLs: formatting codes and "\pic[n]" are left unchanged
    bool message = false;  // adds the message prefix and suffix; a first line such as "@5" sets the face number
};
std::string ExpandEscapeCodes(Game& game, std::string_view text, const EscapeContext& context = {});

// The kind of value that replaces a code.
enum class TextValue : uint8_t {
    None,
    Number,  // a variable, identified by its id
    Text,
    EventSelf,  // a self variable of the script's event, numbered from 0
    CommonSelf,
    Cell,  // a database cell
    PictureText,
};
// Appends the value of one variable to `text`.
void AppendValue(Game& game, const EscapeContext& context, TextValue value, int id, std::string& text);

// A code for a variable with a literal index, such as "\v[3]". FindVariableCode parses one at the start of `text`, for
// strings that are split once and built many times.
struct VariableCode {
    TextValue value = TextValue::None;
    int id = 0;
    size_t size = 0;  // length of the code, including the "]"
};
std::optional<VariableCode> FindVariableCode(std::string_view text);

}  // namespace varn
