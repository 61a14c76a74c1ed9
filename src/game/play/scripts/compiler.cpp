// Compiles a command list into a Script in two passes: the first finds the blocks and the second emits the steps. Jumps
// are emitted with command indices as their targets, which are resolved to steps at the end.
#include <optional>
#include <span>

#include "game/data/variable_ids.h"
#include "game/play/scripts/arithmetic.h"
#include "game/play/scripts/command_table.h"
#include "game/play/scripts/script.h"
#include "game/play/scripts/script_text.h"
#include "game/play/scripts/scripts.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {
namespace {

bool OpensBlock(Code code) {
    return code == Code::Loop || (code >= Code::If && code <= Code::SwitchText) || code == Code::Choices;
}
bool IsBlockMarker(Code code) { return code >= Code::Case && code <= Code::End; }

// Returns whether anything runs before the first marker of a block. Those commands are its case 0.
bool HasUnmarkedCase(std::span<const EventCommand> body) {
    const auto runs = [](Code code) { return code != Code::Blank && code != Code::Note && code != Code::Label; };
    const auto first = std::ranges::find_if(body, runs, &EventCommand::Code);
    return first != body.end() && !IsBlockMarker(first->Code());
}

// The opcodes for each comparison and for its negation.
constexpr struct {
    Opcode holds, negated;
} Comparisons[] = {
    // indexed by Compare
    {Opcode::IfEqual, Opcode::IfNotEqual},      {Opcode::IfNotEqual, Opcode::IfEqual},
    {Opcode::IfLess, Opcode::IfGreaterOrEqual}, {Opcode::IfLessOrEqual, Opcode::IfGreater},
    {Opcode::IfGreater, Opcode::IfLessOrEqual}, {Opcode::IfGreaterOrEqual, Opcode::IfLess},
    {Opcode::IfAllBits, Opcode::IfNotAllBits},  {Opcode::IfNoBits, Opcode::IfAnyBit},
};

// The most common operators have dedicated opcodes, both for updating a variable (`assigned`) and for combining two
// operands (`calculated`). Opcode::Calculate handles all other cases.
constexpr struct {
    Operator op;
    Opcode assigned, calculated;
} Arithmetic[] = {
    {Operator::Assign, Opcode::Set, Opcode::Calculate},
    {Operator::Add, Opcode::Add, Opcode::SetSum},
    {Operator::Subtract, Opcode::Subtract, Opcode::SetDifference},
    {Operator::Multiply, Opcode::Multiply, Opcode::SetProduct},
    {Operator::Divide, Opcode::Calculate, Opcode::SetQuotient},
    {Operator::Remainder, Opcode::Calculate, Opcode::SetRemainder},
};

struct Block {
    int opener = 0;
    bool loop = false;
    // Each case's number and the line of its marker, or of the opener if it has none. The first match wins.
    std::vector<std::pair<int, int>> cases;
    int elseLine = -1;  // -1 if there is no Else marker
    int end = 0;
    int parent = -1;  // the enclosing block; -1 if there is none

    int CaseStart(int number) const {
        const auto found = std::ranges::find(cases, number, &std::pair<int, int>::first);
        if (found != cases.end()) return found->second + 1;
        return number == 0 ? opener + 1 : end + 1;
    }
    int ElseStart() const { return elseLine < 0 ? end + 1 : elseLine + 1; }
};

class Compiler {
public:
    Compiler(const Game& game, CommandList list, int commonEvent, std::vector<ScriptError>* errors)
        : game(game), store(game.state.variables), errors(errors) {
        script->commands = std::move(list);
        script->commonEvent = commonEvent;
        script->layoutVersion = store.layoutVersion;
        if (script->commands) commands = *script->commands;
    }

