// Start-up and shutdown of the whole game library. The modules are started in dependency order.
//
// The thread that calls StartLibrary is the game thread. Call the library only from that thread, except where a header
// says otherwise.
#pragma once
#include <string_view>

#include "library/core/result.h"
#include "library/core/text.h"

namespace library {

// Starts all modules, beginning with the window. If this fails, the program can't run. Does nothing if the library is
// already started.
Result<void> StartLibrary();
void EndLibrary();  // shuts the modules down in reverse order; called automatically at exit

// Draws the last lines of the log on the current render target, as many as fit.
void DrawLog();

// Reports `text` as an error, shuts the library down and exits the program with status 1.
[[noreturn]] void EndWithMessage(std::string_view text);
[[noreturn]] void AbortWithMessage(std::string_view format, const auto&... values) {
    EndWithMessage(FormatText(format, values...));
}

}  // namespace library
