// What the program shows about the running game: play time and rates for scripts, the window's title, the clock of a
// recording that plays, and in test play all that is loaded and runs, while F8 is held.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

namespace varn {

struct Game;

class StatusDisplay {
public:
    void CountUpdate(Game& game);  // once for every pass of the frame loop
    void DrawFrame(Game& game);    // once for every drawn frame, behind everything else
    void UpdateTitle(Game& game);  // the window's alone; DrawFrame does it, too

private:
    int updates = 0;
    int64_t halfSecondStart = -1, secondStart = -1;  // milliseconds
    std::array<int, 2> halfSeconds{};                // updates in the last two
    size_t half = 0;
    int drawn = 0;  // frames in this second

    // That the title showed last: writing it costs a way to the desktop and back.
    struct Rates {
        int drawnFps = 60, updateFps = 60, skipLevel = -1;
        bool operator==(const Rates&) const = default;
    } shown;
    std::array<int, 5> commandCounts{};  // of the last frames that the title told about
    size_t nextCount = 0;
};

}  // namespace varn
