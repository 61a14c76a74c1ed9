// "Game.ini" beside the program: the player's settings, one line each, which a player may edit.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace varn {

enum WindowMode : uint8_t { Framed, Frameless, FullScreen };  // frameless: as large as the display

struct Settings {
    bool starting = false;  // found at the next start, that one did not end
    bool softMode = false;
    WindowMode windowMode = Framed;  // the file knows only whether it is framed
    int soundMask = 3;               // 1 sound effects, 2 music
    int frameSkip = 0;               // 0 to 2
    std::string proxy, proxyPort;
    bool screenshots = true;  // their key is allowed
    bool f12Resets = true;
    int display = 0;  // 1 up: that one; 0: the one under the mouse
    bool oldCards = false;
    bool clipboard = true;  // the game may use it
    bool messagesToClipboard = false;

    bool operator==(const Settings&) const = default;
};

Settings ParseSettings(std::string_view text);
std::string FormatSettings(const Settings& settings);

Settings ReadSettings();  // a missing file gives the defaults

// The file follows the settings, so that they outlive any end of the program.
class SettingsFile {
public:
    // False when it fails, which the player is told once in a run. Without `waits` the program goes on meanwhile
    // (library/files/write_behind.h).
    bool Write(const Settings& ini, bool waits = true);
    void Follow(const Settings& ini);  // writes what has changed, once a second at most: for every frame

private:
    Settings written;
    int64_t next = 0;  // nanoseconds
    bool told = false;
};

}  // namespace varn
