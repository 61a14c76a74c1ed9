#include "game/data/records.h"

#include <gtest/gtest.h>

#include "game/data/basic_info.h"
#include "game/data/database.h"
#include "game/data/mix.h"

namespace varn {
namespace {

template <class T>
std::vector<uint8_t> Write(const T& record) {
    SaveWriter writer;
    writer(record);
    return writer.bytes;
}

// Checks that a record survives a round trip, that every truncation is rejected and that corrupt bytes cause no crash.
template <class T>
void CheckReading(const T& record) {
    const std::vector<uint8_t> bytes = Write(record);
    T copy;
    SaveReader reader(bytes);
    reader(copy);
    EXPECT_TRUE(reader.Ok() && !reader.Remaining());
    EXPECT_EQ(Write(copy), bytes);
    for (size_t size = 0; size < bytes.size(); ++size) {
        SaveReader truncated{std::span(bytes).first(size)};
        T read;
        truncated(read);
        EXPECT_FALSE(truncated.Ok()) << size;
    }
    for (size_t at = 0; at < bytes.size(); ++at)
        for (const int change : {0x01, 0x80, 0xFF}) {
            auto corrupt = bytes;
            corrupt[at] ^= uint8_t(change);
            SaveReader corruptReader(corrupt);
            T read;
            corruptReader(read);
        }
}

const MoveRoute Walk = {.kind = MoveRoute::Custom,
                        .commands = {{RouteCode::StepRight, {}, ""}, {RouteCode::Wait, {40}, "rest"}}};
const CommandList Script = std::make_shared<const std::vector<EventCommand>>(
    std::vector<EventCommand>{{{int(Code::Message)}, 0, {"Good morning!"}, {}}, {{int(Code::Route), -1}, 1, {}, Walk}});

TEST(Records, SurviveARoundTripAndRejectTruncation) {
    CheckReading(*Script);
    CheckReading(CommonEvent{"Menu", {StartCondition::ParallelWhile, {{2000003, Compare::Less, 5}}}, Script});
    MapData map;
    map.name = "Village";
    map.width = 3;
    map.height = 2;
    map.layers.fill({1, 2, 3, 4, 5, MapData::EmptyCell});
    map.events = {std::make_shared<const MapEvent>(
        MapEvent{7, "Cat", 1, 1, {{.graphic = "Cat.png", .route = Walk, .commands = Script}}})};
    CheckReading(map);
    CheckReading(TileSet{.name = "Bay"});
    CheckReading(std::vector<TableContents>{{{1000, 2000, 1001}, {{"", {5, 7}, {"Lamp oil"}}, {"", {0, -1}, {""}}}}});
    CheckReading(
        std::vector<TableDefinition>{{"Items", DataTable::OwnNames, 0, {"Lamp oil"}, {{"Price", 5}, {"Text", 0}}}});
    CheckReading(MapTreeNode{2, 0});
}

TEST(Records, InvalidMapsAreDetected) {
    MapData good;
    good.events = {std::make_shared<const MapEvent>(MapEvent{.id = 0}),
                   std::make_shared<const MapEvent>(MapEvent{.id = 8999})};
    EXPECT_TRUE(Valid(good));
    const auto event = [](int id, EventPage page) {
        return std::make_shared<const MapEvent>(MapEvent{.id = id, .pages = {std::move(page)}});
    };
    const auto indented = std::make_shared<const std::vector<EventCommand>>(1, EventCommand{{}, 50, {}, {}});
    const std::pair<const char*, void (*)(MapData&)> changes[] = {
        {"width", [](MapData& map) { map.width = 21; }},
        {"no cells", [](MapData& map) { map.height = 0; }},
        {"overflow", [](MapData& map) { map.width = map.height = 0x10001; }},
        {"negative cell", [](MapData& map) { map.layers[2][5] = -1; }},
        {"equal ids", [](MapData& map) { map.events[1] = map.events[0]; }},
    };
    for (const auto& [name, change] : changes) {
        MapData map = good;
        change(map);
        EXPECT_FALSE(Valid(map)) << name;
    }
    for (const auto& bad : {event(9000, {}), event(9, {.start = {5, {}}}), event(9, {.commands = indented})}) {
        MapData map = good;
        map.events = {bad};
        EXPECT_FALSE(Valid(map));
    }
    EXPECT_EQ(good.FindEventIndex(8999), 1);
    EXPECT_EQ(good.FindEventIndex(7), -1);
}

TEST(Serialization, TruncatesLongStringsAtACharacterBoundary) {
    SaveWriter writer;
    std::string text(32765, 'a');
    writer.Text16(text + "日本");
    EXPECT_EQ(writer.bytes.size(), 2 + 32766u);
    SaveReader reader(writer.bytes);
    std::string read;
    reader.Text16(read);
    EXPECT_TRUE(reader.Ok());
    EXPECT_EQ(read, text);
}

TEST(Serialization, SkipsSectionsOfAnUnexpectedLength) {
    for (const size_t count : {0, 2, 3, 4}) {
        SCOPED_TRACE(count);
        SaveWriter writer;
        writer(std::vector<int>(count, 7), 5);
        SaveReader reader(writer.bytes);
        bool flag = false;
        int16_t small = 1;
        int number = 1, following = 0;
        EXPECT_EQ(reader.Section([&](auto& section) { section(flag, small, number); }), count == 3);
        reader(following);
        EXPECT_EQ(std::tuple(flag, small, number), count == 3 ? std::tuple(true, 7, 7) : std::tuple(false, 1, 1));
        EXPECT_TRUE(reader.Ok());
        EXPECT_EQ(following, 5);
    }
}

TEST(BasicInfo, ReadsShorterAndLongerLists) {
    SaveWriter writer;
    writer(std::vector<int16_t>{20001, 9999}, std::vector<int16_t>{230, 3},
           std::vector<int8_t>{33, 4, 8, 0, 0, 1, 0, 4}, std::vector<int>{1, 2, 3},
           std::vector<std::string>(20, "text"));
    SaveReader reader(writer.bytes);
    BasicInfo basic;
    reader(basic);
    EXPECT_TRUE(reader.Ok() && !reader.Remaining());
    EXPECT_EQ(basic.editorVersion, 20001);
    EXPECT_EQ(basic.screenWidth, 4096);
    EXPECT_EQ(basic.screenHeight, 480);
    EXPECT_EQ(basic.dataVersion, 230);
    EXPECT_EQ(basic.partyStep[0], 3);
    EXPECT_EQ(basic.eventStep[6], 64);
    EXPECT_EQ(basic.settings[basic.TileSize], 32);
    EXPECT_EQ(basic.settings[basic.FramesPerSecond], 1);
    EXPECT_EQ(basic.settings[basic.Patterns], 3);
    EXPECT_EQ(basic.settings[basic.AllowF12], 1);
    EXPECT_TRUE(basic.customTitle);
    EXPECT_EQ(basic.strings[basic.LoadingTemplate], "text");
    CheckReading(basic);
}

TEST(Mixing, ScramblesAsDocumented) {
    const struct {
        std::vector<int> plain;
        std::array<uint8_t, 3> seeds;
        std::vector<int> scrambled;
    } cases[] = {
        {{0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, {1, 2, 3}, {0xB0, 0xCB, 0x93, 0x21, 0x5B, 0x89, 0x4A, 0xD0, 0x5B, 0xE1}},
        {{0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, {7, 0, 0}, {0xC4, 0xAF, 0xCB, 0x1B, 0x2D, 0xA6, 0x10, 0x24, 0x82, 0x29}},
        {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, {3, 2, 1}, {0xD6, 0x69, 0x47, 0x69, 0xCA, 0xDB, 0xC6, 0x1A, 0x08, 0xB8}},
        {{1, 2, 3}, {0, 0, 0}, {1, 2, 3}},
        {{}, {1, 2, 3}, {}},
    };
    for (const auto& c : cases) {
        std::vector<uint8_t> bytes(c.plain.begin(), c.plain.end());
        ScrambleFileBuffer(std::as_writable_bytes(std::span(bytes)), c.seeds);
        EXPECT_EQ(std::vector<int>(bytes.begin(), bytes.end()), c.scrambled);
        ScrambleFileBuffer(std::as_writable_bytes(std::span(bytes)), c.seeds);
        EXPECT_EQ(std::vector<int>(bytes.begin(), bytes.end()), c.plain);
    }
}

TEST(Mixing, GeneratesTheSameRandomNumbersFromTheSameState) {
    for (const auto& [state, values] : {std::pair{0, std::array{315240206, 1020716019, 454327756}},
                                        std::pair{12345, std::array{1200724404, 818072533, 996137225}}}) {
        GameRandom random = {state};
        for (const int value : values) EXPECT_EQ(random.Next(), value);
    }
}

TEST(Conditions, CompareVariablesIncludingSelfVariables) {
    const auto getInt = [](int id) { return id < 1000000 ? id : id == 1000073 ? 6 : id == 2000001 ? -4 : 0; };
    const struct {
        Condition condition;
        int event;
        bool holds;
    } cases[] = {
        {{2000001, Compare::Equal, -4}, -1, true},     {{2000001, Compare::NotEqual, -4}, -1, false},
        {{2000001, Compare::Less, 2000002}, -1, true}, {{2000001, Compare::LessOrEqual, -5}, -1, false},
        {{2000001, Compare::Greater, -4}, -1, false},  {{2000001, Compare::GreaterOrEqual, -4}, -1, true},
        {{1100003, Compare::AllBits, 2}, 7, true},  // self variable 3 of event 7 is 6
        {{1100003, Compare::AllBits, 3}, 7, false},    {{1100003, Compare::NoBits, 9}, 7, true},
        {{1100003, Compare::NoBits, 3}, 7, false},     {{6, Compare::Equal, 1100003}, 7, true},
        {{1100003, Compare::NotEqual, 99}, -1, false},  // there is no event
        {{2000001, Compare(8), -4}, -1, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ConditionsHold({0, {{0, Compare::Equal, 0}, c.condition}}, c.event, getInt), c.holds)
            << c.condition.variable << " " << int(c.condition.compare) << " " << c.condition.value;
    EXPECT_TRUE(ConditionsHold({}, -1, getInt));
}

}  // namespace
}  // namespace varn
