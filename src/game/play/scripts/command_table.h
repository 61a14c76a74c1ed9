// The table of event commands: each command's code, name, arguments and handler. The rows are used to compile and run
// scripts, to read arguments and to check docs/event-commands.md. Each row is defined at the end of the file that
// contains its handler.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "game/data/codes.h"

namespace varn {

class CommandRun;

// A command's parameters, written as "v x=1, n kind, d to". Each has a letter for its kind, a name and, optionally, the
// default for an omitted argument.
//   ints:  v  a value: a number or a VariableId
//          n  a plain number
//          d  the VariableId of a destination; 0 means none
//   texts: T  a string whose codes are expanded
//          P  a name, file name or URL; only substitution codes are expanded
//          C  a literal string
//          O  a string for use outside the game: expanded, with its formatting codes then written as plain text
// The parameters after "then" may be repeated. "cell", "look" and "changed look" are shorthand for the parameters that
// identify a database cell, set a picture's appearance when it is shown, and change its appearance.
struct Parameters {
    struct Parameter {
        char kind = 0;
        int fallback = 0;
    };
    static constexpr size_t Max = 28;

    std::array<Parameter, Max> list{};
    uint8_t count = 0;
    uint8_t repeated = 0;  // number of trailing parameters that form the repeatable group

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
    // When the next command runs: '-' immediately, 'F' in the next frame, 'U' when this command has finished, or 'W'
    // like 'U' if an argument asks to wait.
    char waits;
    void (*run)(CommandRun&);  // null if the compiler always translates the command into steps
    Parameters intParameters = ints, textParameters = texts;
};

// The rows of each command file, plus the compiler's rows for commands that need no handler. They are listed here
// rather than registering themselves because the linker drops a static library's unreferenced objects.
extern const std::span<const CommandInfo> CompiledCommands, CharacterCommands, DatabaseCommands, FileCommands,
    FlowCommands, GameCommands, InputCommands, MapCommands, MessageCommands, NetworkCommands, NumberCommands,
    PictureCommands, QueryCommands, SaveCommands, ScreenCommands, SoundCommands, TextCommands;

const CommandInfo* FindCommand(Code code);             // returns null for an unknown code
std::span<const CommandInfo* const> CommandsByCode();  // entries for unused codes are null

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

constexpr int Parameters::Default(std::string_view item) {  // parses the value after "="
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
