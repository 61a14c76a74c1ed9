// How scripts tell the player, or the author in test play, that something is wrong.
#pragma once
#include <string>
#include <string_view>

#include "core/text.h"
#include "messages/messages.h"

namespace varn {

struct Database;
struct Game;
struct ScriptLocation;

// A system text with its values, in the language of display.
std::string Say(std::string_view japanese, const auto&... values) {
    return library::FormatText(TranslateMsg(japanese), values...);
}

std::string DescribeLocation(const ScriptLocation& location);

// Shows the lines and where the script stands. What one command says again and again is only counted in the log from
// the fourth time on, so that an event that runs all the time does not bury the game in boxes.
void Report(Game& game, std::string_view line1, std::string_view line2 = {});
void ReportInTestPlay(Game& game, std::string_view line1, std::string_view line2 = {});

// A database cell that a script asks for and that does not exist.
void ReportMissingCell(Game& game, const Database& database, int type, int data, int field);

void WriteDebugLine(Game& game, std::string_view text);  // test play: into the debug window

}  // namespace varn
