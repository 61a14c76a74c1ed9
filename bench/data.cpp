// Reading the game's data files, which determines how long start-up and map changes take.
#include "common.h"

#include <cereal/archives/binary.hpp>
#include <cereal/types/optional.hpp>
#include <cereal/types/string.hpp>
#include <cereal/types/vector.hpp>

#include <filesystem>
#include <istream>
#include <sstream>
#include <streambuf>

#include "game/data/files.h"
#include "game/data/game_data.h"
#include "platform/system.h"

namespace varn {

// The same fields, described for cereal.
template <class Archive>
void serialize(Archive& a, MoveCommand& command) {
    a(command.code, command.args, command.text);
}
template <class Archive>
void serialize(Archive& a, MoveRoute& route) {
    a(route.kind, route.animationSpeed, route.speed, route.frequency, route.options, route.flags, route.commands);
}
template <class Archive>
void serialize(Archive& a, EventCommand& command) {
    a(command.args, command.indent, command.texts, command.route);
}

}  // namespace varn

namespace {

using namespace varn;
using Commands = std::vector<EventCommand>;

// About one command in eight shows a message, and one in fifty has a move route.
Commands MakeCommands(int count) {
    Commands commands;
    for (int i = 0; i < count; ++i) {
        EventCommand command = {{int(Code::Set), 2000000 + i, i, 5}, uint8_t(i % 5), {}, {}};
        if (i % 8 == 0)
            command = {
                {int(Code::Message)}, 0, {"It is a fine day at the harbour, isn't it? The gulls are loud today."}, {}};
        if (i % 50 == 1) command.route = MoveRoute{.commands = std::vector<MoveCommand>(5)};
        commands.push_back(std::move(command));
    }
    return commands;
}

void ReadCommands(benchmark::State& state) {
    SaveWriter writer;
    writer(MakeCommands(200000));
    for (auto _ : state) {
        Commands commands;
        SaveReader reader(writer.bytes);
        reader(commands);
        if (!reader.Ok()) state.SkipWithError("read failed");
        benchmark::DoNotOptimize(commands);
    }
    bench::SetRate(state, "M commands/s", 0.2);
}

void ReadCommandsWithCereal(benchmark::State& state) {
    std::ostringstream stream;
    cereal::BinaryOutputArchive output(stream);
    output(MakeCommands(200000));
    std::string bytes = stream.str();
    struct Memory : std::streambuf {
        Memory(std::string& bytes) { setg(bytes.data(), bytes.data(), bytes.data() + bytes.size()); }
    };
    for (auto _ : state) {
        Commands commands;
        Memory memory(bytes);
        std::istream input(&memory);
        cereal::BinaryInputArchive archive(input);
        archive(commands);
        benchmark::DoNotOptimize(commands);
    }
    bench::SetRate(state, "M commands/s", 0.2);
}

// 500 common events with 200000 commands, three databases of 100 types with 200 entries of 15 fields, and a map of
// 200 x 200 cells with 300 events, each with two pages of 60 commands.
struct LargeGame {
    std::string folder = std::filesystem::temp_directory_path() / "varn-bench-data/";

    LargeGame() {
        std::filesystem::create_directories(folder + "BasicData");
        const auto script = std::make_shared<const Commands>(MakeCommands(400));
        SaveRecord(folder + "BasicData/CommonEvent.dat", 'C', CommonEventList(500, {"Event", {}, script}));
        DataTable table = {.name = "Type"};
        for (int i = 0; i < 15; ++i) table.fields.push_back({"A field with a name", i >= 10});
        table.fields = AssignFieldIndices(std::move(table.fields));
        table.entries.assign(200, {"An entry with a name",
                                   std::vector(10, 7),
                                   {"A description that goes on for a while.", "short", "short", "", ""}});
        for (const char* name : {"DataBase", "CDataBase", "SysDataBase"})
            SaveDatabase(folder + "BasicData/" + name, {.tables = std::vector<CopyOnWrite<DataTable>>(100, table)});
        SaveRecord(folder + "BasicData/TileSetData.dat", 'T', TileSetList(20, std::make_shared<const TileSet>()));
        MapData map = {.width = 200, .height = 200};
        map.layers.fill(std::vector(40000, 5));
        const auto talk = std::make_shared<const Commands>(MakeCommands(60));
        for (int i = 0; i < 300; ++i)
            map.events.push_back(std::make_shared<const MapEvent>(
                MapEvent{i, "Person", i % 200, 5, std::vector(2, EventPage{.graphic = "Mira.png", .commands = talk})}));
        SaveRecord(folder + "Large.map", 'M', map);
    }
    ~LargeGame() { std::filesystem::remove_all(folder); }
};

void LoadLargeGame(benchmark::State& state) {
    static const LargeGame game;
    for (auto _ : state) {
        GameData data;
        data.folder = game.folder;
        if (!LoadCommonEvents(data) || !LoadDatabases(data) || !LoadTileSets(data)) state.SkipWithError("read failed");
    }
    bench::SetRate(state, "games/s", 1);
}

void LoadMap(benchmark::State& state) {
    static const LargeGame game;
    for (auto _ : state) {
        if (!varn::LoadMap({}, game.folder + "Large.map")) state.SkipWithError("read failed");
    }
    bench::SetRate(state, "maps/s", 1);
}

// Looks up the last of 10000 names (the best case for the search) or the first (the worst case).
void FindName(benchmark::State& state, bool first) {
    Database database;
    DataTable table;
    for (int i = 0; i < Database::MaxEntries; ++i) table.entries.push_back({"Entry number " + std::to_string(i)});
    const std::string name = first ? table.entries.front().name : table.entries.back().name;
    database.tables.push_back(std::move(table));
    for (auto _ : state) benchmark::DoNotOptimize(FindEntry({}, database, 0, name));
    bench::SetRate(state, "M/s", 1e-6);
}

}  // namespace

int main(int argc, char** argv) {
    platform::UseHugePages();
    bench::UseOneCore();
    benchmark::RegisterBenchmark("scripts/own", ReadCommands);
    benchmark::RegisterBenchmark("scripts/cereal", ReadCommandsWithCereal);
    benchmark::RegisterBenchmark("large game/own", LoadLargeGame);
    benchmark::RegisterBenchmark("large map/own", LoadMap);
    benchmark::RegisterBenchmark("entry lookup by name/own, first of 10000", FindName, true);
    benchmark::RegisterBenchmark("entry lookup by name/own, last of 10000", FindName, false);
    return bench::RunBenchmarks(argc, argv);
}
