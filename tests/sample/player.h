// A scripted player that plays the sample game by pressing keys.
#pragma once
#include <coroutine>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "game/state/input.h"

namespace varn {

// One section of a playthrough. `keys` is a space-separated list of steps:
//   L3 R3 U3 D3   walks that many cells in that direction
//   L R U D       turns or pushes in that direction
//   !             presses confirm repeatedly until no message or script is active
//   T             talks to the character in front, then waits a few seconds
//   X             opens the menu
//   #2            selects the second choice
struct Stretch {
    const char* keys;
    const char* then;  // describes `holds`, the condition that must be true afterwards
    std::function<bool(Game&)> holds;
};

// A coroutine that yields the key to hold down in each frame.
class SamplePlayer {
public:
    struct promise_type {
        Key key = Key::None;
        SamplePlayer get_return_object() {
            return SamplePlayer(std::coroutine_handle<promise_type>::from_promise(*this));
        }
        std::suspend_always initial_suspend() noexcept { return {}; }
        std::suspend_always final_suspend() noexcept { return {}; }
        std::suspend_always yield_value(Key pressed) { return key = pressed, std::suspend_always(); }
        void return_void() {}
        void unhandled_exception() { std::terminate(); }
    };
    explicit SamplePlayer(std::coroutine_handle<promise_type> frames) : frames(frames) {}
    SamplePlayer(SamplePlayer&& other) : frames(std::exchange(other.frames, nullptr)) {}
    ~SamplePlayer() {
        if (frames) frames.destroy();
    }

    bool Done() const { return frames.done(); }
    Key NextKey() {
        frames.resume();
        return frames.done() ? Key::None : frames.promise().key;
    }

private:
    std::coroutine_handle<promise_type> frames;
};

// Plays all sections, calling `after` at the end of each with an error message, or an empty string on success.
SamplePlayer PlayWalk(Game& game, const std::vector<Stretch>& walk, std::function<void(const std::string&)> after);

extern const std::vector<Stretch> SampleWalk;  // from the title screen to the lamp, then across the map's edge

}  // namespace varn
