#include "platform/font_faces.h"

#include <algorithm>
#include <numeric>

#include "platform/report.h"
#include "tests/support/support.h"

namespace platform {
namespace {

constexpr GlyphSize Smooth{.stepsPerPixel = 8, .em = 24 * 8, .baseLine = 21 * 8};
constexpr GlyphSize Hard{.em = 24, .baseLine = 21, .smooth = false};

GlyphBitmap Render(FontFace& face, char32_t code, char32_t selector = 0, const GlyphSize& size = Smooth) {
    GlyphBitmap bitmap;
    EXPECT_TRUE(face.Render(code, selector, size, bitmap));
    return bitmap;
}

TEST(FontFaces, DrawJapaneseGlyphs) {
    auto face = OpenFontFace("ＭＳ ゴシック");
    ASSERT_TRUE(face);
    for (const GlyphSize& size : {Smooth, Hard}) {
        SCOPED_TRACE(size.smooth);
        const GlyphBitmap one = Render(*face, U'一', 0, size);  // a single bar across the middle
        EXPECT_EQ(one.advance, size.em);
        EXPECT_GE(one.width, 20);
        EXPECT_LE(one.height, 4);
        EXPECT_NEAR(one.top + one.height / 2, 12, 2);
        EXPECT_EQ(*std::ranges::max_element(one.coverage), 255);

        const GlyphBitmap forest = Render(*face, U'森', 0, size);
        EXPECT_GE(forest.top, 0);
        EXPECT_LE(forest.top + forest.height, 25);
        const int ink = std::accumulate(forest.coverage.begin(), forest.coverage.end(), 0) / 255;
        EXPECT_GT(ink, 100);
        EXPECT_LT(ink, 350);
    }
    EXPECT_TRUE(std::ranges::any_of(Render(*face, U'森').coverage, [](int v) { return v > 0 && v < 255; }));
    EXPECT_TRUE(Render(*face, U'　').coverage.empty());
}

TEST(FontFaces, AreFoundByAnyOfTheirNames) {
    const struct {
        const char* asked;
        const char* found;
        bool isSubstitute;
    } cases[] = {
        {"IPAGothic", "IPAGothic", false},
        {"ipaゴシック", "IPAGothic", false},
        {"@IPAGothic", "IPAGothic", false},
        {"NOTO SANS CJK JP", "Noto Sans CJK JP", false},
        {"Noto Sans CJK JP Bold", "Noto Sans CJK JP", false},
        {"ＭＳ ゴシック", "IPAGothic", true},
        {"MS UI Gothic", "IPAPGothic", true},
        {"メイリオ", "Noto Sans CJK JP", true},
        {"黑体", "Noto Sans CJK SC", true},
        {"", "IPAGothic", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.asked);
        auto face = OpenFontFace(c.asked);
        ASSERT_TRUE(face);
        EXPECT_EQ(face->name, c.found);
        EXPECT_EQ(face->isSubstitute, c.isSubstitute);
        EXPECT_TRUE(!*c.asked || IsFaceInstalled(c.asked));
    }
    EXPECT_FALSE(IsFaceInstalled("No Such Face"));
    auto other = OpenFontFace("No Such Face");
    ASSERT_TRUE(other);
    EXPECT_TRUE(other->isSubstitute);
}

TEST(FontFaces, UseFallbackFontsForMissingCharacters) {
    auto face = OpenFontFace("DejaVu Sans");
    ASSERT_EQ(face->name, "DejaVu Sans");
    const auto missing = Render(*face, 0x10FFFD).coverage;  // the missing-glyph symbol
    for (char32_t code : U"Aяあ漢한") {
        if (!code) continue;
        SCOPED_TRACE(uint32_t(code));
        const GlyphBitmap glyph = Render(*face, code);
        EXPECT_FALSE(glyph.coverage.empty());
        EXPECT_NE(glyph.coverage, missing);
    }
}

TEST(FontFaces, SupportVariationSelectorsAndKerning) {
    auto japanese = OpenFontFace("Noto Sans CJK JP");
    EXPECT_NE(Render(*japanese, U'葛', 0xE0100).coverage, Render(*japanese, U'葛', 0xE0101).coverage);
    EXPECT_EQ(Render(*japanese, U'あ', 0xE0105).coverage, Render(*japanese, U'あ').coverage);
    auto latin = OpenFontFace("DejaVu Sans");
    EXPECT_LT(latin->Kerning('A', 'V'), 0);
    EXPECT_EQ(latin->Kerning('H', 'H'), 0);
}

TEST(FontFaces, FallbackGlyphsMatchTheLanguage) {
    const auto form = [](const char* language) {  // this character's shape varies by region
        return Render(*OpenFontFace("No Such Face", 400, false, language), U'骨').coverage;
    };
    const auto own = [](const char* name) { return Render(*OpenFontFace(name), U'骨').coverage; };
    EXPECT_EQ(form("zh-cn"), own("Noto Sans CJK SC"));
    EXPECT_EQ(form("zh-tw"), own("Noto Sans CJK TC"));
    EXPECT_NE(form("zh-cn"), form("zh-tw"));
    EXPECT_EQ(form(""), form("ja"));
}

TEST(FontFaces, AreListedByNameAndLanguage) {
    const auto list = [](std::string_view name, std::vector<std::string_view> languages) {
        return ListFaces(name, languages);
    };
    const std::vector<std::string> all = list("", {}), japanese = list("", {"ja"});
    const auto has = [](const std::vector<std::string>& names, const char* name) {
        return std::ranges::count(names, name) == 1;
    };
    EXPECT_TRUE(has(all, "DejaVu Sans"));
    EXPECT_TRUE(has(all, "IPAGothic"));
    EXPECT_TRUE(has(japanese, "IPAGothic"));
    EXPECT_FALSE(has(japanese, "DejaVu Sans"));
    EXPECT_TRUE(std::ranges::none_of(all, [](const std::string& name) { return name.starts_with('@'); }));
    EXPECT_EQ(list("@IPAGothic", {}), std::vector<std::string>{"IPAGothic"});
    EXPECT_TRUE(list("DejaVu Sans", {"ja"}).empty());
    for (const std::string& name : all) EXPECT_TRUE(IsFaceInstalled(name)) << name;
    EXPECT_TRUE(IsFaceInstalled("ＭＳ ゴシック", "ja"));
    EXPECT_FALSE(IsFaceInstalled("DejaVu Sans", "ja"));
}

TEST(FontFaces, AreBoldAtWeight700AndAbove) {
    const auto ink = [](const char* name, int weight) {
        auto coverage = Render(*OpenFontFace(name, weight), U'田').coverage;
        return std::accumulate(coverage.begin(), coverage.end(), 0);
    };
    for (const char* name : {"Noto Sans CJK JP", "IPAGothic"}) {  // only the first has a bold style
        SCOPED_TRACE(name);
        EXPECT_EQ(ink(name, 600), ink(name, 400));
        EXPECT_GT(ink(name, 700), ink(name, 400) * 11 / 10);
    }
}

// Returns the IPAGothic font file with the font renamed. `name` must be as long as the original name.
std::string GothicNamed(const std::string& name) {
    const auto wide = [](std::string_view text) {
        std::string units;
        for (const char letter : text) units += {'\0', letter};
        return units;
    };
    std::string font = support::ReadText("/usr/share/fonts/opentype/ipafont-gothic/ipag.ttf");
    for (const auto& [from, to] : {std::pair{std::string("IPAGothic"), name}, {wide("IPAGothic"), wide(name)}})
        for (size_t at = 0; (at = font.find(from, at)) != std::string::npos;) font.replace(at, from.size(), to);
    return font;
}

TEST(FontFaces, RejectOversizedGlyphs) {
    std::string font = GothicNamed("OddGothic");
    const size_t mark = font.find("\x5F\x0F\x3C\xF5");  // magic number of the "head" table, 6 bytes before unitsPerEm
    ASSERT_NE(mark, font.npos);
    font.replace(mark + 6, 2, {'\0', 16});
    AddFont(support::Bytes(font), "odd.ttf");
    const auto face = OpenFontFace("OddGothic");
    ASSERT_EQ(face->metrics.unitsPerEm, 16);
    GlyphBitmap bitmap;
    for (const GlyphSize& size : {Smooth, Hard}) EXPECT_FALSE(face->Render(U'漢', 0, size, bitmap));
}

TEST(FontFaces, LineGapIsLimitedByHorizontalHeader) {
    std::string font = GothicNamed("BigGothic");
    const size_t entry = font.find("OS/2");  // in the table directory: name, checksum and offset
    ASSERT_NE(entry, font.npos);
    size_t table = 0;
    for (size_t i = 8; i < 12; ++i) table = table << 8 | uint8_t(font[entry + i]);
    font.at(table + 63) |= '\x80';                // USE_TYPO_METRICS
    font.replace(table + 68, 2, {'\x10', '\0'});  // sTypoAscender
    AddFont(support::Bytes(font), "big.ttf");
    EXPECT_EQ(OpenFontFace("BigGothic")->metrics.lineGap, OpenFontFace("IPAGothic")->metrics.lineGap);
}

TEST(FontFaces, CanBeAddedFromFontFiles) {
    const std::string font = GothicNamed("OwnGothic");
    ASSERT_FALSE(font.empty());
    EXPECT_FALSE(IsFaceInstalled("OwnGothic"));
    AddFont(support::Bytes(font), "own.ttf");
    EXPECT_TRUE(IsFaceInstalled("OwnGothic"));
    auto face = OpenFontFace("OwnGothic");
    EXPECT_EQ(face->name, "OwnGothic");
    EXPECT_FALSE(face->isSubstitute);
    EXPECT_FALSE(Render(*face, U'漢').coverage.empty());

    static std::string reported;
    SetReportHook([](std::string_view line) { reported = line; });
    AddFont(support::Bytes("no font"), "readme.ttf");
    SetReportHook(nullptr);
    EXPECT_EQ(reported, "readme.ttf: The file is not a font, or is corrupt");
}

}  // namespace
}  // namespace platform
