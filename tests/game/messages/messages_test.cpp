#include "messages/messages.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "messages/catalogue.h"

namespace varn {

class Messages : public testing::Test {
protected:
    ~Messages() override {
        DisplayLanguage = 1;
        CharSetIndex = 1;
    }
};

TEST_F(Messages, ReadInTheLanguageOfDisplay) {
    const struct {
        std::string_view japanese, english;
    } cases[] = {
        {"エラー", "Error"},
        {"Main 初期化開始\n", "Main Initializing System\n"},
        {"テンキー *", "NumKey  *"},
        {"□ ", "|"},
        {"←", "←"},
        {"Meiryo", "MS Gothic"},
        {"Delay Reset", "Reset Delay"},
        {"なんかおかしいよ", "なんかおかしいよ"},
        {"", "<ERROR STRING>"},
        {"エラー ", "<ERROR STRING>"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.japanese);
        DisplayLanguage = 1;
        EXPECT_EQ(TranslateMsg(c.japanese), c.english);
        DisplayLanguage = 0;
        EXPECT_EQ(TranslateMsg(c.japanese), c.english == "<ERROR STRING>" ? c.english : c.japanese);
    }
    DisplayLanguage = 2;
    EXPECT_EQ(TranslateMsg("エラー"), "<ERROR STRING>");
}

// The program formats both languages with the same values: an English text may leave out the last ones only.
TEST_F(Messages, TakeTheSameValuesInBothLanguages) {
    const auto find = [](std::string_view text) {  // "%2d", "%I64d" and the like
        std::vector<std::string_view> found;
        for (size_t at = 0; (at = text.find('%', at)) != text.npos; ++at) {
            const size_t length =
                text.substr(at).starts_with("%I64") ? 4 : text.find_first_not_of("0123456789.", at + 1) - at;
            if (text[at + length] != '%') found.push_back(text.substr(at, length + 1));
            at += length;
        }
        return found;
    };
    for (const CatalogueRow& row : Catalogue) {
        auto japanese = find(row.japanese);
        const auto english = find(row.english);
        ASSERT_LE(english.size(), japanese.size()) << row.japanese;
        japanese.resize(english.size());
        EXPECT_EQ(english, japanese) << row.japanese;
    }
}

TEST_F(Messages, NameTheCodePageOfTheGame) {
    const int pages[] = {932, 932, 949, 950, 936, 1252, 1252, 0, 0, 0, 932};
    for (int index = 0; index <= 10; ++index) {
        CharSetIndex = index;
        EXPECT_EQ(GetGameCodePage(), pages[index]) << index;
    }
    CharSetIndex = -1;
    EXPECT_EQ(GetGameCodePage(), 932);
}

}  // namespace varn
