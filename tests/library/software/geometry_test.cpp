// Which pixels a draw touches, how often, and which texel each of them shows. Pictures are rows of text.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "software/draw.h"

using namespace DoRir;

namespace {

using Sketch = std::vector<std::string>;

MEMIMG MakeCanvas(int width, int height) {
    MEMIMG image;
    SetupMemImg(image, width, height, 1, false);
    FillMemImg(image, image.Bounds(), 0);
    return image;
}

// "." untouched, else how often; texels are letters.
Sketch Read(const MEMIMG& image) {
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
    SoftwareGeometry() { SetMemImgClipRect({0, 0, 1000, 1000}); }
    ~SoftwareGeometry() override { SetMemImgDrawBlendMode(0, 255); }
};

TEST_F(SoftwareGeometry, ShapesTouchTheirPixels) {
    const struct {
        const char* name;
        std::function<void(MEMIMG&)> draw;
        Sketch expected;
        Rect clip = {0, 0, 1000, 1000};
    } cases[] = {
        {"box with swapped sides",
         [](MEMIMG& t) {
             MemImgFillBox(t, {4, 2, 1, 0}, 1);
         },
         {".111.", ".111.", "....."}},
        {"box cut by the clip rectangle",
         [](MEMIMG& t) {
             MemImgFillBox(t, {-5, -5, 50, 50}, 1);
         },
         {".....", "..11.", "....."},
         {2, 1, 4, 2}},
        {"line to the right", [](MEMIMG& t) { MemImgDrawLine(t, 0, 0, 4, 1, 1); }, {"11...", "..11.", "....."}},
        {"line down", [](MEMIMG& t) { MemImgDrawLine(t, 0, 0, 1, 4, 1); }, {"1..", "1..", ".1.", ".1.", "..."}},
        {"line up and left", [](MEMIMG& t) { MemImgDrawLine(t, 3, 3, 0, 0, 1); }, {"....", ".1..", "..1.", "...1"}},
        {"line through the left side", [](MEMIMG& t) { MemImgDrawLine(t, 2, 0, -2, 0, 1); }, {"111.", "...."}},
        {"line from far left to far right",
         [](MEMIMG& t) { MemImgDrawLine(t, -2000000000, 1, 2000000000, 1, 1); },
         {"....", "1111"}},
        {"line that leaves the last row",
         [](MEMIMG& t) { MemImgDrawLine(t, 0, 7, 20, 12, 1); },
         {"....................", "....................", "....................", "....................",
          "....................", "....................", "....................", "11..................",
          "..1111..............", "......1111.........."}},
        {"triangle with a flat top",
         [](MEMIMG& t) {
             MemImgDrawTriangle(t, nullptr, {{{1, 1}, {5, 1}, {1, 5}}}, false, nullptr, 1);
         },
         {".......", ".11111.", ".1111..", ".111...", ".11....", "......."}},
        {"triangle with its middle corner on the right",
         [](MEMIMG& t) {
             MemImgDrawTriangle(t, nullptr, {{{2, 1}, {6, 3}, {1, 5}}}, false, nullptr, 1);
         },
         {".......", "..1....", "..111..", "..11111", ".1111..", "......."}},
        {"thin triangle",
         [](MEMIMG& t) {
             MemImgDrawTriangle(t, nullptr, {{{0, 0}, {0, 10}, {1, 5}}}, false, nullptr, 1);
         },
         {"1..", "1..", "1..", "11.", "11.", "11.", "11.", "11.", "1..", "1..", "..."}},
        {"triangle without area",
         [](MEMIMG& t) {
             MemImgDrawTriangle(t, nullptr, {{{0, 0}, {1, 1}, {2, 2}}}, false, nullptr, 1);
         },
         {"...", "...", "..."}},
        {"triangle whose corners lie far outside",
         [](MEMIMG& t) {
             MemImgDrawTriangle(t, nullptr, {{{-20000, -20000}, {20000, -20000}, {2, 2}}}, false, nullptr, 1);
         },
         {"11111", ".111.", "....."}},
        {"circle of radius 0", [](MEMIMG& t) { MemImgDrawCircle(t, 1, 1, 0, false, 1); }, {"...", ".1.", "..."}},
        {"disc of radius 0", [](MEMIMG& t) { MemImgDrawCircle(t, 1, 1, 0, true, 1); }, {"...", ".1.", "..."}},
        {"circle of radius 3",
         [](MEMIMG& t) { MemImgDrawCircle(t, 3, 3, 3, false, 1); },
         {"..111..", ".1...1.", "1.....1", "1.....1", "1.....1", ".1...1.", "..111.."}},
        {"disc of radius 3, cut",
         [](MEMIMG& t) { MemImgDrawCircle(t, 3, 3, 3, true, 1); },
         {".......", ".11111.", "1111111", "1111111", "1111111", ".11111.", "......."},
         {0, 1, 7, 6}},
        {"circle of radius 4",
         [](MEMIMG& t) { MemImgDrawCircle(t, 4, 4, 4, false, 1); },
         {"...111...", ".11...11.", ".1.....1.", "1.......1", "1.......1", "1.......1", ".1.....1.", ".11...11.",
          "...111..."}},
        {"disc larger than any screen",
         [](MEMIMG& t) { MemImgDrawCircle(t, 2000000002, 1, 2000000000, true, 1); },
         {"..111", "..111", "..111"}},
        {"circle larger than any screen",
         [](MEMIMG& t) { MemImgDrawCircle(t, 2000000002, 1, 2000000000, false, 1); },
         {"..1..", "..1..", "..1.."}},
        {"top of an oval larger than any screen",
         [](MEMIMG& t) { MemImgDrawOval(t, 0, 2000000001, 2000000000, 2000000000, true, 1); },
         {"...", "111", "111"}},
        {"triangle larger than any screen",
         [](MEMIMG& t) {
             MemImgDrawTriangle(t, nullptr, {{{-2000000000, -2000000000}, {2000000000, 0}, {0, 2000000000}}}, false,
                                nullptr, 1);
         },
         {"111", "111"}},
        {"flat oval",
         [](MEMIMG& t) { MemImgDrawOval(t, 10, 5, 10, 5, false, 1); },
         {"........11111........", "....1111.....1111....", "..11.............11..", ".11...............11.",
          "11.................11", "1...................1", "11.................11", ".11...............11.",
          "..11.............11..", "....1111.....1111....", "........11111........"}},
        {"filled upright oval",
         [](MEMIMG& t) { MemImgDrawOval(t, 5, 10, -5, 10, true, 1); },
         {"....111....", "...11111...", "..1111111..", "..1111111..", ".111111111.", ".111111111.", ".111111111.",
          ".111111111.", "11111111111", "11111111111", "11111111111", "11111111111", "11111111111", ".111111111.",
          ".111111111.", ".111111111.", ".111111111.", "..1111111..", "..1111111..", "...11111...", "....111...."}},
        {"oval with equal radii", [](MEMIMG& t) { MemImgDrawOval(t, 1, 1, 1, 1, true, 1); }, {".1.", "111", ".1."}},
        {"oval without width", [](MEMIMG& t) { MemImgDrawOval(t, 1, 1, 0, 1, true, 1); }, {"...", "...", "..."}},
    };
    SetMemImgDrawBlendMode(2, 255);  // blue counts the draws
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        MEMIMG target = MakeCanvas(int(c.expected[0].size()), int(c.expected.size()));
        SetMemImgClipRect(c.clip);
        c.draw(target);
        EXPECT_EQ(Read(target), c.expected);
    }
}

