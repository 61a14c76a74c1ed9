// A text that is being typed: what each key does to it, to its cursor and to its selection.
#pragma once
#include <string>
#include <string_view>

#include "library/text_input/text_input.h"

namespace library {

// Keys among the typed characters. They have the codes that terminals and text boxes have always given them.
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

    void SetText(std::string_view text);  // the cursor goes to its end
    std::string Text() const { return Part(0, Length()); }

    // A character or one of the codes above. Copying and pasting are up to the caller.
    void Type(char32_t code, bool shift = false, bool control = false);

    // Places count characters.
    int Length() const { return int(text.size()); }
    int Cursor() const { return cursor; }
    std::string Part(int from, int to) const;
    char32_t At(int place) const { return text[size_t(place)]; }
    int LineStart(int place) const;

    struct Range {
        int from = 0, to = 0;
        bool Contains(int place) const { return place >= from && place < to; }
    };
    Range Selection() const;  // empty when nothing is selected
    void DropSelection() { anchor = -1; }

private:
    int LineEnd(int place) const;
    int PlaceAfterMove(char32_t code, bool control) const;
    void MoveTo(int place, bool extend);
    void Erase(int from, int to);
    bool EraseSelection();
    bool Accepts(char32_t code) const;
    void Insert(char32_t code);

    std::u32string text;
    int cursor = 0;
    int anchor = -1;  // the selection reaches from here to the cursor; -1: there is none
};

}  // namespace library
