// Text input fields, drawn on the current render target in the default font. Create a field, activate it and draw it
// every frame while the player edits it, then read the text and delete the field.
//
// - The standard editing keys work: arrow keys, Home and End (with Shift to select), and Ctrl+A, C, X and V.
// - The input method (IME) is enabled only while a field is active or SetCharInput is on. The text being composed is
//   drawn at the cursor, and the IME shows its candidates in its own window.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "library/image/color_format.h"

namespace library {

enum class TextInputState : uint8_t { None, Editing, Entered, Cancelled };  // None means no such field

struct TextInputOptions {
    int maxLength = 0;  // in bytes of UTF-8; must be greater than 0
    bool cancelAllowed = false;
    bool singleByteOnly = false;
    // Accepts only digits, a leading minus sign and one decimal point. With this option or `singleByteOnly`, full-width
    // characters are converted to ASCII.
    bool numericOnly = false;
    bool multiByteOnly = false;
    bool multiLine = false;  // Enter starts a new line, so the program must decide when editing is finished
};

void StartTextInput();
void EndTextInput();

int MakeTextInput(const TextInputOptions& options);  // returns -1 if `maxLength` is unset or 256 fields exist
void DeleteTextInput(int handle);
// Sends typed input to this field and resumes editing if it had finished. A negative handle means none.
void ActivateTextInput(int handle);
TextInputState GetTextInputState(int handle);
std::string GetTextInputText(int handle);
void SetTextInputText(std::string_view text, int handle);  // truncated to `maxLength` UTF-16 code units

// Draws the text, selection, cursor and IME composition. Draws nothing once editing has finished.
void DrawTextInput(int x, int y, int handle);

struct TextInputColors {
    Color text = {255, 255, 255}, textOutline = {};
    Color cursor = {255, 255, 255};
    Color selectedText = {}, selectedTextOutline = {128, 128, 128}, selection = {255, 255, 255};
    Color composition = {}, compositionOutline = {255, 255, 0}, compositionBackground = {255, 255, 0};
    Color compositionLine = {255, 255, 255};  // underline
    Color targetBackground = {255, 0, 0};     // background of the part being converted
};
void SetTextInputColors(const TextInputColors& colors);

void UpdateTextInput();  // pump step that passes typed characters to the active field

// Enables typing without an active field. TakeInputChar then returns the text and the EditCode keys (text_field.h).
void SetCharInput(bool on);

// The queue of characters waiting for the active field.
bool PushInputChar(char32_t code);  // returns false if the queue is full
char32_t TakeInputChar();           // returns 0 if the queue is empty

}  // namespace library
