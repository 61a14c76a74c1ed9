// Tests which pixels a draw covers, how many times, and which texel each one gets. Images are written as rows of text.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "library/core/curves.h"
#include "library/core/triangles.h"
#include "library/software/draw.h"
#include "library/software/pixels.h"

using namespace library;

namespace {

using TextImage = std::vector<std::string>;

MemoryImage MakeCanvas(int width, int height) {
    MemoryImage image;
    SetupPixels(image, width, height, PixelKind::XRGB32, false);
    FillPixels(image, image.Bounds(), 0);
    return image;
}

// Returns the image as text: "." for an untouched pixel, a digit for the number of draws, or a letter for a texel.
TextImage ToText(const MemoryImage& image) {
    TextImage rows;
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
};

// Helpers that rasterise a shape and fill the resulting spans.
constexpr Ink CountDraws = {.blend = Blend::Add};  // the blue channel counts the draws
const auto Fill = [](MemoryImage& target) {
    return [&target](const Rect& area) { FillAreas(target, {{area}}, 1, CountDraws); };
};
void Line(MemoryImage& target, Point from, Point to) { RasterizeLine(from, to, GetPixelClip(target), Fill(target)); }
void Triangle(MemoryImage& target, const std::array<Point, 3>& corners) {
    const TriangleRows rows(corners);
    RasterizeTriangles({&rows, 1}, GetPixelClip(target), Fill(target));
}
void DrawEllipse(MemoryImage& target, const PixelEllipse& ellipse, bool fill, int thickness = 1) {
    const Rect clip = GetPixelClip(target);
    const auto span = [&target](int left, int right, int y) { Fill(target)({left, y, right, y + 1}); };
    fill ? RasterizeEllipse(ellipse, clip, span) : RasterizeEllipseOutline(ellipse, clip, span, thickness);
}

TEST_F(SoftwareGeometry, ShapesCoverTheExpectedPixels) {
    const struct {
        const char* name;
        std::function<void(MemoryImage&)> draw;
        TextImage expected;
        Rect clip = {0, 0, 1000, 1000};
    } cases[] = {
        {"box clipped by the clip rectangle",
         [](MemoryImage& t) {
             Fill(t)({-5, -5, 50, 50});
         },
         {".....", "..11.", "....."},
         {2, 1, 4, 2}},
        {"line to the right",
         [](MemoryImage& t) {
             Line(t, {0, 0}, {4, 1});
         },
         {"11...", "..11.", "....."}},
        {"line down",
         [](MemoryImage& t) {
             Line(t, {0, 0}, {1, 4});
         },
         {"1..", "1..", ".1.", ".1.", "..."}},
        {"line up and left",
         [](MemoryImage& t) {
             Line(t, {3, 3}, {0, 0});
         },
         {"....", ".1..", "..1.", "...1"}},
        {"line through the left edge",
         [](MemoryImage& t) {
             Line(t, {2, 0}, {-2, 0});
         },
         {"111.", "...."}},
        {"line from far left to far right",
         [](MemoryImage& t) {
             Line(t, {-2000000000, 1}, {2000000000, 1});
         },
         {"....", "1111"}},
        {"line that exits through the bottom edge",
         [](MemoryImage& t) {
             Line(t, {0, 7}, {20, 12});
         },
         {"....................", "....................", "....................", "....................",
          "....................", "....................", "....................", "11..................",
          "..1111..............", "......1111.........."}},
        {"triangle with a flat top",
         [](MemoryImage& t) {
             Triangle(t, {{{1, 1}, {5, 1}, {1, 5}}});
         },
         {".......", ".11111.", ".1111..", ".111...", ".11....", "......."}},
        {"triangle with its middle vertex on the right",
         [](MemoryImage& t) {
             Triangle(t, {{{2, 1}, {6, 3}, {1, 5}}});
         },
         {".......", "..1....", "..111..", "..11111", ".1111..", "......."}},
        {"thin triangle",
         [](MemoryImage& t) {
             Triangle(t, {{{0, 0}, {0, 10}, {1, 5}}});
         },
         {"1..", "1..", "1..", "11.", "11.", "11.", "11.", "11.", "1..", "1..", "..."}},
        {"degenerate triangle",
         [](MemoryImage& t) {
             Triangle(t, {{{0, 0}, {1, 1}, {2, 2}}});
         },
         {"...", "...", "..."}},
        {"triangle with vertices far outside",
         [](MemoryImage& t) {
             Triangle(t, {{{-20000, -20000}, {20000, -20000}, {2, 2}}});
         },
         {"11111", ".111.", "....."}},
        {"circle of radius 0",
         [](MemoryImage& t) {
             DrawEllipse(t, {1, 1, 0, 0}, false);
         },
         {"...", ".1.", "..."}},
        {"disc of radius 0",
         [](MemoryImage& t) {
             DrawEllipse(t, {1, 1, 0, 0}, true);
         },
         {"...", ".1.", "..."}},
        {"circle of radius 3",
         [](MemoryImage& t) {
             DrawEllipse(t, {3, 3, 3, 3}, false);
         },
         {"..111..", ".1...1.", "1.....1", "1.....1", "1.....1", ".1...1.", "..111.."}},
        {"disc of radius 3, clipped",
         [](MemoryImage& t) {
             DrawEllipse(t, {3, 3, 3, 3}, true);
         },
         {".......", ".11111.", "1111111", "1111111", "1111111", ".11111.", "......."},
         {0, 1, 7, 6}},
        {"circle of radius 4",
         [](MemoryImage& t) {
             DrawEllipse(t, {4, 4, 4, 4}, false);
         },
         {"...111...", ".11...11.", ".1.....1.", "1.......1", "1.......1", "1.......1", ".1.....1.", ".11...11.",
          "...111..."}},
        {"disc larger than any screen",
         [](MemoryImage& t) {
             DrawEllipse(t, {2000000002, 1, 2000000000, 2000000000}, true);
         },
         {"..111", "..111", "..111"}},
        {"circle larger than any screen",
         [](MemoryImage& t) {
             DrawEllipse(t, {2000000002, 1, 2000000000, 2000000000}, false);
         },
         {"..1..", "..1..", "..1.."}},
        {"top of an ellipse larger than any screen",
         [](MemoryImage& t) {
             DrawEllipse(t, {0, 2000000001, 2000000000, 2000000000}, true);
         },
         {"...", "111", "111"}},
        {"triangle larger than any screen",
         [](MemoryImage& t) {
             Triangle(t, {{{-2000000000, -2000000000}, {2000000000, 0}, {0, 2000000000}}});
         },
         {"111", "111"}},
        {"wide ellipse",
         [](MemoryImage& t) {
             DrawEllipse(t, {10, 5, 10, 5}, false);
         },
         {"........11111........", "....1111.....1111....", "..11.............11..", ".11...............11.",
          "11.................11", "1...................1", "11.................11", ".11...............11.",
          "..11.............11..", "....1111.....1111....", "........11111........"}},
        {"tall filled ellipse",
         [](MemoryImage& t) {
             DrawEllipse(t, {5, 10, 5, 10}, true);
         },
         {"....111....", "...11111...", "..1111111..", "..1111111..", ".111111111.", ".111111111.", ".111111111.",
          ".111111111.", "11111111111", "11111111111", "11111111111", "11111111111", "11111111111", ".111111111.",
          ".111111111.", ".111111111.", ".111111111.", "..1111111..", "..1111111..", "...11111...", "....111...."}},
        {"ellipse with equal radii",
         [](MemoryImage& t) {
             DrawEllipse(t, {1, 1, 1, 1}, true);
         },
         {".1.", "111", ".1."}},
        {"disc of an even size",
         [](MemoryImage& t) {
             DrawEllipse(t, {3, 3, 3, 3, true, true}, true);
         },
         {"..11...", ".1111..", "111111.", "111111.", ".1111..", "..11...", "......."}},
        {"larger disc of an even size",
         [](MemoryImage& t) {
             DrawEllipse(t, {4, 4, 4, 4, true, true}, true);
         },
         {"...11...", ".111111.", ".111111.", "11111111", "11111111", ".111111.", ".111111.", "...11..."}},
        {"circle of an even size",
         [](MemoryImage& t) {
             DrawEllipse(t, {3, 3, 3, 3, true, true}, false);
         },
         {"..11..", ".1..1.", "1....1", "1....1", ".1..1.", "..11.."}},
        {"circle of an even height",
         [](MemoryImage& t) {
             DrawEllipse(t, {3, 3, 3, 3, false, true}, false);
         },
         {"..111..", ".1...1.", "1.....1", "1.....1", ".1...1.", "..111.."}},
        {"smallest disc of an even size",
         [](MemoryImage& t) {
             DrawEllipse(t, {1, 1, 1, 1, true, true}, true);
         },
         {"11.", "11.", "..."}},
        {"even-sized disc, two columns wide",
         [](MemoryImage& t) {
             DrawEllipse(t, {2, 2, 1, 2, true, true}, true);
         },
         {".11.", ".11.", ".11.", ".11.", "...."}},
        {"even-sized disc, two rows high",
         [](MemoryImage& t) {
             DrawEllipse(t, {2, 1, 2, 1, true, true}, true);
         },
         {"1111.", "1111.", "....."}},
        {"the same, wider than any screen",
         [](MemoryImage& t) {
             DrawEllipse(t, {2, 1, 2000000000, 1, true, true}, true);
         },
         {"11111", "11111", "....."}},
        {"radius 0 with an even width",
         [](MemoryImage& t) {
             DrawEllipse(t, {1, 1, 0, 0, true, false}, true);
         },
         {"...", "...", "..."}},
        {"edge of an even-sized disc larger than any screen",
         [](MemoryImage& t) {
             DrawEllipse(t, {-1999999998, 1, 2000000000, 2000000000, true, true}, true);
         },
         {"11..", "11..", "11.."}},
        {"ring two pixels thick",
         [](MemoryImage& t) {
             DrawEllipse(t, {4, 4, 3, 3}, false, 2);
         },
         {"...111...", ".1111111.", ".11...11.", "11.....11", "11.....11", "11.....11", ".11...11.", ".1111111.",
          "...111..."}},
        {"ring three pixels thick, clipped",
         [](MemoryImage& t) {
             DrawEllipse(t, {4, 4, 3, 3}, false, 3);
         },
         {".........", ".1111111.", ".1111111.", "111...111", "111...111", "111...111", ".1111111.", ".1111111.",
          "........."},
         {0, 1, 9, 8}},
        {"ring of an even size",
         [](MemoryImage& t) {
             DrawEllipse(t, {4, 4, 3, 3, true, true}, false, 2);
         },
         {"...11...", ".111111.", ".11..11.", "11....11", "11....11", ".11..11.", ".111111.", "...11..."}},
        {"ring without a hole",
         [](MemoryImage& t) {
             DrawEllipse(t, {2, 2, 1, 1}, false, 3);
         },
         {".111.", "11111", "11111", "11111", ".111."}},
        {"elliptical ring without a hole",
         [](MemoryImage& t) {
             DrawEllipse(t, {3, 1, 3, 1}, false, 3);
         },
         {".......", "......."}},
        {"ellipse of zero width",
         [](MemoryImage& t) {
             DrawEllipse(t, {1, 1, 0, 1}, true);
         },
         {"...", "...", "..."}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        MemoryImage target = MakeCanvas(int(c.expected[0].size()), int(c.expected.size()));
        SetPixelClip(c.clip);
        c.draw(target);
        EXPECT_EQ(ToText(target), c.expected);
    }
}

constexpr Ink OpaqueInk = {.opaque = true};

// Returns an image whose texels are consecutive letters, row by row: "abc", "def".
MemoryImage MakeLetters(int width, int height) {
    MemoryImage image = MakeCanvas(width, height);
    for (int i = 0; i < width * height; ++i) *image.At(i % width, i / width) = uint8_t('a' + i);
    return image;
}

TEST_F(SoftwareGeometry, TexelsMapToTheExpectedPixels) {
    constexpr float QuarterTurn = 1.57079633f;
    const struct {
        const char* name;
        Size source;
        std::function<void(MemoryImage&, const MemoryImage&)> draw;
        TextImage expected;
        Rect clip = {0, 0, 1000, 1000};
    } cases[] = {
        {"blit over the corner",
         {3, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             Blit(t, s, {-1, -1}, OpaqueInk);
         },
         {"ef..", "...."}},
        {"3 texels to 7 pixels",
         {3, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {0, 0, 7, 1}, OpaqueInk);
         },
         {"aaabbcc"}},
        {"3 texels to 10 pixels",
         {3, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {0, 0, 10, 1}, OpaqueInk);
         },
         {"aaaabbbccc"}},
        {"8 texels to 4 pixels",
         {8, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {0, 0, 4, 1}, OpaqueInk);
         },
         {"aceg"}},
        {"5 texels to 3 pixels",
         {5, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {0, 0, 3, 1}, OpaqueInk);
         },
         {"abd"}},
        {"mirrored both ways",
         {3, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {3, 2, 0, 0}, OpaqueInk);
         },
         {"fed", "cba"}},
        {"4 texels to 10 pixels, mirrored and clipped",
         {4, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {10, 0, 0, 1}, OpaqueInk);
         },
         {"...ccbbb.."},
         {3, 0, 8, 1}},
        {"scaled far beyond the target",
         {2, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitScaled(t, s, {-2000000000, 0, 2000000006, 1}, OpaqueInk);
         },
         {"aaabbb"}},
        {"quad of the source's size",
         {4, 4},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitQuad(t, s, {{{1, 0}, {5, 0}, {5, 4}, {1, 4}}}, OpaqueInk);
         },
         {".abcd.", ".efgh.", ".ijkl.", ".mnop.", "......"}},
        {"triangle that reaches beyond the source",
         {8, 8},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitTriangle(t, s, {{{2, 1, 0, 0}, {6, 3, 4, 0}, {1, 5, 0, 4}}}, OpaqueInk);
         },
         {".......", "..a....", "..abb..", "..ijcdd", "..qrk..", "......."}},
        {"not rotated",
         {5, 3},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2, 1}}, OpaqueInk);
         },
         {"abcde.", "fghij.", "klmno.", "......"}},
        {"rotated by 90 degrees",
         {3, 3},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2, 2}, .angle = QuarterTurn}, OpaqueInk);
         },
         {".....", ".gda.", ".heb.", ".ifc.", "....."}},
        {"mirrored by a negative scale",
         {4, 1},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2, 0}, .scaleX = -1}, OpaqueInk);
         },
         {".dcba."}},
        {"mirrored by a flip",
         {4, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2, 1}, .flip = {true, false}}, OpaqueInk);
         },
         {".dcba", ".hgfe", "....."}},
        {"corners far outside any screen",
         {2, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitQuad(t, s,
                      {{{-2100000000, -2100000000},
                        {2000000000, -2100000000},
                        {2000000000, 2000000000},
                        {-2100000000, 2000000000}}},
                      OpaqueInk);
         },
         {"dddd", "dddd"}},
        {"rotated by NaN",
         {2, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {1, 1}, .angle = NAN}, OpaqueInk);
         },
         {"..", ".."}},
        {"scaled to nearly nothing",
         {2, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2000000000, 1}, .scaleX = 1e-30f, .scaleY = 1e30f}, OpaqueInk);
         },
         {"..", ".."}},
        {"rotated draw with a huge scale",
         {2, 2},
         [](MemoryImage& t, const MemoryImage& s) {
             BlitRotated(t, s, {.centre = {2, 1}, .scaleX = 20000, .scaleY = 20000}, OpaqueInk);
         },
         {"aabb", "ccdd", "ccdd"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        MemoryImage target = MakeCanvas(int(c.expected[0].size()), int(c.expected.size()));
        SetPixelClip(c.clip);
        c.draw(target, MakeLetters(c.source.width, c.source.height));
        EXPECT_EQ(ToText(target), c.expected);
    }
}

