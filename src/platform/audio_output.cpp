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

std::mutex fillsMutex;  // held for each block, and briefly when an output is created or destroyed
std::vector<const AudioOutput::Fill*> fills;

void FillBlock(std::span<float> block) {
    static std::array<float, BlockFrames * 2> scratch;
    std::lock_guard lock(fillsMutex);
    if (fills.empty())
        std::ranges::fill(block, 0.0f);
    else
        (*fills[0])(block);
    for (size_t i = 1; i < fills.size(); ++i) {
        const auto part = std::span(scratch).first(block.size());
        (*fills[i])(part);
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

std::string reported;  // the last line reported; must outlive the device's thread
// Reports each device once, however often it is reopened. If `silent`, there is no device and `error` is the reason.
void ReportDevice(bool silent, const std::string& error) {
    std::string line = "Sound: no working sound card was found: " + error;
    if (!silent) {
        char* name = nullptr;
        SDL_AudioSpec own;
        const bool known = SDL_GetDefaultAudioInfo(&name, &own, 0) == 0;
        const std::string driver = SDL_GetCurrentAudioDriver();
        const std::string card = driver == "dummy" ? "disabled by SDL_AUDIODRIVER" : name ? name : "unnamed device";
        line = "Sound: " + card + " (" + driver + ")";
        if (known) line += ", " + std::to_string(own.freq) + " Hz, " + std::to_string(own.channels) + " channels";
        line += "; playing float samples at " + std::to_string(AudioOutput::Rate) + " Hz";
        SDL_free(name);
    }
    if (std::exchange(reported, line) != line) ReportLine(line);
}

// ALSA floods the terminal with errors when there is no sound card.
void IgnoreAlsaError(const char*, int, const char*, int, const char*, ...) {}
std::unique_ptr<Module> alsa;  // must outlive the device's thread
void SilenceAlsa() {
    if (!alsa) alsa = Module::Open("libasound.so.2").ValueOr(nullptr);
    void* set = alsa ? alsa->Find("snd_lib_error_set_handler") : nullptr;
    if (set) reinterpret_cast<int (*)(decltype(&IgnoreAlsaError))>(set)(IgnoreAlsaError);
}

constexpr auto SuspendDelay = 1s;  // lets sounds that are still playing fade out
std::mutex restMutex;
std::condition_variable_any restChanged;
std::optional<std::chrono::steady_clock::time_point> suspendAt;
bool keepsDevice = false;  // a thread is using SDL's audio functions; guarded by `restMutex`

bool IsSuspended() { return suspendAt && std::chrono::steady_clock::now() >= *suspendAt; }

// Opens the device and reopens it whenever it is lost. While there is no device, uses SDL's dummy driver and retries at
// increasing intervals.
void KeepDevice(std::stop_token stop) {
    SilenceAlsa();
    std::unique_lock lock(restMutex);
    // An earlier thread may still be waiting for a sound server that doesn't respond.
    if (!restChanged.wait(lock, stop, [] { return !keepsDevice; })) return;
    keepsDevice = true;
    for (auto search = 1s;;) {
        restChanged.wait(lock, stop, [] { return !IsSuspended(); });
        if (stop.stop_requested()) break;
        lock.unlock();
        SDL_AudioDeviceID device = OpenDevice(nullptr);
        const bool silent = !device;
        ReportDevice(silent, SDL_GetError());
        if (silent) device = OpenDevice("dummy");
        const auto searchAgain = std::chrono::steady_clock::now() + search;
        search = silent ? std::min(search * 2, 60s) : 1s;
        lock.lock();
        do restChanged.wait_for(lock, stop, 200ms, [] { return false; });
        while (!stop.stop_requested() && !IsSuspended() &&
               (silent ? std::chrono::steady_clock::now() < searchAgain
                       : SDL_GetAudioDeviceStatus(device) != SDL_AUDIO_STOPPED));
        lock.unlock();
        if (device) SDL_CloseAudioDevice(device);
        SDL_AudioQuit();
        lock.lock();
    }
    keepsDevice = false;
    restChanged.notify_all();
}

std::jthread keeper;  // runs while any output exists
constexpr auto CloseTimeout = 5s;

}  // namespace

AudioOutput::AudioOutput(Fill fillWith) : fill(std::move(fillWith)) {
    {
        std::lock_guard lock(fillsMutex);
        fills.push_back(&fill);
    }
    if (keeper.joinable()) return;
    SuspendAudio(false);
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_STREAM_ROLE, "game");
    keeper = std::jthread(KeepDevice);
}

AudioOutput::~AudioOutput() {
    {
        std::lock_guard lock(fillsMutex);
        std::erase(fills, &fill);
        if (!fills.empty()) return;
    }
    keeper.request_stop();
    {
        std::unique_lock lock(restMutex);
        const bool ended = restChanged.wait_for(lock, CloseTimeout, [] { return !keepsDevice; });
        if (!ended && keeper.joinable()) keeper.detach();  // the sound server has stopped responding
    }
    keeper = {};
}

void SuspendAudio(bool suspended) {
    {
        std::lock_guard lock(restMutex);
        suspendAt = suspended ? std::optional(std::chrono::steady_clock::now() + SuspendDelay) : std::nullopt;
    }
    restChanged.notify_all();
}

}  // namespace platform
