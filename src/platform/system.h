// What the program asks of the system itself.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace platform {

bool IsSystemJapanese();    // the language that the user's locale names
int64_t FreeMemory();       // bytes that programs can still take
std::string ProgramPath();  // as it was started, links not resolved; absolute
void SetProgramPath(std::string_view argument0);

// Opens a file, folder or web address as a double click on the desktop would. No shell sees the text.
bool OpenWithDesktop(std::string_view target);

}  // namespace platform
