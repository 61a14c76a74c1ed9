// Which pixels a draw touches, how often, and which texel each of them shows. Pictures are rows of text.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "software/draw.h"

using namespace library;

namespace {

using Sketch = std::vector<std::string>;

MemoryImage MakeCanvas(int width, int height) {
    MemoryImage image;
    SetupPixels(image, width, height, 1, false);
    FillPixels(image, image.Bounds(), 0);
    return image;
}

// "." untouched, else how often; texels are letters.
Sketch Read(const MemoryImage& image) {
    Sketch rows;
    for (int y = 0; y < image.height; ++y) {
        std::string row;
        for (int x = 0; x < image.width; ++x) {
            const uint8_t blue = *image.At(x, y);
            row += blue == 0 ? '.' : blue < 10 ? char('0' + blue) : char(blue);
        }
        rows.push_back(row);
    }
    return rows;
}

struct SoftwareGeometry : testing::Test {
    SoftwareGeometry() { SetPixelClip({0, 0, 1000, 1000}); }
    ~SoftwareGeometry() override { SetPixelBlend(0, 255); }
};

TEST_F(SoftwareGeometry, ShapesTouchTheirPixels) {
    const struct {
        const char* name;
        std::function<void(MemoryImage&)> draw;
        Sketch expected;
        Rect clip = {0, 0, 1000, 1000};
    } cases[] = {
        {"box with swapped sides",
         [](MemoryImage& t) {
             FillBox(t, {4, 2, 1, 0}, 1);
         },
         {".111.", ".111.", "....."}},
        {"box cut by the clip rectangle",
         [](MemoryImage& t) {
             FillBox(t, {-5, -5, 50, 50}, 1);
         },
         {".....", "..11.", "....."},
         {2, 1, 4, 2}},
        {"line to the right", [](MemoryImage& t) { DrawLine(t, 0, 0, 4, 1, 1); }, {"11...", "..11.", "....."}},
        {"line down", [](MemoryImage& t) { DrawLine(t, 0, 0, 1, 4, 1); }, {"1..", "1..", ".1.", ".1.", "..."}},
        {"line up and left", [](MemoryImage& t) { DrawLine(t, 3, 3, 0, 0, 1); }, {"....", ".1..", "..1.", "...1"}},
        {"line through the left side", [](MemoryImage& t) { DrawLine(t, 2, 0, -2, 0, 1); }, {"111.", "...."}},
        {"line from far left to far right",
         [](MemoryImage& t) { DrawLine(t, -2000000000, 1, 2000000000, 1, 1); },
         {"....", "1111"}},
        {"line that leaves the last row",
         [](MemoryImage& t) { DrawLine(t, 0, 7, 20, 12, 1); },
         {"....................", "....................", "....................", "....................",
          "....................", "....................", "....................", "11..................",
          "..1111..............", "......1111.........."}},
        {"triangle with a flat top",
         [](MemoryImage& t) {
             DrawTriangle(t, nullptr, {{{1, 1}, {5, 1}, {1, 5}}}, false, nullptr, 1);
         },
         {".......", ".11111.", ".1111..", ".111...", ".11....", "......."}},
        {"triangle with its middle corner on the right",
         [](MemoryImage& t) {
             DrawTriangle(t, nullptr, {{{2, 1}, {6, 3}, {1, 5}}}, false, nullptr, 1);
         },
         {".......", "..1....", "..111..", "..11111", ".1111..", "......."}},
        {"thin triangle",
         [](MemoryImage& t) {
             DrawTriangle(t, nullptr, {{{0, 0}, {0, 10}, {1, 5}}}, false, nullptr, 1);
         },
         {"1..", "1..", "1..", "11.", "11.", "11.", "11.", "11.", "1..", "1..", "..."}},
        {"triangle without area",
         [](MemoryImage& t) {
             DrawTriangle(t, nullptr, {{{0, 0}, {1, 1}, {2, 2}}}, false, nullptr, 1);
         },
         {"...", "...", "..."}},
        {"triangle whose corners lie far outside",
         [](MemoryImage& t) {
             DrawTriangle(t, nullptr, {{{-20000, -20000}, {20000, -20000}, {2, 2}}}, false, nullptr, 1);
         },
         {"11111", ".111.", "....."}},
        {"circle of radius 0", [](MemoryImage& t) { DrawCircle(t, 1, 1, 0, false, 1); }, {"...", ".1.", "..."}},
        {"disc of radius 0", [](MemoryImage& t) { DrawCircle(t, 1, 1, 0, true, 1); }, {"...", ".1.", "..."}},
        {"circle of radius 3",
         [](MemoryImage& t) { DrawCircle(t, 3, 3, 3, false, 1); },
         {"..111..", ".1...1.", "1.....1", "1.....1", "1.....1", ".1...1.", "..111.."}},
        {"disc of radius 3, cut",
         [](MemoryImage& t) { DrawCircle(t, 3, 3, 3, true, 1); },
         {".......", ".11111.", "1111111", "1111111", "1111111", ".11111.", "......."},
         {0, 1, 7, 6}},
        {"circle of radius 4",
         [](MemoryImage& t) { DrawCircle(t, 4, 4, 4, false, 1); },
         {"...111...", ".11...11.", ".1.....1.", "1.......1", "1.......1", "1.......1", ".1.....1.", ".11...11.",
          "...111..."}},
        {"disc larger than any screen",
         [](MemoryImage& t) { DrawCircle(t, 2000000002, 1, 2000000000, true, 1); },
         {"..111", "..111", "..111"}},
        {"circle larger than any screen",
         [](MemoryImage& t) { DrawCircle(t, 2000000002, 1, 2000000000, false, 1); },
         {"..1..", "..1..", "..1.."}},
        {"top of an oval larger than any screen",
         [](MemoryImage& t) { DrawOval(t, 0, 2000000001, 2000000000, 2000000000, true, 1); },
         {"...", "111", "111"}},
        {"triangle larger than any screen",
         [](MemoryImage& t) {
             DrawTriangle(t, nullptr, {{{-2000000000, -2000000000}, {2000000000, 0}, {0, 2000000000}}}, false, nullptr,
                          1);
         },
         {"111", "111"}},
        {"flat oval",
         [](MemoryImage& t) { DrawOval(t, 10, 5, 10, 5, false, 1); },
         {"........11111........", "....1111.....1111....", "..11.............11..", ".11...............11.",
          "11.................11", "1...................1", "11.................11", ".11...............11.",
          "..11.............11..", "....1111.....1111....", "........11111........"}},
        {"filled upright oval",
         [](MemoryImage& t) { DrawOval(t, 5, 10, -5, 10, true, 1); },
         {"....111....", "...11111...", "..1111111..", "..1111111..", ".111111111.", ".111111111.", ".111111111.",
          ".111111111.", "11111111111", "11111111111", "11111111111", "11111111111", "11111111111", ".111111111.",
          ".111111111.", ".111111111.", ".111111111.", "..1111111..", "..1111111..", "...11111...", "....111...."}},
        {"oval with equal radii", [](MemoryImage& t) { DrawOval(t, 1, 1, 1, 1, true, 1); }, {".1.", "111", ".1."}},
        {"oval without width", [](MemoryImage& t) { DrawOval(t, 1, 1, 0, 1, true, 1); }, {"...", "...", "..."}},
    };
    SetPixelBlend(2, 255);  // blue counts the draws
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        MemoryImage target = MakeCanvas(int(c.expected[0].size()), int(c.expected.size()));
        SetPixelClip(c.clip);
        c.draw(target);
        EXPECT_EQ(Read(target), c.expected);
    }
}