// Texels are letters, row by row: "abc", "def".
MEMIMG MakeLetters(int width, int height) {
    MEMIMG image = MakeCanvas(width, height);
    for (int i = 0; i < width * height; ++i) *image.At(i % width, i / width) = uint8_t('a' + i);
    return image;
}

TEST_F(SoftwareGeometry, TexelsComeToTheirPixels) {
    constexpr float Quarter = 1.57079633f;
    const struct {
        const char* name;
        Size source;
        std::function<void(MEMIMG&, const MEMIMG&)> draw;
        Sketch expected;
        Rect clip = {0, 0, 1000, 1000};
    } cases[] = {
        {"blit over the corner",
         {3, 2},
         [](MEMIMG& t, const MEMIMG& s) { MemImgBlit(t, s, -1, -1, false, nullptr); },
         {"ef..", "...."}},
        {"3 texels on 7",
         {3, 1},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitScaled(t, s, {0, 0, 7, 1}, false, nullptr);
         },
         {"aaabbcc"}},
        {"3 texels on 10",
         {3, 1},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitScaled(t, s, {0, 0, 10, 1}, false, nullptr);
         },
         {"aaaabbbccc"}},
        {"8 texels on 4",
         {8, 1},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitScaled(t, s, {0, 0, 4, 1}, false, nullptr);
         },
         {"aceg"}},
        {"5 texels on 3",
         {5, 1},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitScaled(t, s, {0, 0, 3, 1}, false, nullptr);
         },
         {"abd"}},
        {"mirrored both ways",
         {3, 2},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitScaled(t, s, {3, 2, 0, 0}, false, nullptr);
         },
         {"fed", "cba"}},
        {"4 texels on 10, mirrored and cut",
         {4, 1},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitScaled(t, s, {10, 0, 0, 1}, false, nullptr);
         },
         {"...ccbbb.."},
         {3, 0, 8, 1}},
        {"scaled far beyond the target",
         {2, 1},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitScaled(t, s, {-2000000000, 0, 2000000006, 1}, false, nullptr);
         },
         {"aaabbb"}},
        {"quad of the source's size",
         {4, 4},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitQuad(t, s, {{{1, 0}, {5, 0}, {5, 4}, {1, 4}}}, false, nullptr);
         },
         {".abcd.", ".efgh.", ".ijkl.", ".mnop.", "......"}},
        {"triangle that reaches beyond the source",
         {8, 8},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgDrawTriangle(t, &s, {{{2, 1, 0, 0}, {6, 3, 4, 0}, {1, 5, 0, 4}}}, false, nullptr, 0);
         },
         {".......", "..a....", "..abb..", "..ijcdd", "..qrk..", "......."}},
        {"not turned",
         {5, 3},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitRotated(t, s, {.centre = {2, 1}}, false, nullptr);
         },
         {"abcde.", "fghij.", "klmno.", "......"}},
        {"turned by a quarter",
         {3, 3},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitRotated(t, s, {.centre = {2, 2}, .angle = Quarter}, false, nullptr);
         },
         {".....", ".gda.", ".heb.", ".ifc.", "....."}},
        {"mirrored by its scale",
         {4, 1},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitRotated(t, s, {.centre = {2, 0}, .scaleX = -1}, false, nullptr);
         },
         {".dcba."}},
        {"mirrored by its flip",
         {4, 2},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitRotated(t, s, {.centre = {2, 1}, .flip = {true, false}}, false, nullptr);
         },
         {".dcba", ".hgfe", "....."}},
        {"corners farther than any screen",
         {2, 2},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitQuad(t, s,
                            {{{-2100000000, -2100000000},
                              {2000000000, -2100000000},
                              {2000000000, 2000000000},
                              {-2100000000, 2000000000}}},
                            false, nullptr);
         },
         {"dddd", "dddd"}},
        {"turned by no number",
         {2, 2},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitRotated(t, s, {.centre = {1, 1}, .angle = NAN}, false, nullptr);
         },
         {"..", ".."}},
        {"scaled to nearly nothing",
         {2, 2},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitRotated(t, s, {.centre = {2000000000, 1}, .scaleX = 1e-30f, .scaleY = 1e30f}, false, nullptr);
         },
         {"..", ".."}},
        {"turned under a giant scale",
         {2, 2},
         [](MEMIMG& t, const MEMIMG& s) {
             MemImgBlitRotated(t, s, {.centre = {2, 1}, .scaleX = 20000, .scaleY = 20000}, false, nullptr);
         },
         {"aabb", "ccdd", "ccdd"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        MEMIMG target = MakeCanvas(int(c.expected[0].size()), int(c.expected.size()));
        SetMemImgClipRect(c.clip);
        c.draw(target, MakeLetters(c.source.width, c.source.height));
        EXPECT_EQ(Read(target), c.expected);
    }
}

