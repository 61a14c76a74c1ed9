#include "sound/stream.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <thread>

namespace library {
namespace {

constexpr double FirstSeconds = 0.25;  // decoded before the start returns

// The thread that refills, and what it cares for.
std::mutex playingMutex;
std::condition_variable_any playingChanged;
std::vector<std::weak_ptr<SoundStream>> playing;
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
        for (bool more = true; more && !stop.stop_requested();) {  // in turn, so that no sound waits for another
            more = false;
            for (const auto& stream : streams) more |= stream->Refill();
        }
        streams.clear();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

}  // namespace

std::shared_ptr<SoundStream> SoundStream::Open(std::unique_ptr<StreamSource> source, bool movie) {
    auto reader = SoundReader::Open(*source, movie);
    if (!reader) return nullptr;
    auto stream = std::make_shared<SoundStream>();
    stream->source = std::move(source);
    stream->reader = std::move(*reader);
    stream->secondsAhead = 10;  // a disk may have to wake up first
    return stream;
}

std::shared_ptr<SoundStream> SoundStream::Open(std::vector<std::byte> file) {
    auto stream = Open(OpenMemoryStream(file), false);
    if (!stream) return nullptr;
    stream->file = std::move(file);  // its bytes stay where they are
    stream->secondsAhead = 1;
    return stream;
}

std::shared_ptr<PcmStream> SoundStream::Start(const std::shared_ptr<SoundStream>& stream, int64_t from,
                                              const PlayRange& range) {
    std::shared_ptr<PcmStream> output;
    {
        std::lock_guard lock(stream->mutex);
        const auto second = size_t(std::max(stream->Rate(), 1000) * stream->Channels());
        output = stream->output = std::make_shared<PcmStream>(size_t(double(second) * stream->secondsAhead));
        stream->range = range;
        stream->next = from;
        stream->held.clear();
        stream->jumps = {{0, from}};
        stream->reader.Seek(from);
    }
    while (double(output->ring.Written()) < FirstSeconds * stream->Rate() * stream->Channels() && stream->Refill()) {
    }
    std::lock_guard lock(playingMutex);
    const auto isThis = [&](const auto& other) { return other.lock() == stream; };
    if (std::ranges::none_of(playing, isThis)) playing.push_back(stream);
    if (!refiller.joinable()) refiller = std::jthread(RefillStreams);
    playingChanged.notify_one();
    return output;
}

void SoundStream::Stop() {
    std::lock_guard lock(mutex);
    output = nullptr;
}

int64_t SoundStream::Position() {
    std::lock_guard lock(mutex);
    if (!output) return 0;
    const auto heard = int64_t(output->ring.Taken()) / Channels();
    while (jumps.size() > 1 && jumps[1].at <= heard) jumps.pop_front();
    int64_t passed = heard - jumps[0].at;
    if (jumps.size() == 1 && !held.empty()) passed %= int64_t(held.size()) / Channels();
    return jumps[0].frame + passed;
}

bool SoundStream::IsDecoding() {
    std::lock_guard lock(mutex);
    return output && output->end == std::numeric_limits<uint64_t>::max();
}

// Decodes up to an eighth of a second, and goes back to the loop's start where it ends.
bool SoundStream::Refill() {
    std::lock_guard lock(mutex);
    if (!output || output->end != std::numeric_limits<uint64_t>::max()) return false;
    const auto channels = size_t(Channels());
    const std::span<int16_t> space = output->ring.Space();
    if (space.empty()) return false;
    const size_t most = std::min(space.size() / channels, size_t(std::max(Rate() / 8, 1)));
    if (!held.empty()) return Repeat(space.first(most * channels)), true;
    const size_t wanted = std::min(most, size_t(std::max<int64_t>(range.end - next, 0)));
    const size_t count = reader.Read(space.first(wanted * channels));
    output->ring.Filled(count * channels);
    next += int64_t(count);
    if (count == wanted && next < range.end) return true;

    if (range.loops && GoToLoop()) return true;
    output->end = output->ring.Written();
    return false;
}

// False when the loop has no content.
bool SoundStream::GoToLoop() {
    const int64_t at = int64_t(output->ring.Written()) / Channels(), length = range.end - range.start;
    if (at == jumps.back().at) return false;
    next = range.start;
    reader.Seek(next);
    jumps.push_back({at, next});
    if (length >= Rate() / 2) return true;
    held.resize(size_t(length * Channels()));
    held.resize(reader.Read(held) * size_t(Channels()));
    return !held.empty();
}

void SoundStream::Repeat(std::span<int16_t> space) {
    const uint64_t begin = uint64_t(jumps.back().at * Channels());
    size_t from = size_t((output->ring.Written() - begin) % held.size());
    for (int16_t& sample : space) {
        sample = held[from];
        if (++from == held.size()) from = 0;
    }
    output->ring.Filled(space.size());
}

void StopSoundStreamThread() { refiller = {}; }

}  // namespace library
