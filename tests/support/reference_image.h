// Compares images with the reference images in the folder PICTURES. On a mismatch, the actual image is written to the
// working directory, normally next to the test executables. If it is correct, copy it over the reference image.
#pragma once
#include <cstdlib>
#include <string>

#include "library/image/image_file.h"
#include "tests/support/support.h"

namespace support {

// Font hinting and rasterisation vary between machines, so up to 40 pixels may differ by more than 32 in a channel.
inline void ExpectMatchesReference(const std::string& name, const library::ImageView& actual) {
    const std::string file = ReadText(PICTURES "/" + name + ".png");
    const auto reference = library::LoadImage(Bytes(file));
    library::Image expectedPixels = library::MakeImage(actual.width, actual.height, library::XRGB32);
    library::Image actualPixels = library::MakeImage(actual.width, actual.height, library::XRGB32);
    int different = actual.width * actual.height;
    if (reference && reference->width == actual.width && reference->height == actual.height) {
        library::CopyImage(*reference, expectedPixels), library::CopyImage(actual, actualPixels);
        different = 0;
        for (int y = 0; y < actual.height; ++y)
            for (int x = 0; x < actual.width; ++x) {
                bool differs = false;
                for (int i = 0; i < 3; ++i)
                    differs |= std::abs(int(actualPixels.At(x, y)[i]) - int(expectedPixels.At(x, y)[i])) > 32;
                different += differs;
            }
    }
    if (different > 40) {
        EXPECT_TRUE(library::WritePNG(name + ".png", actual, 9));
    }
    EXPECT_LE(different, 40) << "see " << name << ".png";
}

}  // namespace support
