// What the program is asked for when it is started.
#pragma once
#include <span>
#include <string>
#include <string_view>

namespace varn {

inline constexpr std::string_view CommandLineWords[] = {"Test_Of_Main", "Use_Debug_Window", "-f", "--key-file"};

struct CommandLine {
    bool testPlay = false;
    std::string dataFolder = "Data/";  // seen from the program's folder, with "/" at its end
    bool debugWindow = false;
    std::string keyFile;  // seen from the program's folder; empty: beside the data
};
CommandLine ReadCommandLine(std::span<const std::string> arguments);  // without the program's own name

}  // namespace varn
