#include "game/data/files.h"

#include <filesystem>

#include "game/data/game_data.h"
#include "platform/files.h"
#include "reports.h"
#include "tests/support/support.h"

namespace varn {
namespace {

class DataFiles : public testing::Test {
protected:
    DataFiles() {
        data.folder = folder.path + "/Data/";
        std::filesystem::create_directories(data.folder + "BasicData");
    }
    std::string Path(std::string_view name) const { return data.folder + "BasicData/" + std::string(name); }

    support::TemporaryFolder folder;
    Reports reports;
    GameData data;
};

const std::vector<MapTreeNode> Tree = {{0, -1}, {1, 0}};

TEST_F(DataFiles, HaveAStableByteFormat) {
    ASSERT_TRUE(SaveRecord(Path("MapTree.dat"), 'R', Tree));
    unsigned char expected[] = {0x56, 0x41, 0x52, 0x4E, 0x52, 0x55, 0x8A, 0x00, 0x0F, 0xD4, 0x9B, 0x00,
                                0x0F, 0xD4, 0x9B, 0x8D, 0xF7, 0x13, 0x28, 0x90, 0x8B, 0xB0, 0x62, 0x03,
                                0x88, 0xDA, 0x32, 0x26, 0xC4, 0xCE, 0xCF, 0x88, 0xD3, 0x76, 0x79, 0xDF};
    expected[6] = FormatVersion;
    EXPECT_EQ(support::ReadText(Path("MapTree.dat")),
              std::string(reinterpret_cast<const char*>(expected), sizeof expected));
    const auto read = LoadMapTree(data);
    ASSERT_TRUE(read && read->size() == 2);
    EXPECT_EQ((*read)[1].parent, 0);
    EXPECT_EQ(reports.Take(), "");
}

TEST_F(DataFiles, WithABadHeaderOrTrailingBytesAreRejected) {
    ASSERT_TRUE(SaveRecord(Path("MapTree.dat"), 'R', Tree));
    const std::string good = support::ReadText(Path("MapTree.dat"));
    const std::string start = "BasicData\\MapTree.datのファイルが破損しています/Start";
    const std::string end = "BasicData\\MapTree.datのファイルが破損しています/End";
    std::string wrongSignature = good, wrongKind = good, newer = good;
    wrongSignature[0] = 'X';
    wrongKind[4] = 'M';
    newer[6] = char(FormatVersion + 1);
    for (const auto& bytes : {std::string(), good.substr(0, 15), wrongSignature, wrongKind}) {
        support::WriteText(Path("MapTree.dat"), bytes);
        EXPECT_EQ(LoadMapTree(data).GetError().text, start);
    }
    support::WriteText(Path("MapTree.dat"), newer);
    EXPECT_NE(LoadMapTree(data).GetError().text.find("新しいバージョン用"), std::string::npos);
    ASSERT_TRUE(SaveRecord(Path("MapTree.dat"), 'R', std::pair{0, 0}.first));  // an empty list
    EXPECT_TRUE(LoadMapTree(data));
    ASSERT_TRUE(SaveRecord(Path("MapTree.dat"), 'R', int64_t(0)));  // an empty list and four extra bytes
    EXPECT_EQ(LoadMapTree(data).GetError().text, end);
}

TEST_F(DataFiles, ThatFailTheChecksumAreRenamed) {
    const std::string path = Path("CommonEvent.dat");
    ASSERT_TRUE(SaveRecord(path, 'C', CommonEventList(3)));
    ASSERT_TRUE(LoadCommonEvents(data));
    std::string bytes = support::ReadText(path);
    bytes.back() ^= 1;
    support::WriteText(path, bytes);
    support::WriteText(path + ".broken", "an older one");

    SetKeepCorruptFiles(true);
    EXPECT_FALSE(ReadOrReport(LoadCommonEvents(data)));
    SetKeepCorruptFiles(false);
    ASSERT_EQ(reports.all.size(), 1u);
    EXPECT_FALSE(reports.all[0].isFatal);
    EXPECT_EQ(reports.Take(),
              "ファイル " + path + " が改竄されたか、破損している可能性があります。\nロードを中止します。");

    EXPECT_FALSE(ReadOrReport(LoadCommonEvents(data)));
    ASSERT_EQ(reports.all.size(), 1u);
    EXPECT_TRUE(reports.all[0].isFatal);
    EXPECT_FALSE(platform::FileExists(path));
    EXPECT_EQ(support::ReadText(path + ".broken"), "an older one");
    EXPECT_EQ(support::ReadText(path + ".brokenx"), bytes);
    EXPECT_EQ(data.commonEvents.size(), 3u);  // the previous list is unchanged
}

TEST_F(DataFiles, InOtherCodePagesAreConverted) {
    ASSERT_TRUE(SaveRecord(Path("CommonEvent.dat"), 'C', CommonEventList{{"\x93\xFA\x96\x7B \x01\x02\x05", {}, {}}}));
    std::string bytes = support::ReadText(Path("CommonEvent.dat"));
    bytes[5] = 0;
    support::WriteText(Path("CommonEvent.dat"), bytes);
    ASSERT_TRUE(LoadCommonEvents(data));
    EXPECT_EQ(data.commonEvents[0].name, "日本 \x01\x02\x05");
}

TEST_F(DataFiles, OldAndNewSavedStringsKeepTheirFormattingCodes) {
    const std::string current = "\x01\x06\x02\x0E\x0F\x10\x01";  // a colour token
    const std::string old = "\x01\x02\x0E\x0F\x10\x01";          // the same token before tokens had a length byte
    const struct {
        int version;
        bool isUtf8;
        std::string stored;
    } cases[] = {{124, true, old + "日本"},
                 {124, false, old + "\x93\xFA\x96\x7B"},
                 {125, true, current + "日本"},
                 {125, false, current + "\x93\xFA\x96\x7B"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.version);
        SaveWriter writer;
        writer.Text16(c.stored);
        SaveReader reader(writer.bytes, c.version);
        reader.decode = FindTextDecoder(c.version, c.isUtf8);
        std::string read;
        reader.Text16(read);
        EXPECT_EQ(read, current + "日本");
    }
}

TEST_F(DataFiles, MapLoadErrorsGiveTheReason) {
    const auto error = [&](const std::string& path) { return LoadMap(data, path).GetError().text; };
    EXPECT_EQ(error(data.folder), "マップファイル名が設定されていないマップに移動しようとしました。");
    EXPECT_EQ(error(Path("a.map")), "マップファイル " + Path("a.map") + " がありません");
    SaveRecord(Path("a.map"), 'M', MapData{.width = 7});
    EXPECT_NE(error(Path("a.map")).find("破損しているか"), std::string::npos);
    SaveRecord(Path("a.map"), 'M', MapData{.name = "after"});
    EXPECT_EQ(LoadMap(data, Path("a.map"))->name, "after");
    EXPECT_EQ(reports.Take(), "");  // reporting is left to the caller

    std::string altered = support::ReadText(Path("a.map"));
    altered.back() ^= 1;
    support::WriteText(Path("a.map"), altered);
    EXPECT_FALSE(ReadOrReport(LoadMap(data, Path("a.map"))));
    ASSERT_EQ(reports.all.size(), 1u);
    EXPECT_FALSE(reports.all[0].isFatal) << "the game continues on the current map";
}

TEST_F(DataFiles, ACommonEventFileIsAddedToTheListOnce) {
    SaveRecord(Path("CommonEvent.dat"), 'C', CommonEventList{});
    ASSERT_TRUE(LoadCommonEvents(data));
    const StartCondition originalStart = {StartCondition::Automatic, {{2000000, Compare::Equal, 0}}};
    SaveRecord(Path("a.common"), 'E', CommonEvent{"A", originalStart, {}});
    EXPECT_EQ(*LoadCommonEventFile(data, Path("a.common")), 1);
    EXPECT_EQ(data.commonEvents[1].start.GetCommonEventTrigger(), StartCondition::OnlyCalled);
    EXPECT_TRUE(data.commonEvents[1].start.conditions.empty());
    EXPECT_EQ(*LoadCommonEventFile(data, Path("x/..\\A.Common")), 1);
    EXPECT_EQ(FindCommonEvent(data, "A"), 1);
    EXPECT_EQ(FindCommonEvent(data, ""), -1);
    EXPECT_FALSE(LoadCommonEventFile(data, Path("b.common")));
    ASSERT_TRUE(LoadCommonEvents(data));
    EXPECT_EQ(data.commonEvents.size(), 1u);

    // The highest ID is 9999. One more event would have no self variables, and the game's saves would be unreadable.
    SaveRecord(Path("CommonEvent.dat"), 'C', CommonEventList(10000));
    ASSERT_TRUE(LoadCommonEvents(data));
    EXPECT_FALSE(LoadCommonEventFile(data, Path("a.common")));
    SaveRecord(Path("CommonEvent.dat"), 'C', CommonEventList(10001));
    EXPECT_FALSE(ReadOrReport(LoadCommonEvents(data)));
}

TEST_F(DataFiles, BasicInfoSetsTheLanguageAndDataRules) {
    const std::string path = Path("Game.dat");
    EXPECT_EQ(LoadBasicInfo(data, path).GetError().text, "データファイル " + path + " がありません");
    constexpr Language ja = Language::Japanese, en = Language::English;
    const struct {
        int characterSet, language;
        Language shown;
        int loadedCharacterSet;
    } cases[] = {{1, 0, ja, 1}, {1, 1, en, 1}, {5, 0, en, 5}, {-3, 0, ja, 1}, {1, 9, en, 1}};
    BasicInfo basic;
    for (const auto& c : cases) {
        basic.settings[basic.CharacterSet] = c.characterSet;
        basic.settings[basic.Language] = c.language;
        ASSERT_TRUE(SaveRecord(path, 'G', basic));
        ASSERT_TRUE(LoadBasicInfo(data, path));
        EXPECT_EQ(DisplayLanguage(), c.shown);
        EXPECT_EQ(data.basic.settings[basic.CharacterSet], c.loadedCharacterSet);
    }
    EXPECT_EQ(reports.Take(), "");  // a file without a version is not treated as too new
    EXPECT_FALSE(data.rules.scriptsFirst);
    basic.dataVersion = 230;
    SaveRecord(path, 'G', basic);
    EXPECT_TRUE(LoadBasicInfo(data, path));
    EXPECT_TRUE(data.rules.scriptsFirst);
    basic.dataVersion = 312;
    SaveRecord(path, 'G', basic);
    SetLanguage(Language::Japanese);
    EXPECT_TRUE(LoadBasicInfo(data, path));
    EXPECT_TRUE(reports.Take().ends_with("Game version: 3.12\r\nProgram version: 3.06"));
    EXPECT_TRUE(LoadBasicInfo(data, path));  // as on each return to the title screen
    EXPECT_EQ(reports.Take(), "");
    support::WriteText(path, "nonsense");
    EXPECT_FALSE(LoadBasicInfo(data, path));
    EXPECT_EQ(data.basic.dataVersion, 312);
}

// The previous character set must not matter, for example after a return to the title screen.
TEST_F(DataFiles, BasicInfoIsReadInItsOwnCharacterSet) {
    BasicInfo basic;
    basic.settings[basic.CharacterSet] = 2;
    basic.strings[basic.Title] = "\xC7\xD1\xB1\xDB";
    ASSERT_TRUE(SaveRecord(Path("Game.dat"), 'G', basic));
    std::string bytes = support::ReadText(Path("Game.dat"));
    bytes[5] = 0;  // not UTF-8
    support::WriteText(Path("Game.dat"), bytes);
    for (const int before : {1, 2, 6}) {
        data.basic.settings[basic.CharacterSet] = before;
        ASSERT_TRUE(LoadBasicInfo(data, Path("Game.dat")));
        EXPECT_EQ(data.basic.strings[basic.Title], "한글");
    }
}

}  // namespace
}  // namespace varn
