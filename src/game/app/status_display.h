// Status information about the running game: the play time and frame rates for scripts, the window title, the clock
// shown during a replay and, while F8 is held in test play, an overlay of everything that is loaded or running.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

namespace varn {

struct Game;

class StatusDisplay {
public:
    void CountUpdate(Game& game);  // call once per iteration of the main loop
    void Draw(Game& game);         // call once per drawn frame, after everything else is drawn
    void UpdateTitle(Game& game);  // updates only the window title; Draw also calls this

private:
    int updates = 0;
    int64_t halfSecondStart = -1, secondStart = -1;  // milliseconds
    std::array<int, 2> halfSeconds{};                // update counts of the last two half seconds
    size_t half = 0;
    int drawn = 0;  // frames drawn in the current second

    // The rates last shown in the title. Setting the title costs a round trip to the window system.
    struct Rates {
        int drawnFps = 60, updateFps = 60, skipLevel = -1;
        bool operator==(const Rates&) const = default;
    } shownRates;
    std::array<int, 5> commandCounts{};  // commands run in the last frames that updated the title
    size_t nextCount = 0;
};

}  // namespace varn
