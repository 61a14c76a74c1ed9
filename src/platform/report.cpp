#include "platform/report.h"

#include <atomic>

namespace platform {

static std::atomic<void (*)(std::string_view)> reportHook = nullptr;

void SetReportHook(void (*hook)(std::string_view)) { reportHook = hook; }
void ReportLine(std::string_view line) {
    if (const auto hook = reportHook.load()) hook(line);
}

}  // namespace platform
