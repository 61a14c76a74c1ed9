// The codes in an author's texts; docs/text-codes.md lists them. Value codes such as "\v[3]" stand for a value and are
// replaced when the text is used. Codes of drawing such as "\c[2]" become tokens, which the layout of the text obeys.
#pragma once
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

}  // namespace varn
