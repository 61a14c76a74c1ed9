// The log "Log.txt" beside the program, for authors in test play. Each line carries the milliseconds since the start
// and is indented by nesting. What the platform reports stands there, too. If "Log.txt" is a link, nothing is written.
// Serves every thread.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "library/core/result.h"
#include "library/core/text.h"

namespace library {

void SetLogFileOutput(bool on);              // off at first
void SetLogFilePath(std::string_view path);  // another place, or "/dev/stderr"; its first line starts a file anew
void SetFaultOutput(bool on);  // what fails also goes to the error output, unless the log is on; on at first

std::vector<std::string> GetLastLogLines(size_t count);  // the newest last; only what was written while it was on

// Appends the text unchanged: it carries its own line breaks. False when the file can't be written.
bool LogWrite(std::string_view text);

// Formats and appends one line.
bool LogFormat(std::string_view format, const auto&... values) {
    std::string line = FormatText(format, values...);
    if (!line.ends_with('\n')) line += '\n';
    return LogWrite(line);
}

// Logs why a public call of the library fails, and hands it on.
Fault Report(Fault fault);

// Faults that a program tells apart have a code; the last one is kept.
struct LibraryError {
    int code = 0;
    std::string text, reason;  // reason: what the system says, for people
};
Fault Report(LibraryError error);
LibraryError GetLastLibraryError();

void LogIndentIn();  // following lines one level deeper
void LogIndentOut();

}  // namespace library
