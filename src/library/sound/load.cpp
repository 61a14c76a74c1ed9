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
LoopArea ClampedLoop(LoopArea loop, int64_t frames) {
    loop = {std::max<int64_t>(loop.start, -1), std::clamp<int64_t>(loop.end, -1, frames)};
    const bool isArea = std::max<int64_t>(loop.start, 0) < (loop.end < 0 ? frames : loop.end);
    return isArea ? loop : LoopArea{};
}

bool IsGiven(LoopArea loop) { return loop.start >= 0 || loop.end >= 0; }

// Decodes a whole sound. Returns null if it is too long, has loop points or can't be decoded.
std::shared_ptr<const Pcm> DecodeWhole(StreamSource& source, const SoundOptions& options) {
    auto reader = SoundReader::Open(source);
    if (!reader || reader->frames / reader->rate > LongestPcm) return nullptr;
    if (IsGiven(options.loop) || (options.readsLoop && reader->loop.start >= 0)) return nullptr;
    auto samples = reader->ReadAll();
    if (!samples || samples->empty()) return nullptr;
    return std::make_shared<Pcm>(Pcm{reader->rate, reader->channels, std::move(*samples)});
}

// Loads a sound with a changed pitch or length. The loop points keep their positions in the music.
Result<Sound> ReadWithPitchAndLength(StreamSource& source, SoundOptions options) {
    const auto sound = DecodeMemorySound(source);
    if (!sound) return sound.GetError();
    if (!IsGiven(options.loop) && options.readsLoop)
        if (const auto reader = SoundReader::Open(source)) options.loop = reader->loop;
    return ApplyPitchAndLength(*sound, options);
}

Result<Sound> Read(std::unique_ptr<StreamSource> source, const SoundOptions& options) {
    if (auto song = SongDecoder::Open(*source, options.soundFonts)) {
        SongDecoder* const control = song.get();
        auto stream = std::make_shared<SoundStream>(SoundReader(std::move(song)));
        return Sound{
            .persistent = options.persistent, .stream = std::move(stream), .song = control, .loop = options.loop};
    }
    if (options.pitch != 1 || options.length != 1) return ReadWithPitchAndLength(*source, options);
    if (options.storage == SoundOptions::Decoded)
        if (auto pcm = DecodeWhole(*source, options)) return SoundOf(std::move(pcm), options);
    auto reader = SoundReader::Open(std::move(source));
    if (!reader) return NoDecoder();
    if (options.storage != SoundOptions::OnDisk)
        reader->readAheadSeconds = 1;  // no need to allow for a disk spinning up
    const LoopArea loop = !IsGiven(options.loop) && options.readsLoop ? reader->loop : options.loop;
    auto stream = std::make_shared<SoundStream>(std::move(*reader));
    const LoopArea valid = ClampedLoop(loop, stream->Frames());
    return Sound{.persistent = options.persistent, .stream = std::move(stream), .loop = valid};
}

// Reads NAME_loop.txt next to a sound file. It contains "LOOPSTART=" and then "LOOPEND=" or "LOOPLENGTH=", in frames.
LoopArea ReadLoopText(std::string_view path) {
    const std::string name(path.substr(0, std::min(path.rfind('.'), path.size())));
    const auto file = LoadOptionalFile(name + "_loop.txt");
    if (!file || file->size() < 3) return {};
    std::string_view bytes(reinterpret_cast<const char*>(file->data()), file->size());
    TextEncoding encoding = TextEncoding::ShiftJIS;
    for (const auto& [bom, bomEncoding] : {std::pair<std::string_view, TextEncoding>{"\xFF\xFE", TextEncoding::Utf16LE},
                                           {"\xFE\xFF", TextEncoding::Utf16BE},
                                           {"\xEF\xBB\xBF", TextEncoding::Utf8}})
        if (bytes.starts_with(bom)) bytes.remove_prefix(bom.size()), encoding = bomEncoding;
    const std::string text = ConvertTextEncoding(bytes.substr(0, 480), encoding, TextEncoding::Utf8);

    // Each keyword must start at the next "L" in the text.
    std::string_view rest = text;
    const auto readNumber = [&rest](std::string_view keyword) -> int64_t {
        if (!rest.starts_with(keyword)) return -1;
        const size_t digits = rest.find_first_of("0123456789", std::min(rest.find('=', keyword.size()), rest.size()));
        int number = -1;
        if (digits == rest.npos) return number;
        const char* end = std::from_chars(rest.data() + digits, rest.data() + rest.size(), number).ptr;
        rest.remove_prefix(size_t(end - rest.data()));
        return number;
    };
    const auto skipToKeyword = [&rest] { rest.remove_prefix(std::min(rest.find('L'), rest.size())); };
    skipToKeyword();
    LoopArea loop = {readNumber("LOOPSTART"), -1};
    if (loop.start < 0) return {};
    skipToKeyword();
    loop.end = readNumber("LOOPEND");
    if (loop.end < 0)
        if (const int64_t length = readNumber("LOOPLENGTH"); length >= 0) loop.end = loop.start + length;
    return loop.start < loop.end ? loop : LoopArea{};
}

