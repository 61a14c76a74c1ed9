// "Game.ini" beside the program: the player's settings, one line each, which a player may edit.
#pragma once
#include <string>
#include <string_view>

namespace varn {

struct GameIni {
    int start = 0;  // 1 while a start is running: found at the next one, that start did not end
    int softMode = 0;
    int windowMode = 1;  // 1 window, 0 full screen
    int soundMask = 3;   // 1 sound effects, 2 music
    int frameSkip = 0;   // 0 to 2
    std::string proxy, proxyPort;
    int screenShot = 1;  // the screenshot key is allowed
    int f12Reset = 1;
    int display = 0;  // 1 up: that one; 0: the one under the mouse
    int oldDirectX = 0;
    int clipboard = 1;  // the game may use it
    int messagesToClipboard = 0;
};

GameIni ParseGameIni(std::string_view text);
std::string FormatGameIni(const GameIni& ini);

GameIni ReadGameIni();                  // a missing file gives the defaults
bool WriteGameIni(const GameIni& ini);  // false: the player was told

}  // namespace varn
