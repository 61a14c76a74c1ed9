// Forwards calls for sound, movies, MIDI, downloads and zip files to the shared object `varn_media`.
#include <future>
#include <memory>

#include "platform/media/media.h"
#include "platform/module.h"
#include "platform/report.h"

namespace platform {

static Result<const MediaLibrary*> LoadMediaLibrary() {
    auto module = Module::OpenBundled("varn_media.so");
    if (!module) {
        Error error = {"Movies, MIDI, downloads and most sound formats need varn_media.so. " + module.GetError().text};
        ReportLine(error.text);
        return error;
    }
    static const Module* const open = module->release();
    return static_cast<const MediaLibrary*>(open->Find("varnMedia"));
}

// Loads `varn_media` on the first call. It is never unloaded, because threads may still be decoding during `exit`.
static const Result<const MediaLibrary*>& GetMediaLibrary() {
    static const auto* const library =
        std::make_unique<const Result<const MediaLibrary*>>(LoadMediaLibrary()).release();
    return *library;
}

void PreloadDecoders() {
    static const std::future<void> loading = std::async(std::launch::async, [] { GetMediaLibrary(); });
}

Error GetDecoderError(std::string message) {
    const auto& media = GetMediaLibrary();
    return media ? Error{std::move(message)} : media.GetError();
}

std::unique_ptr<SoundDecoder> SoundDecoder::Open(ByteSource& source) {
    const auto& media = GetMediaLibrary();
    return media ? (*media)->openSound(source) : nullptr;
}

std::unique_ptr<MovieDecoder> MovieDecoder::Open(ByteSource& source) {
    const auto& media = GetMediaLibrary();
    return media ? (*media)->openMovie(source) : nullptr;
}

std::unique_ptr<Synth> Synth::Open(int rate, std::span<const std::string> fonts) {
    const auto& media = GetMediaLibrary();
    return media ? (*media)->makeSynth(rate, fonts) : nullptr;
}

HttpResponse FetchHttp(const HttpRequest& request, HttpProgress& progress, std::stop_token stop) {
    const auto& media = GetMediaLibrary();
    return media ? (*media)->fetchHttp(request, progress, stop) : HttpResponse{.error = media.GetError().text};
}

std::optional<std::vector<ZipEntry>> ReadZip(std::span<const std::byte> file, int64_t maximumSize,
                                             std::stop_token stop) {
    const auto& media = GetMediaLibrary();
    return media ? (*media)->readZip(file, maximumSize, stop) : std::nullopt;
}

}  // namespace platform
