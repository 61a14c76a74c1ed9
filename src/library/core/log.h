// The diagnostic log, intended for authors in test play. When it is on, it is written to "Log.txt" next to the
// executable unless you set another path. If "Log.txt" is a symbolic link, nothing is written. Each line starts with
// the milliseconds since the program started and is indented by nesting level. Messages from the platform layer are
// logged too. Thread-safe.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "library/core/result.h"
#include "library/core/text.h"

namespace library {

void SetLogFileOutput(bool on);  // turns the log on or off; off by default
// Sets the path of the log file, which may be "/dev/stderr". A file is truncated when the program first writes to it.
void SetLogFilePath(std::string_view path);
void SetErrorOutput(bool on);  // writes errors to standard error while the log is off; on by default

// Returns the most recent lines, at most 100, with the newest last. Lines are recorded only while the log is on.
std::vector<std::string> GetLastLogLines(size_t count);

// Appends the text without adding a line break. Returns false if the file can't be written.
bool LogWrite(std::string_view text);

// Formats and appends one line.
bool LogFormat(std::string_view format, const auto&... values) {
    std::string line = FormatText(format, values...);
    if (!line.ends_with('\n')) line += '\n';
    return LogWrite(line);
}

// Logs why a public library call failed, and returns the error so that the caller can pass it on.
Error Report(Error error);

// An error with a code, for failures that a program needs to distinguish. The most recent one is stored.
struct LibraryError {
    int code = 0;
    std::string text, reason;  // `reason` is the system's human-readable explanation
};
Error Report(LibraryError error);
LibraryError GetLastLibraryError();

void LogIndentIn();  // indents subsequent lines by one more level
void LogIndentOut();

}  // namespace library
