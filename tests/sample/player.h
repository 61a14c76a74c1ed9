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
struct PlaythroughSection {
    const char* keys;
    const char* goal;  // describes `isReached`, the condition that must be true afterwards
    std::function<bool(Game&)> isReached;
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
    explicit SamplePlayer(std::coroutine_handle<promise_type> coroutine) : coroutine(coroutine) {}
    SamplePlayer(SamplePlayer&& other) : coroutine(std::exchange(other.coroutine, nullptr)) {}
    ~SamplePlayer() {
        if (coroutine) coroutine.destroy();
    }

    bool Done() const { return coroutine.done(); }
    Key NextKey() {
        coroutine.resume();
        return coroutine.done() ? Key::None : coroutine.promise().key;
    }

private:
    std::coroutine_handle<promise_type> coroutine;
};

// Plays all sections, calling `onSectionEnd` at the end of each with an error message, or an empty string on success.
SamplePlayer PlaySections(Game& game, const std::vector<PlaythroughSection>& sections,
                          std::function<void(const std::string&)> onSectionEnd);

// From the title screen to the lamp, then across the map's edge.
extern const std::vector<PlaythroughSection> SamplePlaythrough;

}  // namespace varn
