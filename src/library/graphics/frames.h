// Frame pacing. In most programs the main loop looks like this:
//
//     while (NextFrame()) {
//         if (IsKeyDown(Key::Right)) ++x;
//         ClearScreen();
//         DrawTexture(hero, {x, 100});
//     }
//
// Frames are presented at fixed intervals, so the frame rate is the same on any display. To minimise input latency,
// work on a frame starts as late as possible, based on how long recent frames took. After a stall the pacer catches up
// on at most a few frames.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

namespace library {

// Presents the frame, waits until the next one is due and polls the input devices. Returns false when the program
// should exit. If the draw screen is FrontScreen, switches to BackScreen so that only complete frames are shown.
[[nodiscard]] bool NextFrame(int perSecond = 60);

// For custom loops: decides when work on each frame starts, when the frame is presented and whether it is drawn. While
// the program is running late, the pacer skips drawing some frames, but never two in a row at a draw rate of 1.
class FramePacer {
public:
    static constexpr int64_t Millisecond = 1'000'000, Second = 1000 * Millisecond;  // all times are in nanoseconds

    // The first frame is due at once.
    FramePacer(int64_t now, double perSecond) : period(int64_t(double(Second) / perSecond)), next(now - period) {}

    struct Frame {
        int64_t start = 0, presentAt = 0;  // when to start work and when to present; may be in the past
        bool draws = true;
    };
    // Schedules the next frame. `drawRate` (1, 0.5 or 0.25) is the minimum fraction of frames that are drawn while the
    // program is late, except that 1 guarantees only every other frame. With a rate below 1, the program is late as
    // soon as a frame's presentation time has passed. With a rate of 1, it isn't late until a whole frame after that.
    Frame Next(int64_t now, float drawRate);

    // Records how long a frame took, including drawing.
    void RecordWorkTime(int64_t time) { workTimes[frames++ % workTimes.size()] = time; }
    // Records how long presenting a frame waited for the display. If the refresh rate is roughly a multiple of the
    // frame rate (it is never exact), the schedule follows the display in imperceptible steps, so that no frame is
    // dropped and none waits long. An adjustment in progress continues even if later frames are unchanged and therefore
    // don't wait for the display.
    void FollowDisplay(double refreshRate, int64_t waited);

    void Delay(int64_t time) { next += time; }                       // postpones all following frames
    void ShortenNextFrame(int64_t shorter) { shortened = shorter; }  // overrides the period for the next frame only

private:
    static constexpr int MaxFramesBehind = 6;  // maximum number of frames to catch up on

    int64_t ExpectedWorkTime() const;

    int64_t period, next, shortened = 0;
    int64_t pendingAdjustment = 0;           // change to the schedule that is still to be made
    std::array<int64_t, 16> workTimes = {};  // durations of the most recent frames
    size_t frames = 0;
    float credit = 0;
};

// Submits the frame to the GPU, then waits and presents it at its scheduled time. `begun` is when work on it started.
void PresentFrame(FramePacer& pacer, const FramePacer::Frame& frame, int64_t begun);

}  // namespace library
