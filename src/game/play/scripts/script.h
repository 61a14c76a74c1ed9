// A compiled command list: a sequence of small steps with resolved operands and jump targets. A Script is immutable, so
// any number of interpreters can run it.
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

// The block of memory that holds a number. All blocks are indexed alike, so steps never branch on an operand's kind.
enum class AddressSpace : uint8_t {
    Constant,  // Script::constants
    Store,     // VariableStore::numbers
    Event,     // self variables of the running map event
    Scratch,   // temporary values, e.g. the result of an earlier Load step
};
constexpr int AddressSpaces = 4;
struct Operand {
    AddressSpace space = AddressSpace::Constant;
    uint32_t index = 0;
};

// A step's opcode. `to`, `a` and `b` are integer operands unless noted otherwise. An If continues with the next step if
// its comparison holds, and otherwise jumps to `target`. Jump targets are byte offsets from the step itself.
enum class Opcode : uint8_t {
    End,      // ends the command list
    Command,  // runs the handler of the source command, whose code is `extra`; `target` is its case table, if any
    Load,     // to := the variable with the id `target`
    Store,    // the variable with the id `target` := a
    Set,      // to := a
    Add,      // to := to + a; the next two are analogous
    Subtract,
    Multiply,
    SetSum,  // to := a + b; the next four are analogous
    SetDifference,
    SetProduct,
    SetQuotient,
    SetRemainder,
    Calculate,  // to := to `mode` (a `extra` b), where both are Operators; wraps around if `target` is 1
    IfEqual,    // tests a = b; the next nine are analogous
    IfNotEqual,
    IfLess,
    IfLessOrEqual,
    IfGreater,
    IfGreaterOrEqual,
    IfAllBits,
    IfNoBits,
    IfNotAllBits,
    IfAnyBit,
    IfText,      // compares strings `a` and `b` using the TextCompare `mode`
    IfNotText,   // continues with the next step if the comparison fails
    Switch,      // switches on a, using case table `target`
    SwitchText,  // switches on string `a`, using case table `target`
    Jump,        // jumps to `target`
    Loop,        // starts a loop of a iterations at indent `extra`, with counter `to`; `target` is just past the loop
    NextIteration,  // starts the next iteration of the loop at indent `extra`, whose body is at `target`
    SetText,        // stores string `b` in string variable `target`, using the TextPlacement `mode`
    Return,         // returns a
    Call,           // makes the call Script::calls[target]
};

struct Step {
    Opcode opcode = Opcode::End;
    uint8_t mode = 0;
    uint16_t extra = 0;
    uint32_t target = 0;
    Operand to, a, b;
};
static_assert(sizeof(Step) == 32);  // indexing needs only a shift

// A command's string argument, split up in advance so that it can be built in one pass.
struct ScriptText {
    enum Kind : uint8_t {
        Constant,  // `rest` is the whole string
        Variable,  // a single string variable, read without copying
        Pieces,    // alternating literal text and variables, followed by `rest`
        General,   // `rest` needs full code expansion
    };
    struct Piece {
        std::string before;
        TextValue value = TextValue::None;
        int id = 0;
    };
    Kind kind = Constant;
    size_t variable = 0;  // index of the string variable, if `kind` is Variable
    std::vector<Piece> pieces;
    std::string rest;
};

// Maps the values of a Switch to the steps at which execution continues.
template <class Key>
struct Cases {
    std::vector<std::pair<Key, uint32_t>> targets;  // sorted
    uint32_t fallback = 0;

    uint32_t Find(const auto& value) const {
        const auto found = std::ranges::lower_bound(targets, value, {}, &std::pair<Key, uint32_t>::first);
        return found != targets.end() && found->first == value ? found->second : fallback;
    }
};

// A common event call whose event number and arguments need no run-time lookup. No argument reads a self variable that
// an earlier argument overwrites.
struct ScriptCall {
    int commonEvent = 0;
    size_t self = 0;  // index of the called event's self variables in the store
    int result = 0;   // VariableId; 0 means none
    std::vector<Operand> numbers;
};

struct Script {
    CommandList commands;
    int commonEvent = -1;   // the common event it belongs to; -1 for a page of a map event
    int layoutVersion = 0;  // the variable store layout that it was compiled for
    std::vector<Step> steps;
    std::vector<int> lines;  // index of each step's command, in ascending order
    std::vector<int> constants;
    std::vector<ScriptText> texts;
    std::vector<Cases<int>> cases;
    std::vector<Cases<std::string>> textCases;
    std::vector<ScriptCall> calls;
    std::unordered_map<std::string, uint32_t> labels;  // the step after the first label with each name
    size_t loopLevels = 0;                             // number of indent levels up to the deepest loop
    size_t scratchSlots = 0;                           // number of scratch slots that its steps need

    const Step* At(uint32_t step) const { return steps.data() + step; }
    uint32_t StepOf(int line) const {  // returns the first step of that command or, if it has none, of a later one
        return uint32_t(std::ranges::lower_bound(lines, line) - lines.begin());
    }
};

using CommonScripts = std::vector<std::shared_ptr<const Script>>;  // all common events, indexed by number

// An error in a command list: the index of the command and a description of the problem.
struct ScriptError {
    int line = 0;
    std::string what;
};

std::shared_ptr<const Script> Compile(const Game& game, CommandList commands, int commonEvent,
                                      std::vector<ScriptError>* errors = nullptr);

}  // namespace varn
