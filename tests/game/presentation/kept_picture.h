// Screens beside pictures that are kept with the tests. A test that fails writes what it saw beside the test programs:
// when that is right, it becomes the kept picture.
#pragma once
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "files/streams.h"
#include "graphics/graphs.h"
#include "graphics/screens.h"
#include "image/image_file.h"

namespace varn {

// Fonts may be hinted a little differently elsewhere: a few pixels count for nothing.
inline void ExpectAsKept(const std::string& name, int width, int height) {
    const library::BaseImage screen = *library::ReadGraph(library::BackScreen);
    const auto file = library::LoadWholeFile(std::string(PICTURES "/") + name + ".png");
    const auto kept = file ? library::LoadBaseImage(*file) : std::nullopt;
    int different = width * height;
    if (kept && kept->width == width && kept->height == height) {
        library::BaseImage same = library::MakeBaseImage(width, height, library::XRGB32);
        library::BltBaseImage(*kept, {0, 0, width, height}, same, {0, 0});
        different = 0;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const uint32_t one = screen.Row<uint32_t>(y)[x], other = same.Row<uint32_t>(y)[x];
                bool differs = false;
                for (int shift = 0; shift < 24; shift += 8)
                    differs |= std::abs(int(one >> shift & 255) - int(other >> shift & 255)) > 32;
                different += differs;
            }
    }
    if (different > 40) library::WriteBaseImageAsPNG(name + ".png", screen, 9);
    EXPECT_LE(different, 40) << "see " << name << ".png";
}

}  // namespace varn
