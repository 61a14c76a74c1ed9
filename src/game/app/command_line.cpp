#include "game/app/command_line.h"

namespace varn {

CommandLine ReadCommandLine(std::span<const std::string> arguments) {
    const auto [testPlay, debugWindow, folder, keyFile] = CommandLineWords;
    CommandLine line;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& word = arguments[i];
        if (word == testPlay) line.testPlay = true;
        if (word == debugWindow) line.debugWindow = true;
        if (word == folder && i + 1 < arguments.size()) {
            line.dataFolder = arguments[++i];
            if (!line.dataFolder.ends_with('/')) line.dataFolder += '/';
        }
        if (word == keyFile && i + 1 < arguments.size()) line.keyFile = arguments[++i];
    }
    return line;
}

}  // namespace varn
