// Bodies that are still to come.
#include "game.h"

namespace varn {

void ToggleDebugWindow(Game&) {}
void UpdateDebugWindow(Game&) {}

}  // namespace varn
