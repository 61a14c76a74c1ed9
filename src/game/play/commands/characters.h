// The characters that event commands name.
#pragma once
#include "game/play/map/people.h"
#include "game/play/scripts/command_run.h"

namespace varn {

// The event that runs the script instead of -1; other ids stay.
int CharacterId(const CommandRun& run, int id);

// Null when there is no such character on the map, which has been reported.
Character* FindCharacter(const CommandRun& run, int id);

}  // namespace varn
