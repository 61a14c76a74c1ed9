// The game's clock: when the work of each frame begins, when its picture is shown, and which frames are drawn.
//
// Pictures are shown at fixed moments, so that ten seconds hold as many as they should on any display. The work begins
// as late as it can, by what the last frames needed: what the player does until then is in the picture. A game that was
// held up makes good for a few frames, no more. While it is behind, it leaves out drawings, but never two in a row at
// the usual frame-skip level.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

namespace varn {

class FramePacer {
public:
    static constexpr int64_t Millisecond = 1'000'000, Second = 1000 * Millisecond;  // all times are nanoseconds

    FramePacer(int64_t now, int frameStep) : period(Second * frameStep / 60), next(now) {}

    struct Frame {
        int64_t start = 0, shown = 0;  // wait until then; it may have passed
        bool draws = true;
    };
    // `drawRate`: 1, 0.5 or 0.25, the part of the frames that are drawn at least while the game is behind.
    Frame Next(int64_t now, float drawRate);

    void AddWork(int64_t time) { work[frames++ % work.size()] = time; }  // that a frame took, with its drawing
    // For displays that refresh nearly as often as there are frames: how long the display let the program wait when it
    // showed a picture. The clock goes after it in steps too small to be seen, so that no refresh lacks a new picture.
    void FollowDisplay(int64_t waited);

    void Delay(int64_t time) { next += time; }            // the whole game stands still so long
    void HurryTo(int64_t shorter) { hurried = shorter; }  // a period for the next frame only

private:
    static constexpr int MostBehind = 6;  // frames that are made good for

    int64_t ExpectedWork() const;

    int64_t period, next, hurried = 0;
    std::array<int64_t, 16> work = {};  // of the last frames
    size_t frames = 0;
    float credit = 0;
};

}  // namespace varn
