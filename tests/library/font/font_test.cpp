#include <algorithm>
#include <climits>
#include <cmath>
#include <map>
#include <numbers>

#include "library/core/log.h"
#include "library/core/owned_handle.h"
#include "library/font/built_in_face.h"
#include "library/font/glyphs.h"
#include "tests/library/font/text_test.h"

namespace library {
namespace {

INSTANTIATE_TEST_SUITE_P(Software, Text, testing::Values(Renderer::Software));
INSTANTIATE_TEST_SUITE_P(OpenGL3, Text, testing::Values(Renderer::OpenGL3));

TEST_P(Text, MatchesTheRequestedSize) {
    for (const char* face : {"IPAGothic", "Noto Sans CJK JP"})
        for (int size : {12, 16, 24, 40}) {
            SCOPED_TRACE(face + std::to_string(size));
            const int font = MakeFont({.face = face, .size = size, .smoothing = Smooth}).ValueOr(-1);
            EXPECT_EQ(GetFontState(font)->settings.size, size);
            EXPECT_EQ(GetTextWidth("漢字", font), 2 * size);
            const Rect bounds = FindBounds(Render([&] { DrawText("国", {50, 50}, {.font = font}); }));
            EXPECT_GE(bounds.left, 50);
            EXPECT_LE(bounds.right, 50 + size);
            EXPECT_GE(bounds.top, 50);
            EXPECT_LE(bounds.bottom, 50 + size + 2);
            EXPECT_GE(bounds.Height(), size * 3 / 4);
            DeleteHandle(font);
        }
}

TEST_P(Text, HasAnOutlineInItsOwnColor) {
    for (const Smoothing smoothing : {Smooth, Smoothing::None})
        for (int outline : {1, 2, 3, 4, 7}) {
            SCOPED_TRACE(testing::Message() << "smoothing " << int(smoothing) << " outline " << outline);
            const int plain = MakeFont({.face = "IPAGothic", .size = 32, .smoothing = smoothing}).ValueOr(-1);
            const int outlined =
                MakeFont({.face = "IPAGothic", .size = 32, .smoothing = smoothing, .outline = outline}).ValueOr(-1);
            EXPECT_EQ(GetTextWidth("一", outlined), GetTextWidth("一", plain) + 2 * outline);
            const Rect bar = FindBounds(Render([&] { DrawText("一", {50, 50}, {.font = plain}); }));
            const Image image = Render([&] {
                DrawText("一", {50, 50}, {.font = outlined, .color = Red, .outline = Green});
            });
            const int blur = smoothing == Smooth ? 1 : 0;  // tolerance for half-covered pixels
            ExpectNear(FindBounds(image, [](Color c) { return c.red > 100; }), Expand(bar, 0, outline), blur);
            ExpectNear(FindBounds(image, [](Color c) { return c.green > 100; }), Expand(bar, outline, outline), blur);
            EXPECT_EQ(At(image, (bar.left + bar.right) / 2 + outline, (bar.top + bar.bottom) / 2 + outline),
                      (Color{255, 0, 0}));
            DeleteHandle(plain);
            DeleteHandle(outlined);
        }
}

TEST_P(Text, UsesItsInkAndTheDrawArea) {
    const int font = MakeFont({.face = "IPAGothic", .size = 40, .thickness = 9, .smoothing = Smooth}).ValueOr(-1);
    Ink ink;
    const auto draw = [&] { DrawText("一", {20, 20}, {.font = font}, ink); };
    const Rect bar = FindBounds(Render(draw));
    const Point middle = {(bar.left + bar.right) / 2, (bar.top + bar.bottom) / 2};
    const auto color = [&] { return At(Render(draw), middle.x, middle.y); };
    EXPECT_GE(color().red, 235);
    ink = {.tint = {255, 128, 0}};
    EXPECT_GE(color().red, 235);
    EXPECT_NEAR(color().green, 124, 8);
    EXPECT_EQ(color().blue, 0);
    ink = {.opacity = 128};
    EXPECT_NEAR(color().red, 124, 8);
    ink = {};
    SetDrawArea({0, 0, middle.x, Height});
    EXPECT_EQ(FindBounds(Render(draw)), (Rect{bar.left, bar.top, middle.x, bar.bottom}));
}

TEST_P(Text, IsScaledAndRotatedAboutItsCentre) {
    const int font = MakeFont({.face = "IPAGothic", .size = 40, .thickness = 9, .smoothing = Smooth}).ValueOr(-1);
    const Rect bar = FindBounds(Render([&] { DrawText("一", {0, 0}, {.font = font}); }));
    const Rect scaled = FindBounds(Render([&] { DrawText("一", {100, 50}, {.font = font, .scale = {3, 2}}); }));
    ExpectNear(scaled, {100 + 3 * bar.left, 50 + 2 * bar.top, 100 + 3 * bar.right, 50 + 2 * bar.bottom}, 2);
    const TextStyle quarterTurn = {.font = font, .scale = {2, 2}, .centre = {20, 20}, .angle = std::numbers::pi / 2};
    const Rect rotated = FindBounds(Render([&] { DrawText("一", {160, 120}, quarterTurn); }));
    ExpectNear(rotated, {200 - 2 * bar.bottom, 80 + 2 * bar.left, 200 - 2 * bar.top, 80 + 2 * bar.right}, 2);
}

TEST_P(Text, HandlesSpacingAndLineBreaks) {
    const int font = MakeFont({.face = "IPAGothic", .size = 24, .smoothing = Smooth, .spacing = 3}).ValueOr(-1);
    EXPECT_EQ(GetTextWidth("", font), 0);
    EXPECT_EQ(GetTextWidth("あ", font), 27);
    EXPECT_EQ(GetTextWidth("ab", font), 30);
    EXPECT_EQ(GetTextWidth("  ", font), 30);
    EXPECT_EQ(GetTextWidth("あ\nああ\nあ", font), 54);
    EXPECT_EQ(GetTextWidth("葛\U000E0100", font), 27);
    const Rect one = FindBounds(Render([&] { DrawText("一", {10, 10}, {.font = font}); }));
    const Rect two = FindBounds(Render([&] { DrawText(" \n一", {10, 10}, {.font = font}); }));
    EXPECT_EQ(two, (Rect{one.left, one.top + 25, one.right, one.bottom + 25}));
}

TEST_P(Text, ShowsTheEndOfALongLine) {
    const int font = MakeFont({.face = "IPAGothic", .size = 20, .smoothing = Smooth}).ValueOr(-1);
    std::string line;
    for (int i = 0; i < 39; ++i) line += "　";  // full-width spaces
    line = "一" + line + "一";
    const Rect bar = FindBounds(Render([&] { DrawText("一", {0, 50}, {.font = font}); }));
    const Rect end = FindBounds(Render([&] { DrawText(line, {-700, 50}, {.font = font}); }));
    EXPECT_EQ(end, (Rect{bar.left + 100, bar.top, bar.right + 100, bar.bottom}));
    const TextStyle halfTurn = {.font = font, .angle = std::numbers::pi};
    const Rect rotated = FindBounds(Render([&] { DrawText(line, {1000, 150}, halfTurn); }));
    ExpectNear(rotated, {200 - bar.right, 200 - bar.bottom, 200 - bar.left, 200 - bar.top}, 2);
}

TEST_P(Text, HandlesHugeSizesAndOutlines) {
    const int large =
        MakeFont({.face = "IPAGothic", .size = 700, .thickness = 9, .smoothing = Smooth, .outline = 1}).ValueOr(-1);
    const Image image = Render([&] {
        DrawText("一一", {-190, -230}, {.font = large, .color = Red, .outline = Green});
    });
    const Rect bar = FindBounds(image, [](Color c) { return c.red > 100; });
    EXPECT_GE(bar.Width(), 300);
    EXPECT_NEAR(bar.Height(), 50, 30);
    EXPECT_EQ(FindBounds(image, [](Color c) { return c.green > 100; }).Height(), bar.Height() + 2);

    const int wide = MakeFont({.size = 20, .outline = INT_MAX}).ValueOr(-1);
    EXPECT_EQ(GetTextWidth("一", wide), 20 + 2 * 256);
    EXPECT_EQ(FindBounds(Render([&] {
                  DrawText("一", {-100, -100}, {.font = wide, .color = Red, .outline = Green});
              })),
              (Rect{0, 0, Width, Height}));
    const int absurd =
        MakeFont({.face = "IPAGothic", .size = INT_MAX, .thickness = INT_MAX, .spacing = INT_MIN}).ValueOr(-1);
    EXPECT_EQ(GetFontState(absurd)->settings.size, 4096);
    DrawText("一一", {INT_MIN, INT_MAX}, {.font = absurd, .color = Red});
}

TEST_P(Text, OneWipeSpansTheWholeString) {
    const int wipe = MakeTexture(200, 40, [](int x, int) { return uint32_t(x) << 24; });
    const int font = MakeFont({.face = "IPAGothic", .size = 40, .thickness = 9, .smoothing = Smooth}).ValueOr(-1);
    const auto draw = [&] { DrawText("一一一一一", {50, 20}, {.font = font}); };
    const Rect all = FindBounds(Render(draw));
    SetSecondTexture({wipe, 100, 1});
    const Rect visible = FindBounds(Render(draw));
    SetSecondTexture();
    // The edge of the wipe runs through the middle character.
    const bool left = visible.left == all.left;
    ExpectNear(visible, left ? Rect{all.left, all.top, 150, all.bottom} : Rect{150, all.top, all.right, all.bottom}, 2);
}

TEST(Lines, AreTallEnoughForAFixedSizeTypeface) {
    EXPECT_GE(MeasureLine(MakeBuiltInFace()->metrics, 8, 1).height, 15);
    EXPECT_EQ(MeasureLine(MakeBuiltInFace()->metrics, 30, 1).height, 31);
}

TEST(Lines, GlyphSizeIsLimitedForExtremeMetrics) {
    const platform::FaceMetrics faces[] = {{.unitsPerEm = 2048, .ascent = 1900, .descent = 480, .lineGap = 2047},
                                           {.unitsPerEm = 2048, .ascent = 1}};
    for (const auto& face : faces) EXPECT_LE(MeasureLine(face, 20, 1).glyph.em, 80);
}

// Some typefaces have visible glyphs for spaces, and those without a full-width space show a missing-glyph symbol.
TEST(Glyphs, SpacesAdvanceButDrawNothing) {
    struct Marked : platform::FontFace {
        Marked() : FontFace("", false, {}) {}
        bool Render(char32_t, char32_t, const platform::GlyphSize&, platform::GlyphBitmap& bitmap) override {
            bitmap = {.advance = 8, .width = 1, .height = 1, .coverage = {255}};
            return true;
        }
        int Kerning(char32_t, char32_t) override { return 0; }
    };
    GlyphSet glyphs({}, false, {std::make_shared<Marked>()});
    for (const char32_t code : {U' ', U'　', U'A'}) {
        EXPECT_EQ(glyphs.Find(code, 0).advance, 8);
        EXPECT_EQ(glyphs.Find(code, 0).width, code == U'A' ? 1 : 0);
    }
}

TEST(Glyphs, KerningDoesNotOverflow) {
    struct Kerned : platform::FontFace {
        Kerned() : FontFace("", false, {.unitsPerEm = 2048, .ascent = 1}) {}
        bool Render(char32_t, char32_t, const platform::GlyphSize&, platform::GlyphBitmap&) override { return false; }
        int Kerning(char32_t, char32_t) override { return 8 * 2048; }
    };
    const auto face = std::make_shared<Kerned>();
    const LineMetrics line = MeasureLine(face->metrics, 4096, 16);
    EXPECT_EQ(GlyphSet({}, false, {face, line}).Kerning('A', 'V'), 8 * line.glyph.em / 16);
}

TEST_P(Text, GlyphsAreRetriedAfterTextureCreationFails) {
    if (!UsesGpu()) return;
    std::vector<OwnedHandle> all;
    while (const auto texture = MakeTexture(Size{1, 1})) all.emplace_back(*texture);
    DrawText("A", {});
    all.clear();
    EXPECT_FALSE(FindBounds(Render([] { DrawText("A", {}); })).IsEmpty());
}

// Draws many large glyphs to cycle through the glyph cache's pages. Earlier text must still look the same afterwards.
TEST_P(Text, GlyphsStayCorrectWhenTheCacheOverflows) {
    std::map<std::string, Image> images;
    const int large = MakeFont({.size = 230, .smoothing = Smooth, .outline = 4}).ValueOr(-1);
    const int small = MakeFont({.size = 20, .smoothing = Smooth}).ValueOr(-1);
    const auto draw = [&](const std::string& text) {
        return Render([&] {
            DrawText(text, {0, 0}, {.font = large, .outline = Red});
            DrawText(text, {10, 10}, {.font = small, .color = Green});
        });
    };
    const auto toUtf8 = [](char32_t first) {
        std::string text;
        AppendCharCode(text, first);
        return text;
    };
    for (char32_t code : {U'鬱', U'A', U'森'}) images[toUtf8(code)] = draw(toUtf8(code));
    for (int i = 0; i < 100; ++i) draw(toUtf8(0x4E00 + i));
    for (const auto& [text, before] : images) {
        SCOPED_TRACE(text);
        ExpectEqual(draw(text), before);
    }
}

TEST_P(Text, FallbackFontsSupplyMissingCharacters) {
    support::TemporaryFolder folder;
    SetLogFilePath(folder / "Log.txt");
    SetLogFileOutput(true);
    const std::string unknown = "Unknown " + std::to_string(int(GetParam()));  // each name is logged once per process
    for (const char* face : {"Meiryo", "MS UI Gothic", "ＭＳ ゴシック", "Arial", "Segoe UI", unknown.c_str()})
        for (int size : {20, 24}) {
            SCOPED_TRACE(face);
            const int font = MakeFont({.face = face, .size = size, .smoothing = Smooth}).ValueOr(-1);
            const auto renderText = [&](std::string_view text) {
                const Image image = Render([&] { DrawText(text, {0, 0}, {.font = font}); });
                return std::string(reinterpret_cast<char*>(image.pixels), size_t(image.pitch) * image.height);
            };
            const std::string missing = renderText("\U0010FFFD"), empty = renderText("");
            for (const char* character : {"A", "я", "あ", "漢"}) {
                EXPECT_NE(renderText(character), missing) << character;
                EXPECT_NE(renderText(character), empty) << character;
            }
            DeleteHandle(font);
        }
    SetLogFileOutput(false);
    const std::string log = support::ReadText(folder / "Log.txt");
    const size_t first = log.find(unknown);
    EXPECT_NE(first, std::string::npos);
    EXPECT_EQ(log.find(unknown, first + 1), std::string::npos);
}

TEST_P(Text, StaleFontHandlesAreHarmless) {
    const int font = MakeFont({.size = 20}).ValueOr(-1);
    EXPECT_EQ(IsFontTextureCached(font), GetParam() != Renderer::Software);
    int count = 1;
    while (MakeFont({.size = 10 + count})) ++count;
    EXPECT_EQ(count, 40);
    DeleteAllFonts();
    EXPECT_TRUE(FindBounds(Render([&] { DrawText("A", {0, 0}, {.font = font}); })).IsEmpty());
    EXPECT_EQ(GetTextWidth("A", font), 0);
    EXPECT_FALSE(GetTextSize("A", font));
    EXPECT_FALSE(GetFontState(font));
    EXPECT_FALSE(IsFontTextureCached(font));
    SetFontSpacing(font, 5);
    EXPECT_FALSE(MakeBitmapFont(font, "A"));
    EXPECT_EQ(MakeFont({.size = 20}, font).ValueOr(-1), font);

    SetDefaultFontSize(30);
    SetDefaultFontSmoothing(Smooth);
    EXPECT_EQ(GetFontState(DefaultFont)->settings.size, 30);
    EXPECT_EQ(GetTextWidth("あ", DefaultFont), 30);
    SetDefaultFontSize(-1);
    EXPECT_EQ(GetFontState(DefaultFont)->settings.size, 16);
    EXPECT_FALSE(FindBounds(Render([] { DrawText("0042", {}); })).IsEmpty());
}

TEST_P(Text, DrawnTextCanBeRedrawnWhileItsGlyphsAreCached) {
    const int font = MakeFont({.face = "IPAGothic", .size = 24, .smoothing = Smooth, .outline = 1}).ValueOr(-1);
    const TextStyle style = {.font = font, .color = Red, .outline = Green};
    DrawnText drawn;
    EXPECT_FALSE(drawn.Draw());
    const auto draw = [&] {
        DrawText("灯台 A", {10, 20}, style, {}, &drawn);
        DrawText("B", {90, 60}, {.font = font, .scale = {2, 2}}, {}, &drawn);
    };
    const Image first = Render(draw);
    const bool onGpu = GetParam() != Renderer::Software;
    const Image again = Render([&] { EXPECT_EQ(drawn.Draw(), onGpu); });
    if (onGpu) ExpectEqual(first, again);

    ClearGlyphs();
    EXPECT_FALSE(drawn.Draw());
    drawn = {};
    DrawText("A", {160, 120}, {.font = font, .angle = 1}, {}, &drawn);
    EXPECT_FALSE(drawn.Draw()) << "rotated text can't be redrawn";
}

// Passes the same DrawnText to DrawText whenever Draw returns false.
TEST_P(Text, DrawnTextIsCachedAgainAfterItBecomesUnusable) {
    if (!UsesGpu()) return;
    const int wipe = MakeTexture(8, 8, [](int, int) { return 0xFFFFFFFF; });
    DrawnText drawn;
    const auto drawCached = [&drawn] {
        const bool isCached = drawn.Draw();
        if (!isCached) DrawText("A", {}, {}, {}, &drawn);
        return isCached;
    };
    const auto expectCachedAgain = [&] {
        EXPECT_FALSE(drawCached());
        EXPECT_TRUE(drawCached());
    };
    expectCachedAgain();
    ClearGlyphs();
    expectCachedAgain();
    SetSecondTexture({wipe, 128, 64});
    EXPECT_FALSE(drawCached());
    SetSecondTexture();
    expectCachedAgain();
}

TEST_P(Text, FontQueriesReportTheTypefacesAndSettingsInUse) {
    const int font = MakeFont({.face = "ＭＳ ゴシック", .size = 20, .smoothing = Smooth, .spacing = 2}).ValueOr(-1);
    EXPECT_EQ(GetFontState(font)->face, "IPAGothic");
    EXPECT_EQ(GetFontState(font)->settings.face, "ＭＳ ゴシック");
    EXPECT_EQ(GetTextSize("一\n一一", font), (Size{44, 2 * GetFontState(font)->lineHeight}));
    SetFontSpacing(font, 5);
    EXPECT_EQ(GetTextWidth("一一", font), 50);

    const auto has = [](const std::vector<std::string>& names, std::string_view name) {
        return std::ranges::count(names, name) == 1;
    };
    EXPECT_TRUE(has(ListFonts(), "DejaVu Sans"));
    EXPECT_FALSE(has(ListFonts({.japanese = true}), "DejaVu Sans"));
    EXPECT_TRUE(has(ListFonts({.face = "IPAGothic", .charSet = FontCharSet::ShiftJis}), "IPAGothic"));
    EXPECT_TRUE(IsFontInstalled("DejaVu Sans", FontCharSet::Western));
    EXPECT_FALSE(IsFontInstalled("DejaVu Sans", FontCharSet::Hangul));

    SetDefaultFont({.size = 20, .smoothing = Smooth, .outline = 3});
    EXPECT_EQ(GetTextWidth("一", DefaultFont), 26);
    SetDefaultFontOutline(0);
    EXPECT_EQ(GetTextWidth("一", DefaultFont), 20);
    SetDefaultFontSize(24);
    EXPECT_EQ(GetTextWidth("一", DefaultFont), 24);
}

// These characters have different forms in Chinese and Japanese.
TEST_P(Text, CharacterSetSelectsRegionalGlyphForms) {
    const auto renderText = [](const char* face, FontCharSet charSet) {
        const int font = MakeFont({.face = face, .size = 60, .smoothing = Smooth, .charSet = charSet}).ValueOr(-1);
        return Render([font] { DrawText("骨直", {0, 0}, {.font = font}); });
    };
    ExpectEqual(renderText("No Such Face", FontCharSet::Gb2312), renderText("Noto Sans CJK SC", {}));
    ExpectEqual(renderText("No Such Face", FontCharSet::Big5), renderText("Noto Sans CJK TC", {}));
}

}  // namespace
}  // namespace library
