// Event commands with numbers beyond all measure, for tests that show that none of them does harm.
#pragma once
#include <random>
#include <string>
#include <vector>

#include "game/data/records.h"

namespace varn {

// The same command several times: with one number after the other, and with all of them, at both ends of `int`. Where a
// number says what the command does, each of its values is tried.
struct OddCommands {
    std::string name;
    std::vector<EventCommand> commands;
};
std::vector<OddCommands> EveryOddCommand();
constexpr int HoldsMost = 1000090;  // a variable that has to hold the largest `int`: as a number it would be an id

// Every command that takes the name of a file, with this one.
std::vector<EventCommand> EveryCommandWithFile(const std::string& name);

constexpr int ServerName = 3000099;  // a variable: downloads go to the server that it names

// A script of any commands with any numbers and codes in their texts, in blocks that may lack their end.
std::vector<EventCommand> RandomScript(std::mt19937& random, int length);

}  // namespace varn
