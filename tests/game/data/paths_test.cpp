#include "game/data/paths.h"

#include <filesystem>

#include "game/data/error_report.h"
#include "game/data/files.h"
#include "library/core/log.h"
#include "reports.h"

namespace varn {
namespace {

namespace fs = std::filesystem;

class Paths : public testing::Test {
protected:
    Reports reports;
    const support::TemporaryFolder& folder = reports.gameFolder;
};

TEST_F(Paths, WritesAreLimitedToSafeFilesInTheGameFolder) {
    fs::create_symlink("/tmp", folder / "out");
    fs::create_directories(folder / "Data/Map");
    ASSERT_TRUE(SaveRecord(folder / "Data/Map/Town.mps", 'M', int32_t()));
    support::WriteText(folder / "starter", "#!/bin/sh\n");
    support::WriteText(folder / "tool", "\177ELF and more");
    support::WriteText(folder / "diary", "#1");
    support::WriteText(folder / "Save/SaveData", "saved");
    fs::permissions(folder / "Save/SaveData", fs::perms::owner_all);
    const std::pair<std::string_view, WriteError> cases[] = {
        {"Save/a..b/notes.txt", WriteError::None},
        {"Save\\notes", WriteError::None},
        {"", WriteError::Outside},
        {"/etc/passwd", WriteError::Outside},
        {"\\\\server\\share", WriteError::Outside},
        {"C:notes.txt", WriteError::Outside},
        {"Save/../../notes.txt", WriteError::Outside},
        {"./notes.txt", WriteError::Outside},
        {"Save\\..\\notes.txt", WriteError::Outside},
        {"out/notes.txt", WriteError::Outside},
        {"Save/a\n.txt", WriteError::Outside},
        {"Data/basicDATA/x/Game.DAT", WriteError::DataFile},
        {"Data/BasicData/DataBase.project", WriteError::DataFile},
        {"Data/BasicData/notes.txt", WriteError::None},
        {"Save/scores.dat", WriteError::None},
        {"Data/BaſicData/New.dat", WriteError::DataFile},  // matches "BasicData" on disk
        {"data/map/TOWN.mps", WriteError::DataFile},
        {"Data/Map/Town.txt", WriteError::None},
        {"Data.Varn", WriteError::DataFile},
        {"Data/Picture.varn", WriteError::DataFile},
        {"game.DAT", WriteError::DataFile},
        {"Save/Game.dat", WriteError::None},
        {"game.INI", WriteError::DataFile},
        {"Save/Game.ini", WriteError::None},
        {"Save/run.SH", WriteError::Dangerous},
        {"varn_media.ſo", WriteError::Dangerous},  // matches "varn_media.so" on disk
        {"libc.so.6", WriteError::Dangerous},      // a launcher may load libraries from this folder
        {"Save/Mr.So.01.sav", WriteError::None},
        {"Starter", WriteError::Dangerous},
        {"tool", WriteError::Dangerous},
        {"diary", WriteError::None},
        {"Save/SaveData", WriteError::None},  // e.g. copied from a USB stick, where every file is executable
        {".git/config", WriteError::Dangerous},
        {"Save/.hidden", WriteError::Dangerous},
    };
    for (const auto& [path, error] : cases) EXPECT_EQ(FindWriteError(path), error) << path;
}

TEST_F(Paths, DataPathsCannotLeaveTheGame) {
    const support::TemporaryFolder outside;
    const std::string data = folder / "Data/", outsideName = fs::path(outside.path).filename();
    for (const auto& file : {outside / "photo.png", folder / "Shot.png", data + "Hero.png"})
        support::WriteText(file, "");
    fs::create_directory_symlink(outside.path, data + "Album");
    fs::create_symlink(outside / "photo.png", data + "Photo.png");
    fs::create_symlink(data + "Hero.png", data + "Twin.png");
    std::string deep;  // twice this length exceeds the maximum path length
    while (deep.size() < 2500) deep += std::string(249, 'd') + '/';
    for (const std::string& from : {data, data + "Down/"}) {
        fs::create_directories(from + deep);
        fs::create_directory_symlink(deep, from + "Down");
    }
    fs::create_directory_symlink(outside.path, data + "Down/Down/Out");
    const auto isAllowed = [&data](std::string_view name) { return !DataPath(data, name).empty(); };
    const struct {
        std::string name;
        bool isAllowed;
    } cases[] = {
        {"Hero.png", true},
        {"HERO.PNG", true},
        {"Missing/None.png", true},
        {"../Shot.png", true},
        {"..\\shot.png", true},
        {"x/../Hero.png", true},
        {"Twin.png", true},  // a link within the game
        {"../../" + outsideName + "/photo.png", false},
        {"..\\..\\" + outsideName + "\\PHOTO.png", false},
        {"Missing/../../../" + outsideName + "/photo.png", false},
        {"Album/photo.png", false},
        {"album\\Missing.png", false},
        {"Photo.png", false},
        {"Photo.png .", false},  // trailing spaces and dots are ignored
        {"../Data/Photo.png", false},
        {"Down/Down/Out/photo.png", false},
        {"../../" + outsideName + "/none.txt/../../" + fs::path(folder.path).filename().string() + "/Shot.png", false},
        {"../../" + fs::path(folder.path).filename().string() + "x/a.png", false},  // only the prefix matches
    };
    for (const auto& c : cases) EXPECT_EQ(isAllowed(c.name), c.isAllowed) << c.name;

    fs::remove_all(data + "Down/" + deep.substr(0, 249));
    fs::remove_all(data);  // as in a packed game
    EXPECT_TRUE(isAllowed("Hero.png"));
    EXPECT_TRUE(isAllowed("../Shot.png"));
    EXPECT_FALSE(isAllowed("../../" + outsideName + "/photo.png"));

    fs::create_directory_symlink(outside.path, folder / "Data");  // the data folder is stored elsewhere
    EXPECT_TRUE(AllowDataFolder(data, false));
    EXPECT_TRUE(isAllowed("photo.png"));
    EXPECT_EQ(DataPath(data, "../Shot.png"), folder / "Shot.png");
    EXPECT_FALSE(isAllowed("./../" + outsideName + "x/photo.png"));
    EXPECT_FALSE(isAllowed("../../" + outsideName + "x/photo.png"));

    fs::create_directory_symlink("/", folder / "DATA");
    fs::remove(folder / "Data");  // as if by a script; the name now matches the other link
    EXPECT_FALSE(isAllowed("etc/passwd"));
}

// The write itself then fails and reports the real reason.
TEST_F(Paths, StillCountAsSafeWhenTheGameFolderIsMissing) {
    const support::TemporaryFolder outside;
    fs::rename(folder.path, outside / "moved");
    EXPECT_TRUE(IsSafeRelativePath("Save/SaveData01.sav"));
    EXPECT_FALSE(IsSafeRelativePath("../SaveData01.sav"));
    fs::rename(outside / "moved", folder.path);
}

TEST_F(Paths, TextFilesConvertLineEndings) {
    ASSERT_TRUE(WriteTextFile("a.txt", "one\ntwo\r\n"));
    EXPECT_EQ(support::ReadText(folder / "a.txt"), "one\r\ntwo\r\n");
    EXPECT_EQ(*ReadTextFile("a.txt"), "one\ntwo\n");
    support::WriteText(folder / "a.txt", "\xEF\xBB\xBFmarked");
    EXPECT_EQ(*ReadTextFile("a.txt"), "marked");
    EXPECT_NE(WriteTextFile("a.txt/b.txt", "").GetError().text.find("a.txt/b.txt"), std::string::npos);
    EXPECT_NE(ReadTextFile("b.txt").GetError().text.find("b.txt"), std::string::npos);
    EXPECT_EQ(reports.Take(), "");  // reporting is left to the caller
}

TEST_F(Paths, ClearingDownloadsDoesNotFollowASymbolicLink) {
    support::WriteText(folder / "_NetDownloadData/a/b.png", "x");
    ClearNetDownloadFolder();
    EXPECT_TRUE(fs::is_empty(folder / "_NetDownloadData"));
    fs::remove(folder / "_NetDownloadData");
    support::WriteText(folder / "Save/keep.sav", "x");
    fs::create_symlink(folder / "Save", folder / "_NetDownloadData");
    ClearNetDownloadFolder();
    EXPECT_TRUE(fs::exists(folder / "Save/keep.sav"));
}

TEST_F(Paths, ErrorsAreLoggedNextToTheExecutable) {
    library::SetLogFilePath(folder / "Log.txt");
    library::SetLogFileOutput(true);
    ShowErrorBox("one", "", "three");
    ReportFile("Caption", "text\r\nmore");
    EXPECT_EQ(reports.Take(), "one\nthree|text\r\nmore");
    EXPECT_EQ(GetLastErrorText(), "one\nthree");
    EXPECT_EQ(support::ReadText(folder / "Game_ErrorLog.txt"), "one\r\nthree\r\n\r\nCaption\r\ntext\r\nmore\r\n\r\n");
    library::SetLogFileOutput(false);
    EXPECT_TRUE(library::GetLastLogLines(1)[0].ends_with(": more"));
}

}  // namespace
}  // namespace varn
