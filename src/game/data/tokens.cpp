#include "game/data/tokens.h"

#include <algorithm>

#include "game/data/text.h"

namespace varn {
namespace {

constexpr char DigitBase = 14;

// Calls `onText` for each run of text between tokens, and `onToken` for each complete token.
void ForEachPiece(std::string_view text, auto onText, auto onToken) {
    for (size_t at = 0; at < text.size();) {
        const size_t mark = std::min(text.find(TokenMark, at), text.size());
        if (mark > at) onText(text.substr(at, mark - at));
        if (mark == text.size()) return;
        const size_t size = TokenSize(text, mark);
        if (size > 2 && size == uint8_t(text[mark + 1]) + 1u) onToken(text.substr(mark, size));
        at = mark + size;
    }
}

}  // namespace

size_t TokenSize(std::string_view text, size_t position) {
    const size_t left = text.size() - position;
    return left < 2 ? left : std::min<size_t>(uint8_t(text[position + 1]) + 1, left);
}

std::string MakeToken(const TokenForm& form, int value) {
    std::string token = {TokenMark, char(form.Length()), char(form.token)};
    for (int digit = form.digits; digit-- > 0;) {
        const int rest = (value + form.offset) >> (6 * digit);
        token += char((digit == form.digits - 1 ? rest : rest & 63) + DigitBase);
    }
    if (form.hasEndMark) token += TokenMark;
    return token;
}

ParsedToken ReadToken(std::string_view text, size_t& position) {
    const std::string_view token = text.substr(position, TokenSize(text, position));
    position += token.size();
    const TokenForm* form = token.size() > 2 ? FindTokenForm(uint8_t(token[2])) : nullptr;
    if (!form || int(token.size()) != form->Length() + 1) return {};
    if (!form->digits) return {form->token, 0};
    int value = 0;
    for (int digit = 0; digit < form->digits; ++digit)
        value = value * 64 + uint8_t(token[size_t(3 + digit)]) - DigitBase;
    return {form->token, value - form->offset};
}

// Keeps only the base of the "base,ruby]" after a ruby token, and drops the "file]" after an image token.
std::string StripTextTokens(std::string_view text) {
    std::string result;
    enum { Visible, Base, Hidden } mode = Visible;
    const auto onText = [&](std::string_view piece) {
        for (const char c : piece) {
            if (mode == Hidden)
                mode = c == ']' ? Visible : Hidden;
            else if (mode == Base && c == ',')
                mode = Hidden;
            else
                result += c;
        }
    };
    ForEachPiece(text, onText, [&](std::string_view token) {
        switch (Token(token[2])) {
            case Token::Backslash: return onText("\\");
            case Token::Ruby: mode = Base; break;
            case Token::Image:
            case Token::SharpImage: mode = Hidden; break;
            default: break;
        }
    });
    return result;
}

std::string RestoreEscapeCodes(std::string_view text) {
    constexpr int droppedLength = 5;  // tokens of this length are dropped; longer and shorter ones are kept
    std::string result;
    ForEachPiece(
        text, [&](std::string_view piece) { result += piece; },
        [&](std::string_view token) {
            const TokenForm* form = FindTokenForm(uint8_t(token[2]));
            if (!form) return;
            if (form->token == Token::Backslash)
                result += '\\';
            else if (!form->digits)
                result += form->code;
            else if (form->Length() != droppedLength)
                result += token;
        });
    return result;
}

std::string SpellOutTokens(std::string_view text) {
    std::string result;
    const auto onToken = [&](std::string_view token) {
        size_t at = 0;
        const ParsedToken parsed = ReadToken(token, at);
        const TokenForm* form = FindTokenForm(uint8_t(parsed.token));
        if (!form) return;
        const int number = parsed.token == Token::Speed && parsed.value == DefaultSpeed ? 0 : parsed.value;
        result += parsed.token == Token::Backslash ? "\\" : form->code;
        if (form->digits) result += std::to_string(number) + ']';
    };
    ForEachPiece(
        text, [&](std::string_view piece) { result += piece; }, onToken);
    return result;
}

std::string LocaleTokenTextToUtf8(std::string_view text, int characterSet) {
    std::string result;
    ForEachPiece(
        text, [&](std::string_view piece) { result += LocaleTextToUtf8(piece, characterSet); },
        [&](std::string_view token) { result += token; });
    return result;
}

std::string UpgradeOldTextTokens(std::string_view text) {
    std::string result;
    for (size_t at = 0; at < text.size();) {
        const size_t mark = std::min(text.find(TokenMark, at), text.size());
        result += text.substr(at, mark - at);
        if (mark == text.size()) break;
        const TokenForm* form = mark + 1 < text.size() ? FindTokenForm(uint8_t(text[mark + 1])) : nullptr;
        const bool known = form && form->token <= Token::InstantOn;  // later tokens have always had a length
        if (known) result += {TokenMark, char(form->Length())};
        const size_t argument = known ? size_t(form->Length() - 1) : 0;
        result += text.substr(mark + known, argument + !known);
        at = mark + 1 + argument;
    }
    return result;
}

}  // namespace varn
