#include "game/play/scripts/text_codes.h"

#include "game/data/tokens.h"
#include "game/play/scripts/variables.h"
#include "tests/game/play/scripts/script_world.h"

namespace varn {
namespace {

using namespace std::string_literals;

class TextCodes : public ScriptWorld {
protected:
    TextCodes() {
        Put(V + 5, -12);
        Put(V + 100002, 7);
        Variables(game).Put(S + 1, "a\\c[2]");
        game.state.variables.GetEventSelf(1, 3)[4] = 44;
        game.now.user.tables = {DataTable{.name = "Things",
                                          .fields = AssignFieldIndices({{"Price"}, {"Text", true}}),
                                          .entries = {{"Oil", {30}, {"lamp \\v[5]"}}}},
                                {}};
    }
    std::string Expand(std::string_view text, bool substitutionsOnly = false) {
        return ExpandEscapeCodes(game, text,
                                 {.event = 3, .commonEvent = 1, .map = 1, .substitutionsOnly = substitutionsOnly});
    }
};

TEST_F(TextCodes, ExpandToValuesAndTokens) {
    const struct {
        std::string text, expanded, valuesExpanded;
        int reports = 0;
    } cases[] = {
        {"plain < text", "plain < text", "plain < text"},
        {"\\v[5]\\v1[2]", "-127", "-127"},
        {"\\v[\\v1[2]]", "0", "0"},
        {"\\self[4]", "44", "44"},
        {"\\s[1]", "a\\c[2]", "a\\c[2]"},
        {"\\udb[0] \\udb[0:0] \\udb[0:0:0] \\udb[0:0:1]:1", "Things Oil 30 lamp -12:1", "Things Oil 30 lamp -12:1"},
        {"\\udb[]:0", "Things:0", "Things:0"},
        {"\\\\v[5]", "\1\2\1v[5]", "\\\\v[5]"},
        {"\\q \\a\\", "\1\2\1q \\a\1\2\1", "\\q \\a\\"},
        {"a\r\nb", "a\nb", "a\r\nb"},
        {"<C>x<c><C", "\1\2\x14x<c><C", "<C>x<c><C"},
        {"\\<C>",
         "\1\2\x0B"
         "C>",
         "\\<C>"},
        {"\\c[12]", "\1\6\2\x0E\x0E\x1A\1", "\\c[12]"},
        {"\\c[\\v1[2]]", "\1\6\2\x0E\x0E\x15\1", "\\c[7]"},
        {"\\c[-3]", "\1\6\2\x0E\x0E\x0E\1", "\\c[-3]"},
        {"\\sp[0]", "\1\6\x0C\x1D\x4D\x4D\1", "\\sp[0]"},
        {"\\mx[-5000]", "\1\5\x18\x0E\x0E\1", "\\mx[-5000]"},
        {"\\r[a,b]\\img[c]",
         "\1\2\x09"
         "a,b]\1\2\x17"
         "c]",
         "\\r[a,b]\\img[c]"},
        {"\\-[150]", "\1\3\7\xDC", "\\-[150]", 1},
        {"\\font[7]", "\1\4\x11\x11\1", "\\font[7]", 1},
        {"\\c[10000]", "\1\6\2\x10\x2A\x1D\1[10000]", "\\c[10000]", 1},
        {"\\v[5", "-12[5", "-12[5", 2},
        {"\\udb[0", "\\udb[0", "\\udb[0", 2},
        {"\\v[", "\\v[", "\\v["},
        {"\1\6\2\\c<\\\1", "\1\6\2\\c<\\\1", "\1\6\2\\c<\\\1"},  // existing tokens are skipped
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        reports.clear();
        EXPECT_EQ(Expand(c.text), c.expanded);
        EXPECT_EQ(Expand(c.text, true), c.valuesExpanded);
        EXPECT_EQ(int(reports.size()), c.reports);
    }
}

TEST_F(TextCodes, InMessagesSetTheFaceNumber) {
    game.state.system.messagePrefix = "<C>";
    game.state.system.messageSuffix = "!";
    const auto message = [&](std::string_view text) { return ExpandEscapeCodes(game, text, {.message = true}); };
    EXPECT_EQ(message("@12\nHi"), "\1\2\x14Hi!");
    EXPECT_EQ(game.state.system.faceNumber, 12);
    EXPECT_EQ(message("@13"), "\1\2\x14!");
    EXPECT_EQ(game.state.system.faceNumber, 12);
    EXPECT_EQ(message("@12345678901\nHi"), "\1\2\x14Hi!");
    EXPECT_EQ(game.state.system.faceNumber, 0);
    EXPECT_EQ(reports.size(), 1u);
}

TEST_F(TextCodes, AreRestoredForFileNames) {
    EXPECT_EQ(RestoreEscapeCodes(Expand("a\\\\b<R>\\^\\img[x]\\A+")), "a\\b<R>\\^\\img[x]\\A+");
    EXPECT_EQ(RestoreEscapeCodes(Expand("a\\mx[3]\\c[1]b")), "a\1\6\2\x0E\x0E\x0F\1b");
}

TEST_F(TextCodes, ExpandInLinearTime) {  // would take hours if each code moved the rest of the text
    std::string text;
    for (int i = 0; i < 200'000; ++i) text += "\\v[5] and \\c[1]";
    EXPECT_EQ(Expand(text).size(), 200'000u * (3 + 5 + 7));
}

}  // namespace
}  // namespace varn
