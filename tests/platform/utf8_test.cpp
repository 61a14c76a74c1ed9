#include "platform/utf8.h"

#include <gtest/gtest.h>

#include "platform/text_codec.h"

using platform::BreakLines, platform::Utf8ToCodes;

TEST(Lines, BreakAtWordBoundaries) {
    const struct {
        const char* text;
        int width;  // in characters
        std::vector<std::string> lines;
    } cases[] = {
        {"one two three\r\nfour", 9, {"one two ", "three", "four"}},
        {"one two three\nfour", 7, {"one two ", "three", "four"}},
        {"one, seventeen", 6, {"one, ", "sevent", "een"}},
        {"一二三四", 3, {"一二三", "四"}},
        {"一二ab", 3, {"一二", "ab"}},
        {"ab一", 2, {"ab", "一"}},
        {"\n一二\n", 0, {"", "一", "二", ""}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(BreakLines(c.text, c.width, [](std::string_view line) { return int(Utf8ToCodes(line)->size()); }),
                  c.lines)
            << c.text;
}

TEST(CodePages, TheSystemsOwnIsUtf8) {
    EXPECT_EQ(platform::Utf8ToCodePage(0, "é日"), "é日");
    EXPECT_EQ(platform::CodePageToUtf8(0, "é日"), "é日");
}

TEST(CodePages, WithCombiningMarksKeepTheLastCharacter) {
    EXPECT_EQ(platform::CodePageToUtf8(1255, "\xF9\xEC"), "של");
    EXPECT_EQ(platform::CodePageToUtf8(1258, "ba\xD2 ba"), "bả ba");
    EXPECT_EQ(platform::CodePageToUtf8(1255, "\xE0\xD9\xE1"), "א?ב") << "the invalid byte keeps its place";
}
