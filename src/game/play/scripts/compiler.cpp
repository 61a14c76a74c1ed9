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
bool PartsBlock(Code code) { return code >= Code::Case && code <= Code::End; }

// Returns whether anything runs before the first marker of a block. Those commands are its case 0.
bool HasUnmarkedCase(std::span<const EventCommand> body) {
    const auto runs = [](Code code) { return code != Code::Blank && code != Code::Note && code != Code::Label; };
    const auto first = std::ranges::find_if(body, runs, &EventCommand::Code);
    return first != body.end() && !PartsBlock(first->Code());
}

// The opcodes for each comparison and for its negation.
constexpr struct {
    Opcode holds, opposite;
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
    Operator what;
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
    int fallback = -1;  // line of the Else marker; -1 if there is none
    int end = 0;
    int around = -1;  // the enclosing block

    int CaseStart(int number) const {
        const auto found = std::ranges::find(cases, number, &std::pair<int, int>::first);
        if (found != cases.end()) return found->second + 1;
        return number == 0 ? opener + 1 : end + 1;
    }
    int Otherwise() const { return fallback < 0 ? end + 1 : fallback + 1; }
};

class Compiler {
public:
    Compiler(const Game& game, CommandList list, int commonEvent, std::vector<ScriptError>* errors)
        : game(game), store(game.state.variables), errors(errors) {
        script->commands = std::move(list);
        script->commonEvent = commonEvent;
        script->layout = store.layout;
        if (script->commands) commands = *script->commands;
    }