// A rule image that is smaller than the picture hides what lies outside it; it is never read there.
TEST_F(SoftwareGeometry, SmallRuleImagesHideTheRest) {
    const MEMIMG source = MakeLetters(4, 3);
    MEMIMG rule;
    ASSERT_EQ(SetupMemImg(rule, 2, 2, 2, false), 0);
    FillMemImg(rule, rule.Bounds(), 255);
    BuildMemImgBlendBorderTable(0, 0);
    const struct {
        std::function<void(MEMIMG&)> draw;
        Sketch expected;
    } cases[] = {
        {[&](MEMIMG& t) { MemImgBlit(t, source, 0, 0, false, &rule); }, {"ab..", "ef..", "...."}},
        {[&](MEMIMG& t) {
             MemImgBlitScaled(t, source, {4, 0, 0, 3}, false, &rule);
         },
         {"..ba", "..fe", "...."}},
        {[&](MEMIMG& t) {
             MemImgBlitRotated(t, source, {.centre = {2, 1}}, false, &rule);
         },
         {"ab..", "ef..", "...."}},
    };
    for (const auto& c : cases) {
        MEMIMG target = MakeCanvas(4, 3);
        c.draw(target);
        for (int i = 0; i < 12; ++i)  // full strength stops one step short
            if (uint8_t& blue = *target.At(i % 4, i / 4)) ++blue;
        EXPECT_EQ(Read(target), c.expected);
    }
}

// Within one image a draw sees the pixels that it has already changed.
TEST_F(SoftwareGeometry, ImagesCanBeDrawnIntoThemselves) {
    MEMIMG image = MakeLetters(6, 1);
    MemImgBlit(image, DeriveMemImg(image, {0, 0, 5, 1}), 1, 0, false, nullptr);
    EXPECT_EQ(Read(image), Sketch{"aaaaaa"});
}

TEST_F(SoftwareGeometry, TargetsWithPaletteOrAlphaStayAsTheyAre) {
    const MEMIMG source = MakeLetters(4, 4);
    for (const bool palette : {false, true}) {
        MEMIMG target;
        ASSERT_EQ(SetupMemImg(target, 4, 4, 1, !palette, palette), 0);
        FillMemImg(target, target.Bounds(), 0);
        MemImgBlit(target, source, 0, 0, false, nullptr);
        MemImgBlitScaled(target, source, {0, 0, 8, 8}, false, nullptr);
        MemImgBlitRotated(target, source, {.centre = {2, 2}}, false, nullptr);
        MemImgFillBox(target, target.Bounds(), 1);
        MemImgDrawLine(target, 0, 0, 4, 4, 1);
        MemImgDrawCircle(target, 2, 2, 1, true, 1);
        MemImgDrawOval(target, 2, 2, 1, 2, false, 1);
        EXPECT_EQ(Read(target), Sketch(4, "...."));
    }
}

}  // namespace