// Texels are letters, row by row: "abc", "def".
MemoryImage MakeLetters(int width, int height) {
    MemoryImage image = MakeCanvas(width, height);
    for (int i = 0; i < width * height; ++i) *image.At(i % width, i / width) = uint8_t('a' + i);
    return image;
}

TEST_F(SoftwareGeometry, TexelsComeToTheirPixels) {
    constexpr float Quarter = 1.57079633f;
    const struct {
        const char* name;
        Size source;
        std::function<void(MemoryImage&, const MemoryImage&)> draw;
        Sketch expected;
        Rect clip = {0, 0, 1000, 1000};
    } cases[] = {
        {"blit over the corner",
         {3, 2},
         [](MemoryImage& t, const MemoryImage& s) { Blit(t, s, -1, -1, false, nullptr); },
         {"ef..", "...."}},
        {"3 texels on 7",
         {3, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {0, 0, 7, 1}, false, nullptr);
         },
         {"aaabbcc"}},
        {"3 texels on 10",
         {3, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {0, 0, 10, 1}, false, nullptr);
         },
         {"aaaabbbccc"}},
        {"8 texels on 4",
         {8, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {0, 0, 4, 1}, false, nullptr);
         },
         {"aceg"}},
        {"5 texels on 3",
         {5, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {0, 0, 3, 1}, false, nullptr);
         },
         {"abd"}},
        {"mirrored both ways",
         {3, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {3, 2, 0, 0}, false, nullptr);
         },
         {"fed", "cba"}},
        {"4 texels on 10, mirrored and cut",
         {4, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {10, 0, 0, 1}, false, nullptr);
         },
         {"...ccbbb.."},
         {3, 0, 8, 1}},
        {"scaled far beyond the target",
         {2, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {-2000000000, 0, 2000000006, 1}, false, nullptr);
         },
         {"aaabbb"}},
        {"quad of the source's size",
         {4, 4},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitQuad(t, s, {{{1, 0}, {5, 0}, {5, 4}, {1, 4}}}, false, nullptr);
         },
         {".abcd.", ".efgh.", ".ijkl.", ".mnop.", "......"}},
        {"triangle that reaches beyond the source",
         {8, 8},
         [](MemoryImage& t, const MemoryImage& s) {
             DrawTriangle(t, &s, {{{2, 1, 0, 0}, {6, 3, 4, 0}, {1, 5, 0, 4}}}, false, nullptr, 0);
         },
         {".......", "..a....", "..abb..", "..ijcdd", "..qrk..", "......."}},
        {"not turned",
         {5, 3},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2, 1}}, false, nullptr);
         },
         {"abcde.", "fghij.", "klmno.", "......"}},
        {"turned by a quarter",
         {3, 3},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2, 2}, .angle = Quarter}, false, nullptr);
         },
         {".....", ".gda.", ".heb.", ".ifc.", "....."}},
        {"mirrored by its scale",
         {4, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2, 0}, .scaleX = -1}, false, nullptr);
         },
         {".dcba."}},
        {"mirrored by its flip",
         {4, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2, 1}, .flip = {true, false}}, false, nullptr);
         },
         {".dcba", ".hgfe", "....."}},
        {"corners farther than any screen",
         {2, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitQuad(t, s,
                      {{{-2100000000, -2100000000},
                        {2000000000, -2100000000},
                        {2000000000, 2000000000},
                        {-2100000000, 2000000000}}},
                      false, nullptr);
         },
         {"dddd", "dddd"}},
        {"turned by no number",
         {2, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {1, 1}, .angle = NAN}, false, nullptr);
         },
         {"..", ".."}},
        {"scaled to nearly nothing",
         {2, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2000000000, 1}, .scaleX = 1e-30f, .scaleY = 1e30f}, false, nullptr);
         },
         {"..", ".."}},
        {"turned under a giant scale",
         {2, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2, 1}, .scaleX = 20000, .scaleY = 20000}, false, nullptr);
         },
         {"aabb", "ccdd", "ccdd"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        MemoryImage target = MakeCanvas(int(c.expected[0].size()), int(c.expected.size()));
        SetPixelClip(c.clip);
        c.draw(target, MakeLetters(c.source.width, c.source.height));
        EXPECT_EQ(Read(target), c.expected);
    }
}

