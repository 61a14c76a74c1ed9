// The pictures of a movie, decoded ahead of their time on a thread of its own.
#pragma once
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "library/files/streams.h"
#include "platform/media_decoder.h"

namespace library {

struct MovieFile {
    std::unique_ptr<StreamSource> stream;
    std::unique_ptr<platform::MovieDecoder> decoder;

    static std::optional<MovieFile> Open(std::unique_ptr<StreamSource> stream);  // nothing when it is no movie
};

class FrameSource {
public:
    explicit FrameSource(MovieFile file);  // the thread gets the priority of the one that calls

    int Width() const { return file.decoder->width; }
    int Height() const { return file.decoder->height; }
    double Rate() const { return file.decoder->rate; }
    int64_t Frames() const { return file.decoder->frames; }
    bool IsTheora() const { return file.decoder->isTheora; }

    void SetLoops(bool loops);  // after the last picture the first one follows, with the next number
    bool IsOver();              // no other picture follows
    void Seek(int64_t frame);
    // The picture for a frame, counted on over all rounds; null when the last one still is right. Only the first one
    // after the start, a seek or a long time without a call is waited for: a slow machine shows others late. Valid
    // until the next call.
    const platform::MovieFrame* Show(int64_t frame);
    const platform::MovieFrame& Shown() const { return shown; }  // the last one that it gave

private:
    void Decode(std::stop_token stop);

    MovieFile file;  // the thread's, but for its constants

    std::mutex mutex;  // guards what follows
    std::condition_variable_any changed;
    std::deque<platform::MovieFrame> ready;
    std::vector<platform::MovieFrame> spare;  // memory for the next ones
    int64_t sought = 0;                       // where to go on; -1 when the thread has gone there
    int64_t start = 0;                        // where the last seek led
    bool first = true;                        // nothing was shown since
    bool loops = false, ended = false;
    bool hasFrames = false;  // in this round: without any, the next one would have none, either

    int64_t asked = 0, askedAt = 0;  // the last frame that was wanted, and when, in ms
    platform::MovieFrame shown;
    std::jthread thread;  // the last member: it ends first
};

}  // namespace library
