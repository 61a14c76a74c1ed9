// Effects that cover the whole screen: colour tone, flash, filters, screen captures, and transitions from the old
// screen to the new one.
//
// To draw a frame, call BeginScreen. If it returns true, draw the map with MapInk, call FinishMap, draw the pictures
// and windows, call DrawFlash, draw the text fields, and call FinishScreen.
#pragma once
#include <array>

#include "game/data/codes.h"
#include "library/core/ink.h"

namespace library {
class OwnedHandle;
}

namespace varn {

struct Game;

void UpdateScreenEffects(Game& game);  // advances the tone, flash, filters and transition by one frame

// Selects and clears the screen to draw the frame on. Returns false if the screen is held for a transition, in which
// case the held image has been drawn and nothing else should be.
bool BeginScreen(Game& game);
library::Ink MapInk(const Game& game);     // for everything on the map: applies the tone's darkening and the mask
library::Ink ScreenInk(const Game& game);  // for everything above the map
void FinishMap(Game& game);                // applies the tone's brightening and the map's filters, then captures it
void DrawFlash(Game& game);
void FinishScreen(Game& game);  // applies the whole-screen filters and draws a transition's old screen

// Sets a filter of the map or of the whole screen. The hue filters also adjust saturation and brightness.
void SetScreenFilter(Game& game, FilterCode kind, std::array<int, 3> values, int frames);

// Transitions. The screen is held while a script changes its contents, and then the new contents are revealed.
void HoldScreen(Game& game);  // takes effect at the end of this frame
void ShowScreen(Game& game);  // uses the wipe and the duration set in the system state

// Draws the last frame if it was skipped as not visible. Call this before you read or keep the screen's contents.
void EnsureScreenDrawn(Game& game);
void Capture(library::OwnedHandle& texture);  // copies the draw screen into `texture`
void CaptureScreen(Game& game, bool map);     // for the pictures "<MAP_SCREENSHOT>" or "<SCREENSHOT>"

}  // namespace varn
