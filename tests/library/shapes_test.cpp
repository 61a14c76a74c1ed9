// Checks that shapes cover the same pixels in every renderer, using thousands of random shapes. Each shape is seeded
// with its index, so it is reproducible.
#include <cstdlib>
#include <random>

#include "tests/library/graphics/graphics_test.h"

using namespace library;

namespace {

// The environment variable SHAPES sets the number of images. The default takes about a second, and 4000 images
// contain a million shapes.
constexpr int ShapesInPicture = 250;  // each shape adds 1 to the blue channel of its pixels
int CountPictures() {
    const char* wanted = std::getenv("SHAPES");
    return wanted ? std::atoi(wanted) : 40;
}

void DrawShape(unsigned number) {
    std::minstd_rand random(number + 1);
    const auto any = [&](int low, int high) { return low + int(random() % unsigned(high - low + 1)); };
    const auto place = [&] { return Point{any(-80, Width + 80), any(-80, Height + 80)}; };
    constexpr Color color = {0, 0, 1, 0};  // every shape must ignore this alpha
    constexpr Ink adding = {.blend = Blend::Add};
    const Point from = place(), to = place();
    const Size radii = {any(0, 90), any(0, 90)};
    const Ellipse oval = {from, radii, any(0, 1) == 1, any(0, 1) == 1};
    const Ellipse circle = {from, {radii.width, radii.width}, oval.evenWidth, oval.evenHeight};
    const char* only = std::getenv("KIND");
    switch (only ? std::atoi(only) : any(0, 8)) {
        case 0: return DrawLine(from, to, color, adding);
        case 1: return DrawLine(from, {from.x, to.y}, color, adding, any(1, 12));
        case 2: return DrawLine(from, {to.x, from.y}, color, adding, any(1, 12));
        case 3: return DrawDisc(any(0, 1) ? oval : circle, color, adding);
        case 4: return DrawRing(oval, color, adding);
        case 5: return DrawRing(any(0, 1) ? oval : circle, color, adding, any(1, 20));
        case 6: return DrawTriangleOutline({from, to, place()}, color, adding);
        case 7: return DrawTriangle({from, to, place()}, color, adding);
        case 8: return DrawLine(from, to, color, adding, any(2, 12));
    }
}

std::vector<size_t> DrawShapes(Renderer renderer) {
    std::vector<size_t> pictures;
    if (OpenGraphics(renderer))
        for (unsigned image = 0; image < unsigned(CountPictures()); ++image) {
            ClearScreen();
            for (unsigned i = 0; i < ShapesInPicture; ++i) DrawShape(image * ShapesInPicture + i);
            const Image screen = ReadScreen();
            size_t sum = 0;
            for (int y = 0; y < Height; ++y)
                for (int x = 0; x < Width; ++x) sum = sum * 31 + (screen.Row<uint32_t>(y)[x] & 0xFF);
            pictures.push_back(sum);
        }
    CloseGraphics();
    return pictures;
}

}  // namespace

class Shapes : public testing::TestWithParam<Renderer> {};
INSTANTIATE_TEST_SUITE_P(, Shapes, AllDevices, NameOfWay);

TEST_P(Shapes, CoverTheSamePixelsOnTheGpuAndInSoftware) {
    const auto device = DrawShapes(GetParam()), software = DrawShapes(Renderer::Software);
    ASSERT_EQ(device.size(), size_t(CountPictures()));
    ASSERT_EQ(software.size(), device.size());
    for (size_t i = 0; i < device.size(); ++i) EXPECT_EQ(device[i], software[i]) << "image " << i;
}
