// What lies over the whole picture: colour tone, flash, filters, captures of the screen, and the change from an old
// picture to a new one.
//
// A drawn frame is: if (BeginScreen) { the map with MapInk; FinishMap; pictures and windows; DrawFlash;
// text fields; FinishScreen }.
#pragma once
#include <array>

#include "library/core/ink.h"

namespace library {
class OwnedHandle;
}

namespace varn {

struct Game;

void UpdateScreenEffects(Game& game);  // one frame of tone, flash, filters and transition

// Selects and clears the screen that the frame is drawn on. False: the old picture is held, it stands there already,
// and nothing else is drawn.
bool BeginScreen(Game& game);
library::Ink MapInk(const Game& game);     // of all that belongs to the map: the tone's dark part, the map's mask
library::Ink ScreenInk(const Game& game);  // of what lies above it
void FinishMap(Game& game);                // the tone's bright part, the map's filters, its capture
void DrawFlash(Game& game);
void FinishScreen(Game& game);  // the filters over everything, and the old picture of a transition

// Kind 1, 2: the map's hue (turned, set), saturation and brightness, 3 its blur; 6, 7, 8 those of the whole screen; -1
// ends them all.
void SetScreenFilter(Game& game, int kind, std::array<int, 3> values, int frames);

// A transition: the screen is held while a script changes what is on it, then the old picture gives way to the new one.
void HoldScreen(Game& game);  // from the end of this frame on
void ShowScreen(Game& game);  // by the wipe and in the frames that the system state names

// Frames that nobody sees are left out. Whoever takes pixels of the last one, or keeps it, calls this before.
void NeedScreen(Game& game);
void Capture(library::OwnedHandle& texture);  // what is on the draw screen
void CaptureScreen(Game& game, bool map);     // for the pictures "<MAP_SCREENSHOT>" or "<SCREENSHOT>"

}  // namespace varn
