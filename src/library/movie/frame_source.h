// Decodes a movie's frames ahead of time on a dedicated thread.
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

    static std::optional<MovieFile> Open(std::unique_ptr<StreamSource> stream);  // returns nothing if it is not a movie
};

class FrameSource {
public:
    explicit FrameSource(MovieFile file);  // the decoding thread inherits the calling thread's priority

    int Width() const { return file.decoder->width; }
    int Height() const { return file.decoder->height; }
    double Rate() const { return file.decoder->rate; }
    int64_t Frames() const { return file.decoder->frames; }
    bool IsTheora() const { return file.decoder->isTheora; }

    void SetLoops(bool loops);  // when looping, frame numbers keep increasing after the last frame
    bool IsOver();              // returns true if no more frames will follow
    void Seek(int64_t frame);
    // Returns the frame with this number, counted across loops, or null if the last one returned is still current.
    // Blocks only for the first frame after the start, a seek or a long gap between calls; on a slow machine other
    // frames are shown late. The result is valid until the next call.
    const platform::MovieFrame* Show(int64_t frame);
    const platform::MovieFrame& Shown() const { return shown; }  // the last frame that Show returned

private:
    void Decode(std::stop_token stop);

    MovieFile file;  // used only by the decoding thread, except for its constant properties

    std::mutex mutex;  // guards the members below
    std::condition_variable_any changed;
    std::deque<platform::MovieFrame> ready;
    std::vector<platform::MovieFrame> spare;  // buffers for upcoming frames
    int64_t seekTarget = 0;                   // pending seek target; -1 once the thread has taken it
    int64_t start = 0;                        // target of the last seek
    bool awaitsFirstFrame = true;             // no frame has been shown since that seek
    bool loops = false, ended = false;
    bool hasFrames = false;  // the current loop produced a frame; if it didn't, the next one won't either

    int64_t requested = 0, requestedAt = 0;  // the last frame requested, and the time of the request in ms
    platform::MovieFrame shown;
    std::jthread thread;  // declared last so that it is joined first
};

}  // namespace library
