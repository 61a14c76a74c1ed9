#include "library/movie/frame_source.h"

#include <utility>

#include "library/core/clock.h"

namespace library {

constexpr int FramesAhead = 8;       // number of frames to decode ahead
constexpr int64_t LongPause = 1000;  // ms

std::optional<MovieFile> MovieFile::Open(std::unique_ptr<StreamSource> stream) {
    auto decoder = platform::MovieDecoder::Open(*stream);
    if (!decoder) return {};
    return MovieFile{std::move(stream), std::move(decoder)};
}

FrameSource::FrameSource(MovieFile file)
    : file(std::move(file)), spare(FramesAhead), thread([this](std::stop_token stop) { Decode(stop); }) {}

void FrameSource::SetLoops(bool wanted) {
    std::lock_guard lock(mutex);
    loops = wanted;
    changed.notify_all();
}

bool FrameSource::IsOver() {
    std::lock_guard lock(mutex);
    return ended && ready.empty() && !(loops && hasFrames);
}

void FrameSource::Seek(int64_t frame) {
    std::lock_guard lock(mutex);
    if (awaitsFirstFrame && frame == start) return;  // decoding already starts at this frame
    while (!ready.empty()) spare.push_back(std::move(ready.front())), ready.pop_front();
    seekTarget = start = requested = frame;
    awaitsFirstFrame = true;
    ended = false;
    changed.notify_all();
}

const platform::MovieFrame* FrameSource::Show(int64_t frame) {
    // If the movie has been playing without being drawn, seek instead of racing through all the missed frames.
    if (frame > requested + FramesAhead && GetMillisecondTime() - requestedAt > LongPause) Seek(frame);
    std::unique_lock lock(mutex);
    if (awaitsFirstFrame) changed.wait(lock, [this] { return ended || !ready.empty(); });
    requested = frame;
    requestedAt = GetMillisecondTime();
    bool isNew = false;
    while (!ready.empty() && (awaitsFirstFrame || ready.front().number <= frame)) {
        std::swap(shown, ready.front());
        spare.push_back(std::move(ready.front()));
        ready.pop_front();
        awaitsFirstFrame = false;
        isNew = true;
    }
    if (isNew) changed.notify_all();
    return isNew ? &shown : nullptr;
}

void FrameSource::Decode(std::stop_token stop) {
    int64_t loopStart = 0;  // number of the first frame of the current loop
    std::unique_lock lock(mutex);
    while (true) {
        changed.wait(lock, stop, [&] { return seekTarget >= 0 || (ended ? loops && hasFrames : !spare.empty()); });
        if (stop.stop_requested()) return;
        const int64_t to = std::exchange(seekTarget, -1);
        if (to >= 0 || ended) {
            loopStart = to >= 0 ? to - to % Frames() : loopStart + Frames();
            ended = false;
            hasFrames = false;
            lock.unlock();
            file.decoder->Seek(to >= 0 ? to - loopStart : 0);
            lock.lock();
            continue;
        }
        platform::MovieFrame frame = std::move(spare.back());
        spare.pop_back();
        lock.unlock();
        const bool isFrame = file.decoder->Read(frame);
        frame.number += loopStart;
        lock.lock();
        if (isFrame && seekTarget < 0) {
            ready.push_back(std::move(frame));
            hasFrames = true;
        } else {
            spare.push_back(std::move(frame));
            ended = seekTarget < 0;
        }
        changed.notify_all();
    }
}

}  // namespace library
