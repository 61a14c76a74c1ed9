#include "game/play/map/people.h"

#include <algorithm>

#include "game/play/scripts/parallel.h"
#include "game/play/scripts/scripts.h"
#include "game/state/game.h"

namespace varn {

static auto* Find(auto& events, int event) {
    const auto found = std::ranges::lower_bound(events, event, {}, &Event::id);
    return found != events.end() && found->id == event ? &*found : nullptr;
}
Event* People::FindEvent(int event) { return Find(events, event); }
const Event* People::FindEvent(int event) const { return Find(events, event); }

int People::FindEventByName(std::string_view wanted) const {
    int found = -1;
    for (const Event& event : events)
        if (event.source && event.source->name == wanted) found = event.id;
    return found;
}

int People::FindEventAt(const Map& map, int column, int row) const {
    for (const Event& event : events)
        if (event.Covers(map, column, row) && !event.through && event.HasGraphic()) return event.id;
    return -1;
}

void People::MakeEvents(Game& game, const MapData& file) {
    const auto needsPolling = [](const auto& page) { return NeedsPolling(page.start); };
    refreshAlways = std::ranges::any_of(game.data.commonEvents, needsPolling);
    refreshRequested = false;
    for (Event& event : events)
        if (event.parallel) event.parallel->Clear(game);
    events.clear();
    eventGrid = {};
    events.reserve(file.events.size());
    for (const auto& event : file.events) {
        events.emplace_back(game, event);
        refreshAlways |= std::ranges::any_of(event->pages, needsPolling);
    }
    for (Event& event : events) event.Begin(game);
}

void People::RefreshEvents(Game& game) {
    refreshRequested = false;
    if (game.state.map.id < 0) return;
    for (Event& event : events) event.Refresh(game);
    for (ParallelCommonEvent& common : game.now.scripts->parallel) common.RefreshStart(game);
}

void People::Update(Game& game) {
    Map& map = game.state.map;
    game.now.commandsRun = 0;
    if (refreshRequested || refreshAlways) RefreshEvents(game);
    map.MoveView(game.run.start);
    eventGrid.BeginFrame(2 * map.x.cells, 2 * map.y.cells);
    for (const Event& event : events) eventGrid.Add(event.id, event.x, event.y);
    for (Event& event : events) event.Update(game);
    map.frames = (map.frames + 1) % 2400000;
}

}  // namespace varn
