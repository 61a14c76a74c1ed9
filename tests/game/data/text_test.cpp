#include "game/data/text.h"

#include "tests/support/support.h"

namespace varn {
namespace {

TEST(GameTexts, UseTheCodePageOfTheirCharacterSet) {
    const struct {
        int characterSet;
        const char *bytes, *text;
    } cases[] = {{-1, "\x93\xFA", "日"}, {0, "\x93\xFA", "日"}, {1, "\x93\xFA", "日"},
                 {2, "\xC7\xD1", "한"},  {3, "\xA4\xE9", "日"}, {4, "\xC8\xD5", "日"},
                 {5, "\xE9", "é"},       {6, "\xE9", "é"},      {99, "\x93\xFA", "日"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.characterSet);
        EXPECT_EQ(LocaleTextToUtf8(c.bytes, c.characterSet), c.text);
        EXPECT_EQ(Utf8ToLocaleText(c.text, c.characterSet), c.bytes);
    }
}

TEST(Text, ReplacesAndSplits) {
    EXPECT_EQ(ReplaceAll("aaa.aaa", "aa", "b"), "ba.ba");
    EXPECT_EQ(ReplaceAll("aba", "a", "aa"), "aabaa");
    EXPECT_EQ(ReplaceAll("aba", "", "x"), "aba");
    EXPECT_EQ(Lines("Sky.png\r\n2\n\n4"), (std::vector<std::string_view>{"Sky.png", "2", "", "4"}));
    EXPECT_EQ(Lines(""), std::vector<std::string_view>{""});
}

TEST(Text, ParsesNumbersAndClampsThem) {
    const std::pair<std::string_view, int> cases[] = {
        {"42", 42},
        {" \t-7x", -7},
        {"+5", 5},
        {"- 5", 0},
        {"", 0},
        {"x1", 0},
        {"99999999999999999999", 2147483647},
        {"-2147483648", -2147483647 - 1},
        {"-99999999999", -2147483647 - 1},
    };
    for (const auto& [text, value] : cases) EXPECT_EQ(ReadNumber(text), value) << text;
}

TEST(Text, EncodesAndDecodesBase64) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xFF\xFE\x01", "//4B"}};
    for (const auto& [bytes, text] : cases) {
        EXPECT_EQ(ToBase64(support::Bytes(bytes)), text);
        EXPECT_EQ(FromBase64(text), bytes);
    }
    EXPECT_EQ(FromBase64("Zm\r\n9v"), "foo");
    for (const auto broken : {"Zm9", "Zm9v=", "Z===", "Zm*v", "Zg==Zg=="}) EXPECT_FALSE(FromBase64(broken)) << broken;
}

}  // namespace
}  // namespace varn
