#include <filesystem>

#include "game/app/command_line.h"
#include "game/app/data_source.h"
#include "game/app/loading_screen.h"
#include "game/data/files.h"
#include "game/data/game_data.h"
#include "game/data/paths.h"
#include "library/files/archive.h"
#include "tests/game/data/reports.h"

using namespace varn;

TEST(CommandLine, ParsesTheDataFolderTestPlayAndKeyFile) {
    const auto read = [](const std::vector<std::string>& words) { return ReadCommandLine(words); };
    EXPECT_EQ(read({}).dataFolder, "Data/");
    EXPECT_EQ(read({"-f"}).dataFolder, "Data/");
    const auto line = read({"other", "-f", "My Game", "Test_Of_Main"});
    EXPECT_EQ(line.dataFolder, "My Game/");
    EXPECT_TRUE(line.testPlay);
    EXPECT_FALSE(line.debugWindow);
    EXPECT_EQ(read({"--key-file", "my.key"}).keyFile, "my.key");
}

// The loading images are still on screen when the first script runs, so it could capture them in a screenshot.
TEST(LoadingImages, AreLoadedOnlyFromTheGameFolder) {
    const Reports reports;
    const support::TemporaryFolder outside;
    const std::string image = support::ReadText(SAMPLE_GAME "/Data/Loading.png");
    support::WriteText(reports.gameFolder / "Data/Own.png", image);
    support::WriteText(outside / "Photo.png", image);
    std::filesystem::create_symlink(outside / "Photo.png", reports.gameFolder / "Data/Link.png");
    const std::string photo = std::filesystem::relative(outside / "Photo.png", reports.gameFolder / "Data");
    GameData data;
    data.folder = reports.gameFolder / "Data/";
    for (const std::string& name : std::vector<std::string>{"Own.png", photo, "Link.png"}) {
        data.basic.strings[BasicInfo::LoadingImage] = data.basic.strings[BasicInfo::LoadingGauge] = name;
        const LoadingImages images(data);
        for (const auto* file : {&images.background, &images.gauge})
            EXPECT_EQ(file->missing, name == "Own.png" ? "" : name);
    }
}

TEST(DataSource, ReportsWhyAGameCannotStart) {
    SetLanguage(Language::Japanese);
    const support::TemporaryFolder root;
    support::WriteText(root / "files/a.txt", "a");
    const auto pack = [&](const std::string& name, const char* key = "", size_t changedOffset = 0, char newByte = 0) {
        support::WriteText(root / name, "");  // creates the parent folder
        ASSERT_TRUE(library::PackArchive::Write(root / "files", root / name, key));
        std::string archive = support::ReadText(root / name);
        if (changedOffset) archive[changedOffset] = newByte, support::WriteText(root / name, archive);
    };
    pack("Data.varn");
    pack("Old.varn", "", 2, 7);
    pack("New.varn", "", 46, 9);
    pack("Corrupt.varn", "", 8, 1);
    pack("Sealed.varn", "key");
    support::WriteText(root / "Parts/notes.varn", "no archive");
    pack("Parts/a.varn");
    pack("Mixed/a.varn");
    pack("Mixed/b.varn", "key");
    pack("Keyed/a.varn", "key");
    pack("Hiding.varn");
    for (const char* link : {"Linked", "Hiding"}) std::filesystem::create_directory_symlink("Parts", root / link);
    std::filesystem::create_directory_symlink(GamePath() + "..", root / "Above");
    pack("Inside.varn");
    std::filesystem::create_directory_symlink(GamePath(), root / "Inside");
    const struct {
        const char *folder, *error, *key = "key";
    } cases[] = {{"Nothing", "見つかりませんでした"},
                 {"Data", ""},
                 {"Old", "古すぎる"},
                 {"New", "新しいバージョン用"},
                 {"Corrupt", "破損しているか"},
                 {"Sealed", ""},
                 {"Sealed", "鍵ファイルが必要", ""},
                 {"Sealed", "鍵ファイルがゲームのデータに合いません", "Key"},
                 {"Parts", ""},
                 {"Mixed", "種類が異なります"},
                 {"Keyed", ""},
                 {"Keyed", "鍵ファイルが必要", ""},
                 {"Linked", ""},
                 {"Hiding", "リンク"},  // a packed game could otherwise read anything that the link points to
                 {"Above", "リンク"},
                 {"Inside", ""}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.folder) + " " + c.key);
        const std::string error = FindDataError(root / c.folder + "/", {"Data.key", c.key});
        EXPECT_EQ(error.empty(), !*c.error);
        EXPECT_NE(error.find(c.error), std::string::npos) << error;
    }
    SetLanguage(Language::English);
}