    std::shared_ptr<const Script> Run() {
        FindBlocks();
        for (line = 0; line < int(lineBlock.size()); ++line) Write();
        line = int(lineBlock.size());
        Add({Opcode::End});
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
    size_t scratch = 0;          // number of scratch slots used by this line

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
        int inner = -1;
        for (line = 0; line < int(commands.size()); ++line) {
            const EventCommand& command = commands[size_t(line)];
            const Code code = command.Code();
            const bool opens = OpensBlock(code), parts = PartsBlock(code);
            if ((opens || parts) && command.indent > EventCommand::MaxIndent) {
                AddError(std::to_string(int(code)));
                lineBlock.push_back(Ignored);
                continue;
            }
            if (opens) {
                blocks.push_back({.opener = line, .loop = code == Code::Loop, .end = -1, .around = inner});
                if (HasUnmarkedCase(commands.subspan(size_t(line) + 1))) blocks.back().cases.emplace_back(0, line);
                inner = open[command.indent] = int(blocks.size()) - 1;
                lineBlock.push_back(inner);
            } else if (parts) {
                const int block = open[command.indent];
                lineBlock.push_back(block < 0 ? Ignored : block);
                if (block < 0) {
                    AddError(std::to_string(int(code)));
                    continue;
                }
                if (code == Code::Case) blocks[size_t(block)].cases.emplace_back(command.Arg(1), line);
                if (code == Code::Else && blocks[size_t(block)].fallback < 0) blocks[size_t(block)].fallback = line;
                if (code == Code::End) {
                    blocks[size_t(block)].end = line;
                    open[command.indent] = -1;
                    inner = blocks[size_t(block)].around;
                }
            } else {
                lineBlock.push_back(inner);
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

    Step& Add(Step step) {
        script->lines.push_back(line);
        script->steps.push_back(step);
        return script->steps.back();
    }

    Operand Constant(int value) {
        const auto found = std::ranges::find(script->constants, value);
        const size_t index = size_t(found - script->constants.begin());
        if (found == script->constants.end()) script->constants.push_back(value);
        return Operand(Space::Constant, index);
    }

    // Self variables are compared without their owner, since a watched one may belong to any running event.
    bool IsWatched(const VariableAddress& address) const {
        const auto ofAnyone = [](VariableAddress self) {
            if (self.kind == VariableAddress::EventSelf) self = {VariableAddress::OwnEventSelf, 0, self.index};
            if (self.kind == VariableAddress::CommonSelf) self = {VariableAddress::OwnCommonSelf, 0, self.index};
            return self;
        };
        return std::ranges::any_of(game.now.scripts->watchedVariables, [&](VariableId watched) {
            return ofAnyone(DecodeVariableId(watched)) == ofAnyone(address);
        });
    }

    // Returns an operand for an integer variable if steps can access it directly. Watched variables are excluded,
    // because every write to them must be logged.
    std::optional<Operand> Reach(VariableId id) const {
        VariableAddress address = DecodeVariableId(id);
        if (IsWatched(address)) return {};
        if (address.kind == VariableAddress::OwnCommonSelf && script->commonEvent >= 0)
            address = {VariableAddress::CommonSelf, script->commonEvent, address.index};
        const size_t index = size_t(address.index);
        switch (address.kind) {
            case VariableAddress::Variable:
                if (address.index >= store.SetSize(address.owner)) return {};
                return Operand(Space::Store, size_t(store.setStart[size_t(address.owner)]) + index);
            case VariableAddress::CommonSelf:
                if (address.owner >= store.CommonEvents()) return {};
                return Operand(Space::Store, store.CommonStart(address.owner) + index);
            case VariableAddress::OwnEventSelf:
                if (script->commonEvent >= 0) return {};  // the caller might not be a map event
                return Operand(Space::Event, index);
            default: return {};
        }
    }

    std::optional<Operand> ReachValue(int value) { return value < FirstId ? Constant(value) : Reach(value); }

    Operand Value(int value) {
        if (const auto operand = ReachValue(value)) return *operand;
        const Operand operand = AllocateScratch();
        Add({.opcode = Opcode::Load, .target = uint32_t(value), .to = operand});
        return operand;
    }

    Operand AllocateScratch() {
        script->scratch = std::max(script->scratch, scratch + 1);
        return Operand(Space::Scratch, scratch++);
    }

    Operand Text(std::string_view text) {
        script->texts.push_back(ParseText(text));
        return Operand(Space::Constant, script->texts.size() - 1);
    }

    int Int(const EventCommand& command, size_t i) const {
        if (i + 1 < command.args.size()) return command.args[i + 1];
        return FindCommand(command.Code())->intParameters[i].fallback;
    }

    void Write() {
        scratch = 0;
        const int block = lineBlock[size_t(line)];
        if (block == Ignored) return;
        if (line >= int(commands.size())) return WriteEnd(blocks[size_t(block)]);
        const EventCommand& command = commands[size_t(line)];
        switch (command.Code()) {
            case Code::Blank:
            case Code::Note: return;
            case Code::Label: script->labels.emplace(command.Text(0), line + 1); return;
            case Code::Jump: return WriteJump(command);
            case Code::Loop: return WriteLoop(command, blocks[size_t(block)]);
            case Code::Break:
            case Code::Continue: return WriteLeave(command, block);
            case Code::Return: return WriteReturn(command);
            case Code::If: return WriteIf(command, blocks[size_t(block)]);
            case Code::IfText: return WriteIfText(command, blocks[size_t(block)]);
            case Code::Switch: return WriteSwitch(command, blocks[size_t(block)]);
            case Code::SwitchText: return WriteSwitchText(command, blocks[size_t(block)]);
            case Code::Case:
            case Code::Else: Add({.opcode = Opcode::Jump, .target = uint32_t(blocks[size_t(block)].end + 1)}); return;
            case Code::End: return WriteEnd(blocks[size_t(block)]);
            case Code::Call: return WriteCall(command);
            case Code::Set: return WriteSet(command);
            case Code::SetText: return WriteSetText(command);
            case Code::Choices: return WriteChoices(blocks[size_t(block)]);
            default:
                if (FindCommand(command.Code()))
                    WriteCommand();
                else
                    AddError(std::to_string(int(command.Code())));
        }
    }

    Step& WriteCommand() { return Add({.opcode = Opcode::Command, .extra = uint16_t(commands[size_t(line)].Code())}); }

    void WriteJump(const EventCommand& command) {
        const std::string_view name = command.Text(0);
        if (name.find('\\') != name.npos) return void(WriteCommand());
        for (size_t i = 0; i < commands.size(); ++i)
            if (commands[i].Code() == Code::Label && commands[i].Text(0) == name)
                return void(Add({.opcode = Opcode::Jump, .target = uint32_t(i + 1)}));
        WriteCommand();  // the handler reports the missing label
    }

    // The counter can be any integer variable. Without a direct operand, it is stored at the start of each iteration.
    void WriteLoop(const EventCommand& command, const Block& block) {
        const Operand count = Value(Int(command, 0));
        script->loops = std::max(script->loops, size_t(command.indent) + 1);
        const VariableId counter = Int(command, 1);
        const auto operand = Reach(counter);
        const Operand to = operand ? *operand : AllocateScratch();
        Add({.opcode = Opcode::Loop, .extra = command.indent, .target = uint32_t(block.end + 1), .to = to, .a = count});
        if (!operand && counter) Add({.opcode = Opcode::Store, .target = uint32_t(counter), .a = to});
        loops.push_back({block.opener, script->steps.size() - (!operand && counter), to});
    }

    void WriteEnd(const Block& block) {
        if (!block.loop) return;
        const LoopBody& body = *std::ranges::find(loops, block.opener, &LoopBody::opener);
        Add({.opcode = Opcode::NextPass,
             .extra = commands[size_t(block.opener)].indent,
             .target = uint32_t(body.start),
             .to = body.counter});
    }

    void WriteLeave(const EventCommand& command, int block) {
        int levels = std::max(1, Int(command, 0));
        for (; block >= 0; block = blocks[size_t(block)].around)
            if (blocks[size_t(block)].loop && --levels == 0) break;
        if (block < 0) return AddError(std::string(FindCommand(command.Code())->name));
        const int end = blocks[size_t(block)].end;
        Add({.opcode = Opcode::Jump, .target = uint32_t(command.Code() == Code::Break ? end + 1 : end)});
    }

    void WriteReturn(const EventCommand& command) {
        const auto number = ReachValue(Int(command, 0));
        if (!number || !command.Text(0).empty()) return void(WriteCommand());
        Add({.opcode = Opcode::Return, .a = *number});
    }

    // Multiple conditions become a chain of steps. To jump when a condition holds, a step tests its negation.
    void WriteIf(const EventCommand& command, const Block& block) {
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
        WriteConditions(mode, conditions, block, [&](int i, bool opposite, int target) {
            const Condition& condition = list[size_t(i)];
            const auto& steps = Comparisons[condition.compare];
            Add({.opcode = opposite ? steps.opposite : steps.holds,
                 .target = uint32_t(target),
                 .a = condition.left,
                 .b = condition.right});
        });
    }

    void WriteIfText(const EventCommand& command, const Block& block) {
        const int mode = Int(command, 0);
        const int conditions = std::max(1, (int(command.texts.size()) + 1) / 2);
        WriteConditions(mode, conditions, block, [&](int i, bool opposite, int target) {
            const Operand left = Text(command.Text(size_t(i) * 2)), right = Text(command.Text(size_t(i) * 2 + 1));
            Add({.opcode = opposite ? Opcode::IfNotText : Opcode::IfText,
                 .how = uint8_t(Int(command, size_t(i) + 1)),
                 .target = uint32_t(target),
                 .a = left,
                 .b = right});
        });
    }

    // `write(condition, opposite, target)` must add a step that jumps to `target` if its test fails.
    template <class WriteOne>
    void WriteConditions(int mode, int count, const Block& block, WriteOne write) {
        enum Mode { FirstThatHolds, All, Any };
        for (int i = 0; i < count; ++i) {
            const bool last = i == count - 1;
            if (mode == All || (last && (mode == Any || count == 1)))
                write(i, false, block.Otherwise());
            else
                write(i, true, block.CaseStart(mode == Any ? 0 : i));
        }
        const int behind = mode == FirstThatHolds && count > 1 ? block.Otherwise() : block.CaseStart(0);
        if (behind != line + 1) Add({.opcode = Opcode::Jump, .target = uint32_t(behind)});
    }

    template <class Key, class GetKey>
    uint32_t AddCases(std::vector<Cases<Key>>& tables, const Block& block, int count, GetKey key) {
        Cases<Key>& table = tables.emplace_back();
        for (int i = 0; i < count; ++i) table.targets.emplace_back(key(i), uint32_t(block.CaseStart(i)));
        // The sort is stable so that the first of several equal keys wins.
        std::ranges::stable_sort(table.targets, {}, &std::pair<Key, uint32_t>::first);
        table.fallback = uint32_t(block.Otherwise());
        return uint32_t(tables.size()) - 1;
    }

    void WriteSwitch(const EventCommand& command, const Block& block) {
        const Operand value = Value(Int(command, 0));
        const uint32_t table = AddCases(script->cases, block, int(command.args.size()) - 2,
                                        [&](int i) { return command.Arg(size_t(i) + 2); });
        Add({.opcode = Opcode::Switch, .target = table, .a = value});
    }

    void WriteSwitchText(const EventCommand& command, const Block& block) {
        const Operand value = Text(command.Text(0));
        const uint32_t table = AddCases(script->textCases, block, int(command.texts.size()) - 1,
                                        [&](int i) { return std::string(command.Text(size_t(i) + 1)); });
        Add({.opcode = Opcode::SwitchText, .target = table, .a = value});
    }

    void WriteChoices(const Block& block) {
        Cases<int>& table = script->cases.emplace_back();
        table.targets.emplace_back(0, uint32_t(block.CaseStart(0)));
        for (const auto& [number, marker] : block.cases)
            if (number) table.targets.emplace_back(number, uint32_t(marker + 1));
        std::ranges::stable_sort(table.targets, {}, &std::pair<int, uint32_t>::first);
        table.fallback = uint32_t(block.Otherwise());
        WriteCommand().target = uint32_t(script->cases.size()) - 1;
    }

    void WriteCall(const EventCommand& command) {
        const int event = Int(command, 0);
        const bool known = event >= 0 && event < int(game.data.commonEvents.size());
        ScriptCall call{event, known ? store.CommonStart(event) : 0, Int(command, 1), {}};
        for (size_t i = 2; i + 1 < command.args.size() && i < 7; ++i)
            if (const auto number = ReachValue(command.args[i + 1])) call.numbers.push_back(*number);
        const bool reached = call.numbers.size() + 3 == std::clamp<size_t>(command.args.size(), 3, 8);
        const bool texts = command.texts.size() > 1 || !command.Text(0).empty();
        const bool watched = !game.now.scripts->watchedVariables.empty();
        if (!known || !reached || texts || watched || ReadsWhatItWrites(call)) return void(WriteCommand());
        script->calls.push_back(std::move(call));
        Add({.opcode = Opcode::Call, .target = uint32_t(script->calls.size()) - 1});
    }

    // A recursive event may pass its own self variables in a different order, overwriting one before it is read.
    bool ReadsWhatItWrites(const ScriptCall& call) const {
        for (size_t i = 0; i < call.numbers.size(); ++i) {
            const Operand number = call.numbers[i];
            if (number.space == Space::Store && number.index >= call.self && number.index < call.self + i) return true;
        }
        return false;
    }

    void WriteSet(const EventCommand& command) {
        const int assign = Int(command, 2), calculate = Int(command, 3), flags = Int(command, 5);
        const auto to = Reach(Int(command, 0));
        const bool indirect = flags & (ToHoldsId | AHoldsId | BHoldsId);
        const auto operand = [&](size_t i, int plainFlag) {
            return flags & plainFlag ? Constant(Int(command, i)) : ReachValue(Int(command, i));
        };
        const auto a = operand(1, LiteralA), b = calculate ? operand(4, LiteralB) : Constant(0);
        if (!to || indirect || !a || !b || !IsOperator(assign) || !IsOperator(calculate)) return void(WriteCommand());
        if (DividesInTestPlay(assign, calculate)) return void(WriteCommand());  // the handler reports division by zero
        const bool wraps = flags & Wraps;
        Opcode step = Opcode::Calculate;
        if (!wraps)
            for (const auto& row : Arithmetic) {
                if (assign == int(Operator::Assign) && calculate == int(row.what)) step = row.calculated;
                if (calculate == int(Operator::Assign) && assign == int(row.what)) step = row.assigned;
            }
        Add({.opcode = step,
             .how = uint8_t(assign),
             .extra = uint16_t(calculate),
             .target = wraps,
             .to = *to,
             .a = *a,
             .b = *b});
    }

    static bool IsOperator(int number) { return number >= 0 && number < int(Operator::Count); }
    bool DividesInTestPlay(int assign, int calculate) const {
        const auto divides = [](int what) { return DividesByZero(Operator(what), 0); };
        return game.run.start.testPlay && (divides(assign) || divides(calculate));
    }

    void WriteSetText(const EventCommand& command) {
        const VariableAddress address = DecodeVariableId(Int(command, 0));
        if (address.kind != VariableAddress::Text || IsWatched(address)) return void(WriteCommand());
        const Operand text = Text(command.Text(0));
        Add({.opcode = Opcode::SetText, .how = uint8_t(Int(command, 1)), .target = uint32_t(address.index), .b = text});
    }

    void ResolveJumps() {
        const auto resolve = [this](uint32_t& target) { target = script->StepOf(int(target)); };
        for (Step& step : script->steps) {
            const bool isIf = step.opcode >= Opcode::IfEqual && step.opcode <= Opcode::IfNotText;
            const bool jumps = isIf || step.opcode == Opcode::Jump || step.opcode == Opcode::Loop;
            if (jumps) resolve(step.target);
            if (jumps || step.opcode == Opcode::NextPass)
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
