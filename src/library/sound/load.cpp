// From files to Sound handles.
#include <algorithm>
#include <charconv>

#include "core/log.h"
#include "core/text.h"
#include "sound/sound.h"
#include "sound/sound_handles.h"

namespace library {
namespace {

constexpr int64_t LongestPcm = 180;  // seconds; what is longer stays compressed

enum class DataType { Pcm = 0, Memory = 2, File = 3 };
DataType dataType = DataType::Pcm;
bool ignoreLoopTags = false;

int AddStream(std::shared_ptr<SoundStream> stream, LoopArea loop, bool keep) {
    if (!stream) return LogWriteError(-1, "音声データのオープンに失敗しました\n");
    if (loop.start < 0 && !ignoreLoopTags) loop = stream->Loop();
    const bool isArea = loop.start >= 0 && loop.start < std::min(loop.end, stream->Frames());
    return AddSound({.keep = keep, .stream = std::move(stream), .loop = isArea ? loop : LoopArea{}});
}

// Decodes a short sound; null when it is long or loops inside.
std::shared_ptr<const Pcm> DecodeWhole(std::span<const std::byte> file) {
    const auto stream = OpenMemoryStream(file);
    auto reader = SoundReader::Open(*stream);
    if (!reader || reader->frames / reader->rate > LongestPcm) return nullptr;
    if (reader->loop.start >= 0 && !ignoreLoopTags) return nullptr;
    auto samples = reader->ReadAll();
    if (!samples || samples->empty()) return nullptr;
    return std::make_shared<Pcm>(Pcm{reader->rate, reader->channels, std::move(*samples)});
}

int AddFile(std::vector<std::byte>&& file, int voices, DataType type, LoopArea loop) {
    if (type == DataType::Pcm && loop.start < 0)
        if (auto pcm = DecodeWhole(file)) return AddSound(std::move(pcm), voices);
    return AddStream(SoundStream::Open(std::move(file)), loop, false);
}

// The text beside a sound file: "LOOPSTART=" and "LOOPEND=" or "LOOPLENGTH=", in frames.
LoopArea ReadLoopText(std::string_view path) {
    const std::string name(path.substr(0, std::min(path.rfind('.'), path.size())));
    const auto file = LoadWholeFile(name + "_loop.txt");
    if (!file || file->size() < 3) return {};
    std::string_view bytes(reinterpret_cast<const char*>(file->data()), file->size());
    TextEncoding encoding = TextEncoding::ShiftJIS;
    for (const auto& [mark, marked] : {std::pair<std::string_view, TextEncoding>{"\xFF\xFE", TextEncoding::Utf16LE},
                                       {"\xFE\xFF", TextEncoding::Utf16BE},
                                       {"\xEF\xBB\xBF", TextEncoding::Utf8}})
        if (bytes.starts_with(mark)) bytes.remove_prefix(mark.size()), encoding = marked;
    const std::string text = ConvertTextEncoding(bytes.substr(0, 480), encoding, TextEncoding::Utf8);

    // Each keyword begins with the first "L" that follows.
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

int LoadFile(std::string_view path, int voices, DataType type) {
    const LoopArea loop = ignoreLoopTags ? LoopArea{} : ReadLoopText(path);
    if (type == DataType::File) {
        auto source = OpenFileStream(path);
        if (!source) return LogFormat("Sound File Open Error : %s", path), -1;
        return AddStream(SoundStream::Open(std::move(source), false), loop, false);
    }
    auto file = LoadWholeFile(path);
    if (!file) return LogFormat("Sound File Load Error : %s", path), -1;
    return AddFile(std::move(*file), voices, type, loop);
}

}  // namespace

int AddSound(Sound&& content) {
    const int handle = AllocateHandle(HandleType::Sound);
    if (handle != -1) *LookupHandle<Sound>(handle) = std::move(content);
    return handle;
}

int AddSound(std::shared_ptr<const Pcm> pcm, int voices) {
    const auto count = size_t(std::clamp(voices, 1, Sound::MaximumVoices));
    return AddSound({.pcm = std::move(pcm), .voices = std::vector<Sound::Playing>(count)});
}

int SetSoundLoadDataType(int type) {
    if (type < 0 || type > 3) return -1;
    dataType = type == 1 ? DataType::Pcm : DataType(type);
    return 0;
}

void SetSoundLoadIgnoreLoopTags(bool ignore) { ignoreLoopTags = ignore; }

int LoadSoundHandleFromMemory(std::span<const std::byte> file, int voices) {
    if (voices > Sound::MaximumVoices) return -1;
    return AddFile({file.begin(), file.end()}, voices, dataType, {});
}

int LoadSoundHandleFromFile(std::string_view path, int voices) { return LoadFile(path, voices, dataType); }

int LoadMovieSound(std::unique_ptr<StreamSource> movie) {
    auto stream = movie ? SoundStream::Open(std::move(movie), true) : nullptr;
    return stream ? AddSound({.keep = true, .stream = std::move(stream)}) : -1;
}

int LoadStreamedSoundFile(std::string_view path) {
    const auto isWave = [](std::string_view end) {
        return std::ranges::equal(end, std::string_view("wav"), [](char a, char b) { return (a | 0x20) == b; });
    };
    return LoadFile(path, 1,
                    path.size() >= 3 && isWave(path.substr(path.size() - 3)) ? DataType::File : DataType::Memory);
}

int DuplicateSoundHandle(int handle, int voices) {
    const Sound* sound = LookupHandle<Sound>(handle);
    if (!sound || !sound->pcm) return -1;
    return AddSound(sound->pcm, voices);
}

}  // namespace library