TEST(DataSource, NeverReadsAnotherGamesFiles) {
    namespace fs = std::filesystem;
    Reports reports;
    const support::TemporaryFolder other;
    GameData data;
    data.folder = reports.gameFolder / "Data/";
    fs::create_directories(data.folder + "a/b");
    fs::create_directory_symlink(SAMPLE_GAME "/Data/BasicData", data.folder + "BasicData");
    EXPECT_FALSE(ReadBasicInfo(data)) << "with another game's settings, it would reject and rename its own saves";
    EXPECT_FALSE(LoadDatabases(data) || LoadCommonEvents(data) || LoadTileSets(data));

    support::WriteText(other / "Data/secret.txt", "secret");
    for (const std::string& archive : {other / "Data.varn", data.folder + "Own.varn"})
        ASSERT_TRUE(library::PackArchive::Write(other / "Data", archive));
    fs::create_symlink(other / "Data.varn", data.folder + "Link.varn");
    // A path through this link can stay inside the game on disk while its text leads outside.
    fs::create_directory_symlink("a/b", data.folder + "Down");
    UseArchives(data.folder, {});
    const std::string outsidePath = "Down/../../../" + fs::path(other.path).filename().string() + "/Data";
    for (const std::string& folder : std::vector<std::string>{"Own", "Link", outsidePath})
        EXPECT_EQ(bool(library::LoadWholeFile(DataPath(data.folder, folder + "/secret.txt"))), folder == "Own")
            << folder;
    library::SetArchiveSettings({});
}

TEST(DataSource, TheKeyIsReadFromNextToTheDataOrFromTheGivenPath) {
    const Reports reports;
    support::WriteText(reports.gameFolder / "Data.key", "one\r\n");
    support::WriteText(reports.gameFolder / "keys/two", "two");
    const std::string data = reports.gameFolder / "Data/";
    EXPECT_EQ(ReadArchiveKey(data, "").text, "one");
    EXPECT_EQ(ReadArchiveKey(data, "keys/two").text, "two");
    EXPECT_EQ(ReadArchiveKey(data, reports.gameFolder / "keys/two").text, "two");
    EXPECT_EQ(ReadArchiveKey(data, "keys/three").text, "");
    EXPECT_EQ(FindWriteError("keys/two"), WriteError::DataFile);  // scripts can't write or delete the key file
}

TEST(DataSource, TheBasicSettingsMayBeNextToTheExecutable) {
    Reports reports;
    GameData data;
    data.folder = reports.gameFolder / "Data/";
    EXPECT_TRUE(ReadBasicInfo(data));  // falls back to the defaults
    EXPECT_NE(reports.Take(), "");
    BasicInfo basic;
    basic.screenWidth = 800;
    basic.dataVersion = 229;
    ASSERT_TRUE(SaveRecord(reports.gameFolder / "Game.dat", 'G', basic));
    EXPECT_TRUE(ReadBasicInfo(data));
    EXPECT_EQ(data.basic.screenWidth, 800);
    EXPECT_TRUE(data.rules.uniformZoom);  // the rule for data of this version
    EXPECT_FALSE(data.rules.oldestChoiceFrame);
    EXPECT_EQ(reports.Take(), "");
}

// With default settings it would count as a different game and reject the player's saves.
TEST(DataSource, AGameWithCorruptSettingsNeverStartsWithTheDefaults) {
    Reports reports;
    GameData data;
    data.folder = reports.gameFolder / "Data/";
    for (const std::string& path : {data.folder + "BasicData/Game.dat", reports.gameFolder / "Game.dat"}) {
        SCOPED_TRACE(path);
        ASSERT_TRUE(GameFolder().MakeFolder("Data/BasicData"));
        ASSERT_TRUE(SaveRecord(path, 'G', BasicInfo()));
        const std::string intact = support::ReadText(path);
        std::string corrupt = intact;
        corrupt.back() ^= 1;
        support::WriteText(path, corrupt);
        for (int start = 0; start < 3; ++start) {
            EXPECT_FALSE(ReadBasicInfo(data));
            EXPECT_NE(reports.Take().find(path), std::string::npos);
        }
        EXPECT_EQ(support::ReadText(path + ".broken"), corrupt);
        support::WriteText(path, intact);  // restores the intact file
        EXPECT_TRUE(ReadBasicInfo(data));
        EXPECT_EQ(reports.Take(), "");
        std::filesystem::remove(path);
        std::filesystem::remove(path + ".broken");
    }
}
