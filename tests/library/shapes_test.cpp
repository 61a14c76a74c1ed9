// Checks that shapes cover the same pixels in every renderer, using thousands of random shapes. Each shape is seeded
// with its index, so it is reproducible.
#include <cstdlib>
#include <random>

#include "tests/library/graphics/graphics_test.h"

using namespace library;

namespace {

// The environment variable SHAPES sets the number of images. The default takes about a second, and 4000 images
// contain a million shapes.
constexpr int ShapesPerImage = 250;  // each shape adds 1 to the blue channel of its pixels
int CountImages() {
    const char* setting = std::getenv("SHAPES");
    return setting ? std::atoi(setting) : 40;
}

void DrawShape(unsigned number) {
    std::minstd_rand random(number + 1);
    const auto randomInt = [&](int low, int high) { return low + int(random() % unsigned(high - low + 1)); };
    const auto randomPoint = [&] { return Point{randomInt(-80, Width + 80), randomInt(-80, Height + 80)}; };
    constexpr Color color = {0, 0, 1, 0};  // every shape must ignore this alpha
    constexpr Ink additive = {.blend = Blend::Add};
    const Point from = randomPoint(), to = randomPoint();
    const Size radii = {randomInt(0, 90), randomInt(0, 90)};
    const Ellipse ellipse = {from, radii, randomInt(0, 1) == 1, randomInt(0, 1) == 1};
    const Ellipse circle = {from, {radii.width, radii.width}, ellipse.evenWidth, ellipse.evenHeight};
    const char* fixedKind = std::getenv("KIND");
    switch (fixedKind ? std::atoi(fixedKind) : randomInt(0, 8)) {
        case 0: return DrawLine(from, to, color, additive);
        case 1: return DrawLine(from, {from.x, to.y}, color, additive, randomInt(1, 12));
        case 2: return DrawLine(from, {to.x, from.y}, color, additive, randomInt(1, 12));
        case 3: return DrawDisc(randomInt(0, 1) ? ellipse : circle, color, additive);
        case 4: return DrawRing(ellipse, color, additive);
        case 5: return DrawRing(randomInt(0, 1) ? ellipse : circle, color, additive, randomInt(1, 20));
        case 6: return DrawTriangleOutline({from, to, randomPoint()}, color, additive);
        case 7: return DrawTriangle({from, to, randomPoint()}, color, additive);
        case 8: return DrawLine(from, to, color, additive, randomInt(2, 12));
    }
}

std::vector<size_t> DrawShapes(Renderer renderer) {
    std::vector<size_t> hashes;
    if (OpenGraphics(renderer))
        for (unsigned image = 0; image < unsigned(CountImages()); ++image) {
            ClearScreen();
            for (unsigned i = 0; i < ShapesPerImage; ++i) DrawShape(image * ShapesPerImage + i);
            const Image screen = ReadScreen();
            size_t hash = 0;
            for (int y = 0; y < Height; ++y)
                for (int x = 0; x < Width; ++x) hash = hash * 31 + (screen.Row<uint32_t>(y)[x] & 0xFF);
            hashes.push_back(hash);
        }
    CloseGraphics();
    return hashes;
}

}  // namespace

class Shapes : public testing::TestWithParam<Renderer> {};
INSTANTIATE_TEST_SUITE_P(, Shapes, GpuRenderers, RendererName);

TEST_P(Shapes, CoverTheSamePixelsOnTheGpuAndInSoftware) {
    const auto device = DrawShapes(GetParam()), software = DrawShapes(Renderer::Software);
    ASSERT_EQ(device.size(), size_t(CountImages()));
    ASSERT_EQ(software.size(), device.size());
    for (size_t i = 0; i < device.size(); ++i) EXPECT_EQ(device[i], software[i]) << "image " << i;
}
