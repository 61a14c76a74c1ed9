// What the documentation says about text codes is what texts obey.
#include <set>
#include <sstream>

#include "data/tokens.h"
#include "game/interpreter/script_world.h"
#include "presentation/text_codes.h"

namespace varn {
namespace {

using Documentation = ScriptWorld;

TEST_F(Documentation, NamesEveryTextCode) {
    std::istringstream lines(support::ReadText(DOCS "/text-codes.md"));
    std::set<int> tokens;
    int values = 0;
    for (std::string line; std::getline(lines, line);) {
        if (!line.starts_with("| `")) continue;
        const std::string code = line.substr(3, line.find('`', 3) - 3);
        SCOPED_TRACE(code);
        const std::string expanded = ExpandEscapeCodes(game, code);
        ASSERT_NE(expanded, code);
        if (expanded[0] == TokenMark)
            tokens.insert(expanded[2]);
        else
            ++values;
    }
    std::set<int> known;
    for (int token = int(Token::Backslash); token <= int(Token::ShadowOff); ++token)
        if (token != 8 && token != 10 && token != 13 && token != 28) known.insert(token);  // these have no code
    EXPECT_EQ(tokens, known);
    EXPECT_EQ(values, 11);
}

}  // namespace
}  // namespace varn
