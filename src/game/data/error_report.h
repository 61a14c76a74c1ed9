// Reports errors to the player. Each report is appended to "Game_ErrorLog.txt" in the game folder, written to the
// library's log and passed to the presenter, which shows it and returns once the player has dismissed it. The presenter
// is called on the reporting thread, which may be a worker thread that is preloading files.
#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "game/messages/messages.h"
#include "platform/result.h"

namespace varn {

struct ErrorReport {
    std::string caption;   // empty for errors in a running script
    std::string text;      // lines separated by "\n"
    bool isFatal = false;  // the program must exit with code 1
};
using ErrorPresenter = std::function<void(const ErrorReport&)>;
void SetErrorPresenter(ErrorPresenter presenter);  // without one, reports go to standard error

void ShowErrorBox(std::string_view line1, std::string_view line2 = {}, std::string_view line3 = {});

// Reports a file that could not be read or written. Works even before the window is open.
void ReportFile(std::string_view caption, std::string_view text);
void MakeNextFileReportFatal();  // used when a required file is lost

// Returns whether the read succeeded. If it failed, reports the reason to the player.
template <class T>
bool ReadOrReport(const platform::Result<T>& result, Text caption = "File Read Error") {
    if (!result) ReportFile(Localize(caption), result.GetError().text);
    return bool(result);
}

// Returns the location of the running script, for the last line of a report, or "" if no script is running. The text
// comes from the locator, which has access to the game.
std::string GetErrorLocationText();
void SetErrorLocator(std::function<std::string()> locator);

std::string GetLastErrorText();  // returns the text most recently passed to ShowErrorBox
int CountReports();              // returns the total so far; each report may have blocked the game for a while

}  // namespace varn
