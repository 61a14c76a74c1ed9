// What the program asks of the system itself.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace platform {

bool IsSystemJapanese();    // the language that the user's locale names
int64_t FreeMemory();       // bytes that programs can still take
int64_t UsedMemory();       // bytes that this program has taken
std::string ProgramPath();  // as it was started, links not resolved; absolute
void SetProgramPath(std::string_view argument0);

// Takes the heap's memory in pages of 2 MB: the first touch of a small page costs more than filling it, and a game that
// loads touches thousands. Call it first of all.
void UseLargePages();

// Opens a file, folder or web address as a double click on the desktop would. No shell sees the text.
bool OpenWithDesktop(std::string_view target);

}  // namespace platform