    std::shared_ptr<const Script> Run() {
        FindBlocks();
        for (line = 0; line < int(lineBlock.size()); ++line) CompileLine();
        line = int(lineBlock.size());
        Emit({Opcode::End});
        ResolveJumps();
        return std::move(script);
    }

private:
    const Game& game;
    const VariableStore& store;
    std::vector<ScriptError>* errors;
    std::shared_ptr<Script> script = std::make_shared<Script>();
    std::span<const EventCommand> commands;
    std::vector<Block> blocks;
    static constexpr int Ignored = -2;
    std::vector<int> lineBlock;  // for each line, the block that it opens, divides or ends, or else the enclosing block
    int line = 0;                // the line being compiled
    size_t usedScratchSlots = 0;  // by this line

    struct LoopBody {
        int opener;
        size_t start;  // its first step
        Operand counter;
    };
    std::vector<LoopBody> loops;  // the loops emitted so far

    void AddError(std::string what) {
        if (errors) errors->push_back({line, std::move(what)});
    }

    // A block without an End is closed after the last command, innermost first. Each adds a line to `lineBlock`.
    void FindBlocks() {
        std::array<int, EventCommand::MaxIndent + 1> open;  // the open block at each indent level
        open.fill(-1);
        int innermost = -1;
        for (line = 0; line < int(commands.size()); ++line) {
            const EventCommand& command = commands[size_t(line)];
            const Code code = command.Code();
            const bool opens = OpensBlock(code), isMarker = IsBlockMarker(code);
            if ((opens || isMarker) && command.indent > EventCommand::MaxIndent) {
                AddError(std::to_string(int(code)));
                lineBlock.push_back(Ignored);
                continue;
            }
            if (opens) {
                blocks.push_back({.opener = line, .loop = code == Code::Loop, .end = -1, .parent = innermost});
                if (HasUnmarkedCase(commands.subspan(size_t(line) + 1))) blocks.back().cases.emplace_back(0, line);
                innermost = open[command.indent] = int(blocks.size()) - 1;
                lineBlock.push_back(innermost);
            } else if (isMarker) {
                const int block = open[command.indent];
                lineBlock.push_back(block < 0 ? Ignored : block);
                if (block < 0) {
                    AddError(std::to_string(int(code)));
                    continue;
                }
                if (code == Code::Case) blocks[size_t(block)].cases.emplace_back(command.Arg(1), line);
                if (code == Code::Else && blocks[size_t(block)].elseLine < 0) blocks[size_t(block)].elseLine = line;
                if (code == Code::End) {
                    blocks[size_t(block)].end = line;
                    open[command.indent] = -1;
                    innermost = blocks[size_t(block)].parent;
                }
            } else {
                lineBlock.push_back(innermost);
            }
        }
        for (const Block& block : blocks) {
            if (block.end >= 0) continue;
            line = block.opener;
            AddError(Localize("%s has no matching End", FindCommand(commands[size_t(line)].Code())->name));
        }
        for (int block = int(blocks.size()) - 1; block >= 0; --block) {
            if (blocks[size_t(block)].end >= 0) continue;
            blocks[size_t(block)].end = int(lineBlock.size());
            lineBlock.push_back(block);
        }
    }

    Step& Emit(Step step) {
        script->lines.push_back(line);
        script->steps.push_back(step);
        return script->steps.back();
    }

    Operand Constant(int value) {
        const auto found = std::ranges::find(script->constants, value);
        const size_t index = size_t(found - script->constants.begin());
        if (found == script->constants.end()) script->constants.push_back(value);
        return Operand(AddressSpace::Constant, index);
    }

    // Self variables are compared without their owner, since a watched one may belong to any running event.
    bool IsWatched(const VariableAddress& address) const {
        const auto withoutOwner = [](VariableAddress self) {
            if (self.kind == VariableAddress::EventSelf) self = {VariableAddress::OwnEventSelf, 0, self.index};
            if (self.kind == VariableAddress::CommonSelf) self = {VariableAddress::OwnCommonSelf, 0, self.index};
            return self;
        };
        return std::ranges::any_of(game.now.scripts->watchedVariables, [&](VariableId watched) {
            return withoutOwner(DecodeVariableId(watched)) == withoutOwner(address);
        });
    }

