#include "text_input/text_input.h"

#include <deque>

#include "core/handles.h"
#include "core/text.h"
#include "input/input.h"
#include "platform/input.h"
#include "text_input/field_view.h"
#include "text_input/text_field.h"
#include "window/window.h"

namespace DoRir {
namespace {

struct TextInputHandleData {
    static constexpr HandleType Type = HandleType::TextInput;
    TextField field;
    int scrollStart = 0;
};

constexpr size_t MaximumInputChars = 1024;
std::deque<char32_t> inputChars;
int active = -1;
TextInputColors colors;

TextField* FindField(int handle) {
    TextInputHandleData* data = LookupHandle<TextInputHandleData>(handle);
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

void PushText(std::string_view text) {
    for (size_t position = 0; const char32_t code = ReadCharCode(text, position);) PushInputChar(code);
}

void Deactivate() {
    if (active != -1) platform::StopTextInput();
    active = -1;
}

void CopySelection(const TextField& field) {
    const auto [from, to] = field.Selection();
    if (from < to) WriteClipboardText(field.Part(from, to));
}

// Only text: what stands for keys among the typed characters has no such meaning here. Line breaks are for fields with
// several lines.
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

int InitTextInput() {
    if (InitHandleType<TextInputHandleData>(HandleType::TextInput, 256, "TextInput") != 0) return -1;
    colors = {};
    AddPumpStep(UpdateTextInput);
    return 0;
}

int TerminateTextInput() {
    Deactivate();
    return TerminateHandleType(HandleType::TextInput);
}

int PushInputChar(char32_t code) {
    if (inputChars.size() >= MaximumInputChars) return -1;
    inputChars.push_back(code);
    return 0;
}
char32_t TakeInputChar() {
    if (inputChars.empty()) return 0;
    const char32_t code = inputChars.front();
    inputChars.pop_front();
    return code;
}

int CreateTextInputHandle(const TextInputOptions& options) {
    if (options.maxLength <= 0) return -1;
    const int handle = AllocateHandle(HandleType::TextInput);
    if (TextField* field = FindField(handle)) field->options = options;
    return handle;
}

int DeleteTextInputHandle(int handle) {
    if (!FindField(handle)) return -1;
    if (handle == active) Deactivate();
    return DeleteHandle(handle);
}

int ActivateTextInputHandle(int handle) {
    TextField* field = FindField(handle);
    if (handle >= 0 && !field) return -1;
    if (handle == active && field && field->state == TextField::Editing) return 0;
    if (TextField* before = FindField(active)) before->DropSelection();
    Deactivate();
    if (!field) return 0;
    // Keys that were pressed before are not meant for it.
    platform::TakeTyped();
    inputChars.clear();
    active = handle;
    field->state = TextField::Editing;
    platform::StartTextInput();
    return 0;
}

int QueryTextInputState(int handle) {
    const TextField* field = FindField(handle);
    return field ? int(field->state) : -1;
}

std::string ReadTextInputString(int handle) {
    const TextField* field = FindField(handle);
    return field ? field->Text() : "";
}

int SetTextInputString(std::string_view text, int handle) {
    TextField* field = FindField(handle);
    if (field) field->SetText(text);
    return field ? 0 : -1;
}

int SetTextInputColors(const TextInputColors& wanted) {
    colors = wanted;
    return 0;
}

void UpdateTextInput() {
    TextField* field = FindField(active);
    if (!field) return Deactivate();
    for (const platform::Typed& typed : platform::TakeTyped()) {
        PushText(typed.text);
        if (const char32_t code = CodeOf(typed.key)) PushInputChar(code);
    }
    const bool shift = IsKeyDown(0x2A) || IsKeyDown(0x36), control = IsKeyDown(0x1D) || IsKeyDown(0x9D);
    while (field->state == TextField::Editing) {
        const char32_t code = TakeInputChar();
        if (!code) return;
        if (code == CodeCopy || code == CodeCut || (code == CodeDelete && shift)) CopySelection(*field);
        if (code == CodePaste) Paste(*field);
        field->Type(code, shift, control);
    }
    Deactivate();
}

int RenderTextInput(int x, int y, int handle) {
    TextInputHandleData* data = LookupHandle<TextInputHandleData>(handle);
    if (!data || data->field.state != TextField::Editing) return -1;
    return DrawTextField(data->field, data->scrollStart, {x, y}, colors, handle == active);
}

}  // namespace DoRir
