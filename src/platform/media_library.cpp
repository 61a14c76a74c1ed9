// Hands sound, movies, MIDI, downloads and zip files over to the shared object `varn_media`.
#include <future>

#include "platform/media/media.h"
#include "platform/module.h"
#include "platform/report.h"

namespace platform {

const MediaLibrary* GetMediaLibrary() {
    // Never closed: when the program ends by `exit`, threads may still decode.
    static const Module* const module = [] {
        auto opened = Module::Open("varn_media.so");
        if (!opened)
            ReportLine("varn_media.so can't be loaded: no movie and no MIDI plays, and only few kinds of sound");
        return opened.release();
    }();
    return module ? static_cast<const MediaLibrary*>(module->Find("varnMedia")) : nullptr;
}

void LoadDecoders() {
    static const std::future<void> loading = std::async(std::launch::async, [] { GetMediaLibrary(); });
}

std::unique_ptr<SoundDecoder> SoundDecoder::Open(ByteSource& source) {
    const MediaLibrary* media = GetMediaLibrary();
    return media ? media->openSound(source) : nullptr;
}

std::unique_ptr<MovieDecoder> MovieDecoder::Open(ByteSource& source) {
    const MediaLibrary* media = GetMediaLibrary();
    return media ? media->openMovie(source) : nullptr;
}

std::unique_ptr<Synth> Synth::Open(int rate, std::span<const std::string> fonts) {
    const MediaLibrary* media = GetMediaLibrary();
    return media ? media->makeSynth(rate, fonts) : nullptr;
}

HttpResponse FetchHttp(const HttpRequest& request, HttpProgress& progress, std::stop_token stop) {
    const MediaLibrary* media = GetMediaLibrary();
    return media ? media->fetchHttp(request, progress, stop) : HttpResponse{.error = "varn_media.so can't be loaded"};
}

std::optional<std::vector<ZipEntry>> ReadZip(std::span<const std::byte> file, int64_t maximumSize,
                                             std::stop_token stop) {
    const MediaLibrary* media = GetMediaLibrary();
    return media ? media->readZip(file, maximumSize, stop) : std::nullopt;
}

}  // namespace platform
