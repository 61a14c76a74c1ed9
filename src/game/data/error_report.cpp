#include "game/data/error_report.h"

#include <atomic>
#include <cstdio>

#include "game/data/paths.h"
#include "game/data/text.h"
#include "library/core/log.h"
#include "platform/files.h"

namespace varn {

static ErrorPresenter errorPresenter;
static std::function<std::string()> errorLocator;
static std::string lastText;
static std::atomic<int> reportCount;
static std::atomic<bool> nextFileReportIsFatal;

void SetErrorPresenter(ErrorPresenter presenter) { errorPresenter = std::move(presenter); }
void SetErrorLocator(std::function<std::string()> locator) { errorLocator = std::move(locator); }
std::string GetErrorLocationText() { return errorLocator ? errorLocator() : std::string(); }
std::string GetLastErrorText() { return lastText; }
int CountReports() { return reportCount; }

static void Report(const ErrorReport& report) {
    const std::string lines = report.caption.empty() ? report.text : report.caption + "\n" + report.text;
    const std::string plain = ReplaceAll(lines, "\r", ""), log = ReplaceAll(plain, "\n", "\r\n") + "\r\n\r\n";
    (void)GameFolder().Append("Game_ErrorLog.txt", std::as_bytes(std::span(log)));
    library::LogFormat("%s", plain);
    ++reportCount;
    if (errorPresenter)
        errorPresenter(report);
    else
        std::fprintf(stderr, "%s\n", lines.c_str());
}

void ShowErrorBox(std::string_view line1, std::string_view line2, std::string_view line3) {
    std::string text;
    for (const auto line : {line1, line2, line3}) {
        if (line.empty()) continue;
        if (!text.empty()) text += '\n';
        text += line;
    }
    lastText = text;
    Report({{}, std::move(text)});
}

void MakeNextFileReportFatal() { nextFileReportIsFatal = true; }
void ReportFile(std::string_view caption, std::string_view text) {
    Report({std::string(caption), std::string(text), nextFileReportIsFatal.exchange(false)});
}

}  // namespace varn
