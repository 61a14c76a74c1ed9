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

#include "game/data/records.h"
#include "game/play/scripts/text_codes.h"

namespace varn {

struct Game;

// Where a number lies. All blocks are reached in the same way, so that a step never asks what its operand is.
enum class Space : uint8_t {
    Constant,  // of the script
    Store,     // VariableStore::numbers
    Event,     // self variables of the map event that runs
    Scratch,   // read beforehand by a Load step
};
constexpr int Spaces = 4;
struct Operand {
    Space space = Space::Constant;
    uint32_t index = 0;
};

// What a step does. `to`, `a` and `b` are numbers unless it says otherwise. An If goes on with the next step when its
// comparison holds, else at `target`. Where a step jumps to is told in bytes from itself.
enum class Do : uint8_t {
    End,      // of the list
    Command,  // the one that the step was made of, whose code is `extra`; `target`: table of its cases
    Load,     // to := the variable with the id `target`
    Store,    // the variable with the id `target` := a
    Set,      // to := a
    Add,      // to := to + a ...
    Subtract,
    Multiply,
    SetSum,  // to := a + b ...
    SetDifference,
    SetProduct,
    SetQuotient,
    SetRemainder,
    Calculate,  // to := to `how` (a `extra` b), both operators; `target` 1: wrap around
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
    IfText,      // texts `a`, `b` and the comparison `how`
    IfNotText,   // goes on when it does not hold
    Switch,      // on a, table `target`
    SwitchText,  // on text `a`, table `target`
    Jump,        // to `target`
    Loop,        // a passes at indent `extra`, the number of the pass into `to`; `target` lies behind it
    NextPass,    // of the loop at indent `extra`: its body begins at `target`
    SetText,     // string variable `target` := text `b`, put there as `how` says
    Return,      // with the number a
    Call,        // call `target` of the script
};

struct Step {
    Do what = Do::End;
    uint8_t how = 0;
    uint16_t extra = 0;
    uint32_t target = 0;
    Operand to, a, b;
};
static_assert(sizeof(Step) == 32);  // a step is found by a shift

// A text of a command, cut up so that building it is one pass.
struct ScriptText {
    enum Kind : uint8_t {
        Constant,  // `rest` is all of it
        Variable,  // a string variable alone, read in place
        Pieces,    // constant text and values in turn, `rest` behind them
        General,   // `rest` needs the whole expansion of its codes
    };
    struct Piece {
        std::string before;
        TextValue value = TextValue::None;
        int id = 0;
    };
    Kind kind = Constant;
    size_t variable = 0;  // of the kind Variable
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
    size_t self = 0;  // its self variables in the store
    int result = 0;   // VariableId, 0 none
    std::vector<Operand> numbers;
};

struct Script {
    CommandList commands;
    int commonEvent = -1;  // whose list it is; -1: a page of a map event
    int layout = 0;        // of the variable store that it was compiled for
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

    const Step* At(uint32_t step) const { return steps.data() + step; }
    uint32_t StepOf(int line) const {  // the first one of that command, or of the next that has any
        return uint32_t(std::ranges::lower_bound(lines, line) - lines.begin());
    }
};

using CommonScripts = std::vector<std::shared_ptr<const Script>>;  // of all common events, by number

// What a list's mistakes are reported with: its number among the commands, and what is wrong there.
struct ScriptMistake {
    int line = 0;
    std::string what;
};

std::shared_ptr<const Script> Compile(const Game& game, CommandList commands, int commonEvent,
                                      std::vector<ScriptMistake>* mistakes = nullptr);

}  // namespace varn
