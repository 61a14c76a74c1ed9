// Fields that the player types a text into, drawn on the draw screen with the default font. The program makes one,
// activates it, draws it each frame as long as the player edits it, reads the text and deletes it.
//
// - The keys that everybody knows work: cursor keys, Home and End, with Shift they select, Ctrl+A, C, X and V.
// - An input method is on only while a field is active. What it composes is drawn at the cursor; its choices stand in a
//   window of its own.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "library/image/color_format.h"

namespace library {

enum class TextInputState : uint8_t { None, Editing, Entered, Cancelled };  // None: there is no such field

struct TextInputOptions {
    int maxLength = 0;  // bytes of UTF-8; no field is without one
    bool cancelAllowed = false;
    bool singleByteOnly = false;
    bool numericOnly = false;  // digits, a minus in front, one point. In both, wide forms count as the narrow ones
    bool multiByteOnly = false;
    bool multiLine = false;  // Enter starts a new line: the program decides when the text is done
};

void StartTextInput();
void EndTextInput();

int MakeTextInput(const TextInputOptions& options);  // -1 without a length, or when 256 fields exist
void DeleteTextInput(int handle);
void ActivateTextInput(int handle);  // which field types go to; negative: none
TextInputState GetTextInputState(int handle);
std::string GetTextInputText(int handle);
void SetTextInputText(std::string_view text, int handle);

// Text, selection, cursor and what the input method composes, as long as the player types.
void DrawTextInput(int x, int y, int handle);

struct TextInputColors {
    Color text = {255, 255, 255}, textEdge = {};
    Color cursor = {255, 255, 255};
    Color selectedText = {}, selectedTextEdge = {128, 128, 128}, selection = {255, 255, 255};
    Color composition = {}, compositionEdge = {255, 255, 0}, compositionBack = {255, 255, 0};
    Color compositionLine = {255, 255, 255};  // below it
    Color targetBack = {255, 0, 0};           // behind the part that is being converted
};
void SetTextInputColors(const TextInputColors& colors);

void UpdateTextInput();  // pump step: hands typed characters to the active field

// Without a field TakeInputChar gets what is typed, too: text, and keys by the codes of text_field.h.
void SetCharInput(bool on);

// Characters on their way to the active field.
bool PushInputChar(char32_t code);  // false when there is no room for another
char32_t TakeInputChar();           // 0 when there is none

}  // namespace library