    // Returns an operand for an integer variable if steps can access it directly. Watched variables are excluded,
    // because every write to them must be logged.
    std::optional<Operand> DirectOperand(VariableId id) const {
        VariableAddress address = DecodeVariableId(id);
        if (IsWatched(address)) return {};
        if (address.kind == VariableAddress::OwnCommonSelf && script->commonEvent >= 0)
            address = {VariableAddress::CommonSelf, script->commonEvent, address.index};
        const size_t index = size_t(address.index);
        switch (address.kind) {
            case VariableAddress::Variable:
                if (address.index >= store.SetSize(address.owner)) return {};
                return Operand(AddressSpace::Store, size_t(store.setStart[size_t(address.owner)]) + index);
            case VariableAddress::CommonSelf:
                if (address.owner >= store.CountCommonEvents()) return {};
                return Operand(AddressSpace::Store, store.CommonStart(address.owner) + index);
            case VariableAddress::OwnEventSelf:
                if (script->commonEvent >= 0) return {};  // the caller might not be a map event
                return Operand(AddressSpace::Event, index);
            default: return {};
        }
    }

    std::optional<Operand> DirectValue(int value) { return value < FirstId ? Constant(value) : DirectOperand(value); }

    Operand Value(int value) {
        if (const auto operand = DirectValue(value)) return *operand;
        const Operand operand = AllocateScratch();
        Emit({.opcode = Opcode::Load, .target = uint32_t(value), .to = operand});
        return operand;
    }

    Operand AllocateScratch() {
        script->scratchSlots = std::max(script->scratchSlots, usedScratchSlots + 1);
        return Operand(AddressSpace::Scratch, usedScratchSlots++);
    }

    Operand Text(std::string_view text) {
        script->texts.push_back(ParseText(text));
        return Operand(AddressSpace::Constant, script->texts.size() - 1);
    }

    int Int(const EventCommand& command, size_t i) const {
        if (i + 1 < command.args.size()) return command.args[i + 1];
        return FindCommand(command.Code())->intParameters[i].fallback;
    }

    void CompileLine() {
        usedScratchSlots = 0;
        const int block = lineBlock[size_t(line)];
        if (block == Ignored) return;
        if (line >= int(commands.size())) return CompileEnd(blocks[size_t(block)]);
        const EventCommand& command = commands[size_t(line)];
        switch (command.Code()) {
            case Code::Blank:
            case Code::Note: return;
            case Code::Label: script->labels.emplace(command.Text(0), line + 1); return;
            case Code::Jump: return CompileJump(command);
            case Code::Loop: return CompileLoop(command, blocks[size_t(block)]);
            case Code::Break:
            case Code::Continue: return CompileBreakOrContinue(command, block);
            case Code::Return: return CompileReturn(command);
            case Code::If: return CompileIf(command, blocks[size_t(block)]);
            case Code::IfText: return CompileIfText(command, blocks[size_t(block)]);
            case Code::Switch: return CompileSwitch(command, blocks[size_t(block)]);
            case Code::SwitchText: return CompileSwitchText(command, blocks[size_t(block)]);
            case Code::Case:
            case Code::Else: Emit({.opcode = Opcode::Jump, .target = uint32_t(blocks[size_t(block)].end + 1)}); return;
            case Code::End: return CompileEnd(blocks[size_t(block)]);
            case Code::Call: return CompileCall(command);
            case Code::Set: return CompileSet(command);
            case Code::SetText: return CompileSetText(command);
            case Code::Choices: return CompileChoices(blocks[size_t(block)]);
            default:
                if (FindCommand(command.Code()))
                    EmitCommand();
                else
                    AddError(std::to_string(int(command.Code())));
        }
    }

    Step& EmitCommand() { return Emit({.opcode = Opcode::Command, .extra = uint16_t(commands[size_t(line)].Code())}); }

    void CompileJump(const EventCommand& command) {
        const std::string_view name = command.Text(0);
        if (name.find('\\') != name.npos) return void(EmitCommand());
        for (size_t i = 0; i < commands.size(); ++i)
            if (commands[i].Code() == Code::Label && commands[i].Text(0) == name)
                return void(Emit({.opcode = Opcode::Jump, .target = uint32_t(i + 1)}));
        EmitCommand();  // the handler reports the missing label
    }

