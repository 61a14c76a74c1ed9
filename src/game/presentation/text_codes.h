// The codes in an author's texts; docs/text-codes.md lists them. Value codes such as "\v[3]" stand for a value and are
// replaced when the text is used. Codes of drawing such as "\c[2]" become tokens, which the layout of the text obeys.
//
// Tokens also lie in saved texts: 0x01, a length byte L, the token's number, its argument, L + 1 bytes in all. Each
// digit of an argument is a byte, its value + 14, to the base of 64.
#pragma once
#include <cstdint>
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

// The other way, where a text is used as a name or shown as its source. Most codes with numbers are left out.
std::string RestoreEscapeCodes(std::string_view text);

enum class Token : uint8_t {
    Backslash = 1,
    Color = 2,
    FontSize = 3,
    LineHeight = 4,
    EdgeOn = 5,
    EdgeOff = 6,
    LetterSpacing = 7,
    Ruby = 9,  // the text behind it, up to "]", belongs to it; so with images
    InstantOff = 11,
    Speed = 12,
    ShortWait = 14,
    KeyWait = 15,
    CloseByItself = 16,
    Face = 17,
    LineSpacing = 18,
    Left = 19,
    Centre = 20,
    Right = 21,
    Icon = 22,
    Image = 23,
    MoveX = 24,
    MoveY = 25,
    SmoothOn = 26,
    SmoothOff = 27,
    PlaceX = 29,
    PlaceY = 30,
    SharpIcon = 31,
    InstantOn = 32,
    EdgeColor = 33,
    SharpImage = 34,
    EdgeWidth = 35,
    ShadowColor = 36,
    IconSize = 37,
    LineStart = 38,
    FontSizeChange = 39,
    ShadowOn = 40,
    ShadowOff = 41
};
constexpr char TokenMark = 1;
constexpr int DefaultSpeed = 65535;  // as the number of Token::Speed: the message speed that the game has set

struct TokenUse {
    Token token;
    int value;  // its number; 0 without one
};
TokenUse ReadToken(std::string_view text, size_t& position);  // at a TokenMark; moves past the token

}  // namespace varn
