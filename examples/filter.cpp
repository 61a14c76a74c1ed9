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
static Result<Image> BlurAndScale(const Image& image, int width) {
    Image blurred = MakeImage(image.width, image.height, ARGB32);
    if (const auto done = FilterImage(image, blurred, Gauss{.pixelWidth = 8, .strength = 100}); !done)
        return done.GetError();

    const Size size = {width, int(std::max<int64_t>(int64_t{image.height} * width / image.width, 1))};
    Image scaled = MakeImage(size.width, size.height, ARGB32);
    if (!scaled) return Error{"The result would be too large"};
    if (const auto done = FilterImage(blurred, scaled, Lanczos3{size}); !done) return done.GetError();
    return scaled;
}

static Result<void> Run(const char* from, const char* to, int width) {
    const auto image = LoadImage(from);
    if (!image) return Error{std::string(from) + ": " + image.GetError().text};
    const auto result = BlurAndScale(*image, width);
    if (!result) return result.GetError();
    return WritePNG(to, *result, 6);
}

int main(int count, char** arguments) {
    const int width = count == 4 ? std::atoi(arguments[3]) : 320;
    if (count < 3 || width < 1) {
        std::fputs("Usage: filter IMAGE RESULT.png [WIDTH]\n", stderr);
        return 2;
    }
    if (const auto done = Run(arguments[1], arguments[2], width); !done) {
        std::fprintf(stderr, "%s\n", done.GetError().text.c_str());
        return 1;
    }
}
