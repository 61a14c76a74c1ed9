// The game library as a whole: the start and the end of its modules, in the one order that works.
#pragma once
#include <string_view>

#include "library/core/result.h"
#include "library/core/text.h"

namespace library {

Result<void> StartLibrary();  // the window first; a fault: the program can't run
void EndLibrary();            // in reverse order; the window goes last

// The last lines of the log over what is drawn on, as many as there is room for.
void DrawLog();

// Logs why, ends the library in order, and the program with 1. It does not come back.
[[noreturn]] void EndWithMessage(std::string_view text);
[[noreturn]] void AbortWithMessage(std::string_view format, const auto&... values) {
    EndWithMessage(FormatText(format, values...));
}

}  // namespace library
