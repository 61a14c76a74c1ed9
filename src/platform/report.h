// What the platform finds out by itself and whoever helps a player wants to know: which sound card plays, why MIDI
// stays silent, which pads are there. One line each, for a log. Serves every thread.
#pragma once
#include <string_view>

namespace platform {

void SetReportHook(void (*hook)(std::string_view line));  // null: nobody listens
void ReportLine(std::string_view line);

}  // namespace platform
