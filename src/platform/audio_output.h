// Sound output: pulls stereo from callbacks, 48000 frames a second, and goes on when the device changes or the sound
// server restarts. Without a sound card nothing is heard, yet time passes as if it were.
// The device is opened, watched and opened again on a thread of its own, so that nobody waits for it.
#pragma once
#include <functional>
#include <span>

namespace platform {

class AudioOutput {
public:
    static constexpr int Rate = 48000;  // frames a second

    // Writes interleaved stereo, full scale -1 to 1, over the whole span. Runs on the device's thread: it must neither
    // allocate nor wait.
    using Fill = std::function<void(std::span<float> stereo)>;

    // Any number of outputs play together, on one device. They begin and end on one thread.
    explicit AudioOutput(Fill fill);
    ~AudioOutput();  // the callback doesn't run any more when this returns
    AudioOutput(const AudioOutput&) = delete;

private:
    const Fill fill;
};

// While nothing is to be heard for long the device is given back; it takes a moment to come again.
void RestAudio(bool rests);

}  // namespace platform