    // The counter can be any integer variable. Without a direct operand, it is stored at the start of each iteration.
    void CompileLoop(const EventCommand& command, const Block& block) {
        const Operand count = Value(Int(command, 0));
        script->loopLevels = std::max(script->loopLevels, size_t(command.indent) + 1);
        const VariableId counter = Int(command, 1);
        const auto operand = DirectOperand(counter);
        const Operand to = operand ? *operand : AllocateScratch();
        Emit(
            {.opcode = Opcode::Loop, .extra = command.indent, .target = uint32_t(block.end + 1), .to = to, .a = count});
        if (!operand && counter) Emit({.opcode = Opcode::Store, .target = uint32_t(counter), .a = to});
        loops.push_back({block.opener, script->steps.size() - (!operand && counter), to});
    }

    void CompileEnd(const Block& block) {
        if (!block.loop) return;
        const LoopBody& body = *std::ranges::find(loops, block.opener, &LoopBody::opener);
        Emit({.opcode = Opcode::NextIteration,
              .extra = commands[size_t(block.opener)].indent,
              .target = uint32_t(body.start),
              .to = body.counter});
    }

    void CompileBreakOrContinue(const EventCommand& command, int block) {
        int levels = std::max(1, Int(command, 0));
        for (; block >= 0; block = blocks[size_t(block)].parent)
            if (blocks[size_t(block)].loop && --levels == 0) break;
        if (block < 0) return AddError(std::string(FindCommand(command.Code())->name));
        const int end = blocks[size_t(block)].end;
        Emit({.opcode = Opcode::Jump, .target = uint32_t(command.Code() == Code::Break ? end + 1 : end)});
    }

    void CompileReturn(const EventCommand& command) {
        const auto number = DirectValue(Int(command, 0));
        if (!number || !command.Text(0).empty()) return void(EmitCommand());
        Emit({.opcode = Opcode::Return, .a = *number});
    }

    // Multiple conditions become a chain of steps. To jump when a condition holds, a step tests its negation.
    void CompileIf(const EventCommand& command, const Block& block) {
        const int mode = Int(command, 0);
        const int conditions = std::max(1, (int(command.args.size()) - 2 + 2) / 3);
        struct Condition {
            Operand left, right;
            int compare;
        };
        std::vector<Condition> list;
        for (int i = 0; i < conditions; ++i) {
            const Operand left = Value(Int(command, size_t(i) * 3 + 1));
            const int compare = std::clamp(Int(command, size_t(i) * 3 + 2), 0, 7);
            list.push_back({left, Value(Int(command, size_t(i) * 3 + 3)), compare});
        }
        CompileConditions(mode, conditions, block, [&](int i, bool negated, int target) {
            const Condition& condition = list[size_t(i)];
            const auto& steps = Comparisons[condition.compare];
            Emit({.opcode = negated ? steps.negated : steps.holds,
                  .target = uint32_t(target),
                  .a = condition.left,
                  .b = condition.right});
        });
    }

    void CompileIfText(const EventCommand& command, const Block& block) {
        const int mode = Int(command, 0);
        const int conditions = std::max(1, (int(command.texts.size()) + 1) / 2);
        CompileConditions(mode, conditions, block, [&](int i, bool negated, int target) {
            const Operand left = Text(command.Text(size_t(i) * 2)), right = Text(command.Text(size_t(i) * 2 + 1));
            Emit({.opcode = negated ? Opcode::IfNotText : Opcode::IfText,
                  .mode = uint8_t(Int(command, size_t(i) + 1)),
                  .target = uint32_t(target),
                  .a = left,
                  .b = right});
        });
    }

    // `emitTest(condition, negated, target)` must add a step that jumps to `target` if its test fails.
    template <class EmitTest>
    void CompileConditions(int mode, int count, const Block& block, EmitTest emitTest) {
        enum Mode { FirstThatHolds, All, Any };
        for (int i = 0; i < count; ++i) {
            const bool last = i == count - 1;
            if (mode == All || (last && (mode == Any || count == 1)))
                emitTest(i, false, block.ElseStart());
            else
                emitTest(i, true, block.CaseStart(mode == Any ? 0 : i));
        }
        const int continueAt = mode == FirstThatHolds && count > 1 ? block.ElseStart() : block.CaseStart(0);
        if (continueAt != line + 1) Emit({.opcode = Opcode::Jump, .target = uint32_t(continueAt)});
    }

