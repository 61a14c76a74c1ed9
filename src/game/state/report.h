// Reports script errors to the player, or to the author in test play.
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

// Shows the text and the location of the running script. An error that the same command keeps raising is shown three
// times and then only counted in the log, so that an event that runs continuously can't flood the game with notices.
void ReportLines(Game& game, std::string_view line1, std::string_view line2 = {});
template <class... Values>
void Report(Game& game, std::type_identity_t<TextWith<Values...>> text, const Values&... values) {
    ReportLines(game, Localize<Values...>(text, values...));
}

// Returns whether a script's file was read successfully. If not, reports the reason to the player.
template <class T>
bool ReadOrReport(Game& game, const platform::Result<T>& result, Text caption = "Read Error") {
    if (!result) ReportLines(game, Localize(caption), result.GetError().text);
    return bool(result);
}

// Reports that a script accessed a database cell that doesn't exist.
void ReportMissingCell(Game& game, const Database& database, Cell cell);

void WriteDebugLine(Game& game, std::string_view text);  // appends to the debug window's text in test play

}  // namespace varn
