#include "app/command_line.h"

namespace varn {

CommandLine ReadCommandLine(std::span<const std::string> arguments) {
    CommandLine line;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& word = arguments[i];
        if (word == "Test_Of_Main") line.testPlay = true;
        if (word == "Use_Debug_Window") line.debugWindow = true;
        if (word == "-f" && i + 1 < arguments.size()) {
            line.dataFolder = arguments[++i];
            if (!line.dataFolder.ends_with('/')) line.dataFolder += '/';
        }
    }
    return line;
}

}  // namespace varn
