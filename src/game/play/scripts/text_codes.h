// The codes in an author's texts; docs/text-codes.md lists them. Value codes such as "\v[3]" stand for a value and are
// replaced when the text is used. Codes of drawing such as "\c[2]" become tokens, which the layout of the text obeys.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace varn {

struct Game;

// Whose text it is, and what it is for.
struct EscapeContext {
    int event = -1, commonEvent = -1, map = -1;  // of the script: "\self[n]" and "\cself[n]" are theirs
    bool valueCodesOnly = false;                 // a name or an address: codes of drawing stay as they are
    bool message = false;  // with the texts around every message; a first line "@5" sets the face number
};
std::string ExpandEscapeCodes(Game& game, std::string_view text, const EscapeContext& context = {});

// What stands in the place of a code.
enum class TextValue : uint8_t {
    None,
    Number,  // a variable by its id
    Text,
    EventSelf,  // a self variable of the script's event, from 0
    CommonSelf,
    Cell,  // of a database
    PictureText,
};
void AppendValue(Game& game, const EscapeContext& context, TextValue value, int id, std::string& text);  // one variable

// For texts that are cut up once and built often: the code that a text begins with when it stands for a variable whose
// number is written out, as in "\v[3]".
struct VariableCode {
    TextValue value = TextValue::None;
    int id = 0;
    size_t size = 0;  // of the code with its "]"
};
std::optional<VariableCode> FindVariableCode(std::string_view text);

}  // namespace varn
