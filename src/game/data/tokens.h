// Text tokens: the binary form of formatting codes such as "\c[2]" in text that is ready for display. They also occur
// in saved strings. A token is L + 1 bytes long: 0x01, the length byte L, the token number and the argument. The
// argument is written in base 64, one byte per digit, with 14 added to each digit.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace varn {

enum class Token : uint8_t {
    Backslash = 1,
    Color = 2,
    FontSize = 3,
    LineHeight = 4,
    OutlineOn = 5,
    OutlineOff = 6,
    LetterSpacing = 7,  // positive values move characters closer together
    Ruby = 9,           // the text after it, up to "]", is its argument; likewise for images
    InstantOff = 11,
    Speed = 12,
    ShortWait = 14,
    KeyWait = 15,
    AutoClose = 16,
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
    PositionX = 29,
    PositionY = 30,
    SharpIcon = 31,
    InstantOn = 32,
    OutlineColor = 33,
    SharpImage = 34,
    OutlineWidth = 35,
    ShadowColor = 36,
    IconSize = 37,
    LineStart = 38,
    FontSizeChange = 39,
    ShadowOn = 40,
    ShadowOff = 41
};

struct TokenForm {
    Token token = {};
    std::string_view code;    // as written by authors; the argument, if any, follows the "["
    uint8_t digits = 0;       // number of digits in the argument
    bool hasEndMark = false;  // the token ends with a second TokenMark
    int offset = 0;           // added to the argument so that no digit is negative
    constexpr int Length() const { return 2 + digits + hasEndMark; }
};

constexpr int MaxTextPosition = 5000;  // the largest position in either direction

inline constexpr TokenForm TokenForms[] = {
    {Token::Backslash, "\\\\"},
    {Token::Color, "\\c[", 3, true},
    {Token::FontSize, "\\f[", 2, true},
    {Token::LineHeight, "\\m[", 2, true},
    {Token::OutlineOn, "\\E"},
    {Token::OutlineOff, "\\N"},
    {Token::LetterSpacing, "\\-[", 1, false, 106},
    {Token::Ruby, "\\r["},
    {Token::InstantOff, "\\<"},
    {Token::Speed, "\\sp[", 3, true},
    {Token::ShortWait, "\\."},
    {Token::KeyWait, "\\!"},
    {Token::AutoClose, "\\^"},
    {Token::Face, "\\font[", 1, true},
    {Token::LineSpacing, "\\space[", 2, false, 1000},
    {Token::Left, "<L>"},
    {Token::Centre, "<C>"},
    {Token::Right, "<R>"},
    {Token::Icon, "\\i[", 3},
    {Token::Image, "\\img["},
    {Token::MoveX, "\\mx[", 2, true, MaxTextPosition},
    {Token::MoveY, "\\my[", 2, true, MaxTextPosition},
    {Token::SmoothOn, "\\A+"},
    {Token::SmoothOff, "\\A-"},
    {Token::PositionX, "\\ax[", 2, true, MaxTextPosition},
    {Token::PositionY, "\\ay[", 2, true, MaxTextPosition},
    {Token::SharpIcon, "\\iS[", 3},
    {Token::InstantOn, "\\>"},
    {Token::OutlineColor, "\\cE[", 3, false, 1},
    {Token::SharpImage, "\\imgS["},
    {Token::OutlineWidth, "\\wE[", 2, true},
    {Token::ShadowColor, "\\cS[", 3, false, 1},
    {Token::IconSize, "\\isize[", 3},
    {Token::LineStart, "\\bx[", 2, true, MaxTextPosition},
    {Token::FontSizeChange, "\\f+[", 2, true, MaxTextPosition},
    {Token::ShadowOn, "\\sh+"},
    {Token::ShadowOff, "\\sh-"},
};
constexpr const TokenForm* FindTokenForm(uint8_t token) {
    for (const TokenForm& form : TokenForms)
        if (uint8_t(form.token) == token) return &form;
    return nullptr;
}

constexpr const TokenForm& FormOf(Token token) { return *FindTokenForm(uint8_t(token)); }

constexpr char TokenMark = 1;
constexpr int DefaultSpeed = 65535;  // argument of Token::Speed that selects the game's message speed
// Returns the size of the token whose mark is at `position`, limited to the rest of the text.
size_t TokenSize(std::string_view text, size_t position);

std::string MakeToken(const TokenForm& form, int value);
struct ParsedToken {
    Token token;
    int value;  // the argument, or 0 if there is none
};
ParsedToken ReadToken(std::string_view text, size_t& position);  // advances `position` from the mark past the token

std::string StripTextTokens(std::string_view text);  // returns only the visible text
// Converts tokens back to codes, for text that is used as a name. Most codes with a numeric argument are dropped.
std::string RestoreEscapeCodes(std::string_view text);
// Converts every token back to its code, including the argument, for text that leaves the game.
std::string SpellOutTokens(std::string_view text);

std::string LocaleTokenTextToUtf8(std::string_view text, int characterSet);  // leaves tokens unchanged
std::string UpgradeOldTextTokens(std::string_view text);  // adds the length bytes that saves before version 125 lack

}  // namespace varn
