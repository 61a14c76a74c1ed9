#include "game/data/limits.h"
#include "game/play/commands/values.h"
#include "game/play/scripts/arithmetic.h"
#include "game/play/scripts/command_run.h"

namespace varn {

static void Set(CommandRun& run) {
    Game& game = run.game;
    const Variables variables(game);
    const int assign = run.Int(2), calculate = run.Int(3), flags = run.Int(5);
    VariableId to = run.Int(0);
    if (flags & ToHoldsId) to = variables.Number(to);

    const auto operand = [&](size_t i, int holdsIdFlag, int literalFlag, TextWith<int> report) {
        if (flags & literalFlag) return i < run.IntCount() ? run.command.args[i + 1] : 0;
        const int value = run.Int(i);
        if (!(flags & holdsIdFlag)) return value;
        if (value < FirstId) Report(game, report, value);
        return variables.Number(value);
    };
    int value = operand(1, AHoldsId, LiteralA,
                        "Variable ERROR: Operand 1 attempted to read from an ID of 999999 or lower > %d");
    if (calculate) {
        const int b = operand(4, BHoldsId, LiteralB,
                              "Variable ERROR: Operand 2 attempted to read from an ID of 999999 or lower > %d");
        value = ApplyOperator(game, calculate, value, b, flags & Wraps);
    }

    if (to < FirstId) {
        Report(game, "Variable ERROR D: Attempted to write to an ID of 999999 or lower > %d", to);
    } else if (!variables.HoldsText(to)) {
        AssignNumber(game, to, assign, value, flags & Wraps);
    } else if (assign == 0 && calculate == 0) {
        variables.Put(to, std::to_string(value));
    } else {
        ReportLines(game, Localize("ERROR: [Variable] Attempted to store a number, but the destination holds a string"),
                    Localize("To store it as a string, use only the first operand of the right-hand side."));
    }
}

static void Fill(CommandRun& run) {
    const auto [first, count, start, assign, step] = run.Ints<5>();
    ForRange(run.game, count, [&, value = start](int i) mutable {
        AssignNumber(run.game, VariableAt(first, i), assign, value);
        value = Saturate(int64_t{value} + step);
    });
}

// The ranges can overlap, so copy in the direction that reads each source before it is overwritten.
static void CopyRange(CommandRun& run) {
    const auto [first, count, from] = run.Ints<3>();
    const Variables variables(run.game);
    ForRange(run.game, count, [&](int i) {
        if (from < first) i = count - 1 - i;
        const VariableId source = VariableAt(from, i), target = VariableAt(first, i);
        if (variables.HoldsText(source))
            StoreText(run.game, target, variables.Text(source));
        else if (variables.HoldsText(target))
            StoreText(run.game, target, std::to_string(variables.Number(source)));
        else
            variables.Put(target, variables.Number(source));
    });
}

static void SetSelf(CommandRun& run) {
    const auto [map, event, number, value, assign] = run.Ints<5>();
    Game& game = run.game;
    const bool mapExists = map < 0 || map == game.state.map.id || map < game.now.system[sys::Maps].Count();
    if (!mapExists || event < 0 || event > MapEvent::MaxId || number < 0 || number >= EventSelfNumbers) {
        Report(game, "Storage loc %d  Substitute  %d  Variable Process error, unable to replace",
               Saturate(EventSelfIds + int64_t{event} * EventSelfNumbers + number), value);
        return;
    }
    const Variables ofMap = Variables(game).OfMap(map);
    const VariableId id = EventSelfId(event, number);
    ofMap.Put(id, ApplyOperator(game, assign, assign ? ofMap.Number(id) : 0, value));
}

constinit const CommandInfo NumberRows[] = {
    {Code::Set, "Set", "d to, v a=0, n assign=0, n calculate=0, v b=0, n flags=0", "", '-', Set},
    {Code::Fill, "Fill", "d first, v count, v value=0, n assign=0, v step=0", "", '-', Fill},
    {Code::CopyRange, "CopyRange", "d first, v count, n from", "", '-', CopyRange},
    {Code::SetSelf, "SetSelf", "v map=-1, v event, v number, v value, n assign=0", "", '-', SetSelf},
};
constinit const std::span<const CommandInfo> NumberCommands = NumberRows;

}  // namespace varn
