#include "data/game_data.h"

#include "core/text.h"
#include "data/error_report.h"
#include "data/files.h"
#include "messages/messages.h"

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
    const auto isSide = [](int cells) { return cells >= 1 && cells <= 2000; };
    if (!isSide(map.width) || !isSide(map.height)) return false;
    for (const auto& layer : map.layers)
        if (layer.size() != size_t(map.width) * size_t(map.height) ||
            std::ranges::any_of(layer, [](int cell) { return cell < 0; }))
            return false;
    int last = -1;
    for (const auto& event : map.events) {
        if (event->id <= last || event->id > MapEvent::MaxId) return false;
        last = event->id;
        for (const EventPage& page : event->pages)
            if (page.start.kind > StartCondition::EventTouch || !AreCommandsValid(page.commands)) return false;
    }
    return true;
}

static constexpr Text ReadErrorCaption = "ファイル読み込みエラー";

bool MapData::LoadFile(std::string_view path) {
    static constexpr Text caption = "マップ移動エラー";
    if (path.empty() || path.ends_with('/')) {  // the folder without a name
        ReportFile(Say(caption), Say("マップファイル名が設定されていないマップに移動しようとしました。"));
        return false;
    }
    auto read =
        LoadRecord<MapData>(path, 'M',
                            {caption, "マップファイル %s がありません",
                             "エラー：マップデータ %s が破損しているか、\r\nマップファイル形式ではありません。"});
    if (read) *this = std::move(*read);
    return read.has_value();
}

int MapData::FindEventIndex(int event) const {
    const auto found = std::ranges::lower_bound(events, event, {}, [](const auto& e) { return e->id; });
    return found != events.end() && (*found)->id == event ? int(found - events.begin()) : -1;
}

static std::optional<Database> LoadDatabase(const GameData& data, Database::Kind kind) {
    static constexpr std::string_view names[] = {"DataBase", "CDataBase", "SysDataBase"};
    const std::string path = data.folder + "BasicData/" + std::string(names[kind]);
    const bool first = !data.loaded[kind];  // the game can't start without it
    const FileTexts texts = {ReadErrorCaption,
                             first ? Text("データベースファイル読み込みに失敗、強制終了します。\n\r\n\r%"
                                          "s\r\nのファイルがあるか確認してください")
                                   : Text("データベースファイル\n%sが\nありませんでした"),
                             "データベースファイル\n%sが\n破損しているか、バージョンが古い可能性があります。"};
    auto defs = LoadRecord<std::vector<Shared<DBTypeDef>>>(path + ".project", 'P', texts);
    if (!defs) return {};
    auto types = LoadRecord<std::vector<Shared<DBType>>>(path + ".dat", 'D', texts);
    if (!types) return {};
    Database database = {kind, std::move(*types), std::move(*defs)};
    database.defs.resize(database.types.size());
    CompleteEntries(database);
    return database;
}

int ReadDatabases(GameData& data, bool keepChangeable) {
    std::array<std::shared_ptr<const Database>, 3> loaded = data.loaded;
    for (const auto kind : {Database::User, Database::Changeable, Database::System}) {
        if (kind == Database::Changeable && keepChangeable && loaded[kind]) continue;
        auto database = LoadDatabase(data, kind);
        if (!database) return -1;
        if (kind == Database::System)
            for (const int type : {sys::Music, sys::AmbientSounds, sys::SoundEffects})
                ResizeDBData(*database, type, GetDBDataCount(*database, type) + sys::SpareSoundEntries);
        loaded[kind] = std::make_shared<const Database>(std::move(*database));
    }
    data.loaded = std::move(loaded);
    return 0;
}

int LoadDatabases(GameData& data, bool keepChangeable) {
    if (ReadDatabases(data, keepChangeable) != 0) return -1;
    data.userDB = *data.loaded[Database::User];
    data.sysDB = *data.loaded[Database::System];
    return 0;
}

static constexpr FileTexts CommonEventTexts = {"読み込み失敗", "コモンイベントファイル\n%sが\nありませんでした",
                                               "コモンイベントファイル \"%s\"が破損しています。"};

int LoadCommonEvents(GameData& data) {
    auto read = LoadRecord<CommonEventList>(data.folder + "BasicData/CommonEvent.dat", 'C', CommonEventTexts);
    if (!read) return -1;
    data.commonEvents = std::move(*read);
    if (data.commonEvents.empty()) data.commonEvents.emplace_back();
    data.commonEventFiles.clear();
    data.commonEventNames.Forget();
    return 0;
}

int LoadCommonEventFile(GameData& data, std::string_view path) {
    const std::string name(path);
    if (const auto known = data.commonEventFiles.find(name); known != data.commonEventFiles.end()) return known->second;
    if (std::ssize(data.commonEvents) > CommonEvent::MaxId) {
        ReportFile(Say(CommonEventTexts.caption),
                   Say("新しいイベントが作成できませんでした。\r\nこれ以上のイベントは作成できません。"));
        return -1;
    }
    auto event = LoadRecord<CommonEvent>(path, 'E', CommonEventTexts);
    if (!event) return -1;
    data.commonEvents.push_back(std::move(*event));
    return data.commonEventFiles[name] = int(data.commonEvents.size()) - 1;
}

int FindCommonEvent(const GameData& data, std::string_view name) {
    const int count = int(data.commonEvents.size());
    const auto nameOf = [&](int id) -> std::string_view { return data.commonEvents[size_t(id)].name; };
    return name.empty() ? -1 : data.commonEventNames.Find(name, count, count, nameOf);
}

int LoadTileSets(GameData& data) {
    auto read = LoadRecord<TileSetList>(data.folder + "BasicData/TileSetData.dat", 'T',
                                        {ReadErrorCaption, "データファイル %s がありません",
                                         "タイルセットのロードに失敗しました、ファイル破損の可能性があります"});
    if (read) data.tileSets = std::move(*read);
    if (data.tileSets.empty()) data.tileSets.push_back(std::make_shared<const TileSet>());
    return read ? 0 : -1;
}

std::shared_ptr<const TileSet> GetTileSet(const GameData& data, int number) {
    if (number >= 0 && size_t(number) < data.tileSets.size()) return data.tileSets[size_t(number)];
    ReportFile(Say(ReadErrorCaption), Say("タイルセットデータの読み込みに失敗しました"));
    return std::make_shared<const TileSet>();
}

std::optional<std::vector<MapPlace>> LoadMapTree(const GameData& data) {
    static constexpr FileTexts texts = {.caption = "エラー",
                                        .damaged = "BasicData\\MapTree.datのファイルが破損しています/Start",
                                        .record = "BasicData\\MapTree.datのファイルが破損しています/End"};
    return LoadRecord<std::vector<MapPlace>>(data.folder + "BasicData/MapTree.dat", 'R', texts);
}

}  // namespace varn
