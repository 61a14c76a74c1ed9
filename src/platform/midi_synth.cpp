#include "platform/midi_synth.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <condition_variable>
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

}  // namespace

struct MidiSynth::State {
    std::mutex mutex;
    std::condition_variable_any wake;
    std::map<int, std::shared_ptr<const MidiSong>> songs;

    // What plays, guarded by the mutex.
    std::shared_ptr<const MidiSong> song;
    double seconds = 0;  // place in the song
    size_t next = 0;     // message
    int key = 0;
    bool restart = false;
    float tempo = 1;

    // Between the thread that makes the sound and the one that hears it.
    SampleRing<float> ring{AheadFrames * 2};
    std::atomic<uint64_t> staleUntil = 0;  // what was made before this isn't heard
    std::atomic<bool> paused = false;
    std::atomic<float> gain = 1;

    std::optional<AudioOutput> output;
    std::jthread maker;  // the last member: it ends first

    void Make(std::stop_token stop);
    std::span<const MidiMessage> Advance(double by);
    void Hear(std::span<float> stereo);
};

// Moves on and tells which messages are due. The caller holds the lock.
std::span<const MidiMessage> MidiSynth::State::Advance(double by) {
    const auto& messages = song->messages;
    if (next == messages.size() && seconds >= song->seconds) seconds = 0, next = 0;
    const size_t first = next;
    seconds += by;
    while (next < messages.size() && messages[next].seconds < seconds) ++next;
    return std::span(messages).subspan(first, next - first);
}

void MidiSynth::State::Make(std::stop_token stop) {
    std::unique_ptr<Synth> synth;
    bool loaded = false;
    while (true) {
        std::unique_lock lock(mutex);
        wake.wait(lock, stop, [this] { return song && !paused; });
        if (stop.stop_requested()) return;
        const auto playing = song;
        const int shift = key;
        const bool starts = std::exchange(restart, false);
        const double start = seconds;
        const std::span<float> space = ring.Space();
        if (!starts && space.size() < BlockFrames * 2) {
            wake.wait_for(lock, stop, std::chrono::milliseconds(10), [this] { return restart; });
            continue;
        }
        if (starts) next = 0, seconds = 0;
        const auto due = Advance(starts ? start : double(BlockFrames) / AudioOutput::Rate * tempo);
        lock.unlock();

        if (!std::exchange(loaded, true))
            if (const MediaLibrary* media = GetMediaLibrary()) synth = media->makeSynth(AudioOutput::Rate);
        if (starts && synth) synth->Reset();
        for (auto [time, status, a, b] : due) {
            const bool isNote = status < 0xA0;
            if (!synth || (starts && isNote)) continue;  // before the start only instruments and controls count
            if (isNote && (status & 0x0F) != Drums) a = uint8_t(std::clamp(a + shift, 0, 127));
            synth->Send(status, a, b);
        }
        if (starts) continue;
        const auto block = space.first(BlockFrames * 2);
        if (synth)
            synth->Render(block);
        else
            std::ranges::fill(block, 0.0f);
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

MidiSynth::MidiSynth() : state(std::make_unique<State>()) {}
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
    state->restart = true;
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

int MidiSynth::PositionMs() const {
    std::lock_guard lock(state->mutex);
    return state->song ? int(state->seconds * 1000) : 0;
}

int MidiSynth::LengthMs(int item) const {
    std::lock_guard lock(state->mutex);
    const auto found = state->songs.find(item);
    return found == state->songs.end() ? 0 : int(found->second->seconds * 1000);
}

}  // namespace platform
