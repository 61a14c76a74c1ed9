#include "platform/font_faces.h"

#include <algorithm>
#include <numeric>

#include "platform/report.h"
#include "tests/support/support.h"

namespace platform {
namespace {

constexpr GlyphSize Smooth{.stepsPerPixel = 8, .em = 24 * 8, .baseline = 21 * 8};
constexpr GlyphSize Aliased{.em = 24, .baseline = 21, .smooth = false};

GlyphBitmap Render(FontFace& face, char32_t code, char32_t selector = 0, const GlyphSize& size = Smooth) {
    GlyphBitmap bitmap;
    EXPECT_TRUE(face.Render(code, selector, size, bitmap));
    return bitmap;
}

TEST(FontFaces, DrawJapaneseGlyphs) {
    auto face = OpenFontFace("ＭＳ ゴシック");
    ASSERT_TRUE(face);
    for (const GlyphSize& size : {Smooth, Aliased}) {
        SCOPED_TRACE(size.smooth);
        const GlyphBitmap bar = Render(*face, U'一', 0, size);  // a single bar across the middle
        EXPECT_EQ(bar.advance, size.em);
        EXPECT_GE(bar.width, 20);
        EXPECT_LE(bar.height, 4);
        EXPECT_NEAR(bar.top + bar.height / 2, 12, 2);
        EXPECT_EQ(*std::ranges::max_element(bar.coverage), 255);

        const GlyphBitmap forest = Render(*face, U'森', 0, size);
        EXPECT_GE(forest.top, 0);
        EXPECT_LE(forest.top + forest.height, 25);
        const int coveredPixels = std::accumulate(forest.coverage.begin(), forest.coverage.end(), 0) / 255;
        EXPECT_GT(coveredPixels, 100);
        EXPECT_LT(coveredPixels, 350);
    }
    EXPECT_TRUE(std::ranges::any_of(Render(*face, U'森').coverage, [](int v) { return v > 0 && v < 255; }));
    EXPECT_TRUE(Render(*face, U'　').coverage.empty());
}

TEST(FontFaces, AreFoundByAnyOfTheirNames) {
    const struct {
        const char* requested;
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
        SCOPED_TRACE(c.requested);
        auto face = OpenFontFace(c.requested);
        ASSERT_TRUE(face);
        EXPECT_EQ(face->name, c.found);
        EXPECT_EQ(face->isSubstitute, c.isSubstitute);
        EXPECT_TRUE(!*c.requested || IsFaceInstalled(c.requested));
    }
    EXPECT_FALSE(IsFaceInstalled("No Such Face"));
    auto substitute = OpenFontFace("No Such Face");
    ASSERT_TRUE(substitute);
    EXPECT_TRUE(substitute->isSubstitute);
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
    const auto fallbackGlyph = [](const char* language) {  // this character's shape varies by region
        return Render(*OpenFontFace("No Such Face", 400, false, language), U'骨').coverage;
    };
    const auto glyphIn = [](const char* name) { return Render(*OpenFontFace(name), U'骨').coverage; };
    EXPECT_EQ(fallbackGlyph("zh-cn"), glyphIn("Noto Sans CJK SC"));
    EXPECT_EQ(fallbackGlyph("zh-tw"), glyphIn("Noto Sans CJK TC"));
    EXPECT_NE(fallbackGlyph("zh-cn"), fallbackGlyph("zh-tw"));
    EXPECT_EQ(fallbackGlyph(""), fallbackGlyph("ja"));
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
    const auto sumCoverage = [](const char* name, int weight) {
        auto coverage = Render(*OpenFontFace(name, weight), U'田').coverage;
        return std::accumulate(coverage.begin(), coverage.end(), 0);
    };
    for (const char* name : {"Noto Sans CJK JP", "IPAGothic"}) {  // only the first has a bold style
        SCOPED_TRACE(name);
        EXPECT_EQ(sumCoverage(name, 600), sumCoverage(name, 400));
        EXPECT_GT(sumCoverage(name, 700), sumCoverage(name, 400) * 11 / 10);
    }
}

// Returns the IPAGothic font file with the font renamed. `name` must be as long as the original name.
std::string RenamedGothic(const std::string& name) {
    const auto toUtf16 = [](std::string_view text) {
        std::string units;
        for (const char letter : text) units += {'\0', letter};
        return units;
    };
    std::string font = support::ReadText("/usr/share/fonts/opentype/ipafont-gothic/ipag.ttf");
    const std::string japanese = "\x30\xB4\x30\xB7\x30\xC3\x30\xAF";  // the end of the Japanese name, in UTF-16
    for (const auto& [from, to] : {std::pair{std::string("IPAGothic"), name},
                                   {toUtf16("IPAGothic"), toUtf16(name)},
                                   {japanese, std::string(japanese.size(), '0')}})
        for (size_t at = 0; (at = font.find(from, at)) != std::string::npos;) font.replace(at, from.size(), to);
    return font;
}

TEST(FontFaces, RejectOversizedGlyphs) {
    std::string font = RenamedGothic("OddGothic");
    const size_t magicOffset = font.find("\x5F\x0F\x3C\xF5");  // in the "head" table, 6 bytes before unitsPerEm
    ASSERT_NE(magicOffset, font.npos);
    font.replace(magicOffset + 6, 2, {'\0', 16});
    AddFont(support::Bytes(font), "odd.ttf");
    const auto face = OpenFontFace("OddGothic");
    ASSERT_EQ(face->metrics.unitsPerEm, 16);
    GlyphBitmap bitmap;
    for (const GlyphSize& size : {Smooth, Aliased}) EXPECT_FALSE(face->Render(U'漢', 0, size, bitmap));
}

TEST(FontFaces, LineGapIsLimitedByHorizontalHeader) {
    std::string font = RenamedGothic("BigGothic");
    const size_t directoryEntry = font.find("OS/2");  // in the table directory: name, checksum and offset
    ASSERT_NE(directoryEntry, font.npos);
    size_t tableOffset = 0;
    for (size_t i = 8; i < 12; ++i) tableOffset = tableOffset << 8 | uint8_t(font[directoryEntry + i]);
    font.at(tableOffset + 63) |= '\x80';                // USE_TYPO_METRICS
    font.replace(tableOffset + 68, 2, {'\x10', '\0'});  // sTypoAscender
    AddFont(support::Bytes(font), "big.ttf");
    EXPECT_EQ(OpenFontFace("BigGothic")->metrics.lineGap, OpenFontFace("IPAGothic")->metrics.lineGap);
}

TEST(FontFaces, CanBeAddedFromFontFiles) {
    const std::string font = RenamedGothic("OwnGothic");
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