    template <class Key, class GetKey>
    uint32_t AddCases(std::vector<Cases<Key>>& tables, const Block& block, int count, GetKey key) {
        Cases<Key>& table = tables.emplace_back();
        for (int i = 0; i < count; ++i) table.targets.emplace_back(key(i), uint32_t(block.CaseStart(i)));
        // The sort is stable so that the first of several equal keys wins.
        std::ranges::stable_sort(table.targets, {}, &std::pair<Key, uint32_t>::first);
        table.fallback = uint32_t(block.ElseStart());
        return uint32_t(tables.size()) - 1;
    }

    void CompileSwitch(const EventCommand& command, const Block& block) {
        const Operand value = Value(Int(command, 0));
        const uint32_t table = AddCases(script->cases, block, int(command.args.size()) - 2,
                                        [&](int i) { return command.Arg(size_t(i) + 2); });
        Emit({.opcode = Opcode::Switch, .target = table, .a = value});
    }

    void CompileSwitchText(const EventCommand& command, const Block& block) {
        const Operand value = Text(command.Text(0));
        const uint32_t table = AddCases(script->textCases, block, int(command.texts.size()) - 1,
                                        [&](int i) { return std::string(command.Text(size_t(i) + 1)); });
        Emit({.opcode = Opcode::SwitchText, .target = table, .a = value});
    }

    void CompileChoices(const Block& block) {
        Cases<int>& table = script->cases.emplace_back();
        table.targets.emplace_back(0, uint32_t(block.CaseStart(0)));
        for (const auto& [number, marker] : block.cases)
            if (number) table.targets.emplace_back(number, uint32_t(marker + 1));
        std::ranges::stable_sort(table.targets, {}, &std::pair<int, uint32_t>::first);
        table.fallback = uint32_t(block.ElseStart());
        EmitCommand().target = uint32_t(script->cases.size()) - 1;
    }

    void CompileCall(const EventCommand& command) {
        const int event = Int(command, 0);
        const bool known = event >= 0 && event < int(game.data.commonEvents.size());
        ScriptCall call{event, known ? store.CommonStart(event) : 0, Int(command, 1), {}};
        for (size_t i = 2; i + 1 < command.args.size() && i < 7; ++i)
            if (const auto number = DirectValue(command.args[i + 1])) call.numbers.push_back(*number);
        const bool allDirect = call.numbers.size() + 3 == std::clamp<size_t>(command.args.size(), 3, 8);
        const bool texts = command.texts.size() > 1 || !command.Text(0).empty();
        const bool watched = !game.now.scripts->watchedVariables.empty();
        if (!known || !allDirect || texts || watched || ReadsWhatItWrites(call)) return void(EmitCommand());
        script->calls.push_back(std::move(call));
        Emit({.opcode = Opcode::Call, .target = uint32_t(script->calls.size()) - 1});
    }

    // A recursive event may pass its own self variables in a different order, overwriting one before it is read.
    bool ReadsWhatItWrites(const ScriptCall& call) const {
        for (size_t i = 0; i < call.numbers.size(); ++i) {
            const Operand number = call.numbers[i];
            if (number.space == AddressSpace::Store && number.index >= call.self && number.index < call.self + i)
                return true;
        }
        return false;
    }

