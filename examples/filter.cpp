// A tool without a window: reads a picture, blurs and scales it, and writes it.
//     filter PICTURE RESULT.png [WIDTH]
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <string_view>

#include "library/image/filter.h"
#include "library/image/image_file.h"

using namespace library;

// As high as the picture's proportions ask for.
static Result<Image> SoftenAndScale(const Image& picture, int width) {
    Image soft = MakeImage(picture.width, picture.height, ARGB32);
    if (const auto done = FilterImage(picture, soft, Gauss{.pixelWidth = 8, .strength = 100}); !done) return done.Why();

    const Size size = {width, std::max(int(int64_t{picture.height} * width / picture.width), 1)};
    Image scaled = MakeImage(size.width, size.height, ARGB32);
    if (!scaled) return Fault{"The result is too large"};
    if (const auto done = FilterImage(soft, scaled, Lanczos3{size}); !done) return done.Why();
    return scaled;
}

static Result<void> Run(std::string_view from, std::string_view to, int width) {
    const Result<Image> picture = LoadImage(from);
    if (!picture) return picture.Why();
    const Result<Image> result = SoftenAndScale(*picture, width);
    if (!result) return result.Why();
    return WritePNG(to, *result, 6);
}

int main(int count, char** words) {
    int width = 320;
    const std::string_view number = count == 4 ? words[3] : "320";
    std::from_chars(number.data(), number.data() + number.size(), width);
    if (count < 3 || count > 4 || width < 1) {
        std::fputs("filter PICTURE RESULT.png [WIDTH]\n", stderr);
        return 2;
    }
    if (const auto done = Run(words[1], words[2], width); !done) {
        std::fprintf(stderr, "%s: %s\n", words[1], done.Why().text.c_str());
        return 1;
    }
}
