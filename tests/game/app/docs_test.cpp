// What the documentation says about settings and words is what the program reads.
#include <sstream>

#include "game/app/command_line.h"
#include "game/state/settings.h"
#include "tests/support/support.h"

namespace varn {
namespace {

// The first columns of the table below a heading, without "`" and spaces, joined by "=".
std::string Rows(std::string_view heading, int columns) {
    const std::string text = support::ReadText(DOCS "/files.md");
    std::istringstream lines(text.substr(text.find(heading) + heading.size()));
    std::string rows, line;
    while (std::getline(lines, line) && !line.starts_with("## ")) {
        if (!line.starts_with("| `")) continue;
        std::istringstream cells(line.substr(2));
        std::string cell;
        for (int i = 0; i < columns && std::getline(cells, cell, '|'); ++i) {
            std::erase_if(cell, [](char c) { return c == '`' || c == ' '; });
            rows += (i ? "=" : "") + cell;
        }
        rows += '\n';
    }
    return rows;
}

TEST(Documentation, NamesEverySettingOfThePlayer) {
    std::istringstream lines(FormatSettings({}));
    std::string keys;
    for (std::string line; std::getline(lines, line);) keys += line.substr(0, line.find(' ')) + '\n';
    EXPECT_EQ(Rows("\n## Game.ini\n", 2), keys);
}

TEST(Documentation, NamesEveryWordForTheProgram) {
    std::string words;
    for (const std::string_view word : CommandLineWords)
        words += std::string(word) + (word == "-f" ? "FOLDER\n" : word == "--key-file" ? "FILE\n" : "\n");
    EXPECT_EQ(Rows("\n## Words for the program\n", 1), words);
}

}  // namespace
}  // namespace varn