// A rule image that is smaller than the picture hides what lies outside it; it is never read there.
TEST_F(SoftwareGeometry, SmallRuleImagesHideTheRest) {
    const MemoryImage source = MakeLetters(4, 3);
    MemoryImage rule;
    ASSERT_EQ(SetupPixels(rule, 2, 2, 2, false), 0);
    FillPixels(rule, rule.Bounds(), 255);
    BuildBorderTable(0, 0);
    const struct {
        std::function<void(MemoryImage&)> draw;
        Sketch expected;
    } cases[] = {
        {[&](MemoryImage& t) { Blit(t, source, 0, 0, false, &rule); }, {"ab..", "ef..", "...."}},
        {[&](MemoryImage& t) {
             BlitScaled(t, source, {4, 0, 0, 3}, false, &rule);
         },
         {"..ba", "..fe", "...."}},
        {[&](MemoryImage& t) {
             BlitRotated(t, source, {.centre = {2, 1}}, false, &rule);
         },
         {"ab..", "ef..", "...."}},
    };
    for (const auto& c : cases) {
        MemoryImage target = MakeCanvas(4, 3);
        c.draw(target);
        for (int i = 0; i < 12; ++i)  // full strength stops one step short
            if (uint8_t& blue = *target.At(i % 4, i / 4)) ++blue;
        EXPECT_EQ(Read(target), c.expected);
    }
}

// Within one image a draw sees the pixels that it has already changed.
TEST_F(SoftwareGeometry, ImagesCanBeDrawnIntoThemselves) {
    MemoryImage image = MakeLetters(6, 1);
    Blit(image, PartOf(image, {0, 0, 5, 1}), 1, 0, false, nullptr);
    EXPECT_EQ(Read(image), Sketch{"aaaaaa"});
}

TEST_F(SoftwareGeometry, TargetsWithPaletteOrAlphaStayAsTheyAre) {
    const MemoryImage source = MakeLetters(4, 4);
    for (const bool palette : {false, true}) {
        MemoryImage target;
        ASSERT_EQ(SetupPixels(target, 4, 4, 1, !palette, palette), 0);
        FillPixels(target, target.Bounds(), 0);
        Blit(target, source, 0, 0, false, nullptr);
        BlitScaled(target, source, {0, 0, 8, 8}, false, nullptr);
        BlitRotated(target, source, {.centre = {2, 2}}, false, nullptr);
        FillBox(target, target.Bounds(), 1);
        DrawLine(target, 0, 0, 4, 4, 1);
        DrawCircle(target, 2, 2, 1, true, 1);
        DrawOval(target, 2, 2, 1, 2, false, 1);
        EXPECT_EQ(Read(target), Sketch(4, "...."));
    }
}

}  // namespace
