// The editing logic of a text field: how each key affects the text, the cursor and the selection.
#pragma once
#include <string>
#include <string_view>

#include "library/text_input/text_input.h"

namespace library {

// Editing keys in the stream of typed characters. They use the traditional control codes of terminals and text boxes.
enum EditCode : char32_t {
    CodeSelectAll = 1,
    CodeCopy = 3,
    CodeBackspace = 8,
    CodeTab = 9,
    CodeLineBreak = 10,
    CodeEnter = 13,
    CodeDelete = 16,
    CodePageDown = 21,
    CodePaste = 22,
    CodePageUp = 23,
    CodeCut = 24,
    CodeEnd = 25,
    CodeHome = 26,
    CodeEscape = 27,
    CodeRight = 28,
    CodeLeft = 29,
    CodeUp = 30,
    CodeDown = 31,
};

class TextField {
public:
    TextInputOptions options;
    TextInputState state = TextInputState::Editing;

    void SetText(std::string_view text);  // moves the cursor to the end
    std::string Text() const { return Substring(0, Length()); }

    // Handles a character or an EditCode. The caller is responsible for copying and pasting.
    void Type(char32_t code, bool shift = false, bool control = false);

    // Lengths and positions are in characters.
    int Length() const { return int(text.size()); }
    int Cursor() const { return cursor; }
    std::string Substring(int from, int to) const;
    char32_t At(int position) const { return text[size_t(position)]; }
    int LineStart(int position) const;

    struct Range {
        int from = 0, to = 0;
        bool Contains(int position) const { return position >= from && position < to; }
    };
    Range Selection() const;  // empty when nothing is selected
    void ClearSelection() { anchor = -1; }

private:
    int LineEnd(int position) const;
    int CursorAfterMove(char32_t code, bool control) const;
    void MoveTo(int position, bool extend);
    void Erase(int from, int to);
    bool EraseSelection();
    bool Accepts(char32_t code) const;
    void Insert(char32_t code);

    std::u32string text;
    int cursor = 0;
    int anchor = -1;  // the selection extends from here to the cursor; -1 means no selection
};

}  // namespace library
