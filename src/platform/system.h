// What the program asks of the system itself.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace platform {

std::string_view EnvironmentValue(const char* name);  // of a variable; empty also when there is none

bool IsSystemJapanese();      // the language that the user's locale names
std::string SystemName();     // and its version
std::string ProcessorName();  // and how many there are
int CountProcessors();        // that this program may use
int64_t TotalMemory();        // bytes
int64_t FreeMemory();         // bytes that programs can still take
int64_t UsedMemory();         // bytes that this program has taken

// Without a card OpenGL draws on the processor, and costs it several times what the software renderer does.
bool HasGraphicsCard();
void AssumeGraphicsCard(bool there = true);  // for tests: a processor that draws counts as one
bool IsCardAssumed();

// The program's place has two meanings. A game's own files lie beside the path that it was started by, links not
// resolved: a link in a game's folder plays that game. The program's own modules lie beside the file that runs.
std::string ProgramPath();                        // as it was started; absolute
std::string ProgramFolder();                      // that this path lies in, with "/" at its end
void SetProgramPath(std::string_view argument0);  // a bare name was found in PATH and changes nothing
std::string ProgramFile();

// Takes the heap's memory in pages of 2 MB: the first touch of a small page costs more than filling it, and a game that
// loads touches thousands. Call it first of all.
void UseLargePages();

// This thread gives way to those that have something to do at the same moment, where there are more than processors.
void GiveWayToOthers();

// Opens a file, folder or web address as a double click on the desktop would. No shell sees the text.
bool OpenWithDesktop(std::string_view target);

}  // namespace platform
