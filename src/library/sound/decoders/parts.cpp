// Plays several files in sequence as one sound.
#include <algorithm>

#include "library/core/limits.h"
#include "library/sound/decoders/decoder.h"

namespace library {
namespace {

class Parts final : public platform::SoundDecoder {
public:
    explicit Parts(std::vector<ReaderPart> list) : parts(std::move(list)) {
        rate = parts[0].reader.rate;
        channels = parts[0].reader.channels;
        readAheadSeconds = parts[0].reader.readAheadSeconds;
        for (const ReaderPart& part : parts) frames = std::min(frames + Length(part), limits::SoundFrames);
    }

    size_t Read(std::span<int16_t> samples) override {
        size_t done = 0;
        while (current < parts.size() && done < samples.size()) {
            const size_t count = parts[current].reader.Read(samples.subspan(done)) * size_t(channels);
            done += count;
            hasPlayed |= count > 0;
            if (!count) Advance();
        }
        return done / size_t(channels);
    }

    void Seek(int64_t frame) override {
        for (current = 0; current < parts.size() && frame >= Length(parts[current]); ++current)
            frame -= Length(parts[current]);
        passes = 0;
        hasPlayed = false;
        if (current == parts.size()) return;
        SoundReader& reader = parts[current].reader;
        passes = frame / reader.frames;
        reader.Seek(frame % reader.frames);
    }

private:
    static int64_t Length(const ReaderPart& part) {  // including its repeats
        const int64_t once = part.reader.frames, count = int64_t{part.repeats} + 1;
        if (!once) return 0;
        return count <= 0 || once > limits::SoundFrames / count ? limits::SoundFrames : once * count;
    }

    // Advances to the next repeat or the next part. An empty part is not repeated.
    void Advance() {
        const int repeats = parts[current].repeats;
        if (hasPlayed && (repeats < 0 || passes < repeats))
            ++passes;
        else
            ++current, passes = 0;
        hasPlayed = false;
        if (current < parts.size()) parts[current].reader.Seek(0);
    }

    std::vector<ReaderPart> parts;
    size_t current = 0;
    int64_t passes = 0;      // completed passes through the current part
    bool hasPlayed = false;  // the current pass has produced samples
};

}  // namespace

std::unique_ptr<platform::SoundDecoder> JoinParts(std::vector<ReaderPart> parts) {
    return std::make_unique<Parts>(std::move(parts));
}

}  // namespace library
