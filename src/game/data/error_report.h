// The one way in which the running game tells the player that something is wrong: each report goes to
// "Game_ErrorLog.txt" beside the program, to the library's log, and to the presenter, which shows it and returns when
// it was seen. The presenter runs on the thread that reports: files may be read ahead on another one.
#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "game/messages/messages.h"
#include "platform/result.h"

namespace varn {

struct ErrorReport {
    std::string caption;  // empty for the reports of a running script
    std::string text;     // lines, "\n" between them
    bool ends = false;    // the program can't go on and must be left, with exit code 1
};
using ErrorPresenter = std::function<void(const ErrorReport&)>;
void SetErrorPresenter(ErrorPresenter presenter);  // without one, reports go to standard error

void ShowErrorBox(std::string_view line1, std::string_view line2 = {}, std::string_view line3 = {});

// A file that could not be read or written. Works before there is a window.
void ReportFile(std::string_view caption, std::string_view text);
void EndAfterFileReport();  // a file that the game needs is gone: the next report about files is the last one

// Whether something could be read; else the player is told why.
template <class T>
bool ReadOrReport(const platform::Result<T>& result, Text caption = "File Read Error") {
    if (!result) ReportFile(Say(caption), result.Why().text);
    return bool(result);
}

// Where the running script stands, as the last line of a report; empty when none runs. The locator asks the game.
std::string GetErrorLocationText();
void SetErrorLocator(std::function<std::string()> locator);

std::string GetLastErrorText();  // what ShowErrorBox showed last
int CountReports();              // in all; each may have stood open for a while

}  // namespace varn
