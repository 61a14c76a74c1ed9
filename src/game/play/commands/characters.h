// Resolves the character ids that event commands use.
#pragma once
#include "game/play/map/people.h"
#include "game/play/scripts/command_run.h"

namespace varn {

// Replaces ThisEvent (-1) with the id of the event that is running the script. Returns other ids unchanged.
int CharacterId(const CommandRun& run, int id);

// Reports an error and returns null if there is no such character on the map.
Character* FindCharacter(const CommandRun& run, int id);

}  // namespace varn
