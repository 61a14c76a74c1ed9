#include <unistd.h>

#include <cstdlib>

#include "library/font/bitmap_font.h"
#include "tests/library/font/text_test.h"

namespace library {
namespace {

constexpr const char* Sentence = "AVATAR、漢字";

std::string AsText(std::span<const std::byte> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Creates an 8 x 8 icon: a square with a transparent border.
int MakeIcon(Color color) {
    return MakeTexture(8, 8, [color](int x, int y) { return x && y && x < 7 && y < 7 ? ToARGB(color) : 0; });
}

}  // namespace

TEST_P(Text, CanContainIcons) {
    const int font = MakeFont({.face = "IPAGothic", .size = 16, .smoothing = Smooth, .outline = 2}).ValueOr(-1);
    const int heart = MakeIcon({200, 0, 100}), key = MakeIcon({255, 255, 255});
    EXPECT_TRUE(AddFontImage(font, "♥", heart, {1, 4}, 10));
    EXPECT_TRUE(AddFontImage(font, "♥", heart, {2, 5}, 12));  // replaces the first
    EXPECT_TRUE(AddFontImage(font, "K", key, {0, 0}, 9));
    EXPECT_EQ(GetTextSize("♥K", font), (Size{21, GetFontState(font)->lineHeight}));
    EXPECT_EQ(GetTextWidth("K\U000E0100", font), 12);

    const auto boundsOf = [](const Image& image, Color color) {
        return FindBounds(image, [color](Color c) { return c == color; });
    };
    const Image white = Render([&] { DrawText("♥K", {100, 50}, {.font = font, .outline = Green}); });
    EXPECT_EQ(boundsOf(white, {200, 0, 100}), (Rect{103, 56, 109, 62}));
    EXPECT_EQ(boundsOf(white, {255, 255, 255}), (Rect{113, 51, 119, 57}));
    EXPECT_TRUE(boundsOf(white, Green).IsEmpty());
    const Image red = Render([&] { DrawText("K", {100, 50}, {.font = font, .color = Red}); });
    EXPECT_EQ(boundsOf(red, Red), (Rect{101, 51, 107, 57}));
    const Image large = Render([&] { DrawText("K", {100, 50}, {.font = font, .scale = {3, 2}}); });
    ExpectNear(FindBounds(large), {103, 52, 121, 64}, 2);
    const Image vertical = Render([&] { DrawText("K♥", {100, 50}, {.font = font, .vertical = true}); });
    const int right = 100 + GetFontState(font)->lineHeight;
    EXPECT_EQ(boundsOf(vertical, {255, 255, 255}), (Rect{right - 7, 51, right - 1, 57}));
    EXPECT_EQ(boundsOf(vertical, {200, 0, 100}), (Rect{right - 12, 62, right - 6, 68}));

    DeleteHandle(heart);
    EXPECT_TRUE(FindBounds(Render([&] { DrawText("♥", {100, 50}, {.font = font}); })).IsEmpty());
    EXPECT_FALSE(AddFontImage(font, "H", heart, {}, 0));
    EXPECT_FALSE(AddFontImage(font, "", key, {}, 0));
    int count = 2;
    for (std::string character; count < 300; ++count, character.clear()) {
        AppendCharCode(character, char32_t(0xE000 + count));
        if (!AddFontImage(font, character, key, {}, 8)) break;
    }
    EXPECT_EQ(count, 256);
    EXPECT_TRUE(AddFontImage(font, "K", key, {}, 8));
}

TEST_P(Text, IconPositionsAreTheSameInEveryTypeface) {
    const int icon = MakeIcon({200, 0, 100});
    for (const char* face : {"IPAGothic", "DejaVu Sans", "Noto Sans CJK JP"}) {
        SCOPED_TRACE(face);
        const int font = MakeFont({.face = face, .size = 40, .smoothing = Smooth}).ValueOr(-1);
        const int letter = GetTextWidth("A", font);
        EXPECT_TRUE(AddFontImage(font, "V", icon, {2, 5}, 8));
        const auto boundsOf = [&](const char* text, bool vertical) {
            const Image image = Render([&] { DrawText(text, {100, 50}, {.font = font, .vertical = vertical}); });
            return FindBounds(image, [](Color c) { return c == Color{200, 0, 100}; });
        };
        EXPECT_EQ(boundsOf("V", false), (Rect{103, 56, 109, 62}));
        const int right = 100 + GetFontState(font)->lineHeight;
        EXPECT_EQ(boundsOf("V", true), (Rect{right - 12, 53, right - 6, 59}));
        // There is no kerning between a character and an icon.
        EXPECT_EQ(boundsOf("AV", false).left, 103 + letter);
        EXPECT_EQ(GetTextWidth("VA", font), 8 + letter);
        DeleteHandle(font);
    }
}

TEST_P(Text, BitmapFontMatchesItsSourceFont) {
    for (const char* face : {"DejaVu Sans", "@Noto Sans CJK JP"})
        for (const auto& [smoothing, outline] : GlyphStyles) {
            SCOPED_TRACE(testing::Message() << face << " " << int(smoothing) << " " << outline);
            const int font =
                MakeFont({.face = face, .size = 24, .smoothing = smoothing, .outline = outline}).ValueOr(-1);
            const auto file = MakeBitmapFont(font, Sentence);
            ASSERT_TRUE(file);
            support::AddToSeedCorpus(*file);
            const int bitmapFont = LoadFont(*file, outline).ValueOr(-1);
            EXPECT_EQ(GetTextSize(Sentence, bitmapFont), GetTextSize(Sentence, font));
            EXPECT_EQ(GetFontState(bitmapFont)->lineHeight, GetFontState(font)->lineHeight);
            EXPECT_EQ(GetFontState(bitmapFont)->face, GetFontState(font)->face);
            const auto draw = [](int from) {
                return Render([from] { DrawText(Sentence, {10, 10}, {.font = from, .color = Red, .outline = Green}); });
            };
            ExpectEqual(draw(bitmapFont), draw(font));
            EXPECT_FALSE(FindBounds(draw(bitmapFont)).IsEmpty());
            EXPECT_EQ(GetTextWidth("B森", bitmapFont), 0);  // no fallback for missing characters
            DeleteHandle(bitmapFont);
            DeleteHandle(font);
        }
}

// The test runs itself again in a child process that has no fonts installed.
TEST_P(Text, BitmapFontWorksWithoutInstalledFonts) {
    const char* const parentFolder = std::getenv("BITMAP_FONT_FOLDER");
    const support::TemporaryFolder newFolder;
    const std::string folder = parentFolder ? parentFolder : newFolder.path, fontFile = folder + "/bitmap_font",
                      image = folder + "/expected.png";
    const auto draw = [](int font) { return Render([font] { DrawText(Sentence, {10, 10}, {.font = font}); }); };
    if (parentFolder) {
        EXPECT_TRUE(ListFonts().empty());
        const int font = LoadFont(support::Bytes(support::ReadText(fontFile))).ValueOr(-1);
        const Image rendered = draw(font);
        DrawTexture(LoadTexture(image).ValueOr(-1), {0, 0});
        ExpectEqual(rendered, *ReadTexture(BackScreen));
        return;
    }
    const int font = MakeFont({.face = "Noto Sans CJK JP", .size = 24, .smoothing = Smooth}).ValueOr(-1);
    support::WriteText(fontFile, AsText(*MakeBitmapFont(font, Sentence)));
    EXPECT_FALSE(FindBounds(draw(font)).IsEmpty());
    EXPECT_TRUE(SaveTexture(BackScreen, image));
    support::WriteText(folder + "/fonts.conf", "<fontconfig/>");
    const auto* test = testing::UnitTest::GetInstance()->current_test_info();
    const std::string program = "FONTCONFIG_FILE='" + folder + "/fonts.conf' BITMAP_FONT_FOLDER='" + folder +
                                "' /proc/" + std::to_string(getpid()) + "/exe --gtest_brief=1 --gtest_filter='" +
                                test->test_suite_name() + "." + test->name() + "'";
    EXPECT_EQ(std::system(program.c_str()), 0);
}

// Builds an uncompressed file in the older format version, with one glyph of 3 x 2 pixels at 4 bits per pixel.
TEST(BitmapFonts, AreParsedAccordingToTheFormat) {
    std::string table(344 - 24 - 44, '\0');
    const auto put = [](std::string& bytes, size_t at, std::initializer_list<int> numbers) {
        for (const int number : numbers) bytes[at++] = char(number);
    };
    put(table, 0, {'F', 0, 'x', 0});
    put(table, 256, {6, 0, 10, 0, 12, 0, 1, 0});
    table += '\1' + std::string(67, '\0');
    std::string glyph(32, '\0');
    put(glyph, 0, {'A', 0, 0, 0, 0, 0, 1, 0, 2, 0, 5, 0, 3, 0, 2, 0, 0, 0, 0, 0, 2, 0, 0, 0});
    table += glyph;
    const auto number = [](size_t value) { return std::string(reinterpret_cast<const char*>(&value), 4); };
    const std::string block = number(table.size()) + number(table.size() + 9) + '\x77' + table;
    std::string file = "FNTF" + std::string(4, '\0') + number(24 + block.size()) + number(4) + number(1) + number(0) +
                       block + "\x0F\x80\xF0\x10";

    const auto bitmapFont = ReadBitmapFont(support::Bytes(file));
    ASSERT_TRUE(bitmapFont);
    EXPECT_EQ(bitmapFont->settings,
              (FontSettings{.face = "Fx", .size = 10, .thickness = 6, .smoothing = Smoothing::Fine}));
    EXPECT_EQ(bitmapFont->face.line.height, 12);
    EXPECT_EQ(bitmapFont->face.line.topOffset, 1);
    platform::GlyphBitmap bitmap;
    ASSERT_TRUE(bitmapFont->face.face->Render('A', 0, {}, bitmap));
    EXPECT_EQ(bitmap.left, 1);
    EXPECT_EQ(bitmap.top, 2);
    EXPECT_EQ(bitmap.advance, 5);
    EXPECT_EQ(bitmap.coverage, (std::vector<uint8_t>{0, 255, 136, 255, 0, 17}));
    EXPECT_FALSE(bitmapFont->face.face->Render('B', 0, {}, bitmap));
    EXPECT_FALSE(bitmapFont->face.face->Render('A', 0xE0100, {}, bitmap));

    for (size_t length = 0; length < file.size() - 4; ++length)
        EXPECT_FALSE(ReadBitmapFont(support::Bytes(file.substr(0, length)))) << length;
    file[4] = 2;
    EXPECT_FALSE(ReadBitmapFont(support::Bytes(file)));
}

}  // namespace library
