// The one scene of the running game: the map with its characters, the message and choice windows, pictures and screen
// effects.
//
// A frame: wait for its time, show what was drawn, read the input, update the whole game, draw.
#pragma once
#include "app/status_display.h"
#include "game.h"

namespace varn {

class Game_MapScene {
public:
    explicit Game_MapScene(Game& game) : game(game) {}

    Outcome RunFrameLoop();  // until the game does not go on

private:
    Game& game;
    StatusDisplay status;

    void UpdateFrame();
    bool RunScripts();  // false: the rest of the frame has no meaning any more
    void EnterMap();
    void Draw();
    void DrawMap();
    void DrawLivingMap(library::Ink ink);
    void DrawTextFields();
};

}  // namespace varn
