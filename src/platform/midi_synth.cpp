#include "platform/midi_synth.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <limits>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include "platform/audio_output.h"
#include "platform/media/media.h"
#include "platform/midi_file.h"
#include "platform/sample_ring.h"

namespace platform {
namespace {

constexpr size_t BlockFrames = 64;  // messages take effect at the start of a block
constexpr size_t AheadFrames = 2048;
constexpr int Drums = 9;  // the channel whose notes are instruments

int ToMs(double seconds) { return int(std::min(seconds * 1000, double(std::numeric_limits<int>::max()))); }

}  // namespace

struct MidiSynth::State {
    explicit State(Fonts fonts) : fonts(std::move(fonts)) {}
    const Fonts fonts;
    std::atomic<bool> silent = false;

    std::mutex mutex;
    std::condition_variable_any wake;
    std::map<int, std::shared_ptr<const MidiSong>> songs;

    // What plays, guarded by the mutex.
    std::shared_ptr<const MidiSong> song;
    double seconds = 0;  // place in the song
    size_t next = 0;     // message
    int key = 0;
    float tempo = 1;
    bool starts = false;  // at `seconds`

    // Between the thread that makes the sound and the one that hears it.
    SampleRing<float> ring{AheadFrames * 2};
    std::atomic<uint64_t> staleUntil = 0;  // what was made before this isn't heard
    std::atomic<bool> paused = false;
    std::atomic<float> gain = 1;

    std::optional<AudioOutput> output;
    std::jthread maker;  // the last member: it ends first

    struct Step {
        std::shared_ptr<const MidiSong> song;  // holds the messages
        std::span<const MidiMessage> messages;
        int key = 0;
        bool fromStart = false;  // the synthesizer forgets what was before
        bool silent = false;     // on the way to the place of a start
    };
    Step TakeStep();
    void Make(std::stop_token stop);
    void Hear(std::span<float> stereo);
};

// Moves on by a block, or to the place where the song starts. The caller holds the lock.
MidiSynth::State::Step MidiSynth::State::TakeStep() {
    const auto& messages = song->messages;
    Step step = {.song = song, .key = key, .silent = std::exchange(starts, false)};
    step.fromStart = step.silent || (next == messages.size() && seconds >= song->seconds);
    if (step.fromStart) next = 0;
    if (!step.silent) seconds = (step.fromStart ? 0 : seconds) + double(BlockFrames) / AudioOutput::Rate * tempo;
    const size_t first = next;
    while (next < messages.size() && messages[next].seconds < seconds) ++next;
    step.messages = std::span(messages).subspan(first, next - first);
    return step;
}

void MidiSynth::State::Make(std::stop_token stop) {
    std::unique_ptr<Synth> synth;
    if (const MediaLibrary* media = GetMediaLibrary()) synth = media->makeSynth(AudioOutput::Rate, fonts);
    silent = !synth;
    while (true) {
        std::unique_lock lock(mutex);
        wake.wait(lock, stop, [this] { return song && !paused; });
        if (stop.stop_requested()) return;
        const std::span<float> space = ring.Space();
        if (!starts && space.size() < BlockFrames * 2) {
            wake.wait_for(lock, stop, std::chrono::milliseconds(10), [this] { return starts; });
            continue;
        }
        const Step step = TakeStep();
        lock.unlock();

        if (step.fromStart && synth) synth->Reset();
        for (auto [time, status, a, b] : step.messages) {
            const bool isNote = status < 0xA0;
            if (!synth || (step.silent && isNote)) continue;
            if (isNote && (status & 0x0F) != Drums) a = uint8_t(std::clamp(a + step.key, 0, 127));
            synth->Send(status, a, b);
        }
        if (step.silent) continue;
        const auto block = space.first(BlockFrames * 2);
        std::ranges::fill(block, 0.0f);
        if (synth) synth->Render(block);
        ring.Filled(block.size());
    }
}

void MidiSynth::State::Hear(std::span<float> stereo) {
    if (const uint64_t until = staleUntil, taken = ring.Taken(); taken < until) ring.Take(size_t(until - taken));
    const float volume = gain;
    while (!stereo.empty() && !paused) {
        const auto content = ring.Content();
        const size_t count = std::min(content.size(), stereo.size());
        if (!count) break;
        std::transform(content.begin(), content.begin() + ptrdiff_t(count), stereo.begin(),
                       [volume](float sample) { return sample * volume; });
        ring.Take(count);
        stereo = stereo.subspan(count);
    }
    std::ranges::fill(stereo, 0.0f);
}

// The first is the one that the user chose for all programs.
MidiSynth::Fonts MidiSynth::SystemFonts() {
    return {"/usr/share/sounds/sf2/default-GM.sf2", "/usr/share/sounds/sf2/TimGM6mb.sf2"};
}

MidiSynth::MidiSynth(Fonts fonts) : state(std::make_unique<State>(std::move(fonts))) {}
MidiSynth::~MidiSynth() = default;

bool MidiSynth::Add(int item, std::span<const std::byte> file) {
    auto song = ReadMidiFile(file);
    if (!song) return false;
    std::lock_guard lock(state->mutex);
    state->songs[item] = std::make_shared<MidiSong>(std::move(*song));
    return true;
}

void MidiSynth::Remove(int item) {
    std::lock_guard lock(state->mutex);
    state->songs.erase(item);
}

void MidiSynth::Clear() {
    std::lock_guard lock(state->mutex);
    state->songs.clear();
}

void MidiSynth::Play(int item, int startMs, int key) {
    Stop();
    std::lock_guard lock(state->mutex);
    const auto found = state->songs.find(item);
    if (found == state->songs.end() || found->second->seconds <= 0) return;
    state->song = found->second;
    state->seconds = std::fmod(std::max(startMs, 0) / 1000.0, state->song->seconds);
    state->key = key;
    state->starts = true;
    state->paused = false;
    if (!state->output) state->output.emplace([s = state.get()](std::span<float> stereo) { s->Hear(stereo); });
    if (!state->maker.joinable())
        state->maker = std::jthread([s = state.get()](std::stop_token stop) { s->Make(stop); });
    state->wake.notify_all();
}

void MidiSynth::Stop() {
    std::lock_guard lock(state->mutex);
    state->song = nullptr;
    state->staleUntil = state->ring.Written();
}

void MidiSynth::Pause() { state->paused = true; }

void MidiSynth::Resume() {
    std::lock_guard lock(state->mutex);
    state->paused = false;
    state->wake.notify_all();
}

void MidiSynth::SetVolume(int volume) {
    const float part = float(std::clamp(volume + 127, 0, 127)) / 127;
    state->gain = part * part;
}

void MidiSynth::SetTempo(float tempo) {
    std::lock_guard lock(state->mutex);
    state->tempo = std::clamp(tempo, 0.01f, 100.0f);
}

bool MidiSynth::IsSilent() const { return state->silent; }

int MidiSynth::PositionMs() const {
    std::lock_guard lock(state->mutex);
    return state->song ? ToMs(state->seconds) : 0;
}

int MidiSynth::LengthMs(int item) const {
    std::lock_guard lock(state->mutex);
    const auto found = state->songs.find(item);
    return found == state->songs.end() ? 0 : ToMs(found->second->seconds);
}

}  // namespace platform
