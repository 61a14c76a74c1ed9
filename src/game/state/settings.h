// The player's settings. They are stored one per line in "Game.ini" in the game folder, which the player may edit.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace varn {

enum WindowMode : uint8_t { Framed, Frameless, FullScreen };  // Frameless: a borderless window covering the display

struct Settings {
    bool starting = false;  // true during start-up; if it is true in the file, the previous start-up failed
    bool softMode = false;
    WindowMode windowMode = Framed;  // the file stores only whether the window is framed
    int soundMask = 3;               // bit mask: 1 = sound effects, 2 = music
    int frameSkip = 0;               // 0 to 2
    std::string proxy, proxyPort;
    bool screenshots = true;  // enables the screenshot key
    bool f12Resets = true;
    int display = 0;  // display number, from 1; 0 means the display under the mouse pointer
    bool oldGpu = false;
    bool clipboard = true;  // lets the game use the clipboard
    bool messagesToClipboard = false;

    bool operator==(const Settings&) const = default;
};

Settings ParseSettings(std::string_view text);
std::string FormatSettings(const Settings& settings);

Settings ReadSettings();  // returns the defaults if the file is missing

// Keeps the file in sync with the settings, so that they survive however the program ends.
class SettingsFile {
public:
    // Writes the file. Returns false on failure; only the first failure in a run is reported to the player. If `waits`
    // is false, the file is written in the background (library/files/write_behind.h).
    bool Write(const Settings& ini, bool waits = true);
    void WriteChanges(const Settings& ini);  // call every frame; writes any changes, at most once per second

private:
    Settings written;
    int64_t next = 0;  // earliest time of the next write by WriteChanges, in nanoseconds
    bool reported = false;
};

}  // namespace varn
