// "Game.ini" beside the program: the player's settings, one line each, which a player may edit.
#pragma once
#include <cstdint>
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

    bool operator==(const GameIni&) const = default;
};

GameIni ParseGameIni(std::string_view text);
std::string FormatGameIni(const GameIni& ini);

GameIni ReadGameIni();  // a missing file gives the defaults

// The file follows the settings, so that they outlive any end of the program.
class GameIniFile {
public:
    bool Write(const GameIni& ini);   // the player is told once in a run when it fails
    void Follow(const GameIni& ini);  // writes what has changed, once a second at most: for every frame

private:
    GameIni written;
    int64_t next = 0;  // nanoseconds
    bool told = false;
};

}  // namespace varn
