#include "game/play/saves.h"

#include <array>
#include <ctime>
#include <numeric>
#include <optional>
#include <random>
#include <span>

#include "game/data/error_report.h"
#include "game/data/files.h"
#include "game/data/mix.h"
#include "game/data/paths.h"
#include "game/play/begin.h"
#include "game/play/map/map_change.h"
#include "game/play/map/people.h"
#include "game/play/scripts/system_variables.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/files/streams.h"
#include "library/files/write_behind.h"
#include "platform/files.h"

namespace varn {
namespace {

constexpr uint8_t Marker = 25;
constexpr size_t HeaderSize = 20, ChecksumOffset = 2, Utf8FlagOffset = 6, SeedOffsets[] = {0, 3, 9};
constexpr size_t TrailingBytesLimit = 200;  // a valid file has fewer trailing bytes than this after the body

constexpr Text CannotWrite = "Error: The save data could not be written. Please check the file's permissions.";

using Bytes = std::span<std::byte>;

std::string FileName(int slot, std::string_view name) {
    return slot ? library::FormatText("%s%.2i.sav", name, slot) : std::string(name);
}
std::string PathOf(std::string_view file) { return GamePath() + std::string(file); }

uint8_t Checksum(Bytes bytes) {
    return std::accumulate(bytes.begin(), bytes.end(), uint8_t(0),
                           [](uint8_t sum, std::byte byte) { return uint8_t(sum + uint8_t(byte)); });
}

std::vector<uint8_t> Pack(const Game& game, const SavedGame& saved) {
    SaveWriter a;
    a.bytes.resize(HeaderSize);
    a(Marker);
    a.Text16(game.data.basic.strings[BasicInfo::Title]);
    a(int16_t(FormatVersion));
    WriteMap(a, saved);
    a(saved.system, saved.variables, saved.people->hero, *saved.pictures);
    WriteChangeable(a, saved.changeable);
    a(uint8_t(0), Marker);  // no replay

    std::random_device random;
    std::array<uint8_t, 3> seeds;
    for (size_t i = 0; i < seeds.size(); ++i) a.bytes[SeedOffsets[i]] = seeds[i] = uint8_t(1 + random() % 255);
    const Bytes body = std::as_writable_bytes(std::span(a.bytes)).subspan(HeaderSize);
    a.bytes[ChecksumOffset] = Checksum(body);
    a.bytes[Utf8FlagOffset] = 'U';
    ScrambleFileBuffer(body, seeds);
    return std::move(a.bytes);
}

// `saved` is set only if the file is valid.
struct SaveReadResult {
    enum Error { None, Missing, Unreadable, Corrupt, Changed, Foreign, Newer } error = None;
    std::string title;
    std::shared_ptr<SavedGame> saved;

