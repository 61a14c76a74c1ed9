#include "game/data/tokens.h"

#include <gtest/gtest.h>

namespace varn {
namespace {

using namespace std::string_literals;

TEST(Tokens, AreStrippedOrRestoredToCodes) {
    const struct {
        std::string text, stripped, restored;
    } cases[] = {
        {"plain", "plain", "plain"},
        {"a\1\2\5b\1\5\3\x0E\x0F\1c", "abc", "a\\Ebc"},
        {"a\1\6\2\x0E\x0E\x0F\1b", "ab", "a\1\6\2\x0E\x0E\x0F\1b"},
        {"a \1\2\x09lamp,light] \1\2\x17"
         "Flag.png]\1\2\1 [x,y]",
         "a lamp \\ [x,y]", "a \\r[lamp,light] \\img[Flag.png]\\ [x,y]"},
        {"Town\1\2\1Square.png", "Town\\Square.png", "Town\\Square.png"},
        {"cut\1\5", "cut", "cut"},
        {"cut\1", "cut", "cut"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.stripped);
        EXPECT_EQ(StripTextTokens(c.text), c.stripped);
        EXPECT_EQ(RestoreEscapeCodes(c.text), c.restored);
    }
}

TEST(Tokens, FromOldSavesGetALengthByte) {
    const std::pair<std::string, std::string> cases[] = {
        {"plain", "plain"},
        {"a\1\2\x0E\x0F\x10\1b", "a\1\6\2\x0E\x0F\x10\1b"},
        {"\1\x1F\x0E\x0E\x0E!", "\1\5\x1F\x0E\x0E\x0E!"},
        {"\1\7\1\1\1", "\1\3\7\1\1\2\1"},  // a mark inside an argument doesn't start a token
        {"\1\x08x", "\1\x08x"},
        {"\1\x21\x0E", "\1\x21\x0E"},  // this token has always had a length byte
        {"x\1\2\x0E", "x\1\6\2\x0E"},
        {"x\1", "x\1"},
    };
    for (const auto& [old, upgraded] : cases) EXPECT_EQ(UpgradeOldTextTokens(old), upgraded) << old;
}

}  // namespace
}  // namespace varn
