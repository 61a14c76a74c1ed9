// Operating system queries and services.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace platform {

std::string_view EnvironmentValue(const char* name);  // returns an empty string if the variable is unset

bool IsSystemJapanese();   // according to the user's locale
std::string SystemName();  // includes the version
std::string CpuName();     // includes the number of CPUs
int CountCpus();           // counts the CPUs available to this process
int64_t TotalMemory();     // bytes
int64_t FreeMemory();      // bytes still available to programs
int64_t UsedMemory();      // bytes resident in this process

// Without a GPU, OpenGL renders on the CPU and is several times slower than our software renderer.
bool HasGpu();
void AssumeGpu(bool present = true);  // for tests: treats a software OpenGL driver as a GPU
bool IsGpuAssumed();

// The program has two locations. A game's files are next to the path used to start the program, without resolving
// symbolic links, so a link in a game folder plays that game. The program's modules are next to the actual executable.
std::string ProgramPath();                        // the absolute path used to start the program
std::string ProgramFolder();                      // the folder of that path, with a trailing "/"
void SetProgramPath(std::string_view argument0);  // ignores a bare name, which was found through PATH
std::string ExecutablePath();

// Backs the heap with 2 MB huge pages. With small pages, the page fault on first access costs more than filling the
// page, and loading a game touches thousands of them. Call this at the very start of the program.
void UseHugePages();

// Lowers the calling thread's priority, so it yields when there are more runnable threads than CPUs.
void LowerThreadPriority();

// Opens a file, folder or URL as a double-click on the desktop would. The text is never passed to a shell.
bool OpenWithDesktop(std::string_view target);

}  // namespace platform
