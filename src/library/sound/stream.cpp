#include "library/sound/stream.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <thread>

namespace library {
namespace {

constexpr double PrebufferSeconds = 0.25;  // decoded before Start returns

// The refill thread and the streams it serves.
std::mutex playingMutex;
std::condition_variable_any playingChanged;
std::vector<std::weak_ptr<SoundStream>> playing;
bool hasNewStream = false;  // a stream has just started and needs refilling immediately
std::jthread refiller;

void RefillStreams(std::stop_token stop) {
    std::vector<std::shared_ptr<SoundStream>> streams;
    while (!stop.stop_requested()) {
        {
            std::unique_lock lock(playingMutex);
            std::erase_if(playing, [](const auto& stream) {
                const auto alive = stream.lock();
                return !alive || !alive->IsDecoding();
            });
            playingChanged.wait(lock, stop, [] { return !playing.empty(); });
            for (const auto& stream : playing)
                if (auto alive = stream.lock()) streams.push_back(std::move(alive));
        }
        for (bool more = true; more && !stop.stop_requested();) {  // round-robin, so that no stream starves
            more = false;
            for (const auto& stream : streams) more |= stream->Refill();
        }
        auto pause = SoundStream::LongestPause;
        for (const auto& stream : streams) pause = std::min(pause, stream->RefillInterval());
        streams.clear();
        std::unique_lock lock(playingMutex);
        playingChanged.wait_for(lock, stop, pause, [] { return std::exchange(hasNewStream, false); });
    }
}

void StartRefilling(const std::shared_ptr<SoundStream>& stream) {
    std::lock_guard lock(playingMutex);
    const auto isThis = [&](const auto& other) { return other.lock() == stream; };
    if (std::ranges::none_of(playing, isThis)) playing.push_back(stream);
    if (!refiller.joinable()) refiller = std::jthread(RefillStreams);
    hasNewStream = true;
    playingChanged.notify_one();
}

}  // namespace

std::shared_ptr<PcmStream> SoundStream::Start(const std::shared_ptr<SoundStream>& stream, int64_t from,
                                              const PlayRange& range) {
    std::shared_ptr<PcmStream> output;
    {
        std::lock_guard lock(stream->mutex);
        const auto samplesPerSecond = size_t(std::max(stream->Rate(), 1000) * stream->Channels());
        output = stream->output =
            std::make_shared<PcmStream>(size_t(double(samplesPerSecond) * stream->reader.readAheadSeconds));
        stream->paused = false;
        stream->range = range;
        stream->loopCache.clear();
        stream->segments.clear();
        stream->BeginSegment(from);
        while (double(stream->Written()) < PrebufferSeconds * stream->Rate() && stream->Decode()) {
        }
    }
    StartRefilling(stream);
    return output;
}

std::shared_ptr<PcmStream> SoundStream::Continue(const std::shared_ptr<SoundStream>& stream, const PlayRange& range) {
    const std::shared_ptr<PcmStream> old = stream->output;
    const PlayRange oldRange = stream->range;
    std::unique_lock lock(stream->mutex);
    int64_t consumed = stream->Consumed(), from = stream->FrameAt(consumed);
    lock.unlock();
    for (int tries = 3;; --tries) {
        if (range.loops && from >= range.end) return Start(stream, range.start, range);
        auto output = Start(stream, from, range);
        output->spliceAt = uint64_t(consumed * stream->Channels());
        const int64_t now = int64_t(old->ring.Consumed()) / stream->Channels();
        const int64_t currentFrame = from + int64_t(double(now - consumed) * stream->speed);
        if (!oldRange.loops || currentFrame < oldRange.end || !tries) return output;
        // The old loop jumped back in the meantime.
        from = oldRange.start + (currentFrame - oldRange.end) % (oldRange.end - oldRange.start);
        consumed = now;
    }
}

void SoundStream::Pause() {
    std::lock_guard lock(mutex);
    paused = true;
}

bool SoundStream::Resume(const std::shared_ptr<SoundStream>& stream, const PlayRange& range) {
    {
        std::lock_guard lock(stream->mutex);
        if (!stream->output || stream->range != range) return false;
        stream->paused = false;
    }
    StartRefilling(stream);
    return true;
}

int64_t SoundStream::Position() {
    std::lock_guard lock(mutex);
    return output ? FrameAt(Consumed()) : 0;
}

int64_t SoundStream::FrameAt(int64_t consumed) {
    DropPlayed(consumed);
    const Segment& now = segments[0];
    if (segments.size() == 1 && !loopCache.empty())
        consumed = now.at + (consumed - now.at) % (int64_t(loopCache.size()) / Channels());
    return int64_t(now.FrameAt(consumed));
}

bool SoundStream::SetSpeed(double to) {
    to = std::clamp(to, 0.01, 100.0);  // music is unrecognisable beyond this range
    std::lock_guard lock(mutex);
    if (!reader.SetSpeed(to)) return false;
    keepsPitch = true;
    if (std::exchange(speed, to) != to && output)
        segments.push_back({Written(), segments.back().FrameAt(Written()), speed});
    return true;
}

bool SoundStream::SetRange(const PlayRange& to) {
    std::lock_guard lock(mutex);
    DropPlayed(Consumed());
    if (output->end != std::numeric_limits<uint64_t>::max() || segments.size() > 1 || !loopCache.empty()) return false;
    if (segments[0].FrameAt(Written()) >= double(to.end)) return false;
    range = to;
    return true;
}

bool SoundStream::IsDecoding() {
    std::lock_guard lock(mutex);
    return !paused && output->end == std::numeric_limits<uint64_t>::max();
}

std::chrono::milliseconds SoundStream::RefillInterval() {
    std::lock_guard lock(mutex);
    const auto part = std::chrono::milliseconds(reader.IsReady() ? int(reader.readAheadSeconds * 50) : 0);
    return std::clamp(part, ShortestPause, LongestPause);
}

void SoundStream::BeginSegment(int64_t frame) {
    reader.Seek(frame);
    lastSeekAt = Written();
    segments.push_back({lastSeekAt, double(frame), speed});
    DropPlayed(Consumed());
}

void SoundStream::DropPlayed(int64_t consumed) {
    while (segments.size() > 1 && segments[1].at <= consumed) segments.pop_front();
}

bool SoundStream::Refill() {
    std::lock_guard lock(mutex);
    return Decode();
}

// Decodes up to an eighth of a second, jumping back to the loop start at the end of the loop.
bool SoundStream::Decode() {
    if (paused || output->end != std::numeric_limits<uint64_t>::max() || !reader.IsReady()) return false;
    const auto channels = size_t(Channels());
    // The ring buffer may have more space than we are allowed to decode ahead.
    const auto ahead = int64_t(double(std::max(Rate(), 1000)) * reader.readAheadSeconds);
    const int64_t allowedFrames = ahead - (Written() - Consumed());
    const std::span<int16_t> space = output->ring.Space();
    if (allowedFrames <= 0 || space.empty()) return false;
    const size_t maxFrames =
        std::min({space.size() / channels, size_t(allowedFrames), size_t(std::max(Rate() / 8, 1))});
    if (!loopCache.empty()) return FillFromLoopCache(space.first(maxFrames * channels)), true;

    // Without a loop, play until the decoder runs out: its reported length may be wrong, and the last notes of a MIDI
    // song need time to decay.
    size_t wanted = maxFrames;
    if (const Segment& now = segments.back(); range.loops || range.end < Frames()) {
        const double remaining = std::ceil((double(range.end) - now.FrameAt(Written())) / now.speed);
        wanted = size_t(std::clamp(remaining, 0.0, double(maxFrames)));
    }
    const size_t count = wanted ? reader.Read(space.first(wanted * channels)) : 0;
    output->ring.Commit(count * channels);
    if (count || (range.loops && GoToLoop())) return true;
    output->end = output->ring.Written();
    return false;
}

// Jumps to the loop start. Returns false if the loop is empty or, in a MIDI song, shorter than any note (50 ms).
bool SoundStream::GoToLoop() {
    const int64_t length = range.end - range.start;
    if (Written() == lastSeekAt || (keepsPitch && length < Rate() / 20)) return false;
    BeginSegment(range.start);
    if (length >= Rate() / 2 || keepsPitch) return true;
    loopCache.resize(size_t(length * Channels()));
    loopCache.resize(reader.Read(loopCache) * size_t(Channels()));
    return !loopCache.empty();
}

void SoundStream::FillFromLoopCache(std::span<int16_t> space) {
    const auto begin = uint64_t(lastSeekAt * Channels());
    size_t from = size_t((output->ring.Written() - begin) % loopCache.size());
    for (int16_t& sample : space) {
        sample = loopCache[from];
        if (++from == loopCache.size()) from = 0;
    }
    output->ring.Commit(space.size());
}

void StopSoundStreamThread() { refiller = {}; }

}  // namespace library
