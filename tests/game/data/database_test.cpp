#include "game/data/database.h"

#include <filesystem>

#include "game/data/files.h"
#include "game/data/game_data.h"
#include "reports.h"
#include "tests/support/support.h"

namespace varn {
namespace {

// Two tables: items, with a price, a text and a weight, and a bag whose entries are named after the items.
class Databases : public testing::Test {
protected:
    Databases() {
        data.folder = folder.path + "/";
        std::filesystem::create_directories(data.folder + "BasicData");
        items.tables = {Save("DataBase",
                             {.name = "Items",
                              .entries = {"Lamp oil", "Shell", "Shell"},
                              .fields = {{"Price", 5}, {"Text"}, {"Weight", 2}}},
                             {{1000, 2000, 1001}, {{"", {10, 1}, {"burns"}}, {"", {3}, {}}, {"", {4, 4}, {"white"}}}})};
        bag.kind = Database::Changeable;
        bag.tables = {Save("CDataBase", {.name = "Bag", .naming = DataTable::AsUserTable, .fields = {{"Count"}}},
                           {{1000}, {{"", {1}, {}}, {"", {2}, {}}}})};
        Database system;
        system.tables.resize(4);
        EXPECT_TRUE(SaveDatabase(data.folder + "BasicData/SysDataBase", system));
    }
    // Writes a table's two files and returns the table as it is in memory.
    DataTable Save(const std::string& name, const TableDefinition& definition, const TableContents& contents) {
        EXPECT_TRUE(SaveRecord(data.folder + "BasicData/" + name + ".project", 'P', std::vector{definition}));
        EXPECT_TRUE(SaveRecord(data.folder + "BasicData/" + name + ".dat", 'D', std::vector{contents}));
        return DataTable::Join(definition, contents);
    }

