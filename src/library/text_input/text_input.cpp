#include "library/text_input/text_input.h"

#include <deque>
#include <utility>

#include "library/core/handles.h"
#include "library/core/text.h"
#include "library/text_input/field_view.h"
#include "library/text_input/text_field.h"
#include "library/window/window.h"
#include "platform/input.h"

namespace library {
namespace {

struct TextInput {
    static constexpr HandleType Type = HandleType::TextInput;
    TextField field;
    int scrollStart = 0;
};

struct InputChar {
    char32_t code = 0;
    bool shift = false, control = false;  // modifiers held at the time
};

constexpr size_t MaxInputChars = 1024;
std::deque<InputChar> inputChars;
bool charInput = false;  // collect typed characters even without an active field
int active = -1;
TextInputColors colors;

TextField* FindField(int handle) {
    TextInput* data = LookupHandle<TextInput>(handle);
    return data ? &data->field : nullptr;
}

char32_t CodeOf(platform::EditKey key) {
    switch (key) {
        using enum platform::EditKey;
        case Backspace: return CodeBackspace;
        case Delete: return CodeDelete;
        case Left: return CodeLeft;
        case Right: return CodeRight;
        case Up: return CodeUp;
        case Down: return CodeDown;
        case Home: return CodeHome;
        case End: return CodeEnd;
        case PageUp: return CodePageUp;
        case PageDown: return CodePageDown;
        case Tab: return CodeTab;
        case Enter: return CodeEnter;
        case Escape: return CodeEscape;
        case SelectAll: return CodeSelectAll;
        case Copy: return CodeCopy;
        case Cut: return CodeCut;
        case Paste: return CodePaste;
        case None: break;
    }
    return 0;
}

bool Push(const InputChar& character) {
    if (inputChars.size() >= MaxInputChars) return false;
    inputChars.push_back(character);
    return true;
}

InputChar Take() {
    if (inputChars.empty()) return {};
    const InputChar character = inputChars.front();
    inputChars.pop_front();
    return character;
}

void ReadTyped() {
    for (const platform::TypedInput& typed : platform::TakeTypedInput()) {
        for (size_t position = 0; const char32_t code = ReadCharCode(typed.text, position);) PushInputChar(code);
        if (const char32_t code = CodeOf(typed.key)) Push({code, typed.shift, typed.control});
    }
}

void Deactivate() {
    if (active != -1 && !charInput) platform::StopTextInput();
    active = -1;
}

void CopySelection(const TextField& field) {
    const auto [from, to] = field.Selection();
    if (from < to) WriteClipboardText(field.Substring(from, to));
}

// Pastes only text. Control characters are dropped so that they don't act as editing keys, except for line breaks in a
// multi-line field.
void Paste(const TextField& field) {
    const std::string text = ReadClipboardText();
    for (size_t position = 0; const char32_t code = ReadCharCode(text, position);) {
        if (code >= ' ')
            PushInputChar(code);
        else if (field.options.multiLine && (code == '\r' || code == '\n'))
            PushInputChar(CodeEnter);
    }
}

}  // namespace

void StartTextInput() {
    StartHandles<TextInput>(256, "TextInput");
    colors = {};
    AddPumpStep(UpdateTextInput);
}

void EndTextInput() {
    SetCharInput(false);
    Deactivate();
    EndHandles(HandleType::TextInput);
}

bool PushInputChar(char32_t code) { return Push({code}); }
char32_t TakeInputChar() { return Take().code; }

void SetCharInput(bool on) {
    if (std::exchange(charInput, on) == on || active != -1) return;
    platform::TakeTypedInput();  // discard earlier input
    on ? platform::StartTextInput() : platform::StopTextInput();
}

int MakeTextInput(const TextInputOptions& options) {
    if (options.maxLength <= 0) return -1;
    const int handle = AllocateHandle(HandleType::TextInput);
    if (TextField* field = FindField(handle)) field->options = options;
    return handle;
}

void DeleteTextInput(int handle) {
    if (!FindField(handle)) return;
    if (handle == active) Deactivate();
    DeleteHandle(handle);
}

void ActivateTextInput(int handle) {
    TextField* field = FindField(handle);
    if (handle >= 0 && !field) return;
    if (handle == active && field && field->state == TextInputState::Editing) return;
    if (TextField* previous = FindField(active)) previous->ClearSelection();
    Deactivate();
    if (!field) return;
    // Discard keys pressed before the field was activated.
    platform::TakeTypedInput();
    inputChars.clear();
    active = handle;
    field->state = TextInputState::Editing;
    platform::StartTextInput();
}

TextInputState GetTextInputState(int handle) {
    const TextField* field = FindField(handle);
    return field ? field->state : TextInputState::None;
}

std::string GetTextInputText(int handle) {
    const TextField* field = FindField(handle);
    return field ? field->Text() : "";
}

void SetTextInputText(std::string_view text, int handle) {
    if (TextField* field = FindField(handle)) field->SetText(text);
}

void SetTextInputColors(const TextInputColors& wanted) { colors = wanted; }

void UpdateTextInput() {
    TextField* field = FindField(active);
    if (!field) Deactivate();
    if (field || charInput) ReadTyped();
    if (!field) return;
    while (field->state == TextInputState::Editing) {
        const auto [code, shift, control] = Take();
        if (!code) return;
        if (code == CodeCopy || code == CodeCut || (code == CodeDelete && shift)) CopySelection(*field);
        if (code == CodePaste) Paste(*field);
        field->Type(code, shift, control);
    }
    Deactivate();
}

void DrawTextInput(int x, int y, int handle) {
    TextInput* data = LookupHandle<TextInput>(handle);
    if (data && data->field.state == TextInputState::Editing)
        DrawTextField(data->field, data->scrollStart, {x, y}, colors, handle == active);
}

}  // namespace library
