// Loads sound files and creates their handles.
#include <algorithm>
#include <charconv>

#include "library/core/limits.h"
#include "library/core/log.h"
#include "library/core/text.h"
#include "library/sound/memory_sound.h"
#include "library/sound/sound.h"
#include "library/sound/sound_handles.h"

namespace library {
namespace {

constexpr int64_t LongestPcm = 180;  // in seconds; longer sounds stay compressed

// Clamps the loop to the sound's length. Returns no loop if the result is empty.
LoopArea Valid(LoopArea loop, int64_t frames) {
    loop = {std::max<int64_t>(loop.start, -1), std::clamp<int64_t>(loop.end, -1, frames)};
    const bool isArea = std::max<int64_t>(loop.start, 0) < (loop.end < 0 ? frames : loop.end);
    return isArea ? loop : LoopArea{};
}

bool IsGiven(LoopArea loop) { return loop.start >= 0 || loop.end >= 0; }

// Decodes a whole sound. Returns null if it is too long, has loop points or can't be decoded.
std::shared_ptr<const Pcm> DecodeWhole(StreamSource& source, const SoundLoad& load) {
    auto reader = SoundReader::Open(source);
    if (!reader || reader->frames / reader->rate > LongestPcm) return nullptr;
    if (IsGiven(load.loop) || (load.readsLoop && reader->loop.start >= 0)) return nullptr;
    auto samples = reader->ReadAll();
    if (!samples || samples->empty()) return nullptr;
    return std::make_shared<Pcm>(Pcm{reader->rate, reader->channels, std::move(*samples)});
}

// Loads a sound with a changed pitch or length. The loop points keep their positions in the music.
Result<Sound> ReadChanged(StreamSource& source, SoundLoad load) {
    const auto sound = DecodeMemorySound(source);
    if (!sound) return sound.Why();
    if (!IsGiven(load.loop) && load.readsLoop)
        if (const auto reader = SoundReader::Open(source)) load.loop = reader->loop;
    return Change(*sound, load);
}

Result<Sound> Read(std::unique_ptr<StreamSource> source, const SoundLoad& load) {
    if (auto song = SongDecoder::Open(*source, load.soundFonts)) {
        SongDecoder* const control = song.get();
        auto stream = std::make_shared<SoundStream>(SoundReader(std::move(song)));
        return Sound{.stays = load.stays, .stream = std::move(stream), .song = control, .loop = load.loop};
    }
    if (load.pitch != 1 || load.length != 1) return ReadChanged(*source, load);
    if (load.keep == SoundLoad::Decoded)
        if (auto pcm = DecodeWhole(*source, load)) return SoundOf(std::move(pcm), load);
    auto reader = SoundReader::Open(std::move(source));
    if (!reader) return NoDecoder();
    if (load.keep != SoundLoad::OnDisk) reader->lead = 1;  // no need to allow for a disk spinning up
    const LoopArea loop = !IsGiven(load.loop) && load.readsLoop ? reader->loop : load.loop;
    auto stream = std::make_shared<SoundStream>(std::move(*reader));
    const LoopArea valid = Valid(loop, stream->Frames());
    return Sound{.stays = load.stays, .stream = std::move(stream), .loop = valid};
}

// Reads NAME_loop.txt next to a sound file. It contains "LOOPSTART=" and then "LOOPEND=" or "LOOPLENGTH=", in frames.
LoopArea ReadLoopText(std::string_view path) {
    const std::string name(path.substr(0, std::min(path.rfind('.'), path.size())));
    const auto file = LoadFileIfAny(name + "_loop.txt");
    if (!file || file->size() < 3) return {};
    std::string_view bytes(reinterpret_cast<const char*>(file->data()), file->size());
    TextEncoding encoding = TextEncoding::ShiftJIS;
    for (const auto& [mark, marked] : {std::pair<std::string_view, TextEncoding>{"\xFF\xFE", TextEncoding::Utf16LE},
                                       {"\xFE\xFF", TextEncoding::Utf16BE},
                                       {"\xEF\xBB\xBF", TextEncoding::Utf8}})
        if (bytes.starts_with(mark)) bytes.remove_prefix(mark.size()), encoding = marked;
    const std::string text = ConvertTextEncoding(bytes.substr(0, 480), encoding, TextEncoding::Utf8);

    // Each keyword must start at the next "L" in the text.
    std::string_view rest = text;
    const auto take = [&rest](std::string_view keyword) -> int64_t {
        if (!rest.starts_with(keyword)) return -1;
        const size_t digits = rest.find_first_of("0123456789", std::min(rest.find('=', keyword.size()), rest.size()));
        int number = -1;
        if (digits == rest.npos) return number;
        const char* end = std::from_chars(rest.data() + digits, rest.data() + rest.size(), number).ptr;
        rest.remove_prefix(size_t(end - rest.data()));
        return number;
    };
    const auto toKeyword = [&rest] { rest.remove_prefix(std::min(rest.find('L'), rest.size())); };
    toKeyword();
    LoopArea loop = {take("LOOPSTART"), -1};
    if (loop.start < 0) return {};
    toKeyword();
    loop.end = take("LOOPEND");
    if (loop.end < 0)
        if (const int64_t length = take("LOOPLENGTH"); length >= 0) loop.end = loop.start + length;
    return loop.start < loop.end ? loop : LoopArea{};
}

using Bytes = std::vector<std::byte>;
std::shared_ptr<const Bytes> Copy(std::span<const std::byte> file) {
    return std::make_shared<const Bytes>(file.begin(), file.end());
}

Result<std::unique_ptr<StreamSource>> OpenFile(std::string_view path, SoundLoad::Keep keep) {
    if (keep == SoundLoad::OnDisk) return OpenFileStream(path);
    auto bytes = LoadWholeFile(path);
    if (!bytes) return bytes.Why();
    return OpenMemoryStream(std::make_shared<const Bytes>(*std::move(bytes)));
}

}  // namespace

Result<int> AddSound(Sound&& content) {
    const int handle = AllocateHandle(HandleType::Sound);
    if (handle < 0) return WhyNoHandle(HandleType::Sound);
    *LookupHandle<Sound>(handle) = std::move(content);
    return handle;
}

Sound SoundOf(std::shared_ptr<const Pcm> pcm, const SoundLoad& load) {
    const auto voices = size_t(std::clamp(load.voices, 1, Sound::MaximumVoices));
    const LoopArea loop = Valid(load.loop, pcm->Frames());
    return {.stays = load.stays, .pcm = std::move(pcm), .loop = loop, .voices = std::vector<Sound::Playing>(voices)};
}

Result<int> LoadSound(std::string_view path, const SoundLoad& load) {
    const auto read = [path = std::string(path), load]() -> Result<Sound> {
        SoundLoad beside = load;
        if (load.readsLoop && load.readsLoopText && !IsGiven(load.loop))
            if (const LoopArea loop = ReadLoopText(path); loop.start >= 0) beside.loop = loop;
        auto source = OpenFile(path, load.keep);
        return source ? Read(std::move(*source), beside) : source.Why();
    };
    return AddHandle(std::string(path), read, {.stays = load.stays});
}

Result<int> LoadSound(std::span<const std::byte> file, const SoundLoad& load) {
    const auto read = [bytes = Copy(file), load] { return Read(OpenMemoryStream(bytes), load); };
    return AddHandle(load.name, read, {.stays = load.stays});
}

// A SoundPart that owns its bytes, so that they remain valid until loading finishes.
struct OwnPart {
    std::string path;
    std::shared_ptr<const Bytes> file;
    int repeats;
};
static Result<Sound> ReadParts(const std::vector<OwnPart>& parts, const SoundLoad& load) {
    std::vector<ReaderPart> readers;
    int64_t length = 0;
    for (const auto& [path, file, repeats] : parts) {
        auto source = path.empty() ? OpenMemoryStream(file) : OpenFile(path, load.keep);
        if (!source) return Fault{path + ": " + source.Why().text};
        auto reader = SoundReader::Open(std::move(*source));
        if (!reader) return path.empty() ? NoDecoder() : Fault{path + ": " + NoDecoder().text};
        if (load.keep != SoundLoad::OnDisk) reader->lead = 1;
        if (!readers.empty() &&
            (reader->rate != readers[0].reader.rate || reader->channels != readers[0].reader.channels))
            return Fault{"All parts of a sound must have the same sample rate and number of channels"};
        length = std::min(length + reader->frames, limits::SoundFrames);
        readers.push_back({std::move(*reader), repeats});
    }
    if (readers.empty()) return Fault{"A sound must have at least one part"};
    auto stream = std::make_shared<SoundStream>(SoundReader(JoinParts(std::move(readers))));
    return Sound{.stays = load.stays, .stream = std::move(stream), .partsLength = length};
}
Result<int> LoadSound(std::span<const SoundPart> parts, const SoundLoad& load) {
    std::vector<OwnPart> own;
    for (const SoundPart& part : parts) own.push_back({part.path, Copy(part.file), part.repeats});
    return AddHandle("", [own = std::move(own), load] { return ReadParts(own, load); }, {.stays = load.stays});
}

std::shared_ptr<SoundStream> OpenMovieSound(std::unique_ptr<StreamSource> movie) {
    auto reader = movie ? SoundReader::Open(std::move(movie), true) : std::nullopt;
    return reader ? std::make_shared<SoundStream>(std::move(*reader)) : nullptr;
}

Result<int> DuplicateSound(int handle, int voices) {
    const Sound* sound = LookupHandle<Sound>(handle);
    if (!sound || !sound->pcm) return Report({"Cannot duplicate the sound: it does not exist or is streamed"});
    return AddSound(SoundOf(sound->pcm, {.voices = voices, .stays = sound->stays}));
}

Result<int> MakeSoundPlayer(int rate, int channels) {
    if (rate <= 0 || rate > limits::SoundRate || channels < 1 || channels > 2)
        return Report({FormatText("Invalid format for a sound player: %d Hz, %d channels", rate, channels)});
    auto queue = std::make_unique<SampleQueue>(rate, channels);
    SampleQueue* const control = queue.get();
    return AddSound({.stream = std::make_shared<SoundStream>(SoundReader(std::move(queue))), .queue = control});
}

}  // namespace library