    bool IsPermanent() const { return error >= Corrupt; }  // retrying won't make the file loadable
};
SaveReadResult Unpack(Game& game, std::span<std::byte> file) {
    if (file.size() < HeaderSize) return {SaveReadResult::Corrupt};
    const auto header = [&](size_t at) { return uint8_t(file[at]); };
    const std::array<uint8_t, 3> seeds = {header(SeedOffsets[0]), header(SeedOffsets[1]), header(SeedOffsets[2])};
    const Bytes body = file.subspan(HeaderSize);
    ScrambleFileBuffer(body, seeds);
    const auto checksumMatches = [&](Bytes bytes) {
        return seeds == std::array<uint8_t, 3>() || Checksum(bytes) == header(ChecksumOffset);
    };
    const bool unchanged = checksumMatches(body);  // if false, the file either has trailing bytes or can't be trusted

    SaveReader a({reinterpret_cast<const uint8_t*>(body.data()), body.size()});
    const bool isUtf8 = header(Utf8FlagOffset) == 'U';
    a.decode = FindTextDecoder(FormatVersion, isUtf8);
    a.characterSet = game.data.basic.settings[BasicInfo::CharacterSet];
    SaveReadResult read;
    const auto reject = [&](SaveReadResult::Error error) {
        read.error = unchanged ? error : SaveReadResult::Changed;
        return read;
    };
    uint8_t first = 0, last = 0;
    int16_t version = 0;
    a(first);
    a.Text16(read.title);
    a(version);
    if (!a.Ok() || first != Marker) return reject(SaveReadResult::Corrupt);
    if (read.title != game.data.basic.strings[BasicInfo::Title]) return reject(SaveReadResult::Foreign);
    if (version > FormatVersion) return reject(SaveReadResult::Newer);
    a.version = version;
    a.decode = FindTextDecoder(version, isUtf8);

    auto saved = std::make_shared<SavedGame>(NewGameState(game));
    ReadMap(a, *saved);
    a(saved->system, saved->variables, saved->people->hero, *saved->pictures);
    const bool databaseIsValid = ReadChangeable(a, saved->changeable);
    a(saved->replay, last);
    if (!databaseIsValid || !a.Ok() || last != Marker || a.Remaining() >= TrailingBytesLimit)
        return reject(SaveReadResult::Corrupt);
    if (!unchanged && !checksumMatches(body.first(body.size() - a.Remaining()))) return reject(SaveReadResult::Changed);
    saved->variables.Fit(game.data, game.now.system);  // the file stores only the variables that were in use
    saved->system.isSavedGame = true;
    ClampSystemVariables(game, *saved);
    read.saved = std::move(saved);
    return read;
}

std::optional<std::vector<std::byte>> LoadBytes(const std::string& path) {
    if (const auto unfinished = library::FindPendingWrite(path)) return *unfinished;
    return library::LoadOptionalFile(path);
}

SaveReadResult ReadSaveFile(Game& game, const std::string& file) {
    if (!IsSafeRelativePath(file)) return {SaveReadResult::Missing};  // the file or its folder may be a symbolic link
    const std::string path = PathOf(file);
    if (auto bytes = LoadBytes(path)) return Unpack(game, *bytes);
    return {platform::FileExists(path) ? SaveReadResult::Unreadable : SaveReadResult::Missing};
}

// Renames an unusable file to a name that is not in use. Returns the new name, or "" if renaming failed.
std::string SetAside(const std::string& file, std::string_view ending) {
    constexpr int tries = 100;
    const platform::Folder folder = GameFolder();
    library::AwaitWrites(PathOf(file));
    std::string name = file + std::string(ending);
    for (int i = 0; i < tries; ++i, name += 'x')
        if (folder.Rename(file, name)) return name;
    return {};
}

// Reports why a save can't be read, without renaming the file.
void ReportUnreadable(const SaveReadResult& read, const std::string& file) {
    const std::string path = PathOf(file);
    switch (read.error) {
        case SaveReadResult::None:
        case SaveReadResult::Missing: return;
        case SaveReadResult::Unreadable:
            return ShowErrorBox(Localize("[ERROR] The file [ %s ] could not be read correctly.", path));
        case SaveReadResult::Corrupt:
        case SaveReadResult::Changed:
            return ShowErrorBox(Localize("The file %s may have been altered or damaged.\nIt was not loaded.", path));
        case SaveReadResult::Foreign:
            return ShowErrorBox(Localize("[Save Error]"),
                                Localize("This save belongs to another game, [%s]", read.title), path);
        case SaveReadResult::Newer:
            return ShowErrorBox(Localize("[Save Error]"),
                                Localize("This save was made by a newer version of this program"), path);
    }
}

// Reports why a save that is to be loaded or overwritten can't be read. A file that is corrupt, or comes from another
// game or a newer version, is also renamed.
void ReportAndSetAside(const SaveReadResult& read, const std::string& file) {
    if (!read.IsPermanent()) return ReportUnreadable(read, file);
    const bool broken = read.error == SaveReadResult::Corrupt || read.error == SaveReadResult::Changed;
    const std::string name = SetAside(file, broken ? ".broken" : ".anotherGame"), path = PathOf(file);
    if (name.empty()) return ReportUnreadable(read, file);
    if (read.error == SaveReadResult::Corrupt)
        return ShowErrorBox(Localize("The save data is corrupted. It has been renamed to a .broken file"), path);
    if (read.error == SaveReadResult::Changed)
        return ShowErrorBox(Localize("The file %s may have been altered or damaged.\nIt has been renamed.", path));
    const std::string reason = read.error == SaveReadResult::Foreign
                                   ? Localize("Attempted to load save data from a different game [%s]", read.title)
                                   : Localize("This save was made by a newer version of this program");
    ShowErrorBox(Localize("[Save Error]"), reason, Localize("The file has been kept as [%s]", name));
}

// Returns whether a save may be written to this file, and reports the reason if not. A forbidden path fails every time,
// so repeated reports are suppressed. A DataFile error is always shown, because it can also mean that the old save was
// briefly unreadable.
bool MaySave(Game& game, const std::string& file) {
    const WriteError error = FindWriteError(file);
    if (error == WriteError::None) return true;
    if (error == WriteError::DataFile)
        ShowErrorBox(Localize(CannotWrite), PathOf(file));
    else if (game.run.start.testPlay)
        ReportLines(
            game, Localize("[Save] Error for Test Play only: The path is absolute or refers to a parent folder (..)."),
            Localize("Files cannot be written outside the game folder."));
    else
        ReportLines(game, Localize(CannotWrite), PathOf(file));
    return false;
}

// A script may change a save in every frame, so repeated reports of a failed change are suppressed.
void ReportWriteError(Game& game, const platform::Error& error, size_t size, bool isChange = false) {
    const std::string full = DescribeFullDisk(size);
    const std::string line1 = full.empty() ? Localize(CannotWrite) : full, line2 = full.empty() ? error.text : "";
    isChange ? ReportLines(game, line1, line2) : ShowErrorBox(line1, line2);
}

bool WriteSnapshot(Game& game, const std::string& file, const SavedGame& saved, bool isChange = false) {
    const std::vector<uint8_t> bytes = Pack(game, saved);
    const auto written = library::WriteBehind(GameFolder(), file, std::as_bytes(std::span(bytes)));
    if (written)
        InvalidateFiles(game, {file});
    else
        ReportWriteError(game, written.GetError(), bytes.size(), isChange);
    return bool(written);
}

}  // namespace

bool WriteSaveFile(Game& game, int slot, std::string_view name) {
    if (slot < 0) return false;
    if (game.state.replay.playing) return true;
    const std::string file = FileName(slot, name);
    if (!MaySave(game, file)) return false;
    UpdateSaves(game);  // write earlier changes first
    if (const SaveReadResult old = ReadSaveFile(game, file); old.IsPermanent()) ReportAndSetAside(old, file);
    game.state.map.tilesSaved = game.state.map.id != -1 && !game.state.system.saveWithoutTiles;
    if (!WriteSnapshot(game, file, game.state)) return false;
    game.now.failedSaves.erase(library::FileKey(PathOf(file)));
    game.state.system.saveSlot = slot;
    return true;
}

bool LoadSaveFile(Game& game, int slot, std::string_view name, LoadMode mode) {
    if (slot < 0) return false;
    // Pick up the author's latest changes, so that anything new is added to the changeable database.
    if (mode == LoadMode::Play && game.run.start.testPlay) ReadOrReport(LoadDatabases(game.data));
    UpdateSaves(game);
    const std::string file = FileName(slot, name);
    const SaveReadResult read = ReadSaveFile(game, file);
    const auto& saved = read.saved;
    if (!saved) {
        ReportAndSetAside(read, file);
        return false;
    }
    if (mode == LoadMode::Replay) {
        game.state.replay = saved->replay;
        game.state.replay.playing = true;
        game.now.outcome = Outcome::ReturnToTitle;
        return true;
    }
    if (saved->changeable.tables.empty()) {
        ShowErrorBox(Localize("The save data cannot be loaded because it contains no Variant DB."),
                     GetErrorLocationText());
        return false;
    }
    if (saved->map.id < 0) {  // the file was created by the WriteSave command
        ShowErrorBox(Localize("This save contains only variables, so the game cannot be resumed from it"));
        return false;
    }
    auto map = ReadMapFile(game, saved->map.id);
    if (!map) return false;
    RestoreRunningGame(game, std::move(*saved), std::move(*map));
    game.state.system.saveSlot = slot;
    return true;
}

SavedGame* FindSave(Game& game, int slot, std::string_view name) {
    if (slot < 0) return nullptr;
    const std::string file = FileName(slot, name);
    const auto [entry, isNew] = game.now.saves.try_emplace(library::FileKey(PathOf(file)));
    if (isNew) {
        const SaveReadResult read = ReadSaveFile(game, file);
        ReportUnreadable(read, file);
        entry->second = read.saved;
    }
    return entry->second.get();
}

void ChangeSave(Game& game, int slot, std::string_view name, const std::function<void(SavedGame&)>& change) {
    if (slot < 0) return;
    const std::string file = FileName(slot, name);
    if (!game.state.replay.playing && !MaySave(game, file)) return;
    const std::string key = library::FileKey(PathOf(file));
    std::shared_ptr<SavedGame> saved;
    if (auto cached = game.now.saves.extract(key)) saved = std::move(cached.mapped());
    if (!saved) {
        const SaveReadResult read = ReadSaveFile(game, file);
        if (read.error == SaveReadResult::Unreadable)
            return ReportUnreadable(read, file);  // it may be valid, so don't overwrite it
        if (!game.state.replay.playing) ReportAndSetAside(read, file);
        saved = read.saved;
    }
    if (!saved) {
        saved = std::make_shared<SavedGame>(NewGameState(game));
        saved->map.tilesSaved = false;  // there is no map
    }
    saved->system.isSavedGame = true;
    change(*saved);
    game.now.saves[key] = std::move(saved);
    if (game.state.replay.playing) return;
    game.now.changedSaves[key] = file;
    game.state.system.saveSlot = slot;
}

void UpdateSaves(Game& game, const std::string& except) {
    auto& pending = game.now.changedSaves;
    auto excepted = pending.extract(except);
    // A save that can't be written is evicted from the cache, so that the file on disk applies.
    for (const auto& [key, file] : std::exchange(pending, {})) {
        auto changed = game.now.saves.extract(key);
        if (!changed || !changed.mapped()) continue;  // the file has been replaced since
        if (WriteSnapshot(game, file, *changed.mapped(), true))
            game.now.saves.insert(std::move(changed));
        else
            game.now.failedSaves.insert(key);
    }
    if (excepted) pending.insert(std::move(excepted));
    for (const auto& failed : library::TakeFailedWrites()) {
        const std::string key = library::FileKey(failed.path);
        if (!pending.contains(key)) game.now.saves.erase(key);
        game.now.failedSaves.insert(key);
        ReportWriteError(game, failed.error, failed.size);
    }
}

bool FinishSaves(Game& game, const std::string& except) {
    UpdateSaves(game, except);
    library::AwaitWrites();
    UpdateSaves(game, except);
    return game.now.failedSaves.size() == game.now.failedSaves.count(except);
}

}  // namespace varn
