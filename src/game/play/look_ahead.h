// Finds the images, movies and sounds that the game will soon need, and has them read before, while the game goes on:
// those of the map, of everyone on it, of its scripts and of the common events that these call, and those of the maps
// that they lead to. Only what the data name with constant words is found.
#pragma once
#include <deque>
#include <future>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "game/data/records.h"

namespace varn {

struct Game;

class LookAhead {
public:
    void Continue(Game& game);  // a step; for every frame, between playing and drawing
    bool IsReadingMap() const { return file.valid(); }

private:
    struct Source {
        enum Kind { CommonEvent, Map } kind;
        int id;
        auto operator<=>(const Source&) const = default;
    };
    int map = -1;                              // whose surroundings these are
    std::set<Source> known;                    // as soon as something names them
    std::deque<Source> waiting;                // to be looked through
    std::future<std::optional<MapData>> file;  // of a map, read by another thread
    std::vector<std::string> images;           // found in this step, below the data folder

    void Begin(Game& game);
    void Take(Game& game, const Source& source);
    void Add(Source source);
    void ReadEvents(Game& game, const std::vector<const MapEvent*>& events, bool leadOn);
    void ReadScript(Game& game, const CommandList& commands, bool leadOn);
};

}  // namespace varn
