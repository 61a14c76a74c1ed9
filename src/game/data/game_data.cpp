#include "game/data/game_data.h"

#include "game/data/error_report.h"
#include "game/data/files.h"
#include "game/data/paths.h"
#include "game/messages/messages.h"
#include "library/core/text.h"
#include "library/files/streams.h"

namespace varn {

static bool AreCommandsValid(const CommandList& commands) {
    return !commands || std::ranges::all_of(*commands, [](const EventCommand& command) {
        return command.indent <= EventCommand::MaxIndent;
    });
}

bool Valid(const CommonEvent& event) { return AreCommandsValid(event.commands); }
bool Valid(const CommonEventList& events) {
    return events.size() <= size_t(CommonEvent::MaxId) + 1 &&
           std::ranges::all_of(events, [](const CommonEvent& event) { return Valid(event); });
}

bool Valid(const TileSetList& sets) {
    return std::ranges::all_of(sets, [](const auto& set) {
        return set->tags.size() == set->flags.size() && set->flags.size() >= TileSet::BaseTiles &&
               set->flags.size() <= TileSet::BaseTiles + MapData::EmptyCell;
    });
}

bool Valid(const MapData& map) {
    if (!MapData::IsValidSize(map.width) || !MapData::IsValidSize(map.height)) return false;
    for (const auto& layer : map.layers)
        if (layer.size() != size_t(map.width) * size_t(map.height) ||
            std::ranges::any_of(layer, [](int cell) { return cell < 0; }))
            return false;
    int last = -1;
    for (const auto& event : map.events) {
        if (event->id <= last || event->id > MapEvent::MaxId) return false;
        last = event->id;
        for (const EventPage& page : event->pages)
            if (page.start.trigger > StartCondition::EventTouch || !AreCommandsValid(page.commands)) return false;
    }
    return true;
}

template <class T>
static platform::Result<T> Load(const GameData& data, std::string_view path, char kind,
                                const FileErrorTexts& texts = {}) {
    return LoadRecord<T>(path, kind, data.basic.settings[BasicInfo::CharacterSet], texts);
}

// Loads one of the files in "BasicData" that every game has.
template <class T>
static platform::Result<T> LoadBasic(const GameData& data, std::string_view name, char kind,
                                     const FileErrorTexts& texts) {
    const std::string path = data.folder + "BasicData/" + std::string(name);
    if (!IsInsideGameFolder(data.folder, path)) return platform::Error{Localize<std::string_view>(texts.missing, path)};
    return Load<T>(data, path, kind, texts);
}

platform::Result<> LoadBasicInfo(GameData& data, std::string_view path) {
    constexpr FileErrorTexts texts = {.corrupt = "Basic info data Game.dat is corrupted."};
    auto read = Load<BasicInfo>(data, path, 'G', texts);
    if (!read) return read.GetError();
    const int before = data.basic.dataVersion;  // the file is re-read for each title screen; warn only once
    data.basic = *std::move(read);
    data.rules = DataRules(data.basic);
    SetLanguage(data.basic.InitialLanguage());
    const int version = data.basic.dataVersion, supported = BasicInfo::RuntimeVersion;
    if (version > supported && version != BasicInfo::NoVersion && version != before) {
        const auto name = [](int number) { return library::FormatText("%d.%02d", number / 100, number % 100); };
        ReportFile(Localize("Error"),
                   Localize("This game was made for a newer version of this program\r\nand may not work "
                            "correctly.\r\n\r\nGame version: %s\r\nProgram version: %s",
                            name(version), name(supported)));
    }
    return {};
}

platform::Result<MapData> LoadMap(const GameData& data, std::string_view path) {
    if (path.empty() || path.ends_with('/'))  // no file name, only the folder
        return platform::Error{Localize("Attempted to move to a map that has no map file name.")};
    return Load<MapData>(
        data, path, 'M',
        {"Cannot find map file %s", "Error: Map Data %s is corrupted\r\nor is not in the correct format."});
}

int MapData::FindEventIndex(int event) const {
    const auto found = std::ranges::lower_bound(events, event, {}, [](const auto& e) { return e->id; });
    return found != events.end() && (*found)->id == event ? int(found - events.begin()) : -1;
}

static platform::Result<Database> LoadDatabase(const GameData& data, Database::Kind kind) {
    static constexpr std::string_view names[] = {"DataBase", "CDataBase", "SysDataBase"};
    const std::string name(names[kind]);
    const bool required = !data.databases[kind];  // the game can't start without it
    const FileErrorTexts texts = {required ? Text("The game will close because a database file could not be "
                                                  "read.\n\r\n\r%s\r\nPlease check that this file exists")
                                           : Text("Cannot find database file \n%s"),
                                  "The database file\n%s\nis corrupted, or its version may be too old."};
    auto definitions = LoadBasic<std::vector<TableDefinition>>(data, name + ".project", 'P', texts);
    if (!definitions) return definitions.GetError();
    auto contents = LoadBasic<std::vector<TableContents>>(data, name + ".dat", 'D', texts);
    if (!contents) return contents.GetError();
    definitions->resize(contents->size());
    Database database = {kind};
    for (size_t i = 0; i < contents->size(); ++i)
        database.tables.push_back(DataTable::Join(std::move((*definitions)[i]), std::move((*contents)[i])));
    return database;
}

platform::Result<> LoadDatabases(GameData& data, bool keepChangeable) {
    std::array<std::shared_ptr<const Database>, 3> loaded = data.databases;
    for (const auto kind : {Database::User, Database::Changeable, Database::System}) {
        if (kind == Database::Changeable && keepChangeable && loaded[kind]) continue;
        auto database = LoadDatabase(data, kind);
        if (!database) return database.GetError();
        if (kind == Database::System)
            for (const int table : {sys::Music, sys::AmbientSounds, sys::SoundEffects})
                if (database->Has(table))
                    database->Edit(table).Resize((*database)[table].Count() + sys::SpareSoundEntries);
        loaded[kind] = std::make_shared<const Database>(std::move(*database));
    }
    data.databases = std::move(loaded);
    return {};
}

bool SaveDatabase(std::string_view path, const Database& database) {
    std::vector<TableDefinition> definitions;
    std::vector<TableContents> contents;
    for (const auto& table : database.tables) {
        auto [definition, content] = table->Split();
        definitions.push_back(std::move(definition));
        contents.push_back(std::move(content));
    }
    return Valid(contents) && SaveRecord(std::string(path) + ".project", 'P', definitions) &&
           SaveRecord(std::string(path) + ".dat", 'D', contents);
}

static constexpr FileErrorTexts CommonEventTexts = {"Cannot find common event file \n%s",
                                                    "Exception : \"%s\" is broken."};

platform::Result<> LoadCommonEvents(GameData& data) {
    auto read = LoadBasic<CommonEventList>(data, "CommonEvent.dat", 'C', CommonEventTexts);
    if (!read) return read.GetError();
    data.commonEvents = *std::move(read);
    if (data.commonEvents.empty()) data.commonEvents.emplace_back();
    data.commonEventFiles.clear();
    data.commonEventNames.Invalidate();
    return {};
}

platform::Result<int> LoadCommonEventFile(GameData& data, std::string_view path) {
    const std::string key = library::FileKey(path);
    if (const auto known = data.commonEventFiles.find(key); known != data.commonEventFiles.end()) return known->second;
    if (std::ssize(data.commonEvents) > CommonEvent::MaxId)
        return platform::Error{Localize("A new event could not be created. You can not create any more events.")};
    auto event = Load<CommonEvent>(data, path, 'E', CommonEventTexts);
    if (!event) return event.GetError();
    event->start = {};  // the trigger belongs to the game it was written for; here it runs only when called
    data.commonEvents.push_back(*std::move(event));
    return data.commonEventFiles[key] = int(data.commonEvents.size()) - 1;
}

int FindCommonEvent(const GameData& data, std::string_view name) {
    const int count = int(data.commonEvents.size());
    const auto nameOf = [&](int id) -> std::string_view { return data.commonEvents[size_t(id)].name; };
    return name.empty() ? -1 : data.commonEventNames.Find(name, count, count, nameOf);
}

platform::Result<> LoadTileSets(GameData& data) {
    auto read = LoadBasic<TileSetList>(data, "TileSetData.dat", 'T',
                                       {.corrupt = "Failed to load the tile sets. The file may be corrupted"});
    if (read) data.tileSets = *std::move(read);
    if (data.tileSets.empty()) data.tileSets.push_back(std::make_shared<const TileSet>());
    if (!read) return read.GetError();
    return {};
}

std::shared_ptr<const TileSet> GetTileSet(const GameData& data, int number) {
    if (number >= 0 && size_t(number) < data.tileSets.size()) return data.tileSets[size_t(number)];
    ReportFile(Localize("File Read Error"), Localize("Failed to read the tile set data"));
    return std::make_shared<const TileSet>();
}

platform::Result<std::vector<MapTreeNode>> LoadMapTree(const GameData& data) {
    return LoadBasic<std::vector<MapTreeNode>>(data, "MapTree.dat", 'R',
                                               {.corrupt = "The file BasicData\\MapTree.dat is corrupted/Start",
                                                .record = "The file BasicData\\MapTree.dat is corrupted/End"});
}

}  // namespace varn
