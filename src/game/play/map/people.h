// Everyone on the map: the hero with his followers, and the map's events.
#pragma once
#include <string_view>
#include <vector>

#include "game/play/map/crowd.h"
#include "game/play/map/event.h"
#include "game/play/map/player.h"

namespace varn {

struct Map;

struct People {
    Player hero;
    std::vector<Event> events;      // ids ascend; an erased one stays, without an image
    Crowd crowd;                    // of the events
    bool refreshRequested = false;  // something changed that pages depend on

    Event* FindEvent(int event);  // null when there is none
    const Event* FindEvent(int event) const;
    int FindEventByName(std::string_view name) const;     // the last one, -1 when there is none
    int FindEventAt(const Map& map, int x, int y) const;  // one that blocks, -1 none

    void MakeEvents(Game& game, const MapData& file);  // in place of those that there were
    void RefreshEvents(Game& game);
    void Update(Game& game);  // one frame of the view and the events; the hero has his own

private:
    bool refreshAlways = false;  // a page depends on something that changes by itself
};

}  // namespace varn
