/*
 * Checks text that runs downwards in columns, for every renderer that the fixture is instantiated
 * with. The tests draw through the fixture's Render, then either compare pixels with horizontal
 * text or measure the bounds of single characters. Typefaces whose name starts with "@" keep CJK
 * characters upright, while other typefaces turn each glyph by a right angle, and the tests cover
 * both. A last test compares a mixed sample with a stored reference image.
 */
#include <cstdlib>
#include <numbers>

#include "tests/library/font/text_test.h"
#include "tests/support/reference_image.h"

namespace library {
namespace {

// Contains brackets, punctuation, a long vowel mark, a small kana and a Latin word.
constexpr const char* Poem = "「ラッパー」\n窓、Go（二）\n…春。";

// Turns a failed creation into the handle -1, so that callers can use the result directly as a
// font.
int Make(const char* face, int size, Smoothing smoothing, int outline = 0) {
    return MakeFont({.face = face, .size = size, .smoothing = smoothing, .outline = outline}).ValueOr(-1);
}

}  // namespace

TEST_P(Text, VerticalTextIsHorizontalTextRotatedByARightAngle) {
    const std::string text = std::string("AVA\n") + Poem;  // with kerning
    for (const auto& [smoothing, outline] : GlyphStyles) {
        SCOPED_TRACE(testing::Message() << int(smoothing) << " " << outline);
        const int font = Make("DejaVu Sans", 20, smoothing, outline);
        const Size size = *GetTextSize(text, font);
        // Vertical text swaps the two dimensions: its width is the sum of the line heights, and
        // its height is the longest line.
        EXPECT_EQ(*GetTextSize(text, font, true), (Size{size.height, size.width}));
        const Image horizontal = Render([&] { DrawText(text, {}, {.font = font, .outline = Red}); });
        // Later columns go to the left of the first one, so the text starts at 150 to leave them
        // room.
        const int columnWidth = GetFontState(font)->lineHeight, left = 150;
        const TextStyle style = {.font = font, .outline = Red, .vertical = true};
        const Image vertical = Render([&] { DrawText(text, {left, 0}, style); });
        int difference = 0;  // outlines accumulate neighbouring pixels in a different order, rounding each time
        for (int y = 0; y < size.height; ++y)
            for (int x = 0; x < size.width; ++x) {
                // A clockwise turn moves the pixel (x, y) to (-y, x), and the top row of the first
                // line ends up at the right edge of the first column. With a line height of 24,
                // row 0 is at x = 173, and row 24, the start of the second line, is at 149.
                const Color a = At(horizontal, x, y), b = At(vertical, left + columnWidth - 1 - y, x);
                difference = std::max({difference, std::abs(a.red - b.red), std::abs(a.green - b.green)});
            }
        // Only the combination of smoothing and an outline may differ, by up to 8 per channel. The
        // other styles must match exactly.
        EXPECT_LE(difference, smoothing == Smooth && outline ? 8 : 0);
        // Two blank images would also be equal, so this makes sure that something was drawn.
        EXPECT_FALSE(FindBounds(vertical).IsEmpty());
        DeleteHandle(font);
    }
}

// Replaces a character with an icon that has one red corner.
TEST_P(Text, IconsAreRotatedLikeGlyphsInVerticalText) {
    constexpr int Side = 9;
    const struct {
        const char* face;
        // Turning the icon clockwise takes its top left corner to the top right, {8, 0}. The "@"
        // typeface keeps the icon upright, so the corner stays at {0, 0}.
        Point corner;  // position of the red corner in vertical text
    } cases[] = {{"IPAGothic", {Side - 1, 0}}, {"@IPAGothic", {0, 0}}};
    const int icon = MakeTexture(Side, Side, [](int x, int y) { return x || y ? 0xFFFFFFFF : 0xFFFF0000; });
    for (const auto& c : cases) {
        SCOPED_TRACE(c.face);
        const int font = Make(c.face, 16, Smooth);
        EXPECT_TRUE(AddFontImage(font, "K", icon, {}, Side));
        const Image vertical = Render([&] { DrawText("K", {100, 50}, {.font = font, .vertical = true}); });
        // Red also passes the brightness test of the default bounds, so `all` covers the whole
        // icon including its corner, and the difference below is relative to the icon.
        const Rect all = FindBounds(vertical), red = FindBounds(vertical, [](Color color) { return color == Red; });
        EXPECT_EQ((Point{red.left - all.left, red.top - all.top}), c.corner);
    }
}

TEST_P(Text, GlyphsAreUprightInVerticalTypefaces) {
    constexpr int Size = 40;
    const std::pair<std::string, Smoothing> faces[] = {{"@IPAGothic", Smooth},
                                                       {"@IPAGothic", Smoothing::None},
                                                       {"@Noto Sans CJK JP", Smooth},
                                                       {"@ＭＳ ゴシック", Smooth}};
    for (const auto& [face, smoothing] : faces) {
        SCOPED_TRACE(face);
        // Dropping the first character, "@", gives the ordinary typeface of the same name for
        // comparison.
        const int upright = Make(face.c_str(), Size, smoothing), plain = Make(face.substr(1).c_str(), Size, smoothing);
        const int columnWidth = GetFontState(upright)->lineHeight;
        const auto draw = [&](int font, const char* text, bool vertical) {
            return Render([&] { DrawText(text, {100, 50}, {.font = font, .vertical = vertical}); });
        };
        // Subtracts the drawing position, so that the checks below can use coordinates within the
        // character's cell.
        const auto boundsOf = [&](const char* character) {
            const Rect box = FindBounds(draw(upright, character, true));
            return Rect{box.left - 100, box.top - 50, box.right - 100, box.bottom - 50};
        };
        // Each character advances by the font size, so two of them take 80 pixels.
        EXPECT_EQ(GetTextSize("漢字", upright, true)->height, 2 * Size);
        const Rect bar = boundsOf("一"), vowelMark = boundsOf("ー"), fullStop = boundsOf("。"),
                   opening = boundsOf("「"), closing = boundsOf("」");
        EXPECT_GT(bar.Width(), 3 * bar.Height());
        // The sum of two opposite edges is twice the centre, so comparing it with the full column
        // width tests centring. A tolerance of 3 lets the centre be off by 1.5 pixels.
        EXPECT_NEAR(bar.left + bar.right, columnWidth, 3);
        EXPECT_NEAR(bar.top + bar.bottom, Size, 6);
        // Unlike the character for "one", which stays a horizontal bar, the long vowel mark must
        // follow the direction of the text and become a tall stroke.
        EXPECT_GT(vowelMark.Height(), 3 * vowelMark.Width());
        EXPECT_NEAR(vowelMark.left + vowelMark.right, columnWidth, 6);
        EXPECT_GT(fullStop.left, Size / 2);  // in the upper right of its cell
        EXPECT_LT(fullStop.bottom, Size / 2 + 2);
        EXPECT_GT(opening.top, Size / 3);  // brackets are close to the text that they enclose
        EXPECT_LT(closing.bottom, Size * 2 / 3);

        ExpectEqual(draw(upright, "Good…", true), draw(plain, "Good…", true));  // Latin text is still rotated
        // Horizontally, the "@" typeface must draw exactly the same pixels as the ordinary one.
        ExpectEqual(draw(upright, "「漢字ー」", false), draw(plain, "「漢字ー」", false));
        DeleteHandle(upright);
        DeleteHandle(plain);
    }
}

TEST_P(Text, VerticalTextIsScaledAndRotatedInScreenAxes) {
    const int font = Make("@IPAGothic", 40, Smooth);
    const auto boundsOf = [font](PointF at, TextStyle style) {
        style.font = font;
        style.vertical = true;
        return FindBounds(Render([&] { DrawText("一", at, style); }));
    };
    // The unscaled bar at the origin is the basis from which both expected boxes are calculated.
    const Rect bar = boundsOf({0, 0}, {});
    // The scale's x applies to the screen's horizontal axis even though the text runs downwards:
    // widths triple and heights double.
    ExpectNear(boundsOf({100, 50}, {.scale = {3, 2}}),
               {100 + 3 * bar.left, 50 + 2 * bar.top, 100 + 3 * bar.right, 50 + 2 * bar.bottom}, 2);
    // The centre {20, 20} of the text lands on {160, 120}. After doubling and a clockwise quarter
    // turn, (x, y) is drawn at (160 - 2 * (y - 20), 120 + 2 * (x - 20)), which is (200 - 2y, 80 +
    // 2x). The bar's bottom therefore becomes the left edge.
    ExpectNear(boundsOf({160, 120}, {.scale = {2, 2}, .centre = {20, 20}, .angle = std::numbers::pi / 2}),
               {200 - 2 * bar.bottom, 80 + 2 * bar.left, 200 - 2 * bar.top, 80 + 2 * bar.right}, 2);
}

// Plain, outlined, scaled and rotated text. The top row uses a vertical typeface.
TEST_P(Text, VerticalTextMatchesTheReferenceImage) {
    const Image image = Render([] {
        DrawBox({0, 0, Width, Height}, {40, 60, 90});
        const Ink smooth = {.smooth = true};
        int top = 3;
        for (const char* face : {"@Noto Sans CJK JP", "Noto Sans CJK JP"}) {
            const int plain = Make(face, 16, Smooth), outlined = Make(face, 16, Smooth, 1);
            DrawText(Poem, {45, top}, {.font = plain, .vertical = true});
            DrawText(Poem, {125, top}, {.font = outlined, .outline = {190, 40, 30}, .vertical = true});
            DrawText(Poem, {205, top}, {.font = plain, .scale = {1.3, .9}, .vertical = true}, smooth);
            // The pivot is 50 pixels down the text and is placed at top + 50, so the text turns
            // about a point in its column and starts near the height of its neighbours.
            DrawText(Poem, {285, top + 50}, {.font = plain, .centre = {0, 50}, .angle = .2, .vertical = true}, smooth);
            top += 118;
            DeleteHandle(plain);
            DeleteHandle(outlined);
        }
    });
    // All GPU renderers share one reference, and the software renderer has its own.
    support::ExpectMatchesReference(
        GetParam() != Renderer::Software ? "vertical_text_device" : "vertical_text_software", image);
}

}  // namespace library
