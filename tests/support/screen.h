// A private virtual display for a test, with a window manager, a keyboard and a mouse. It runs real desktop software,
// so the test sees what a player would see.
#pragma once
#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "tests/support/support.h"

namespace support {

class VirtualScreen {
public:
    // BareX11 has no window manager. Wayland runs a compositor in a window that fills the X11 screen. HiDpiWayland does
    // the same with a HiDPI scale of 2.
    enum Kind { X11, BareX11, Wayland, HiDpiWayland };
    explicit VirtualScreen(Kind kind = X11);
    ~VirtualScreen();  // restores the environment variables
    bool Works() const { return works; }

    // Runs xdotool commands through the shell, e.g. "key Left", "keydown shift" or "mousemove 10 20 click 1".
    void RunXdotool(const std::string& actions);
    uint32_t PixelAt(int x, int y) const;  // returns the displayed colour as 0xRRGGBB

    static constexpr int Width = 1280, Height = 800;

private:
    void StartProgram(std::vector<std::string> arguments);

    TemporaryFolder folder;
    std::vector<pid_t> programs;
    std::vector<std::pair<std::string, std::string>> savedEnvironment;
    bool works = false;
};

// Polls until the condition is true. Returns false after a minute, which should happen only if something hangs.
bool Eventually(const std::function<bool()>& isTrue);

}  // namespace support
