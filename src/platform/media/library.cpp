#include "platform/media/parts.h"

namespace platform {

extern "C" {
const MediaLibrary varnMedia = {OpenSound, OpenMovie, MakeSynth, FetchWithCurl, ReadZipFile};
}

}  // namespace platform
