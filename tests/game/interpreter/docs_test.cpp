// What the documentation says about commands is what the program has.
#include <sstream>

#include "interpreter/command_table.h"
#include "support/support.h"

namespace varn {
namespace {

// The rows below a heading that begin with a number, without their last column: that one explains.
std::string Rows(const std::string& file, std::string_view from, std::string_view to) {
    const std::string text = support::ReadText(std::string(DOCS "/") + file);
    const size_t begin = text.find(from), end = text.find(to, begin);
    std::istringstream lines(text.substr(begin, end - begin));
    std::string rows;
    for (std::string line; std::getline(lines, line);)
        if (line.size() > 4 && line.starts_with("| ") && isdigit(line[2]))
            rows += line.substr(0, line.rfind(" |", line.size() - 3)) + " |\n";
    return rows;
}

TEST(Documentation, NamesEveryCommandWithItsArguments) {
    std::ostringstream commands;
    for (const CommandInfo& info : Commands())
        commands << "| " << info.code << " | `" << info.name << "` | " << info.ints << " | " << info.texts << " | "
                 << info.waits << " |\n";
    EXPECT_EQ(Rows("event-commands.md", "\n## Notes", "\n# Lists"), commands.str());
}

}  // namespace
}  // namespace varn
