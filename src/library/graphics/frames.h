// Frames at an even pace. The loop of most programs is
//
//     while (NextFrame()) {
//         if (IsKeyDown(Key::Right)) ++x;
//         ClearScreen();
//         DrawTexture(hero, {x, 100});
//     }
//
// Pictures are shown at fixed moments, so that ten seconds hold as many as they should on any display. The work of a
// frame begins as late as it can, by what the last ones needed: what the player does until then is in the picture. A
// program that was held up makes good for a few frames, no more.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

namespace library {

// Shows what was drawn, waits until the next frame is due, and reads the devices. False once the program ends.
// Draws that went to the front screen go to the back one from then on: only whole frames are seen.
[[nodiscard]] bool NextFrame(int perSecond = 60);

// For loops of another form: when the work of each frame begins, when its picture is shown, and which are drawn. While
// the program is behind, it leaves out drawings, but never two in a row at a draw rate of 1.
class FramePacer {
public:
    static constexpr int64_t Millisecond = 1'000'000, Second = 1000 * Millisecond;  // all times are nanoseconds

    // The first frame is due at once.
    FramePacer(int64_t now, double perSecond) : period(int64_t(double(Second) / perSecond)), next(now - period) {}

    struct Frame {
        int64_t start = 0, shown = 0;  // wait until then; it may have passed
        bool draws = true;
    };
    // `drawRate`: 1, 0.5 or 0.25, the part of the frames that are drawn at least while the program is behind. Below 1
    // it is behind as soon as a frame's moment has passed, at 1 a whole frame later.
    Frame Next(int64_t now, float drawRate);

    void AddWork(int64_t time) { work[frames++ % work.size()] = time; }  // that a frame took, with its drawing
    // How long the display let the program wait when it showed a picture. Where it refreshes once or a few times a
    // frame, though never to the hair, the clock goes after it in steps too small to be seen, so that no frame is lost
    // and none waits long. It goes on while the picture stands still.
    void FollowDisplay(double refreshRate, int64_t waited);

    void Delay(int64_t time) { next += time; }            // the whole program stands still so long
    void HurryTo(int64_t shorter) { hurried = shorter; }  // a period for the next frame only

private:
    static constexpr int MostBehind = 6;  // frames that are made good for

    int64_t ExpectedWork() const;

    int64_t period, next, hurried = 0;
    int64_t toDisplay = 0;              // how far the moments still have to move
    std::array<int64_t, 16> work = {};  // of the last frames
    size_t frames = 0;
    float credit = 0;
};

// Shows what was drawn since `begun` at the frame's moment; the graphics card draws meanwhile.
void PresentFrame(FramePacer& pacer, const FramePacer::Frame& frame, int64_t begun);

}  // namespace library
