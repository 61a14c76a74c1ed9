// The codes in an author's texts. Value codes such as "\v[3]" stand for a value and are replaced when the text is used.
// Codes of drawing such as "\c[2]" become tokens, which the text layout obeys; tokens also lie in saved texts.
//
// A token: 0x01, a length byte L, a code byte, then the argument; L + 1 bytes in all.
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

// The other way, where a text is used as a name or shown as its source. Codes with numbers are left out.
std::string RestoreEscapeCodes(std::string_view text);

}  // namespace varn
