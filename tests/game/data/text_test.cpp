#include "data/text.h"

#include <filesystem>

#include "data/files.h"
#include "data/paths.h"
#include "reports.h"
#include "support/support.h"

namespace varn {
namespace {

TEST(GameTexts, AreInTheCodePageOfTheirCharacterSet) {
    const struct {
        int characterSet;
        const char *bytes, *text;
    } cases[] = {{-1, "\x93\xFA", "日"}, {0, "\x93\xFA", "日"}, {1, "\x93\xFA", "日"},
                 {2, "\xC7\xD1", "한"},  {3, "\xA4\xE9", "日"}, {4, "\xC8\xD5", "日"},
                 {5, "\xE9", "é"},       {6, "\xE9", "é"},      {99, "\x93\xFA", "日"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.characterSet);
        EXPECT_EQ(LocaleTextToUtf8(c.bytes, c.characterSet), c.text);
        EXPECT_EQ(Utf8ToLocaleText(c.text, c.characterSet), c.bytes);
    }
}

TEST(Text, ReplacesAndSplits) {
    EXPECT_EQ(ReplaceAll("aaa.aaa", "aa", "b"), "ba.ba");
    EXPECT_EQ(ReplaceAll("aba", "a", "aa"), "aabaa");
    EXPECT_EQ(ReplaceAll("aba", "", "x"), "aba");
    EXPECT_EQ(Lines("Sky.png\r\n2\n\n4"), (std::vector<std::string_view>{"Sky.png", "2", "", "4"}));
    EXPECT_EQ(Lines(""), std::vector<std::string_view>{""});
}

TEST(Text, ReadsNumbersWithinTheirRange) {
    const std::pair<std::string_view, int> cases[] = {
        {"42", 42},
        {" \t-7x", -7},
        {"+5", 5},
        {"- 5", 0},
        {"", 0},
        {"x1", 0},
        {"99999999999999999999", 2147483647},
        {"-2147483648", -2147483647 - 1},
        {"-99999999999", -2147483647 - 1},
    };
    for (const auto& [text, value] : cases) EXPECT_EQ(ReadNumber(text), value) << text;
}

TEST(Text, GoesThroughBase64) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xFF\xFE\x01", "//4B"}};
    for (const auto& [bytes, text] : cases) {
        EXPECT_EQ(ToBase64(support::Bytes(bytes)), text);
        EXPECT_EQ(FromBase64(text), bytes);
    }
    EXPECT_EQ(FromBase64("Zm\r\n9v"), "foo");
    for (const auto broken : {"Zm9", "Zm9v=", "Z===", "Zm*v", "Zg==Zg=="}) EXPECT_FALSE(FromBase64(broken)) << broken;
}

class Paths : public testing::Test {
protected:
    Reports reports;
    const support::TemporaryFolder& folder = reports.home;
};

TEST_F(Paths, StayWithinTheGame) {
    std::filesystem::create_symlink("/tmp", folder / "out");
    std::filesystem::create_directories(folder / "Data/Map");
    ASSERT_TRUE(SaveRecord(folder / "Data/Map/Town.mps", 'M', int32_t()));
    const std::pair<std::string_view, WriteFault> cases[] = {
        {"Save/a..b/notes.txt", WriteFault::None},
        {"Save\\notes", WriteFault::None},
        {"", WriteFault::Outside},
        {"/etc/passwd", WriteFault::Outside},
        {"\\\\server\\share", WriteFault::Outside},
        {"C:notes.txt", WriteFault::Outside},
        {"Save/../../notes.txt", WriteFault::Outside},
        {"./notes.txt", WriteFault::Outside},
        {"Save\\..\\notes.txt", WriteFault::Outside},
        {"out/notes.txt", WriteFault::Outside},
        {"Save/a\n.txt", WriteFault::Outside},
        {"Data/basicDATA/x/Game.DAT", WriteFault::DataFile},
        {"Data/BasicData/DataBase.project", WriteFault::DataFile},
        {"Data/BasicData/notes.txt", WriteFault::None},
        {"Save/scores.dat", WriteFault::None},
        {"Data/BaſicData/New.dat", WriteFault::DataFile},  // the disk finds "BasicData"
        {"data/map/TOWN.mps", WriteFault::DataFile},
        {"Data/Map/Town.txt", WriteFault::None},
        {"Data.Varn", WriteFault::DataFile},
        {"Data/Picture.varn", WriteFault::DataFile},
        {"game.DAT", WriteFault::DataFile},
        {"Save/Game.dat", WriteFault::None},
        {"Save/run.SH", WriteFault::Dangerous},
    };
    for (const auto& [path, fault] : cases) EXPECT_EQ(FindWriteFault(path), fault) << path;
}

TEST_F(Paths, TextFilesKeepTheirLines) {
    ASSERT_TRUE(WriteTextFile("a.txt", "one\ntwo\r\n"));
    EXPECT_EQ(support::ReadText(folder / "a.txt"), "one\r\ntwo\r\n");
    EXPECT_EQ(*ReadTextFile("a.txt"), "one\ntwo\n");
    support::WriteText(folder / "a.txt", "\xEF\xBB\xBFmarked");
    EXPECT_EQ(*ReadTextFile("a.txt"), "marked");
    EXPECT_NE(WriteTextFile("a.txt/b.txt", "").Why().text.find("a.txt/b.txt"), std::string::npos);
    EXPECT_NE(ReadTextFile("b.txt").Why().text.find("b.txt"), std::string::npos);
    EXPECT_EQ(reports.Take(), "");  // that is left to the caller
}

TEST_F(Paths, DownloadsAreClearedButNoLink) {
    support::WriteText(folder / "_NetDownloadData/a/b.png", "x");
    ClearNetDownloadFolder();
    EXPECT_TRUE(std::filesystem::is_empty(folder / "_NetDownloadData"));
    std::filesystem::remove(folder / "_NetDownloadData");
    support::WriteText(folder / "Save/keep.sav", "x");
    std::filesystem::create_symlink(folder / "Save", folder / "_NetDownloadData");
    ClearNetDownloadFolder();
    EXPECT_TRUE(std::filesystem::exists(folder / "Save/keep.sav"));
}

TEST_F(Paths, ErrorsAreLoggedBesideTheProgram) {
    ShowErrorBox("one", "", "three");
    ReportFile("Caption", "text\r\nmore");
    EXPECT_EQ(reports.Take(), "one\nthree|text\r\nmore");
    EXPECT_EQ(GetLastErrorText(), "one\nthree");
    EXPECT_EQ(support::ReadText(folder / "Game_ErrorLog.txt"), "one\r\nthree\r\n\r\nCaption\r\ntext\r\nmore\r\n\r\n");
}

}  // namespace
}  // namespace varn
