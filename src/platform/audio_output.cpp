#include "platform/audio_output.h"

#include <SDL.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "platform/module.h"
#include "platform/report.h"

namespace platform {
namespace {

using namespace std::chrono_literals;

constexpr int BlockFrames = 512;

std::mutex callbacksMutex;  // held for each block, and briefly when an output is created or destroyed
std::vector<const AudioOutput::FillCallback*> fillCallbacks;

void FillBlock(std::span<float> block) {
    static std::array<float, BlockFrames * 2> scratch;
    std::lock_guard lock(callbacksMutex);
    if (fillCallbacks.empty())
        std::ranges::fill(block, 0.0f);
    else
        (*fillCallbacks[0])(block);
    for (size_t i = 1; i < fillCallbacks.size(); ++i) {
        const auto part = std::span(scratch).first(block.size());
        (*fillCallbacks[i])(part);
        std::ranges::transform(block, part, block.begin(), std::plus());
    }
}

void SDLCALL FillDevice(void*, Uint8* bytes, int size) {
    std::span stereo(reinterpret_cast<float*>(bytes), size_t(size) / sizeof(float));
    for (; !stereo.empty(); stereo = stereo.subspan(std::min<size_t>(stereo.size(), BlockFrames * 2)))
        FillBlock(stereo.first(std::min<size_t>(stereo.size(), BlockFrames * 2)));
}

// Returns 0 on failure. Restarts the driver each time, because one that has lost its server can't find a new one.
SDL_AudioDeviceID OpenDevice(const char* driver) {
    if (SDL_AudioInit(driver) != 0) return 0;
    if (driver) SDL_ResetHint(SDL_HINT_AUDIODRIVER);  // SDL 2 on top of SDL 3 would use the driver again next time
    // With smaller requests, there are gaps in the output of PulseAudio and PipeWire.
    const bool isServer = SDL_GetCurrentAudioDriver() == std::string("pulseaudio");
    const SDL_AudioSpec wanted = {.freq = AudioOutput::Rate,
                                  .format = AUDIO_F32SYS,
                                  .channels = 2,
                                  .samples = Uint16(isServer ? 4 * BlockFrames : BlockFrames),
                                  .callback = FillDevice};
    const SDL_AudioDeviceID device = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
    if (device) SDL_PauseAudioDevice(device, 0);
    return device;
}

std::string reported;  // the last line reported; must outlive `monitorThread`
// Reports each device once, however often it is reopened. If `silent`, there is no device and `error` is the reason.
void ReportDevice(bool silent, const std::string& error) {
    std::string line = "Sound: no working sound card was found: " + error;
    if (!silent) {
        char* name = nullptr;
        SDL_AudioSpec spec;
        const bool known = SDL_GetDefaultAudioInfo(&name, &spec, 0) == 0;
        const std::string driver = SDL_GetCurrentAudioDriver();
        const std::string card = driver == "dummy" ? "disabled by SDL_AUDIODRIVER" : name ? name : "unnamed device";
        line = "Sound: " + card + " (" + driver + ")";
        if (known) line += ", " + std::to_string(spec.freq) + " Hz, " + std::to_string(spec.channels) + " channels";
        line += "; playing float samples at " + std::to_string(AudioOutput::Rate) + " Hz";
        SDL_free(name);
    }
    if (std::exchange(reported, line) != line) ReportLine(line);
}

// ALSA floods the terminal with errors when there is no sound card.
void IgnoreAlsaError(const char*, int, const char*, int, const char*, ...) {}
std::unique_ptr<Module> alsa;  // must outlive `monitorThread`
void SilenceAlsa() {
    if (!alsa) alsa = Module::Open("libasound.so.2").ValueOr(nullptr);
    void* setHandler = alsa ? alsa->Find("snd_lib_error_set_handler") : nullptr;
    if (setHandler) reinterpret_cast<int (*)(decltype(&IgnoreAlsaError))>(setHandler)(IgnoreAlsaError);
}

constexpr auto SuspendDelay = 1s;  // lets sounds that are still playing fade out
std::mutex stateMutex;
std::condition_variable_any stateChanged;
std::optional<std::chrono::steady_clock::time_point> suspendAt;
bool isMonitoring = false;  // a thread is using SDL's audio functions; guarded by `stateMutex`

bool IsSuspended() { return suspendAt && std::chrono::steady_clock::now() >= *suspendAt; }

// Opens the device and reopens it whenever it is lost. While there is no device, uses SDL's dummy driver and retries at
// increasing intervals.
void MonitorDevice(std::stop_token stop) {
    SilenceAlsa();
    std::unique_lock lock(stateMutex);
    // An earlier thread may still be waiting for a sound server that doesn't respond.
    if (!stateChanged.wait(lock, stop, [] { return !isMonitoring; })) return;
    isMonitoring = true;
    for (auto retryDelay = 1s;;) {
        stateChanged.wait(lock, stop, [] { return !IsSuspended(); });
        if (stop.stop_requested()) break;
        lock.unlock();
        SDL_AudioDeviceID device = OpenDevice(nullptr);
        const bool silent = !device;
        ReportDevice(silent, SDL_GetError());
        if (silent) device = OpenDevice("dummy");
        const auto retryAt = std::chrono::steady_clock::now() + retryDelay;
        retryDelay = silent ? std::min(retryDelay * 2, 60s) : 1s;
        lock.lock();
        do stateChanged.wait_for(lock, stop, 200ms, [] { return false; });
        while (!stop.stop_requested() && !IsSuspended() &&
               (silent ? std::chrono::steady_clock::now() < retryAt
                       : SDL_GetAudioDeviceStatus(device) != SDL_AUDIO_STOPPED));
        lock.unlock();
        if (device) SDL_CloseAudioDevice(device);
        SDL_AudioQuit();
        lock.lock();
    }
    isMonitoring = false;
    stateChanged.notify_all();
}

std::jthread monitorThread;  // runs while any output exists
constexpr auto CloseTimeout = 5s;

}  // namespace

AudioOutput::AudioOutput(FillCallback fillWith) : fill(std::move(fillWith)) {
    {
        std::lock_guard lock(callbacksMutex);
        fillCallbacks.push_back(&fill);
    }
    if (monitorThread.joinable()) return;
    SuspendAudio(false);
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_STREAM_ROLE, "game");
    monitorThread = std::jthread(MonitorDevice);
}

AudioOutput::~AudioOutput() {
    {
        std::lock_guard lock(callbacksMutex);
        std::erase(fillCallbacks, &fill);
        if (!fillCallbacks.empty()) return;
    }
    monitorThread.request_stop();
    {
        std::unique_lock lock(stateMutex);
        const bool ended = stateChanged.wait_for(lock, CloseTimeout, [] { return !isMonitoring; });
        if (!ended && monitorThread.joinable()) monitorThread.detach();  // the sound server has stopped responding
    }
    monitorThread = {};
}

void SuspendAudio(bool suspended) {
    {
        std::lock_guard lock(stateMutex);
        suspendAt = suspended ? std::optional(std::chrono::steady_clock::now() + SuspendDelay) : std::nullopt;
    }
    stateChanged.notify_all();
}

}  // namespace platform
