// A command list made ready to run: small steps with their operands found and their jumps resolved. Compiled once, when
// the list is loaded; it never changes afterwards, so any number of interpreters can run it.
#pragma once
#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "data/records.h"

namespace varn {

struct Game;

// Where a number lies. All blocks are reached in the same way, so that a step never asks what its operand is.
enum class Space : uint8_t {
    Constant,  // of the script
    Store,     // VariableStore::numbers
    Common,    // self variables of the common event that runs
    Event,     // self variables of the map event that runs
    Scratch,   // read beforehand by a Load step
};
struct Operand {
    uint32_t space : 3 = 0;
    uint32_t index : 29 = 0;

    Operand() = default;
    Operand(Space space, size_t index) : space(uint32_t(space)), index(uint32_t(index)) {}
};

// What a step does. `to`, `a` and `b` are numbers unless it says otherwise. An If goes on with the next step when its
// comparison holds, else at `target`.
enum class Do : uint16_t {
    End,      // of the list
    Command,  // line `target` of the list, whose code is `extra`; `more`: table of its cases
    Load,     // to := the variable with the id `more`
    Store,    // the variable with the id `more` := a
    Set,      // to := a
    Add,      // to := to + a ...
    Subtract,
    Multiply,
    SetSum,  // to := a + b ...
    SetDifference,
    SetProduct,
    SetQuotient,
    SetRemainder,
    Calculate,  // to := to `extra` (a `more` b), both operators; 256 more: wrap around
    IfEqual,    // a = b ...
    IfNotEqual,
    IfLess,
    IfLessOrEqual,
    IfGreater,
    IfGreaterOrEqual,
    IfAllBits,
    IfNoBits,
    IfNotAllBits,
    IfAnyBit,
    IfText,      // texts `a`, `b` and the comparison `extra`
    IfNotText,   // goes on when it does not hold
    Switch,      // on a, table `target`
    SwitchText,  // on text `a`, table `target`
    Jump,        // to `target`
    Loop,        // a passes at indent `extra`, the number of the pass into `to`; `target` lies behind it
    NextPass,    // of the loop at indent `extra`: its body begins at `target`
    SetText,     // string variable `more` := text `b`, put there as `extra` says
    Call,        // call `target` of the script
    Return,      // with the number a
};

struct Step {
    Do what = Do::End;
    uint16_t extra = 0;
    uint32_t target = 0;
    Operand to, a, b;
    int32_t more = 0;
};
static_assert(sizeof(Step) == 24);

// A text of a command, cut up so that building it is one pass.
struct ScriptText {
    enum Kind : uint8_t {
        Constant,  // `rest` is all of it
        Variable,  // a string variable alone, read in place
        Pieces,    // constant text and values in turn, `rest` behind them
        General,   // `rest` needs the whole expansion of its codes
    };
    enum Value : uint8_t { Number, Text, EventSelf, CommonSelf };  // what `id` names; the last two count from 0
    struct Piece {
        std::string before;
        Value value = Number;
        int id = 0;
    };
    Kind kind = Constant;
    int variable = 0;  // of the kind Variable
    std::vector<Piece> pieces;
    std::string rest;
};

// Where each value of a Switch goes on.
template <class Key>
struct Cases {
    std::vector<std::pair<Key, uint32_t>> targets;  // sorted
    uint32_t otherwise = 0;

    uint32_t Find(const auto& value) const {
        const auto found = std::ranges::lower_bound(targets, value, {}, &std::pair<Key, uint32_t>::first);
        return found != targets.end() && found->first == value ? found->second : otherwise;
    }
};

// A call of a common event whose number and arguments need no look-up. None of them is a self variable that an earlier
// one is put into.
struct ScriptCall {
    int commonEvent = 0;
    int result = 0;  // VariableId, 0 none
    std::vector<Operand> numbers;
};

struct Script {
    CommandList commands;
    bool common = false;  // the list of a common event
    int layout = 0;       // of the variable store that it was compiled for
    std::vector<Step> steps;
    std::vector<int> lines;  // of each step: the number of its command; ascending
    std::vector<int> constants;
    std::vector<ScriptText> texts;
    std::vector<Cases<int>> cases;
    std::vector<Cases<std::string>> textCases;
    std::vector<ScriptCall> calls;
    std::unordered_map<std::string, uint32_t> labels;  // step behind the first label of that name
    size_t loops = 0;                                  // indents with loops, counted from the left
    size_t scratch = 0;                                // places that its Load steps fill

    uint32_t StepOf(int line) const {  // the first one of that command, or of the next that has any
        return uint32_t(std::ranges::lower_bound(lines, line) - lines.begin());
    }
};

// What a list's mistakes are reported with: its number among the commands, and what is wrong there.
struct ScriptMistake {
    int line = 0;
    std::string what;
};

std::shared_ptr<const Script> Compile(const Game& game, CommandList commands, bool common,
                                      std::vector<ScriptMistake>* mistakes = nullptr);

}  // namespace varn
