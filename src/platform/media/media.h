// The interface of the shared object `varn_media`, which contains everything that depends on slow-loading libraries.
#pragma once
#include <memory>
#include <span>
#include <string>

#include "platform/http.h"
#include "platform/media_decoder.h"
#include "platform/synth.h"
#include "platform/zip.h"

namespace platform {

struct MediaLibrary {
    std::unique_ptr<SoundDecoder> (*openSound)(ByteSource& source);
    std::unique_ptr<MovieDecoder> (*openMovie)(ByteSource& source);
    std::unique_ptr<Synth> (*makeSynth)(int rate, std::span<const std::string> fonts);
    HttpResponse (*fetchHttp)(const HttpRequest& request, HttpProgress& progress, std::stop_token stop);
    std::optional<std::vector<ZipEntry>> (*readZip)(std::span<const std::byte> file, int64_t maximumSize,
                                                    std::stop_token stop);
};

extern "C" [[gnu::visibility("default")]] const MediaLibrary varnMedia;

}  // namespace platform
