#include "library/text_input/text_field.h"

#include <algorithm>

#include "library/core/text.h"

namespace library {
namespace {

int ByteCount(char32_t code) { return code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4; }

int ByteCount(std::u32string_view text) {
    int bytes = 0;
    for (const char32_t code : text) bytes += ByteCount(code);
    return bytes;
}

// Converts the full-width forms that input methods produce to ASCII.
char32_t FullWidthToAscii(char32_t code) {
    constexpr char32_t first = 0xFF01, last = 0xFF5E, space = 0x3000;
    return code >= first && code <= last ? code - first + '!' : code == space ? U' ' : code;
}

}  // namespace

void TextField::SetText(std::string_view from) {
    text.clear();
    int units = 0;  // here the limit is applied to UTF-16 code units
    for (size_t position = 0; const char32_t code = ReadCharCode(from, position);) {
        units += code > 0xFFFF ? 2 : 1;
        if (units > options.maxLength) break;
        text += code;
    }
    cursor = Length();
    anchor = -1;
}

std::string TextField::Substring(int from, int to) const {
    std::string part;
    for (int i = from; i < to; ++i) AppendCharCode(part, At(i));
    return part;
}

int TextField::LineStart(int position) const {
    return position > 0 ? int(text.rfind(CodeLineBreak, size_t(position - 1)) + 1) : 0;  // npos + 1 is 0
}
int TextField::LineEnd(int position) const {
    return int(std::min(text.find(CodeLineBreak, size_t(position)), text.size()));
}

TextField::Range TextField::Selection() const {
    if (anchor < 0) return {};
    return {std::min(anchor, cursor), std::max(anchor, cursor)};
}

void TextField::MoveTo(int position, bool extend) {
    if (!extend)
        anchor = -1;
    else if (anchor < 0)
        anchor = cursor;
    cursor = position;
}

int TextField::CursorAfterMove(char32_t code, bool control) const {
    const int start = LineStart(cursor), column = cursor - start, end = LineEnd(cursor);
    switch (code) {
        case CodeLeft: return std::max(cursor - 1, 0);
        case CodeRight: return std::min(cursor + 1, Length());
        case CodeHome: return control ? 0 : start;
        case CodeEnd: return control ? Length() : end;
        case CodeUp: return start == 0 ? cursor : std::min(LineStart(start - 1) + column, start - 1);
        default: return end == Length() ? cursor : std::min(end + 1 + column, LineEnd(end + 1));
    }
}

void TextField::Erase(int from, int to) {
    text.erase(size_t(from), size_t(to - from));
    cursor = from;
    anchor = -1;
}

bool TextField::EraseSelection() {
    const Range selection = Selection();
    if (selection.from == selection.to) return false;
    Erase(selection.from, selection.to);
    return true;
}

bool TextField::Accepts(char32_t code) const {
    if (options.numericOnly && (code < '0' || code > '9') && !(code == '-' && cursor == 0) &&
        !(code == '.' && text.find('.') == text.npos))
        return false;
    return ByteCount(code) == 1 ? !options.multiByteOnly : !options.singleByteOnly;
}

// If the field is full, characters are dropped from its end to make space for the new one.
void TextField::Insert(char32_t code) {
    if (options.numericOnly || options.singleByteOnly) code = FullWidthToAscii(code);
    if (ByteCount(code) > options.maxLength) return;
    EraseSelection();
    if (!Accepts(code)) return;
    while (ByteCount(text) + ByteCount(code) > options.maxLength) text.pop_back();
    cursor = std::min(cursor, Length());
    text.insert(size_t(cursor++), 1, code);
    anchor = -1;
}

void TextField::Type(char32_t code, bool shift, bool control) {
    if (state != TextInputState::Editing) return;
    switch (code) {
        case CodeSelectAll:
            anchor = 0;
            cursor = Length();
            break;
        case CodeBackspace:
            if (!EraseSelection() && cursor > 0) Erase(cursor - 1, cursor);
            break;
        case CodeCut: EraseSelection(); break;
        case CodeDelete:
            if (!EraseSelection() && cursor < Length()) Erase(cursor, cursor + 1);
            break;
        case CodeEnter:
            if (options.multiLine)
                Insert(CodeLineBreak);
            else
                state = TextInputState::Entered;
            break;
        case CodeEscape:
            if (options.cancelAllowed) state = TextInputState::Cancelled;
            break;
        case CodeLeft:
        case CodeRight:
        case CodeUp:
        case CodeDown:
        case CodeHome:
        case CodeEnd: MoveTo(CursorAfterMove(code, control), shift); break;
        default:
            if (code >= ' ') Insert(code);
    }
}

}  // namespace library
