// Text fields that can't be typed into yet.
#include "text_input/text_input.h"

namespace DoRir {
int InitTextInput() { return 0; }
int TerminateTextInput() { return 0; }
int CreateTextInputHandle(const TextInputOptions&) { return -1; }
int DeleteTextInputHandle(int) { return -1; }
int ActivateTextInputHandle(int) { return -1; }
int QueryTextInputState(int) { return -1; }
std::string ReadTextInputString(int) { return {}; }
int SetTextInputString(std::string_view, int) { return -1; }
int RenderTextInput(int, int, int, bool) { return -1; }
int SetTextInputColors(const TextInputColors&) { return 0; }
void UpdateTextInput() {}
int PushInputChar(char32_t) { return -1; }
char32_t TakeInputChar() { return 0; }
}  // namespace DoRir
