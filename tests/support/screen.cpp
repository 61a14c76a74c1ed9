#include "tests/support/screen.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

extern char** environ;

namespace support {

bool Eventually(const std::function<bool()>& isTrue) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (!isTrue()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
}

void VirtualScreen::StartProgram(std::vector<std::string> arguments) {
    std::vector<char*> argv;
    for (std::string& word : arguments) argv.push_back(word.data());
    argv.push_back(nullptr);
    posix_spawn_file_actions_t fileActions;
    posix_spawn_file_actions_init(&fileActions);
    posix_spawn_file_actions_addopen(&fileActions, 0, "/dev/null", O_RDONLY, 0);
    const std::string log = folder / (arguments[0] + ".log");
    posix_spawn_file_actions_addopen(&fileActions, 1, log.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    posix_spawn_file_actions_adddup2(&fileActions, 1, 2);
    pid_t child = -1;
    if (posix_spawnp(&child, argv[0], &fileActions, nullptr, argv.data(), environ) == 0) programs.push_back(child);
    posix_spawn_file_actions_destroy(&fileActions);
}

VirtualScreen::VirtualScreen(Kind kind) {
    for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR", "SDL_VIDEODRIVER"}) {
        const char* value = std::getenv(name);
        savedEnvironment.emplace_back(name, value ? value : "");
        if (std::string_view(name) != "XDG_RUNTIME_DIR") unsetenv(name);
    }
    const std::string size = std::to_string(Width) + "x" + std::to_string(Height);
    const std::string displayLog = folder / "Xvfb.log";
    StartProgram({"Xvfb", "-displayfd", "1", "-screen", "0", size + "x24", "-fbdir", folder.path, "+extension", "GLX",
                  "-nolisten", "tcp", "-noreset"});
    std::string displayNumber;
    // Servers that start simultaneously try the same display numbers, and print errors before they find a free one.
    works = Eventually([&] {
        std::ifstream lines(displayLog);
        while (std::getline(lines, displayNumber))
            if (!displayNumber.empty() && displayNumber.find_first_not_of("0123456789") == displayNumber.npos)
                return true;
        return false;
    });
    if (!works) return;
    setenv("DISPLAY", (":" + displayNumber).c_str(), 1);
    if (kind == BareX11) return;
    const auto xdotoolSucceeds = [](const char* actions) {
        return std::system(("xdotool " + std::string(actions) + " >/dev/null 2>&1").c_str()) == 0;
    };
    if (kind == X11) {
        StartProgram({"openbox"});
        works = Eventually([&] { return xdotoolSucceeds("get_num_desktops"); });
        return;
    }
    setenv("XDG_RUNTIME_DIR", folder.path.c_str(), 1);
    const int scale = kind == HiDpiWayland ? 2 : 1;
    StartProgram({"weston", "--backend=x11-backend.so", "--width=" + std::to_string(Width / scale),
                  "--height=" + std::to_string(Height / scale), "--socket=screen", "--idle-time=0",
                  "--scale=" + std::to_string(scale)});
    works = Eventually([&] {
        return std::filesystem::exists(folder / "screen") && xdotoolSucceeds("search --class ^weston windowfocus");
    });
    // If the pointer enters weston's window before weston has drawn its first frame, it gets stuck in the top left
    // corner. Wait for weston's background, which has no black pixels.
    works = works && Eventually([&] { return PixelAt(Width / 2, Height / 2) != 0; });
    const std::string middle = std::to_string(Width / 2) + " " + std::to_string(Height / 2);
    works = works && xdotoolSucceeds(("mousemove 0 0 mousemove " + middle).c_str());
    setenv("WAYLAND_DISPLAY", "screen", 1);
    setenv("SDL_VIDEODRIVER", "wayland", 1);
}

VirtualScreen::~VirtualScreen() {
    while (!programs.empty()) {  // in reverse order of starting
        kill(programs.back(), SIGTERM);
        waitpid(programs.back(), nullptr, 0);
        programs.pop_back();
    }
    for (const auto& [name, value] : savedEnvironment)
        value.empty() ? unsetenv(name.c_str()) : setenv(name.c_str(), value.c_str(), 1);
}

void VirtualScreen::RunXdotool(const std::string& actions) {
    EXPECT_EQ(std::system(("xdotool " + actions).c_str()), 0) << actions;
}

// Xvfb keeps its framebuffer in an XWD file: a header of big-endian numbers, a colour map, then the rows of pixels.
uint32_t VirtualScreen::PixelAt(int x, int y) const {
    std::ifstream file(folder / "Xvfb_screen0", std::ios::binary);
    const auto headerField = [&](int index) {
        uint8_t bytes[4] = {};
        file.seekg(index * 4);
        file.read(reinterpret_cast<char*>(bytes), 4);
        return bytes[0] << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    };
    const int headerBytes = headerField(0), rowBytes = headerField(12), colors = headerField(19);
    uint32_t pixel = 0;
    file.seekg(headerBytes + colors * 12 + y * rowBytes + x * 4);
    file.read(reinterpret_cast<char*>(&pixel), 4);
    return pixel & 0xFFFFFF;
}

}  // namespace support
