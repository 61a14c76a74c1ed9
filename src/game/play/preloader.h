// Finds the images, movies and sounds that the game will need soon, and preloads them in the background. It scans the
// current map, its events and their scripts, the common events that those scripts call or that start by themselves, and
// the maps that those scripts transfer to. Only names that are constant in the game's data are found.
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

class Preloader {
public:
    void Continue(Game& game);  // does one step of the work; call once per frame, between updating and drawing
    bool IsReadingMap() const { return pendingMap.valid(); }

private:
    struct Source {
        enum Kind { CommonEvent, Map } kind;
        int id;
        auto operator<=>(const Source&) const = default;
    };
    int map = -1;                                    // the map that the scan started from
    std::set<Source> known;                          // every source referenced so far
    std::deque<Source> waiting;                      // sources not yet scanned
    std::future<std::optional<MapData>> pendingMap;  // a map file being read on a worker thread
    std::vector<std::string> images;                 // found in this step; relative to the data folder

    void Begin(Game& game);
    void Scan(Game& game, const Source& source);
    void Add(Source source);
    void ReadEvents(Game& game, const std::vector<const MapEvent*>& events, bool followTransfers);
    void ReadScript(Game& game, const CommandList& commands, bool followTransfers);
};

}  // namespace varn
