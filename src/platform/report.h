// Diagnostics from the platform layer that help with troubleshooting: which sound card is in use, why MIDI is silent,
// which pads are connected. Each report is one line, intended for a log. Thread-safe.
#pragma once
#include <string_view>

namespace platform {

void SetReportHook(void (*hook)(std::string_view line));  // null discards the reports
void ReportLine(std::string_view line);

}  // namespace platform
