// Fuzzes all sound formats, using them as the game does. The input is a complete file, whose Ogg page checksums are
// repaired. If the first byte is 0, the rest supplies the header fields of a WAVE file with valid samples.
#include <cstdlib>
#include <cstring>

#include "library/core/handles.h"
#include "library/sound/sound_handles.h"
#include "tests/fuzz/time_limit.h"
#include "tests/support/ogg.h"

using namespace library;

namespace {

std::vector<std::byte> MakeWave(const std::byte* data, size_t size) {
    std::vector<std::byte> file;
    const auto add = [&file](const auto& value) {
        const auto bytes = std::as_bytes(std::span(&value, 1));
        file.insert(file.end(), bytes.begin(), bytes.end());
    };
    struct {
        uint32_t rate, loopStart, loopEnd;
        uint16_t formatTag, channels, frameBytes;
    } header = {};
    std::memcpy(&header, data, std::min(size, sizeof header));
    add(std::array{'R', 'I', 'F', 'F', '\0', '\0', '\0', '\0', 'W', 'A', 'V', 'E', 'f', 'm', 't', ' '});
    add(uint32_t{16}), add(header.formatTag), add(header.channels), add(header.rate), add(header.rate);
    add(header.frameBytes), add(uint16_t{16});
    add(std::array{'s', 'm', 'p', 'l'}), add(uint32_t{60}), add(std::array<uint32_t, 11>{});
    add(header.loopStart), add(header.loopEnd), add(std::array<uint32_t, 2>{});
    add(std::array{'d', 'a', 't', 'a'}), add(uint32_t{20000}), add(std::array<int16_t, 10000>{1, 2, 3});
    return file;
}

void PlayBriefly(const std::shared_ptr<SoundStream>& stream, int64_t from, const PlayRange& range) {
    const auto output = SoundStream::Start(stream, from, range);
    for (int i = 0; i < 8; ++i) {
        output->ring.Consume(output->ring.Content().size());
        stream->Refill();
        stream->Position();
    }
    stream->Pause();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::byte* data, size_t size) {
    const fuzz::TimeLimit limit;
    static const bool started = (setenv("SDL_AUDIODRIVER", "dummy", 1), StartSound(), true);
    if (!started || !size) return 0;
    const bool isHeader = data[0] == std::byte(0);
    std::vector<std::byte> file = isHeader ? MakeWave(data + 1, size - 1) : std::vector(data, data + size);
    support::FixOggChecksums(file);

    DeleteHandle(LoadMemorySound(file).ValueOr(-1));
    const SoundPart parts[] = {{.file = file, .repeats = 2}, {.file = file, .repeats = -1}};
    for (const auto& loaded : {LoadSound(file), LoadSound(parts)})
        if (loaded) {
            SetSoundPosition(*loaded, GetSoundState(*loaded)->length / 2);
            PlaySound(*loaded, PlayType::Looping, false);
            DeleteHandle(*loaded);
        }
    auto source = OpenMemoryStream(std::make_shared<const std::vector<std::byte>>(file));
    auto song = SongDecoder::Open(*source, {});
    auto reader = song ? std::optional<SoundReader>(std::move(song)) : SoundReader::Open(std::move(source));
    if (!reader) return 0;
    const auto stream = std::make_shared<SoundStream>(std::move(*reader));
    const int64_t frames = stream->Frames();
    const LoopArea loop = stream->Loop();
    PlayBriefly(stream, 0, {0, frames});
    PlayBriefly(stream, frames / 2, {frames / 3, frames, true});
    if (loop.start >= 0 && loop.start < std::min(loop.end, frames))
        PlayBriefly(stream, std::max<int64_t>(loop.end - 10, 0), {loop.start, std::min(loop.end, frames), true});
    return 0;
}
