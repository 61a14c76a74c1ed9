// "Game.ini" beside the program: the player's settings, one line each, which a player may edit.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace varn {

struct Settings {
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

    bool operator==(const Settings&) const = default;
};

Settings ParseSettings(std::string_view text);
std::string FormatSettings(const Settings& ini);

Settings ReadSettings();  // a missing file gives the defaults

// The file follows the settings, so that they outlive any end of the program.
class SettingsFile {
public:
    bool Write(const Settings& ini);   // the player is told once in a run when it fails
    void Follow(const Settings& ini);  // writes what has changed, once a second at most: for every frame

private:
    Settings written;
    int64_t next = 0;  // nanoseconds
    bool told = false;
};

}  // namespace varn
