// Generates event commands with extreme arguments, for tests that check that all of them are handled safely.
#pragma once
#include <random>
#include <string>
#include <vector>

#include "game/data/records.h"

namespace varn {

// Variants of one command, with each numeric argument in turn, and then all of them together, set to the minimum and
// maximum `int`. If an argument selects the operation, every operation is tried.
struct ExtremeCommands {
    std::string name;
    std::vector<EventCommand> commands;
};
std::vector<ExtremeCommands> MakeExtremeCommands();
// A variable that the test must set to the largest `int`. Passed directly, that value would be read as a variable ID.
constexpr int MaxIntVariable = 1000090;

// Returns every command that takes a file name, with `name` as that file name.
std::vector<EventCommand> EveryCommandWithFile(const std::string& name);

constexpr int ServerAddressVariable = 3000099;  // a string variable that holds the server address for downloads

// Returns a script of random commands with random numbers and text codes. Its blocks may be left unclosed.
std::vector<EventCommand> RandomScript(std::mt19937& random, int length);

}  // namespace varn
