#include "game/messages/messages.h"

#include <gtest/gtest.h>

#include <span>
#include <string>
#include <vector>

#include "game/messages/catalogue.h"

namespace varn {

class Messages : public testing::Test {
protected:
    ~Messages() override { SetLanguage(Language::English); }
};

TEST_F(Messages, UseTheDisplayLanguage) {
    const struct {
        Text text;
        std::string_view japanese, english;
    } cases[] = {
        {"Error", "エラー", "Error"},
        {"|", "□ ", "|"},
        {";", ";", ";"},
        {{}, "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.japanese);
        SetLanguage(Language::English);
        EXPECT_EQ(Localize(c.text), c.english);
        SetLanguage(Language::Japanese);
        EXPECT_EQ(Localize(c.text), c.japanese);
    }
    EXPECT_EQ(Localize("*ERROR: Cannot find [%s]\n", "a.png"), "■エラー:「a.png」が見つかりません\n");
}

// Returns whether a message compiles with these argument types: it needs a catalogue row and matching placeholders.
template <class... Values>
constexpr bool Compiles(auto text) {
    return requires { typename std::bool_constant<(TextWith<Values...>(text()), true)>; };
}
TEST_F(Messages, AreCheckedAtCompileTime) {
    constexpr auto message = [] { return "*ERROR: Cannot find [%s]\n"; };
    EXPECT_TRUE(Compiles<std::string>(message));
    EXPECT_FALSE(Compiles<>(message));
    EXPECT_FALSE(Compiles<int>(message));
    EXPECT_FALSE((Compiles<std::string, int>(message)));
    EXPECT_FALSE(Compiles<>([] { return "Error "; }));
}

// Both languages are formatted with the same arguments, so an English text may omit only trailing placeholders.
TEST_F(Messages, HaveTheSamePlaceholdersInBothLanguages) {
    const auto findPlaceholders = [](std::string_view text) {  // "%2d", "%I64d" and the like
        std::vector<std::string_view> found;
        for (size_t at = 0; (at = text.find('%', at)) != text.npos; ++at) {
            const size_t length =
                text.substr(at).starts_with("%I64") ? 4 : text.find_first_not_of("0123456789.", at + 1) - at;
            if (text[at + length] != '%') found.push_back(text.substr(at, length + 1));
            at += length;
        }
        return found;
    };
    for (const auto rows : std::initializer_list<std::span<const CatalogueRow>>{Catalogue, UnusedTexts})
        for (const CatalogueRow& row : rows) {
            auto japanese = findPlaceholders(row.japanese);
            const auto english = findPlaceholders(row.english);
            ASSERT_LE(english.size(), japanese.size()) << row.japanese;
            japanese.resize(english.size());
            EXPECT_EQ(english, japanese) << row.japanese;
        }
}

}  // namespace varn
