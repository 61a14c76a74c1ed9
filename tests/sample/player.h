// Somebody who plays the sample game from what is written here, at the game's own keys.
#pragma once
#include <coroutine>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "game/state/input.h"

namespace varn {

// One stretch of a walk. The keys, with spaces between them:
//   L3 R3 U3 D3   so many cells to that side
//   L R U D       turns or pushes to that side
//   !             decides, again and again until nobody speaks any more
//   T             talks to whoever is there, and listens for some seconds
//   X             opens the menu
//   #2            takes the second choice
struct Stretch {
    const char* keys;
    const char* then;  // what must be true behind it
    std::function<bool(Game&)> holds;
};

// Plays as a coroutine: each key that it yields is down for one frame.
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

// Plays all stretches. `after` is called behind each of them: with an empty text, or with what is wrong.
SamplePlayer PlayWalk(Game& game, const std::vector<Stretch>& walk, std::function<void(const std::string&)> after);

extern const std::vector<Stretch> SampleWalk;  // from the title to the lamp on the pier, and round it

}  // namespace varn
