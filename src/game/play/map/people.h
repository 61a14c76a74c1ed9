// All characters on the map: the hero, the followers and the map events.
#pragma once
#include <string_view>
#include <vector>

#include "game/play/map/event.h"
#include "game/play/map/event_grid.h"
#include "game/play/map/player.h"

namespace varn {

struct Map;

struct People {
    Player hero;
    std::vector<Event> events;      // sorted by id; erased events remain, without an image
    EventGrid eventGrid;            // spatial index of `events`
    bool refreshRequested = false;  // a value that page conditions depend on has changed

    Event* FindEvent(int event);  // returns null if there is no such event
    const Event* FindEvent(int event) const;
    int FindEventByName(std::string_view name) const;     // returns the id of the last match, or -1
    int FindEventAt(const Map& map, int x, int y) const;  // returns the id of a blocking event, or -1

    void MakeEvents(Game& game, const MapData& file);  // replaces the existing events
    void RefreshEvents(Game& game);
    void Update(Game& game);  // updates the view and the events for one frame, but not the hero

private:
    bool refreshAlways = false;  // a page condition depends on a value that changes by itself
};

}  // namespace varn
