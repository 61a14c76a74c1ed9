#include "platform/files.h"

#include <sys/stat.h>

#include "support/support.h"

using namespace platform;
using support::TemporaryFolder;

TEST(Files, OpenWhateverTheirSpelling) {
    TemporaryFolder folder;
    const struct {
        const char *stored, *asked;
    } cases[] = {
        {"Map/Town.mps", "map\\TOWN.MPS"},
        {"Ünder/Straße.txt", "üNDER/straße.TXT"},
        {"ガイド.txt", "カ\u3099イト\u3099.txt"},  // decomposed kana
        {"ハ\u309Aン.txt", "パン.txt"},
        {"\x83\x5E\x83\x43\x83\x8B.png", "タイル.PNG"},  // stored as CP932
        {"ＡＢＣ.txt", "ａｂｃ.txt"},
        {"Shots/1.png", "Data/Picture/../../shots/1.png"},  // there is no folder Data
        {"BGM/song.ogg", "bgm/Song.ogg. "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.stored);
        support::WriteText(folder / c.stored, c.stored);
        const auto file = File::Open(folder / c.asked);
        ASSERT_TRUE(file);
        EXPECT_EQ(file->Size(), int64_t(std::string_view(c.stored).size()));
    }
    EXPECT_FALSE(FileExists(folder / "map/village.mps"));
}

TEST(Files, AnExactNameWinsAndNewFilesAreSeen) {
    TemporaryFolder folder;
    support::WriteText(folder / "a.txt", "small");
    EXPECT_EQ(ResolvePath(folder / "A.txt"), folder / "a.txt");
    support::WriteText(folder / "A.txt", "large");
    EXPECT_EQ(ResolvePath(folder / "A.txt"), folder / "A.txt");
    EXPECT_EQ(ResolvePath(folder / "b.TXT"), folder / "b.TXT");
    support::WriteText(folder / "B.txt", "");
    EXPECT_EQ(ResolvePath(folder / "b.TXT"), folder / "B.txt");
}

TEST(Files, WritingKeepsTheOldFileWhenItFails) {
    TemporaryFolder folder;
    ASSERT_TRUE(WriteFile(folder / "Save.sav", support::Bytes("old")));
    // A folder in the place of the temporary file makes the write fail, whoever runs the test.
    ASSERT_TRUE(MakeFolders(folder / "Save.sav.new"));
    EXPECT_FALSE(WriteFile(folder / "save.sav", support::Bytes("new")));
    EXPECT_EQ(support::ReadText(folder / "Save.sav"), "old");
    ASSERT_EQ(rmdir((folder / "Save.sav.new").c_str()), 0);
    EXPECT_TRUE(WriteFile(folder / "save.SAV", support::Bytes("new")));
    EXPECT_EQ(support::ReadText(folder / "Save.sav"), "new");
    EXPECT_EQ(ListFolder(folder.path).size(), 1U);
}

TEST(Files, AreListedByNameWhateverTheCase) {
    TemporaryFolder folder;
    for (const char* name : {"b.txt", "A.txt", "c/inside.txt"}) support::WriteText(folder / name, "12");
    std::string names;
    for (const auto& entry : ListFolder(folder.path)) names += entry.name + (entry.isFolder ? "/ " : " ");
    EXPECT_EQ(names, "A.txt b.txt c/ ");
    EXPECT_EQ(ListFiles(folder.path, ".TXT").size(), 2U);
    EXPECT_TRUE(RenameNoReplace(folder / "a.TXT", folder / "d.txt"));
    EXPECT_FALSE(RenameNoReplace(folder / "b.txt", folder / "d.txt"));
}
