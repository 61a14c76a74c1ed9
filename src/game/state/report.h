// How scripts tell the player, or the author in test play, that something is wrong.
#pragma once
#include <string>
#include <string_view>

#include "game/messages/messages.h"
#include "library/core/text.h"
#include "platform/result.h"

namespace varn {

struct Cell;
struct Database;
struct Game;
struct ScriptLocation;

std::string DescribeLocation(const ScriptLocation& location);

// Shows the text and where the script stands. What one command says again and again is only counted in the log from
// the fourth time on, so that an event that runs all the time does not bury the game in boxes.
void ReportLines(Game& game, std::string_view line1, std::string_view line2 = {});
template <class... Values>
void Report(Game& game, std::type_identity_t<TextWith<Values...>> text, const Values&... values) {
    ReportLines(game, Say<Values...>(text, values...));
}

// Whether a file that a script names could be read; else the player is told why.
template <class T>
bool ReadOrReport(Game& game, const platform::Result<T>& result, Text caption = "Read Error") {
    if (!result) ReportLines(game, Say(caption), result.Why().text);
    return bool(result);
}

// A database cell that a script asks for and that does not exist.
void ReportMissingCell(Game& game, const Database& database, Cell cell);

void WriteDebugLine(Game& game, std::string_view text);  // in test play, for the author's window

}  // namespace varn
