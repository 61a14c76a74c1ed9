// Fields that the player types a text into, drawn on the draw screen. The program makes one, activates it, draws it
// each frame until its state is no longer 0, reads the text and deletes it.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace DoRir {

struct TextInputOptions {
    int maxLength = 0;  // bytes of UTF-8
    bool cancelAllowed = false;
    bool singleByteOnly = false;
    bool numericOnly = false;
    bool multiByteOnly = false;
    bool multiLine = false;
};

int InitTextInput();
int TerminateTextInput();

int CreateTextInputHandle(const TextInputOptions& options);  // -1 without a length, or when 256 fields exist
int DeleteTextInputHandle(int handle);                       // 0 and below mean none
int ActivateTextInputHandle(int handle);                     // which field types go to; negative: none
int QueryTextInputState(int handle);                         // 0 editing, 1 entered, 2 cancelled; -1: no field
std::string ReadTextInputString(int handle);
int SetTextInputString(std::string_view text, int handle);

// Text, selection, cursor and what the input method composes. It shows its candidates in a window of its own.
int RenderTextInput(int x, int y, int handle, bool drawCandidates);

struct TextInputColors {  // 0xRRGGBB; what is empty stays as it is
    using Color = std::optional<uint32_t>;
    Color text, textEdge, cursor;
    Color selectedText, selectedTextEdge, selection;
    Color composition, compositionEdge, compositionBack, compositionCursor, compositionLine;
    Color targetBack;  // behind the part that is being converted
};
int SetTextInputColors(const TextInputColors& colors);

void UpdateTextInput();  // pump step: hands typed characters to the active field

int PushInputChar(char32_t code);  // -1 when there is no room for the whole character
char32_t TakeInputChar();          // 0 when there is none

}  // namespace DoRir
