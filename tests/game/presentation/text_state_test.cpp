#include "game/presentation/text_state.h"
#include "game/presentation/pictures.h"

#include <limits>

#include "game/presentation/fonts.h"
#include "library/font/font.h"
#include "tests/game/presentation/text_world.h"

namespace varn {
namespace {

class TextStates : public TextWorld {
protected:
    void Show(std::string_view source, bool choices = false) {
        text = {};
        text.choices = choices;
        text.SetText(CodesToTokens(source));
    }
    const TextLayout& Layout(std::string_view source, bool choices = false) {
        Show(source, choices);
        return text.GetLayout(game);
    }
    int TextWidth(std::string_view characters, int size = 20) {
        return library::GetTextWidth(characters, GetFont(game, {.size = size}));
    }

    TextState text;
};

TEST_F(TextStates, MeasureLines) {
    const struct {
        std::string text;
        library::Size size;
    } cases[] = {
        {"", {0, 0}},
        {"ab", {TextWidth("a") + TextWidth("b"), 20}},
        {"a\nb", {std::max(TextWidth("a"), TextWidth("b")), 20 + 6 + 20}},
        {"\\space[10]a\nb", {std::max(TextWidth("a"), TextWidth("b")), 20 + 10 + 20}},
        {"a\\f[30]a\nb", {TextWidth("a") + TextWidth("a", 30), 30 + 6 + 30}},
        {"\\m[50]a\nb", {std::max(TextWidth("a"), TextWidth("b")), 50 + 6 + 20}},
        {"a\\mx[100]", {TextWidth("a") + 100, 20}},
        {"\\-[2]ab", {TextWidth("a") + TextWidth("b") - 4, 20}},
        {"\\i[12]", {16, 16}},
        {"\\i[99]", {0, 0}},
        {"\\isize[200]\\img[Picture/Flag.png]", {48, 24}},
        {"\\E \\E", {library::GetTextWidth(" ", GetFont(game, {.size = 20, .outline = 1})) + 2, 20}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        EXPECT_EQ(MeasureMessage(game, CodesToTokens(c.text)), c.size);
    }
    EXPECT_TRUE(reports.empty());
}

TEST_F(TextStates, GiveEmptyChoicesNoHeight) {
    const auto& lines = Layout("a\n\nb", true).lines;
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_EQ(lines[1].height, 0);
    EXPECT_EQ(lines[2].top, 20 + 6);
}

TEST_F(TextStates, MergeAdjacentCharactersIntoOnePiece) {
    EXPECT_EQ(Layout("見本の文字").pieces.size(), 1u);
    EXPECT_EQ(Layout("見本の\\c[1]文字\n次").pieces.size(), 3u);
    EXPECT_EQ(Layout("\\mx[-1]見").pieces.size(), 1u);
}

TEST_F(TextStates, IgnoreFormattingCodesInRuby) {
    game.state.system.rubySize = std::numeric_limits<int>::max();
    EXPECT_EQ(Layout("\\r[\\f[30]灯\\\\台\\f[20],と\\c[30]う]x").characters, "灯\\台とうx");
    EXPECT_EQ(Layout("\\r[灯台").characters, "灯台");
}

TEST_F(TextStates, ReserveSpaceForIconsInPixelFonts) {
    game.fonts->pixelFont = true;
    for (const int scale : {1, 2, 3}) {
        game.run.start.screenScale = scale;
        const auto& pieces = Layout("\\i[12]a").pieces;
        EXPECT_EQ(pieces[1].x, pieces[0].size.width) << scale;
    }
}

TEST_F(TextStates, AlignIconsWithTheBottomOfTheText) {
    for (const char* source :
         {"\\i[12]a", "\\isize[50]\\i[12]a", "\\isize[200]\\i[12]a", "\\i[12]\\isize[300]\\i[12]a", "\\i[12]\\f[30]a",
          "\\i[12]\\f[30]\\f[9]a", "\\i[12]\\m[40]a", "\\i[12]\\m[5]a", "\\i[12]\\r[a,b]"})
        for (const bool pixelFont : {false, true})
            for (const int scale : {1, 2, 3})
                for (const int version : {200, 300}) {
                    SCOPED_TRACE(testing::Message() << source << ' ' << pixelFont << ' ' << scale << ' ' << version);
                    game.fonts->pixelFont = pixelFont;
                    game.run.start.screenScale = scale;
                    data.basic.dataVersion = version;
                    data.rules = DataRules(data.basic);
                    const auto pieces = Layout(source).pieces;
                    const auto letters = std::ranges::find(pieces, nullptr, &TextPiece::image);
                    ASSERT_GE(letters - pieces.begin(), 1);
                    ASSERT_NE(letters, pieces.end());
                    for (auto icon = pieces.begin(); icon != letters; ++icon)
                        EXPECT_EQ(icon->y + icon->size.height, letters->y + letters->font.size);
                }
}

TEST_F(TextStates, MoveIconsWithTheirLineEvenIfNoTextFollows) {
    const int iconY = Layout("\\i[12]\\m[40]").pieces[0].y;
    EXPECT_EQ(Layout("\\i[12]\\m[40]a").pieces[0].y, iconY);
}

TEST_F(TextStates, LeaveIconsInPlaceWhenTheTextMovesToAnotherLine) {
    const int iconY = Layout("\\i[12]").pieces[0].y;
    for (const char* source : {"\\i[12]\\ay[100]\\f[40]a", "\\i[12]\n\\f[40]a", "\\i[12]\n\\isize[300]\\i[12]"})
        EXPECT_EQ(Layout(source).pieces[0].y, iconY) << source;
}

TEST_F(TextStates, ShowOnlyIconsThatTheGameLists) {
    support::WriteText(folder / "BasicData/EncodedIconList.xxxxx",
                       "icon0012.png\r\nicon007.png\r\nicon0008.png\r\nicon0009/../../../../../../../etc/passwd\r\n");
    SaveImage("BasicData/icon0008.png", {30, 30}, 0xFF00FF00);
    EXPECT_EQ(Layout("\\i[8]").size, (library::Size{30, 30}));
    EXPECT_EQ(Layout("\\i[7]").size, (library::Size{0, 0})) << "listed, but missing";
    EXPECT_EQ(Layout("\\i[12]").size, (library::Size{0, 0})) << "exists, but is listed under another name";
    EXPECT_EQ(Layout("\\i[9]").size, (library::Size{0, 0})) << "a report would reveal to scripts that the file exists";
    EXPECT_TRUE(reports.empty());
}

TEST_F(TextStates, ReloadImagesWhenTheirFilesChange) {
    Show("\\i[13]\\img[Picture\\Flag.png]");
    EXPECT_EQ(text.MeasureText(game), (library::Size{24, 12}));
    SaveImage("Picture/Flag.png", {40, 12}, 0xFF00FF00);
    InvalidateFiles(game, {"picture/flag.png"});
    EXPECT_EQ(text.MeasureText(game).width, 40);
    SaveImage("BasicData/icon013.png", {10, 12}, 0xFF00FF00);  // this icon was missing
    EXPECT_EQ(MeasureMessage(game, CodesToTokens("\\i[13]")).width, 0) << "the missing icon is cached";
    InvalidateFiles(game, {"BasicData/icon013.png"});
    EXPECT_EQ(text.MeasureText(game).width, 50);
    ReleaseImages(game);  // as on each new map
    SaveImage("Picture/Flag.png", {20, 12}, 0xFF00FF00);
    InvalidateFiles(game, {"Picture/Flag.png"});
    EXPECT_EQ(text.MeasureText(game).width, 30);
}

TEST_F(TextStates, RejectImageNamesThatContainFormattingCodes) {
    for (const char* source : {"\\img[\\c[4]Picture/Flag.png]", "\\img[Picture/Flag.png\\sp[5]]"}) {
        reports.clear();
        EXPECT_EQ(Layout(source).size.width, 0) << source;
        EXPECT_EQ(reports.size(), 1u) << source;
    }
}

TEST_F(TextStates, AreTypedAtTheirSpeed) {
    const struct {
        std::string text;
        int frames;  // until the text is fully typed, at two units per frame
    } cases[] = {
        {"abcd", 2},
        {"ああああ", 4},
        {"\\c[1]\\f[20]abcd", 2},
        {"\\>abcdabcd\\<abcd", 3},
        {"ab\\.cd", 1 + 16 + 1},
        {"\\sp[600]abcd", 2},
        {"ab\\sp[15]cd", 4},
        {"\\r[漢字,かんじ]a", 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        Show(c.text);
        text.speed = 60;
        int frames = 0;
        while (!text.IsTyped() && frames < 100) text.Type(game), ++frames;
        EXPECT_EQ(frames, c.frames);
    }
}

TEST_F(TextStates, FinishTypingEvenAtSpeedZero) {
    Show("a");
    text.speed = 0;
    for (int i = 0; i < 50; ++i) text.Type(game);
    EXPECT_TRUE(text.IsTyped());
}

TEST_F(TextStates, WaitForAKey) {
    Show("ab\\!cd");
    for (int i = 0; i < 50; ++i) text.Type(game);
    EXPECT_TRUE(text.waitsForKey);
    EXPECT_FALSE(text.IsTyped());
    text.waitsForKey = false;
    for (int i = 0; i < 50; ++i) text.Type(game);
    EXPECT_TRUE(text.IsTyped());

    Show("ab\\!cd", true);
    for (int i = 0; i < 50; ++i) text.Type(game);
    EXPECT_TRUE(text.IsTyped());
}

}  // namespace
}  // namespace varn