using Bytes = std::vector<std::byte>;
std::shared_ptr<const Bytes> Copy(std::span<const std::byte> file) {
    return std::make_shared<const Bytes>(file.begin(), file.end());
}

Result<std::unique_ptr<StreamSource>> OpenFile(std::string_view path, SoundOptions::Storage storage) {
    if (storage == SoundOptions::OnDisk) return OpenFileStream(path);
    auto bytes = LoadWholeFile(path);
    if (!bytes) return bytes.GetError();
    return OpenMemoryStream(std::make_shared<const Bytes>(*std::move(bytes)));
}

}  // namespace

Result<int> AddSound(Sound&& content) {
    const int handle = AllocateHandle(HandleType::Sound);
    if (handle < 0) return GetHandleError(HandleType::Sound);
    *LookupHandle<Sound>(handle) = std::move(content);
    return handle;
}

Sound SoundOf(std::shared_ptr<const Pcm> pcm, const SoundOptions& options) {
    const auto voices = size_t(std::clamp(options.voices, 1, Sound::MaxVoices));
    const LoopArea loop = ClampedLoop(options.loop, pcm->Frames());
    return {.persistent = options.persistent,
            .pcm = std::move(pcm),
            .loop = loop,
            .voices = std::vector<Sound::Playback>(voices)};
}

Result<int> LoadSound(std::string_view path, const SoundOptions& options) {
    const auto read = [path = std::string(path), options]() -> Result<Sound> {
        SoundOptions resolvedOptions = options;
        if (options.readsLoop && options.readsLoopText && !IsGiven(options.loop))
            if (const LoopArea loop = ReadLoopText(path); loop.start >= 0) resolvedOptions.loop = loop;
        auto source = OpenFile(path, options.storage);
        return source ? Read(std::move(*source), resolvedOptions) : source.GetError();
    };
    return AddHandle(std::string(path), read, {.persistent = options.persistent});
}

Result<int> LoadSound(std::span<const std::byte> file, const SoundOptions& options) {
    const auto read = [bytes = Copy(file), options] { return Read(OpenMemoryStream(bytes), options); };
    return AddHandle(options.name, read, {.persistent = options.persistent});
}

// A SoundPart that owns its bytes, so that they remain valid until loading finishes.
struct OwnedPart {
    std::string path;
    std::shared_ptr<const Bytes> file;
    int repeats;
};
static Result<Sound> ReadParts(const std::vector<OwnedPart>& parts, const SoundOptions& options) {
    std::vector<ReaderPart> readers;
    int64_t length = 0;
    for (const auto& [path, file, repeats] : parts) {
        auto source = path.empty() ? OpenMemoryStream(file) : OpenFile(path, options.storage);
        if (!source) return Error{path + ": " + source.GetError().text};
        auto reader = SoundReader::Open(std::move(*source));
        if (!reader) return path.empty() ? NoDecoder() : Error{path + ": " + NoDecoder().text};
        if (options.storage != SoundOptions::OnDisk) reader->readAheadSeconds = 1;
        if (!readers.empty() &&
            (reader->rate != readers[0].reader.rate || reader->channels != readers[0].reader.channels))
            return Error{"All parts of a sound must have the same sample rate and number of channels"};
        length = std::min(length + reader->frames, limits::SoundFrames);
        readers.push_back({std::move(*reader), repeats});
    }
    if (readers.empty()) return Error{"A sound must have at least one part"};
    auto stream = std::make_shared<SoundStream>(SoundReader(JoinParts(std::move(readers))));
    return Sound{.persistent = options.persistent, .stream = std::move(stream), .partsLength = length};
}
Result<int> LoadSound(std::span<const SoundPart> parts, const SoundOptions& options) {
    std::vector<OwnedPart> ownedParts;
    for (const SoundPart& part : parts) ownedParts.push_back({part.path, Copy(part.file), part.repeats});
    return AddHandle("", [ownedParts = std::move(ownedParts), options] { return ReadParts(ownedParts, options); },
                     {.persistent = options.persistent});
}

std::shared_ptr<SoundStream> OpenMovieSound(std::unique_ptr<StreamSource> movie) {
    auto reader = movie ? SoundReader::Open(std::move(movie), true) : std::nullopt;
    return reader ? std::make_shared<SoundStream>(std::move(*reader)) : nullptr;
}

Result<int> DuplicateSound(int handle, int voices) {
    const Sound* sound = LookupHandle<Sound>(handle);
    if (!sound || !sound->pcm) return Report({"Cannot duplicate the sound: it does not exist or is streamed"});
    return AddSound(SoundOf(sound->pcm, {.voices = voices, .persistent = sound->persistent}));
}

Result<int> MakeSoundPlayer(int rate, int channels) {
    if (rate <= 0 || rate > limits::SoundRate || channels < 1 || channels > 2)
        return Report({FormatText("Invalid format for a sound player: %d Hz, %d channels", rate, channels)});
    auto queue = std::make_unique<SampleQueue>(rate, channels);
    SampleQueue* const control = queue.get();
    return AddSound({.stream = std::make_shared<SoundStream>(SoundReader(std::move(queue))), .queue = control});
}

}  // namespace library
