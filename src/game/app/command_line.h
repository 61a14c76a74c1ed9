// Parses the program's command line.
#pragma once
#include <span>
#include <string>
#include <string_view>

namespace varn {

inline constexpr std::string_view CommandLineWords[] = {"Test_Of_Main", "Use_Debug_Window", "-f", "--key-file"};

struct CommandLine {
    bool testPlay = false;
    std::string dataFolder = "Data/";  // relative to the game folder; ends with "/"
    bool debugWindow = false;
    std::string keyFile;  // relative to the game folder; if empty, the key is next to the data folder
};
CommandLine ReadCommandLine(std::span<const std::string> arguments);  // `arguments` excludes the program name

}  // namespace varn
