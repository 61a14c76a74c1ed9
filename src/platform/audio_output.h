// Audio output. Pulls 48 kHz stereo from callbacks and keeps playing when the device changes or the sound server
// restarts. Without a sound card the output is silent, but the callbacks are still called in real time.
// The device is opened, monitored and reopened on a separate thread, so callers never wait for it to open.
#pragma once
#include <functional>
#include <span>

namespace platform {

class AudioOutput {
public:
    static constexpr int Rate = 48000;  // frames per second

    // Fills the whole span with interleaved stereo samples; full scale is -1 to 1. Runs on the device's thread, so it
    // must not allocate or block.
    using FillCallback = std::function<void(std::span<float> stereo)>;

    // Any number of outputs are mixed on one device. Create and destroy them all on the same thread.
    explicit AudioOutput(FillCallback fill);
    ~AudioOutput();  // once this returns, the callback is no longer running
    AudioOutput(const AudioOutput&) = delete;

private:
    const FillCallback fill;
};

// Releases the device during a long silence, or reopens it if `suspended` is false. Reopening takes a moment.
void SuspendAudio(bool suspended);

}  // namespace platform