    support::TemporaryFolder folder;
    Reports reports;
    GameData data;
    Database items, bag, user;
    const AllDatabases all = {&user};
};

TEST_F(Databases, AreLoadedAtomically) {
    ASSERT_TRUE(LoadDatabases(data));
    const auto& [user, changeable, system] = data.databases;
    EXPECT_EQ(GetNumber(*user, {0, 1, 2}), 2);  // missing from the entry, so it has its initial value
    EXPECT_EQ((*system)[sys::Music].Count(), 10);
    EXPECT_EQ((*system)[sys::Maps].Count(), 0);
    EXPECT_EQ(changeable->kind, Database::Changeable);
    Save("DataBase", {}, {});
    std::filesystem::remove(data.folder + "BasicData/SysDataBase.dat");
    EXPECT_FALSE(ReadOrReport(LoadDatabases(data, true)));
    EXPECT_EQ((*user)[0].Count(), 3);
    EXPECT_EQ(reports.Take(), "データベースファイル\n" + data.folder + "BasicData/SysDataBase.datが\nありませんでした");
    Save("DataBase", {}, {.fields = {3000}});
    EXPECT_FALSE(ReadOrReport(LoadDatabases(data, true)));
    EXPECT_TRUE(reports.Take().ends_with("破損しているか、バージョンが古い可能性があります。"));
}

TEST_F(Databases, SurviveARoundTripThroughTheirFiles) {
    ASSERT_TRUE(items.Edit(0).Remove(0, 1));
    ASSERT_TRUE(SaveDatabase(data.folder + "BasicData/DataBase", items));
    ASSERT_TRUE(LoadDatabases(data));
    const Database& read = *data.databases[Database::User];
    EXPECT_EQ(read[0].Count(), 2);
    EXPECT_EQ(GetEntryName(all, read, 0, 0), "Shell");
    EXPECT_EQ(GetNumber(read, {0, 0, read[0].FindField("Price")}), 3);
    EXPECT_EQ(read[0].NewEntry().numbers, (std::vector{5, 2}));

    items.Edit(0).fields[0].index = Database::MaxFields;
    EXPECT_FALSE(SaveDatabase(data.folder + "BasicData/DataBase", items)) << "the resulting file would be unreadable";
}

TEST_F(Databases, ReportInvalidAddresses) {
    SetErrorLocator([] { return std::string("行 7"); });
    const struct {
        int type, data, field;
        std::string_view text;
    } cases[] = {
        {2, 0, 0,
         "【ユーザDB】エラー：存在しないタイプ番号 2 を読みに行っています\n"
         "このDBにタイプ2は存在しません、対象DBを間違えていないかご確認下さい\n行 7"},
        {0, -1, 0, "【ユーザDB】エラー：タイプ 0 に存在しないデータ番号 -1 を読みに行っています\n行 7"},
        {0, 2, 3,
         "エラー：存在しない内容番号を読みに行っています\n【ユーザDB】タイプ 0 データ番号2 項目3(Max3種)\n行 7"},
        {0, 0, 1, ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(GetNumber(items, {c.type, c.data, c.field}), 0);
        EXPECT_EQ(reports.Take(), c.text);
        EXPECT_EQ(GetText(items, {c.type, c.data, c.field}), c.text.empty() ? "burns" : "<<ERROR>>");
        EXPECT_EQ(reports.Take(), c.text);
        EXPECT_EQ(NumberOr(items, {c.type, c.data, c.field}, 9), 9);
    }
    EXPECT_EQ(GetText(items, {0, 0, 0}), "<<ERROR>>");  // reading a number field as a string is not reported
    EXPECT_EQ(reports.Take(), "");
    SetErrorLocator({});
}

TEST_F(Databases, KeepNumbersAndStringsSeparate) {
    const Database before = items;
    EXPECT_FALSE(Put(items, {0, 2, 1}, 7));
    EXPECT_FALSE(Put(items, {0, 2, 0}, "grey"));
    EXPECT_FALSE(Put(items, {0, 3, 1}, "grey"));
    EXPECT_TRUE(Put(items, {0, 2, 1}, "white"));
    EXPECT_EQ(&items[0], &before[0]) << "nothing changed, so both copies still share the table";
    EXPECT_TRUE(Put(items, {0, 2, 2}, 7));
    EXPECT_TRUE(Put(items, {0, 2, 1}, "grey"));
    EXPECT_EQ(GetNumber(before, {0, 2, 2}), 4);
    EXPECT_EQ(GetNumber(items, {0, 2, 2}), 7);
    EXPECT_EQ(GetText(items, {0, 2, 1}), "grey");
}

TEST_F(Databases, LookUpTableFieldAndEntryNames) {
    user = items;
    EXPECT_EQ(GetTableName(items, 0), "Items");
    EXPECT_EQ(GetTableName(items, 1), "×NoData");
    EXPECT_EQ(GetFieldName(items, 0, 2), "Weight");
    EXPECT_EQ(GetEntryName(all, items, 0, 0), "Lamp oil");
    EXPECT_EQ(GetEntryName(all, bag, 0, 1), "Shell");
    EXPECT_EQ(GetEntryName(all, bag, 0, 2), "×NoData");  // the bag has two entries
    EXPECT_EQ(FindTable(items, "Items"), 0);
    EXPECT_EQ(items[0].FindField("Text"), 1);
    EXPECT_EQ(FindEntry(all, items, 0, "Shell"), 2);  // the last entry with that name
    EXPECT_EQ(FindEntry(all, bag, 0, "Shell"), 1);
    EXPECT_EQ(FindEntry(all, bag, 0, "shell"), -1);

    user.Edit(0).naming = DataTable::FirstText;
    EXPECT_EQ(GetEntryName(all, bag, 0, 0), "burns");
    bag.Edit(0).naming = DataTable::AsChangeableTable;  // refers to itself
    EXPECT_EQ(GetEntryName(all, bag, 0, 0), "×LoopError");
    EXPECT_EQ(FindEntry(all, bag, 0, "Shell"), -1);
}

TEST_F(Databases, MoveEntriesWithTheirNames) {
    user = items;
    const Database loaded = items;
    ASSERT_TRUE(items.Edit(0).Insert(1, 2));
    EXPECT_EQ(items[0].Count(), 5);
    EXPECT_EQ(GetNumber(items, {0, 1, 0}), 5);  // initial price
    EXPECT_EQ(GetEntryName(all, items, 0, 3), "Shell");
    ASSERT_TRUE(items.Edit(0).Remove(0, 2));
    EXPECT_EQ(GetEntryName(all, items, 0, 1), "Shell");
    EXPECT_FALSE(items.Edit(0).Insert(4, 1));
    EXPECT_FALSE(items.Edit(0).Remove(3, 1));
    EXPECT_TRUE(CopyEntries(items, 0, 1, items, 0, 0, 99));
    EXPECT_EQ(GetNumber(items, {0, 0, 0}), 3);
    EXPECT_EQ(GetNumber(items, {0, 1, 0}), 4);
    EXPECT_TRUE(CopyEntries(items, 0, 0, bag, 0, 1, 1));
    EXPECT_EQ(GetNumber(bag, {0, 1, 0}), 3);
    EXPECT_EQ(GetNumber(loaded, {0, 0, 0}), 10);  // copies share their tables until one is written to
    EXPECT_TRUE(ResetEntries(items, loaded, 0, 0, 1));
    EXPECT_EQ(GetNumber(items, {0, 0, 0}), 10);
    EXPECT_TRUE(ResetEntries(items, loaded, -1, -1, 1));
    EXPECT_EQ(items[0].Count(), 3);
    items.Edit(0).Resize(20000);
    EXPECT_EQ(items[0].Count(), Database::MaxEntries);
    items.Edit(0).Resize(0);  // emptying a table restores its original names
    items.Edit(0).Resize(2);
    EXPECT_EQ(GetEntryName(all, items, 0, 1), "Shell");
}

// Repeats each lookup often enough to build the index, which must be kept in sync with every change to the names.
TEST_F(Databases, FindEntriesAfterTheirNamesChange) {
    items.Edit(0).Resize(100);
    const auto find = [&](std::string_view name) {
        int found = -2;
        for (int i = 0; i < 10; ++i) {
            const int index = FindEntry(all, items, 0, name);
            EXPECT_TRUE(found == -2 || index == found);
            found = index;
        }
        return found;
    };
    EXPECT_EQ(find("Shell"), 2);
    EXPECT_EQ(find("Pearl"), -1);
    const Database before = items;
    items.Edit(0).Insert(1, 3);
    EXPECT_EQ(find("Shell"), 5);
    items.Edit(0).Remove(5, 1);
    EXPECT_EQ(find("Shell"), 4);
    ResetEntries(items, before, 0, 50, 1);
    ResetEntries(items, before, 0, 2, 1);
    EXPECT_EQ(find("Shell"), 4);
    ResetEntries(items, before, 0, -1, 1);
    EXPECT_EQ(find("Shell"), 2);

    items.Edit(0).naming = DataTable::FirstText;
    items.Edit(0).index.Invalidate();
    EXPECT_EQ(find("white"), 2);
    Put(items, {0, 7, 1}, "white");
    EXPECT_EQ(find("white"), 7);
    user = items;
    bag.Edit(0).Resize(5);  // named after the items, but shorter, so it has no entry 7
    for (int i = 0; i < 10; ++i) EXPECT_EQ(FindEntry(all, bag, 0, "white"), 2);
}

// A save stores entry names only if entries have been moved. Otherwise the names come from the current game data.
TEST_F(Databases, KeepTheNamesOfMovedEntriesInSaves) {
    const auto load = [&](const Database& saved, Database current) {
        SaveWriter writer;
        WriteChangeable(writer, saved);
        SaveReader reader(writer.bytes);
        EXPECT_TRUE(ReadChangeable(reader, current));
        EXPECT_TRUE(!reader.Remaining());
        return current;
    };
    Database current = items;
    current.Edit(0).loadedNames[0] = "Oil";
    EXPECT_EQ(GetEntryName(all, load(items, current), 0, 0), "Oil");
    Database moved = items;
    moved.Edit(0).Remove(1, 1);
    const Database loaded = load(moved, current);
    EXPECT_EQ(GetEntryName(all, loaded, 0, 0), "Lamp oil");
    EXPECT_EQ(FindEntry(all, loaded, 0, "Shell"), 1);
    EXPECT_EQ(GetEntryName(all, load(loaded, current), 0, 0), "Lamp oil");
}

// The game has changed since the save: a field and a table are new, "Count" is a string, or the table is gone.
TEST_F(Databases, AdaptSavesToTheCurrentGameData) {
    bag.Edit(0).Resize(4);
    Put(bag, {0, 3, 0}, 9);
    SaveWriter writer;
    WriteChangeable(writer, bag);

    Database current = {
        Database::Changeable,
        {DataTable{.fields = AssignFieldIndices({{"Count"}, {"Weight", false, 0, 6}}), .entries = {{"", {1, 1}}}},
         DataTable{.fields = AssignFieldIndices({{"Text", true}}), .entries = {{"", {}, {"new"}}}}}};
    SaveReader reader(writer.bytes);
    ASSERT_TRUE(ReadChangeable(reader, current));
    EXPECT_EQ(current[0].Count(), 4);
    EXPECT_EQ(GetNumber(current, {0, 3, 0}), 9);
    EXPECT_EQ(GetNumber(current, {0, 3, 1}), 6);
    EXPECT_EQ(GetText(current, {1, 0, 0}), "new");

    Database withStringCount = {Database::Changeable, {DataTable{.fields = AssignFieldIndices({{"Count", true}})}}};
    SaveReader again(writer.bytes);
    ASSERT_TRUE(ReadChangeable(again, withStringCount));
    EXPECT_EQ(GetText(withStringCount, {0, 3, 0}), "");

    Database withoutBag = {Database::Changeable};  // the saved table is kept in case the game adds it back
    SaveReader third(writer.bytes);
    ASSERT_TRUE(ReadChangeable(third, withoutBag));
    SaveWriter resaved;
    WriteChangeable(resaved, withoutBag);
    EXPECT_EQ(resaved.bytes, writer.bytes);

    SaveReader truncated{std::span(writer.bytes).first(30)};
    EXPECT_FALSE(ReadChangeable(truncated, withStringCount));
    EXPECT_EQ(withStringCount[0].Count(), 4);
}

}  // namespace
}  // namespace varn
