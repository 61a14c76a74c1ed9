#include "image/image_file.h"

extern "C" int LLVMFuzzerTestOneInput(const std::byte* data, size_t size) {
    DoRir::LoadBaseImage({data, size});
    return 0;
}
