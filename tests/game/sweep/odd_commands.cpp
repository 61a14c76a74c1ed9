/*
 * Builds event commands whose numbers lie at the ends of `int` or are otherwise awkward, starting
 * from a table of plausible calls. Make turns a table row into a whole command and fills in the
 * command's own defaults for numbers that the row leaves out. EveryOddCommand pushes the numbers
 * to both ends, singly and together, and adds route commands, which are built without the table.
 * RandomScript draws on the same rows, mixes in other numbers and keeps track of the block depth.
 * In a finished command the code is args[0], so number i is at args[i + 1].
 */
#include "odd_commands.h"

#include <algorithm>
#include <limits>

#include "interpreter/command_table.h"

namespace varn {
namespace {

constexpr int Most = std::numeric_limits<int>::max(), Least = std::numeric_limits<int>::min();
constexpr int V = 2000001, S = 3000001;  // variables that take results
constexpr int K = Keep;

// A command as a script would sensibly give it; numbers that are not listed have their usual values.
struct Sensible {
    int code;
    std::vector<int> numbers;
    std::vector<std::string> texts;
    // They keep their values only when all numbers change together; when one number changes at a
    // time, their turn comes too.
    int named = 0;     // so many numbers at the beginning name what the command works on
    int what = -1;     // the number that says what it does ...
    int lastWhat = 0;  // ... from 0 to this
    // Above 0 where a row covers a later part of the range: the second row for 53 tries 106 to
    // 110.
    int firstWhat = 0;
    int fixed = 0;  // so many numbers at the beginning stay as they are: a map that there isn't ends the game
};
// Every code here has to be known to FindCommand, because its result is used without a check for
// null. A code may have several rows: 50 has one for each of two selectors, and 53 splits the
// values of one selector between two rows with different texts.
const Sensible Table[] = {
    {2, {}, {"text"}},
    {3, {1, V}},
    {4, {1, 1}},
    {10, {1}},
    {11, {}, {}, 0, 0, 10},
    {17, {1}},
    {20, {0, V, 0, 5}},
    {22, {1, 1}},
    {40, {1, V, 1}},
    {41, {0, 1}},
    {42, {1, 0, 1}},
    {50, {V, 1, 0, 0, 2}, {}, 1, 2, 22},
    {50, {V, 1, 0, 0, 2}, {}, 1, 3, 22},
    {51, {V, 3, 1, 0, 1}},
    {52, {V, 3, V + 5}},
    {53, {V, 0, 1, 1, 1}, {"a"}, 1, 1, 78},
    {53, {V, 0, 1, 1, 1}, {}, 1, 1, 110, 106},
    {54, {1, 1, 1, 1}},
    {60, {S}, {"text"}},
    {61, {S, 0, 1, 1}, {"abc", "b", "c"}, 1, 1, 22},
    {62, {V, 0, 1}, {"abc", "b"}, 1, 1, 9},
    {63, {S, 1}, {"a", "b"}},
    {64, {S, 2, V}, {"a,b", ","}},
    {65, {S, S + 1, 2}, {","}},
    {70, {1, 0, 0, 0, V}},
    {71, {1, 0, 0, 0, 1}},
    {72, {1, 0, 0, 0}, {"", "", "", "text"}},
    {73, {1, 0, 0, 0, 0, V}, {}, 0, 4, 9},
    {74, {1, 0, 3}},
    {75, {1, 0, 0, 1}},
    {76, {1, 0, 0, 1}},
    {77, {1, 0, 0, 1, 0, 1, 1}},
    {78, {1, 0, 0, 1}},
    {79, {1, 1, 0, 0, 1}, {"table.csv"}},
    {80, {1}, {"text"}},
    {81, {-1, 7, 0, V}, {"a", "b"}},
    {82, {0}},
    {83, {S, 8, 1}, {"a"}},
    {90, {1, K, 0, 1, 1, 8, 8}, {"Pictures/Mira.png"}},
    {90, {2, K, 1, 40, 40, 8, 8}, {"Window/Frame.png"}},
    {90, {3, K, 1, 40, 40, 8, 8}, {"<GRADX-999-000>"}},
    {90, {4, K, 1, 40, 40, 8, 8}, {"<CIRCLE>"}},
    {90, {5, K, 1, 40, 40, 8, 8}, {"<TRI-UP>"}},
    {91, {6, K, 8, 8}, {"text"}},
    {92, {7, K, 1, 1, 0, 0, 9, 0, 0, 9, 9, 9}, {"Pictures/Glow.png"}},
    {93, {1, 7, 8, 8}},
    {94, {1, 7, 0, 0, 9, 0, 0, 9, 9, 9}},
    {96, {1, 7, 0, 1, 1, 1, 4}, {}, 2, 2, 27},
    {95, {1}},
    {97, {1}},
    {100, {50, 150, 50, 2}},
    {101, {50, 50, 50, 2}},
    {102, {3, 1, 1, 2}},
    {103, {1, 1, 1, 1, 2}, {}, 0, 0, 8},
    {104, {-1, 2}},
    {107, {150, K, K, 2}},
    {108, {1, 5, 5}, {"Pictures/Mira.png"}, 0, 0, 4},
    {109, {1}},
    {110, {2, -2}, {"Sound/Cat.wav"}, 0, 0, 2},
    {111, {}},
    {112, {0, 2, 0}, {}, 0, 0, 2},
    {113, {0, 50, 100, 2}},
    {120, {V}, {}, 1, 1, 22},
    {121, {V}},
    {125, {0, 31, 5, 5, 1}, {}, 0, 0, 2},
    {126, {0, 0, 1}, {}, 0, 0, 3},
    {130, {-1, 9, 7}, {}, 1, -1, 0, 0, 1},
    {131, {0, 1, 1, 3}, {}, 0, 0, 3},
    {132, {0}},
    {133, {1, 2, 2, 3, 2, 2}},
    {134, {1, 1, 0}, {}, 0, 2, 3},
    {135, {1, 1}, {"Tiles/Town.png"}, 0, 0, 2},
    {136, {0, -1, 4, 4, 4}, {"Backdrop/Sky.png"}, 1},
    {136, {1, -1, 4, 4, 4}, {"Backdrop/Mist.png"}, 1},
    {137, {1, 1, 1}, {"Tiles/Town.png"}},
    {138, {1, 1, 1}, {"tiles.txt"}},
    {141, {-2, 9, 7}, {}, 1},
    {142, {1}},
    {143, {-2, 0, 1, 1, 1, 3}, {}, 1, 1, 25},
    {144, {-2, 1}, {"Characters/Scarf.png"}},
    {145, {-2, 0, 1}, {}, 1, 1, 14},
    {146, {1}},
    {150, {3, 1, 1}, {"Characters/Cat.png"}, 0, 0, 10},
    {163, {0, S}},
    {170, {3, V}, {"Save/Odd"}},
    {172, {3, V, V + 1}, {"Save/Odd"}},
    {173, {3, V, 1}, {"Save/Odd"}},
    {180, {S, 0, V}, {"tiles.txt"}},
    {181, {0, 0, V}, {"notes.txt", "text"}},
    {182, {S, 0, V}, {"*"}},
    {185, {V, 0, 0, 9, 9}, {"shot.png"}},
    {186, {V}, {"tiles.txt"}},
};

constexpr int LastRouteCommand = 58, RouteCode = 140;

EventCommand Make(const Sensible& sensible) {
    const CommandInfo& info = *FindCommand(sensible.code);
    EventCommand command{.args = {sensible.code}, .texts = sensible.texts};
    // The larger count keeps listed numbers that go beyond the command's parameters. A default is
    // read only for an index past the listed numbers, which is then below the parameter count.
    const size_t count = std::max<size_t>(info.intParameters.count, sensible.numbers.size());
    for (size_t i = 0; i < count; ++i)
        command.args.push_back(i < sensible.numbers.size() ? sensible.numbers[i] : info.intParameters[i].otherwise);
    return command;
}

// Wraps a single route step, which takes its numbers as they come, with no defaults filled in. The
// code is narrowed to a byte, which LastRouteCommand fits.
EventCommand MakeRoute(int code, std::vector<int> numbers) {
    EventCommand command{.args = {RouteCode, -2}};
    command.route.emplace().commands = {{.code = uint8_t(code), .args = std::move(numbers)}};
    return command;
}

}  // namespace

std::vector<OddCommands> EveryOddCommand() {
    std::vector<OddCommands> all;
    for (const Sensible& sensible : Table) {
        OddCommands odd{std::string(FindCommand(sensible.code)->name), {}};
        const EventCommand usual = Make(sensible);
        const Parameters& parameters = FindCommand(sensible.code)->intParameters;
        // Works on its own copy, so `usual` stays intact for the next variant. When several
        // numbers change, the selector is passed over, or the operation chosen by the caller would
        // be lost; when it is the only number in the range, it changes too. For a parameter of
        // kind 'v' the upper end goes in through HoldsMost.
        const auto add = [&](EventCommand command, int end, size_t from, size_t to) {
            for (size_t i = from; i < to; ++i)
                if (int(i) != sensible.what || to - from == 1)
                    command.args[i + 1] = end == Most && parameters[i].kind == 'v' ? HoldsMost : end;
            odd.commands.push_back(std::move(command));
        };
        const size_t count = usual.args.size() - 1;
        for (const int end : {Most, Least}) {
            for (size_t i = size_t(sensible.fixed); i < count; ++i) add(usual, end, i, i + 1);
            // A row without a selector has 0 for both bounds and passes here once per end. The row
            // for 62 passes ten times, with 0 to 9 in args[2], which makes 20 such commands over
            // both ends.
            for (int what = sensible.firstWhat; what <= sensible.lastWhat; ++what) {
                EventCommand command = usual;
                if (sensible.what >= 0) command.args[size_t(sensible.what) + 1] = what;
                add(command, end, size_t(sensible.named), count);
            }
        }
        all.push_back(std::move(odd));
    }
    OddCommands routes{"Route", {}};
    for (int code = 0; code <= LastRouteCommand; ++code)
        for (const int end : {Most, Least})
            routes.commands.push_back(MakeRoute(code, {end == Most ? HoldsMost : end, end == Most ? HoldsMost : end}));
    all.push_back(std::move(routes));
    return all;
}

std::vector<EventCommand> RandomScript(std::mt19937& random, int length) {
    const auto upTo = [&](int most) { return std::uniform_int_distribution(0, most)(random); };
    // Of ten calls, about six keep the usual number, three take one from the list and one takes
    // any 32 bits.
    const auto number = [&](int usual) {
        const int odd[] = {HoldsMost,           Most,   Least, K, -1, 0, 1, V, S, 1100000000, 1600005,
                           9000000 + upTo(143), 4000100};
        const int kind = upTo(9);
        return kind < 6 ? usual : kind < 9 ? odd[upTo(int(std::size(odd)) - 1)] : int(random());
    };
    constexpr int openers[] = {14, 20, 22, 81}, markers[] = {30, 31, 32, 32, 15, 16};
    std::vector<EventCommand> script;
    int indent = 0;
    for (int i = 0; i < length; ++i) {
        const int kind = upTo(19);
        EventCommand command;
        if (kind == 0) {
            command = Make({openers[upTo(3)], {number(3), number(0), number(0), number(1)}, {"a", "b"}});
            command.indent = uint8_t(indent++);
        } else if (kind == 1) {
            command = Make({markers[upTo(5)], {number(1)}});
            // A marker steps back one level, but not below 0, and all except 32 go in again for
            // the next branch. After an opener at depth 0, a 30 is placed at 0 and leaves the
            // depth at 1, while a 32 is placed at 0 and leaves it at 0.
            command.indent = uint8_t(indent ? --indent : 0);
            if (command.Code() != 32) ++indent;
        } else if (kind == 2) {
            command = MakeRoute(upTo(LastRouteCommand), {number(1), number(1)});
            command.indent = uint8_t(indent);
        } else {
            const Sensible& sensible = Table[size_t(upTo(int(std::size(Table)) - 1))];
            command = Make(sensible);
            for (size_t n = 1; n < command.args.size(); ++n) command.args[n] = number(command.args[n]);
            // Nine times in ten the selector gets a value from the row's range; otherwise it keeps
            // what number() gave it, which may lie outside.
            if (sensible.what >= 0 && upTo(9))
                command.args[size_t(sensible.what) + 1] =
                    sensible.firstWhat + upTo(sensible.lastWhat - sensible.firstWhat);
            command.indent = uint8_t(indent);
        }
        script.push_back(std::move(command));
    }
    return script;
}

}  // namespace varn