    void CompileSet(const EventCommand& command) {
        const int assign = Int(command, 2), calculate = Int(command, 3), flags = Int(command, 5);
        const auto to = DirectOperand(Int(command, 0));
        const bool indirect = flags & (ToHoldsId | AHoldsId | BHoldsId);
        const auto operand = [&](size_t i, int literalFlag) {
            return flags & literalFlag ? Constant(Int(command, i)) : DirectValue(Int(command, i));
        };
        const auto a = operand(1, LiteralA), b = calculate ? operand(4, LiteralB) : Constant(0);
        if (!to || indirect || !a || !b || !IsOperator(assign) || !IsOperator(calculate)) return void(EmitCommand());
        if (DividesInTestPlay(assign, calculate)) return void(EmitCommand());  // the handler reports division by zero
        const bool wraps = flags & Wraps;
        Opcode step = Opcode::Calculate;
        if (!wraps)
            for (const auto& row : Arithmetic) {
                if (assign == int(Operator::Assign) && calculate == int(row.op)) step = row.calculated;
                if (calculate == int(Operator::Assign) && assign == int(row.op)) step = row.assigned;
            }
        Emit({.opcode = step,
              .mode = uint8_t(assign),
              .extra = uint16_t(calculate),
              .target = wraps,
              .to = *to,
              .a = *a,
              .b = *b});
    }

    static bool IsOperator(int number) { return number >= 0 && number < int(Operator::Count); }
    bool DividesInTestPlay(int assign, int calculate) const {
        const auto divides = [](int op) { return DividesByZero(Operator(op), 0); };
        return game.run.start.testPlay && (divides(assign) || divides(calculate));
    }

    void CompileSetText(const EventCommand& command) {
        const VariableAddress address = DecodeVariableId(Int(command, 0));
        if (address.kind != VariableAddress::Text || IsWatched(address)) return void(EmitCommand());
        const Operand text = Text(command.Text(0));
        Emit({.opcode = Opcode::SetText,
              .mode = uint8_t(Int(command, 1)),
              .target = uint32_t(address.index),
              .b = text});
    }

    void ResolveJumps() {
        const auto resolve = [this](uint32_t& target) { target = script->StepOf(int(target)); };
        for (Step& step : script->steps) {
            const bool isIf = step.opcode >= Opcode::IfEqual && step.opcode <= Opcode::IfNotText;
            const bool jumps = isIf || step.opcode == Opcode::Jump || step.opcode == Opcode::Loop;
            if (jumps) resolve(step.target);
            if (jumps || step.opcode == Opcode::NextIteration)
                step.target = (step.target - uint32_t(&step - script->steps.data())) * uint32_t(sizeof(Step));
        }
        const auto resolveAll = [&](auto& tables) {
            for (auto& table : tables) {
                for (auto& [key, target] : table.targets) resolve(target);
                resolve(table.fallback);
            }
        };
        resolveAll(script->cases);
        resolveAll(script->textCases);
        for (auto& [name, target] : script->labels) resolve(target);
    }
};

}  // namespace

std::shared_ptr<const Script> Compile(const Game& game, CommandList commands, int commonEvent,
                                      std::vector<ScriptError>* errors) {
    return Compiler(game, std::move(commands), commonEvent, errors).Run();
}

// These commands are compiled entirely into steps and need no handler.
constinit const CommandInfo CompiledRows[] = {
    {Code::Blank, "Blank", "", "", '-', nullptr},
    {Code::Note, "Note", "", "then C note", '-', nullptr},
    {Code::Label, "Label", "", "C name", '-', nullptr},
    {Code::Loop, "Loop", "v count=-1, d counter=0", "", '-', nullptr},
    {Code::Break, "Break", "n levels=1", "", '-', nullptr},
    {Code::Continue, "Continue", "n levels=1", "", '-', nullptr},
    {Code::If, "If", "n mode=0, then v left, n comparison, v right", "", '-', nullptr},
    {Code::IfText, "IfText", "n mode=0, then n comparison", "then T left, T right", '-', nullptr},
    {Code::Switch, "Switch", "v value, then n constant", "", '-', nullptr},
    {Code::SwitchText, "SwitchText", "", "T value, then C constant", '-', nullptr},
    {Code::Case, "Case", "n number", "", '-', nullptr},
    {Code::Else, "Else", "", "", '-', nullptr},
    {Code::End, "End", "", "", '-', nullptr},
};
constinit const std::span<const CommandInfo> CompiledCommands = CompiledRows;

}  // namespace varn
