// Fuzzes movies in memory: plays from the start, then loops and seeks to several positions. Ogg page checksums are
// repaired first.
#include "library/movie/frame_source.h"
#include "library/sound/stream.h"
#include "tests/fuzz/time_limit.h"
#include "tests/support/ogg.h"

using namespace library;

extern "C" int LLVMFuzzerTestOneInput(const std::byte* data, size_t size) {
    const fuzz::TimeLimit limit;
    const auto file = std::make_shared<std::vector<std::byte>>(data, data + size);
    support::FixOggChecksums(*file);
    auto opened = MovieFile::Open(OpenMemoryStream(file));
    if (!opened) return 0;
    const auto movie = std::make_unique<FrameSource>(*std::move(opened));
    const int64_t frames = movie->Frames();
    const auto play = [&movie](int64_t from) {
        for (int i = 0; i < 20 && !movie->IsOver(); ++i) movie->Show(from + i);
    };
    play(0);
    movie->SetLoops(true);
    for (const int64_t position : {frames - 1, frames / 2, int64_t{0}}) {
        movie->Seek(position);
        play(position);
    }
    if (auto track = SoundReader::Open(OpenMemoryStream(file), true)) {
        const auto sound = std::make_shared<SoundStream>(std::move(*track));
        SoundStream::Start(sound, sound->Frames() / 2, {0, sound->Frames()});
        sound->Pause();
    }
    return 0;
}
