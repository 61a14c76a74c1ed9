// How the main interpreter finds its next script. It checks the automatic common events and the map events in
// round-robin order, so that none can starve the others.
#include <algorithm>
#include <utility>

#include "game/play/map/people.h"
#include "game/play/scripts/interpreter.h"
#include "game/play/scripts/parallel.h"
#include "game/play/scripts/scripts.h"
#include "game/state/game.h"

namespace varn {

int Interpreter::CountCandidates(const Game& game) const {
    return int(game.now.scripts->automatic.size() + game.state.people->events.size());
}

bool Interpreter::StartNext(Game& game, int& candidatesLeft) {
    const auto startCommon = [&](int id) {
        Start(game, game.data.commonEvents[size_t(id)].commands, game.state.map.id, -1, id);
    };
    auto& reserved = game.now.scripts->reserved;
    auto& started = game.now.scripts->reservedStarted;
    if (!reserved.empty() && std::ranges::find(started, reserved.front().commonEvent) == started.end()) {
        const CallArguments arguments = std::move(reserved.front());
        reserved.pop_front();
        started.push_back(arguments.commonEvent);
        startCommon(arguments.commonEvent);
        arguments.Store(game);
        return true;
    }
    const auto& automatic = game.now.scripts->automatic;
    auto& events = game.state.people->events;
    while (candidatesLeft > 0 && automatic.size() + events.size() > 0) {
        --candidatesLeft;
        lastChecked = (lastChecked + 1) % int(automatic.size() + events.size());
        const size_t next = size_t(lastChecked);
        if (next >= automatic.size()) {
            if (StartEvent(game, events[next - automatic.size()])) return true;
        } else if (CheckEventPageConditions(game, game.data.commonEvents[size_t(automatic[next])].start, -1)) {
            startCommon(automatic[next]);
            return true;
        }
    }
    return false;
}

// An event that the hero touches or talks to turns to face the hero, and turns back when its script ends.
bool Interpreter::StartEvent(Game& game, Event& event) {
    if (!event.startRequested) return false;
    if (game.state.people->refreshRequested) event.Refresh(game);  // an earlier script may have changed its page
    if (!event.startRequested) return false;
    const bool byHero = event.trigger != StartCondition::Auto;
    if (byHero) event.startRequested = false;
    Start(game, event.commands, game.state.map.id, event.id);
    startedEvent = event.id;
    if (byHero) {
        event.facingBefore = event.direction;
        event.TurnTowardHero(game);
        event.turnedAtStart = true;
    }
    return true;
}

void Interpreter::EndEvent(Game& game) {
    Event* event = game.state.people->FindEvent(std::exchange(startedEvent, -1));
    if (!event || !event->turnedAtStart) return;
    event->turnedAtStart = false;
    const int before = std::exchange(event->facingBefore, 0);
    if (before) event->Face(before);
}

}  // namespace varn
