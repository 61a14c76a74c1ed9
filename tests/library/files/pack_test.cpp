// Tests the `pack` program through its command line.
#include <cstdio>
#include <filesystem>

#include "tests/support/support.h"

namespace {

// Runs `pack` in `folder`, and returns its output followed by its exit code.
std::string Pack(const std::string& folder, const std::string& words) {
    std::string output;
    FILE* program = popen(("cd '" + folder + "' && " PACK " " + words + " 2>&1").c_str(), "r");
    for (int c; (c = std::fgetc(program)) != EOF;) output += char(c);
    return output + std::to_string(WEXITSTATUS(pclose(program)));
}

}  // namespace

TEST(Pack, ReportsItsResult) {
    const support::TemporaryFolder folder;
    support::WriteText(folder / "Data/Map/Town.mps", "town");
    support::WriteText(folder / "Data/Game.dat", "game");
    support::WriteText(folder / "Data.key", "open sesame");
    const std::string packed = "Files packed into " + folder.path;
    const struct {
        const char *words, *from;
        std::string expected;
    } cases[] = {
        {"Data", "", packed + "/Data.varn: 2\n0"},
        {"--list Data.varn", "", "Game.dat\nMap/Town.mps\n0"},
        {".", "/Data/Map", packed + "/Data/Map.varn: 1\n0"},
        {"--key-file Data.key Data Sealed.varn", "", "Files packed into Sealed.varn: 3\n0"},
        {"--list Sealed.varn", "", "Sealed.varn: it is encrypted and no key was given.\n1"},
        {"--key-file Data.key --list Sealed.varn", "", "Game.dat\nMap.varn\nMap/Town.mps\n0"},
        {"--list None.varn", "", "None.varn: there is no such file.\n1"},
        {"None", "", "Cannot find the folder " + folder.path + "/None.\n1"},
        {"''", "", "Cannot find the folder \"\".\n1"},
    };
    for (const auto& c : cases) EXPECT_EQ(Pack(folder.path + c.from, c.words), c.expected) << c.words;
}

TEST(Pack, InvalidArgumentsPrintTheUsageAndWriteNothing) {
    const support::TemporaryFolder folder;
    support::WriteText(folder / "Data/Game.dat", "game");
    support::WriteText(folder / "Data.key", "open sesame");
    for (const char* words : {"", "Data --key-file=Data.key", "--key-file=Data.key Data", "Data --list", "--list",
                              "--list Data.varn Data", "Data One.varn Two.varn"}) {
        const std::string output = Pack(folder.path, words);
        EXPECT_TRUE(output.starts_with("pack [--key-file KEY] FOLDER [FILE]: ") && output.ends_with("\n2"))
            << words << output;
    }
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path), {}), 2);
}
