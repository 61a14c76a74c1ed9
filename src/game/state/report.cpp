#include "game/state/report.h"

#include "game/data/error_report.h"
#include "game/state/game.h"
#include "game/state/script_location.h"
#include "library/core/log.h"

namespace varn {

std::string DescribeLocation(const ScriptLocation& location) {
    const std::string event = location.commonEvent >= 0 ? Localize("CommonEv %d ", location.commonEvent)
                                                        : Localize("MapEv %d ", location.event);
    return Localize("Process mark:[") + event + Localize("line %d ]", location.line);
}

void ReportLines(Game& game, std::string_view line1, std::string_view line2) {
    constexpr int maxShown = 3;
    ++game.now.reports.count;
    const std::string lines = std::string(line1) + '\n' + std::string(line2) + '\n', location = GetErrorLocationText();
    const std::string report = lines + location;
    std::string kind = lines;  // with digits removed, since numbers may differ each time
    std::erase_if(kind, [](char c) { return c >= '0' && c <= '9'; });
    const int occurrences = ++game.now.reports.occurrences[kind + location];
    const bool isPowerOfTwo = (occurrences & (occurrences - 1)) == 0;  // logging every time could fill the disk
    if (occurrences > maxShown && isPowerOfTwo) library::LogFormat("%s\n(%d times)", report, occurrences);
    if (occurrences > maxShown) return;
    if (line2.empty())
        ShowErrorBox(line1, location);
    else
        ShowErrorBox(line1, line2, location);
    if (occurrences == maxShown) library::LogFormat("(This error keeps occurring; from now on it is only logged)");
}

void ReportMissingCell(Game& game, const Database& database, Cell cell) {
    const auto [line1, line2] = DescribeMissingCell(database, cell);
    ReportLines(game, line1, line2);
}

void WriteDebugLine(Game& game, std::string_view text) {
    if (game.run.start.testPlay) game.run.debugText.append(text) += '\n';
}

}  // namespace varn