// If the wipe image is smaller than the source, the rest of the source is hidden. The wipe is never read out of bounds.
TEST_F(SoftwareGeometry, SmallWipesHideTheRest) {
    const MemoryImage source = MakeLetters(4, 3);
    MemoryImage wipe;
    ASSERT_TRUE(SetupPixels(wipe, 2, 2, PixelKind::Byte, false));
    FillPixels(wipe, wipe.Bounds(), 255);
    BuildWipeTable(0, 0);
    const struct {
        std::function<void(MemoryImage&)> draw;
        TextImage expected;
    } cases[] = {
        {[&](MemoryImage& t) { Blit(t, source, {}, OpaqueInk, &wipe); }, {"ab..", "ef..", "...."}},
        {[&](MemoryImage& t) {
             BlitScaled(t, source, {4, 0, 0, 3}, OpaqueInk, &wipe);
         },
         {"..ba", "..fe", "...."}},
        {[&](MemoryImage& t) {
             BlitRotated(t, source, {.centre = {2, 1}}, OpaqueInk, &wipe);
         },
         {"ab..", "ef..", "...."}},
    };
    for (const auto& c : cases) {
        MemoryImage target = MakeCanvas(4, 3);
        c.draw(target);
        for (int i = 0; i < 12; ++i)  // at full wipe opacity, values come out 1 too low
            if (uint8_t& blue = *target.At(i % 4, i / 4)) ++blue;
        EXPECT_EQ(ToText(target), c.expected);
    }
}

// A draw within one image reads the pixels that it has already written.
TEST_F(SoftwareGeometry, ImagesCanBeDrawnIntoThemselves) {
    MemoryImage image = MakeLetters(6, 1);
    Blit(image, PartOf(image, {0, 0, 5, 1}), {1, 0}, OpaqueInk);
    EXPECT_EQ(ToText(image), TextImage{"aaaaaa"});
}

TEST_F(SoftwareGeometry, TargetsWithAPaletteOrAlphaAreUnchanged) {
    const MemoryImage source = MakeLetters(4, 4);
    for (const bool palette : {false, true}) {
        MemoryImage target;
        ASSERT_TRUE(SetupPixels(target, 4, 4, PixelKind::XRGB32, !palette, palette));
        FillPixels(target, target.Bounds(), 0);
        Blit(target, source, {}, OpaqueInk);
        BlitScaled(target, source, {0, 0, 8, 8}, OpaqueInk);
        BlitRotated(target, source, {.centre = {2, 2}}, OpaqueInk);
        FillAreas(target, {{target.Bounds()}}, 1);
        EXPECT_EQ(ToText(target), TextImage(4, "...."));
    }
}

}  // namespace
