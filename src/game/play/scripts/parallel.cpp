#include "game/play/scripts/parallel.h"

#include "game/play/scripts/scripts.h"
#include "game/play/scripts/variables.h"
#include "game/state/game.h"

namespace varn {

void ParallelCommonEvent::RefreshStart(Game& game) {
    const auto& events = game.data.commonEvents;
    if (size_t(commonEvent) >= events.size()) return Stop(game);
    const StartCondition& start = events[size_t(commonEvent)].start;
    if (start.GetCommonEventTrigger() != StartCondition::ParallelAlways && !CheckEventPageConditions(game, start, -1))
        return Stop(game);
    if (!interpreter) interpreter.emplace();
}

void ParallelCommonEvent::Stop(Game& game) {
    if (interpreter) interpreter->Clear(game);
    interpreter.reset();
}

void ParallelCommonEvent::RunFrame(Game& game) {
    if (!interpreter) return;
    if (!interpreter->Running())
        interpreter->Start(game, game.data.commonEvents[size_t(commonEvent)].commands, game.state.map.id, -1,
                           commonEvent);
    interpreter->RunFrame(game);
}

void CollectParallelEvents(Game& game) {
    auto& parallel = game.now.scripts->parallel;
    for (ParallelCommonEvent& event : parallel) event.Stop(game);
    parallel.clear();
    const auto& events = game.data.commonEvents;
    for (size_t id = 0; id < events.size(); ++id) {
        const int kind = events[id].start.GetCommonEventTrigger();
        if (kind == StartCondition::ParallelWhile || kind == StartCondition::ParallelAlways)
            parallel.emplace_back(int(id)).RefreshStart(game);
    }
}

bool CheckEventPageConditions(Game& game, const StartCondition& start, int event) {
    const Variables variables(game);
    return ConditionsHold(start, event, [&](int id) { return variables.Number(id); });
}

bool NeedsPolling(const StartCondition& start) {
    const auto changes = [](VariableId id) {
        switch (DecodeVariableId(id).kind) {
            case VariableAddress::Random:
            case VariableAddress::SystemVariable:
            case VariableAddress::SystemText:
            case VariableAddress::Field:
            case VariableAddress::Image: return true;
            default: return false;
        }
    };
    return std::ranges::any_of(start.conditions, [&](const Condition& condition) {
        return changes(condition.variable) || changes(condition.value);
    });
}

}  // namespace varn
