#include "library/movie/frame_source.h"

#include <utility>

namespace library {

constexpr size_t Ahead = 8;  // pictures

std::optional<MovieFile> MovieFile::Open(std::unique_ptr<StreamSource> stream) {
    auto decoder = platform::MovieDecoder::Open(*stream);
    if (!decoder) return {};
    return MovieFile{std::move(stream), std::move(decoder)};
}

FrameSource::FrameSource(MovieFile file)
    : file(std::move(file)), spare(Ahead), thread([this](std::stop_token stop) { Decode(stop); }) {}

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
    if (first && frame == start) return;  // what is decoded begins there
    while (!ready.empty()) spare.push_back(std::move(ready.front())), ready.pop_front();
    sought = start = frame;
    first = true;
    ended = false;
    changed.notify_all();
}

const platform::MovieFrame* FrameSource::Show(int64_t frame) {
    std::unique_lock lock(mutex);
    if (first) changed.wait(lock, [this] { return ended || !ready.empty(); });
    bool isNew = false;
    while (!ready.empty() && (first || ready.front().number <= frame)) {
        std::swap(shown, ready.front());
        spare.push_back(std::move(ready.front()));
        ready.pop_front();
        first = false;
        isNew = true;
    }
    if (isNew) changed.notify_all();
    return isNew ? &shown : nullptr;
}

void FrameSource::Decode(std::stop_token stop) {
    int64_t round = 0;  // number of its first frame
    std::unique_lock lock(mutex);
    while (true) {
        changed.wait(lock, stop, [&] { return sought >= 0 || (ended ? loops && hasFrames : !spare.empty()); });
        if (stop.stop_requested()) return;
        const int64_t to = std::exchange(sought, -1);
        if (to >= 0 || ended) {
            round = to >= 0 ? 0 : round + file.decoder->frames;
            ended = false;
            hasFrames = false;
            lock.unlock();
            file.decoder->Seek(std::max<int64_t>(to, 0));
            lock.lock();
            continue;
        }
        platform::MovieFrame frame = std::move(spare.back());
        spare.pop_back();
        lock.unlock();
        const bool isFrame = file.decoder->Read(frame);
        frame.number += round;
        lock.lock();
        if (isFrame && sought < 0) {
            ready.push_back(std::move(frame));
            hasFrames = true;
        } else {
            spare.push_back(std::move(frame));
            ended = sought < 0;
        }
        changed.notify_all();
    }
}

}  // namespace library
