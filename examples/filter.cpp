// An image tool that opens no window: it reads an image, blurs and scales it, and writes it as a PNG file.
//     filter IMAGE RESULT.png [WIDTH]
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "library/image/filter.h"
#include "library/image/image_file.h"

using namespace library;

// Blurs the image and scales it to `width`, keeping its aspect ratio.
static Result<Image> SoftenAndScale(const Image& picture, int width) {
    Image soft = MakeImage(picture.width, picture.height, ARGB32);
    if (const auto done = FilterImage(picture, soft, Gauss{.pixelWidth = 8, .strength = 100}); !done) return done.Why();

    const Size size = {width, int(std::max<int64_t>(int64_t{picture.height} * width / picture.width, 1))};
    Image scaled = MakeImage(size.width, size.height, ARGB32);
    if (!scaled) return Fault{"The result would be too large"};
    if (const auto done = FilterImage(soft, scaled, Lanczos3{size}); !done) return done.Why();
    return scaled;
}

static Result<void> Run(const char* from, const char* to, int width) {
    const auto picture = LoadImage(from);
    if (!picture) return Fault{std::string(from) + ": " + picture.Why().text};
    const auto result = SoftenAndScale(*picture, width);
    if (!result) return result.Why();
    return WritePNG(to, *result, 6);
}

int main(int count, char** words) {
    const int width = count == 4 ? std::atoi(words[3]) : 320;
    if (count < 3 || width < 1) {
        std::fputs("Usage: filter IMAGE RESULT.png [WIDTH]\n", stderr);
        return 2;
    }
    if (const auto done = Run(words[1], words[2], width); !done) {
        std::fprintf(stderr, "%s\n", done.Why().text.c_str());
        return 1;
    }
}
