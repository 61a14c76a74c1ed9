// Every event command: its code, its name, how its arguments are read, and who runs it. These rows drive the compiler,
// the reading of arguments, the texts of the debug window and docs/event-commands.md. Each stands behind its handler.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "game/data/codes.h"

namespace varn {

class CommandRun;

// How the arguments are read, written as "v x=1, n kind, d to": a letter, a name, and what a missing one counts as.
//   ints:  v a value: a number or a VariableId; n a plain number; d the VariableId of a destination, 0 none
//   texts: T text with its codes worked out; P a name, file or address; C as it is; O worked out, then written as plain
//          text for others to read
// What stands behind "then" may come again and again. "cell", "look" and "changed look" stand for the arguments that
// name a database cell and those that say how a picture looks, when it is shown and when it changes.
struct Parameters {
    struct Parameter {
        char kind = 0;
        int otherwise = 0;
    };
    static constexpr size_t Max = 28;

    std::array<Parameter, Max> list{};
    uint8_t count = 0;
    uint8_t repeated = 0;  // so many at the end belong to the group that may come again

    constexpr Parameters(std::string_view text) { Add(text, false); }
    constexpr Parameter operator[](size_t i) const {
        if (i < count) return list[i];
        const size_t first = size_t(std::max(count - repeated, 0));
        return repeated ? list[first + (i - count) % repeated] : Parameter{};
    }

private:
    constexpr void Add(std::string_view text, bool repeats);
    static constexpr int Default(std::string_view item);
};

struct CommandInfo {
    Code code;
    std::string_view name;
    std::string_view ints, texts;
    char waits;  // when the next command runs: '-' at once, 'F' next frame, 'U' when it is over, 'W' the same if asked
    void (*run)(CommandRun&);  // null: the compiler makes steps of it
    Parameters intParameters = ints, textParameters = texts;
};

// The rows of each file of commands, and of the compiler for those that need no handler. A library leaves out what
// nobody names, so that they can't announce themselves.
extern const std::span<const CommandInfo> CompiledCommands, CharacterCommands, DatabaseCommands, FileCommands,
    FlowCommands, GameCommands, InputCommands, MapCommands, MessageCommands, NetworkCommands, NumberCommands,
    PictureCommands, QueryCommands, SaveCommands, ScreenCommands, SoundCommands, TextCommands;

const CommandInfo* FindCommand(Code code);             // null for an unknown one
std::span<const CommandInfo* const> CommandsByCode();  // null where there is none

constexpr std::string_view CellParameters = "n database, v type, v data, v field";
constexpr std::string_view LookParameters =
    "v pattern=1, v opacity=255, n blend=0, v frames=0, v zoom x=100, v zoom y=100, v angle=0, n anchor=0, "
    "v red=100, v green=100, v blue=100, v delay=0, n relative=0";
constexpr std::string_view ChangedLookParameters =
    "v pattern=K, v opacity=K, n blend=15, v frames=0, v zoom x=K, v zoom y=K, v angle=K, n anchor=0, "
    "v red=K, v green=K, v blue=K, v delay=0, n relative=0";

constexpr void Parameters::Add(std::string_view text, bool repeats) {
    while (!text.empty()) {
        const size_t end = text.find(", ");
        std::string_view item = text.substr(0, end);
        text = end == text.npos ? std::string_view() : text.substr(end + 2);
        if (item == "cell") {
            Add(CellParameters, false);
        } else if (item == "look") {
            Add(LookParameters, false);
        } else if (item == "changed look") {
            Add(ChangedLookParameters, false);
        } else {
            if (item.starts_with("then ")) {
                repeats = true;
                item.remove_prefix(5);
            }
            list[count++] = {item[0], Default(item)};
            if (repeats) ++repeated;
        }
    }
}

constexpr int Parameters::Default(std::string_view item) {  // behind "="
    const size_t equals = item.find('=');
    if (equals == item.npos) return 0;
    item.remove_prefix(equals + 1);
    if (item == "K") return Keep;
    int value = 0;
    for (const char digit : item)
        if (digit != '-') value = value * 10 + (digit - '0');
    return item[0] == '-' ? -value : value;
}

}  // namespace varn
