// How the main interpreter finds its next script. A cursor walks round the events that may start by themselves, so that
// none keeps the others out.
#include "game.h"
#include "interpreter/character_fields.h"
#include "interpreter/event_interpreter.h"
#include "interpreter/parallel_common_event.h"

namespace varn {

int Game_EventInterpreter::CountStarts(const Game& game) const { return int(game.scripts.automatic.size()); }

bool Game_EventInterpreter::StartNext(Game& game, int& left) {
    const auto& events = game.data->commonEvents;
    const auto startCommon = [&](int id) { Start(game, events[size_t(id)].commands, CurrentMapId(game), -1, id); };
    if (auto& reserved = game.scripts.reserved; !reserved.empty()) {
        startCommon(reserved.front().commonEvent);
        reserved.front().Give(game);
        reserved.pop_front();
        return true;
    }
    const auto& automatic = game.scripts.automatic;
    for (; left > 0; --left) {
        const size_t next = size_t(cursor++) % automatic.size();
        const int id = automatic[next];
        if (!CheckEventPageConditions(game, events[size_t(id)].start, -1)) continue;
        --left;
        startCommon(id);
        return true;
    }
    return false;
}

void Game_EventInterpreter::EndEvent(Game&) {}

}  // namespace varn
