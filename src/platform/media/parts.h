// The functions that make up the shared object `varn_media`.
#pragma once
#include "platform/media/media.h"

namespace platform {

std::unique_ptr<SoundDecoder> OpenSound(ByteSource& source);
std::unique_ptr<MovieDecoder> OpenMovie(ByteSource& source);
std::unique_ptr<Synth> MakeSynth(int rate, std::span<const std::string> fonts);
HttpResponse FetchWithCurl(const HttpRequest& request, HttpProgress& progress, std::stop_token stop);
std::optional<std::vector<ZipEntry>> ReadZipFile(std::span<const std::byte> file, int64_t maximumSize,
                                                 std::stop_token stop);

}  // namespace platform
