// Checks that the documented settings, command-line arguments and source paths match the program.
#include <filesystem>
#include <sstream>

#include "game/app/command_line.h"
#include "game/state/settings.h"
#include "tests/support/support.h"

namespace varn {
namespace {

// Returns the first `columns` columns of the table under a heading, joined by "=", without backticks or spaces.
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

TEST(Documentation, ListsEveryPlayerSetting) {
    std::istringstream lines(FormatSettings({}));
    std::string keys;
    for (std::string line; std::getline(lines, line);) keys += line.substr(0, line.find(' ')) + '\n';
    EXPECT_EQ(Rows("\n## Game.ini\n", 2), keys);
}

TEST(Documentation, ListsEveryCommandLineArgument) {
    std::string words;
    for (const std::string_view word : CommandLineWords)
        words += std::string(word) + (word == "-f" ? "FOLDER\n" : word == "--key-file" ? "FILE\n" : "\n");
    EXPECT_EQ(Rows("\n## Command-line arguments\n", 1), words);
}

TEST(Documentation, SourcePathsInTheCodeGuideExist) {
    std::istringstream text(support::ReadText(DOCS "/code.md"));
    const std::string root = DOCS "/../";
    int found = 0;
    for (std::string words, path; std::getline(text, words, '`') && std::getline(text, path, '`');) {
        if (path.find('/') == path.npos || path.find_first_of(" \n") != path.npos) continue;
        EXPECT_TRUE(std::filesystem::exists(root + path) || std::filesystem::exists(root + "src/" + path)) << path;
        ++found;
    }
    EXPECT_GT(found, 30);
}

}  // namespace
}  // namespace varn
