// A screen of the test's own, with a window manager, a keyboard and a mouse. Programs of the desktop do the work, so
// what a test sees is what a player would.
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
    // Bare: without a window manager. Wayland: its own desktop, shown in a window that fills the screen. Enlarged: one
    // that shows everything at twice its size.
    enum Kind { X11, BareX11, Wayland, EnlargedWayland };
    explicit VirtualScreen(Kind kind = X11);
    ~VirtualScreen();  // the environment is as before
    bool Works() const { return works; }

    // Words of xdotool: "key Left", "keydown shift", "mousemove 10 20 click 1". A shell reads them.
    void Do(const std::string& actions);
    uint32_t PixelAt(int x, int y) const;  // 0xRRGGBB, as shown

    static constexpr int Width = 1280, Height = 800;

private:
    void Start(std::vector<std::string> words);

    TemporaryFolder folder;
    std::vector<pid_t> programs;
    std::vector<std::pair<std::string, std::string>> environmentBefore;
    bool works = false;
};

// Tries again and again until it is true; false after a minute, which only a standstill takes.
bool Eventually(const std::function<bool()>& isTrue);

}  // namespace support
