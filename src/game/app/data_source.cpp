#include "game/app/data_source.h"

#include <algorithm>

#include "game/data/error_report.h"
#include "game/data/game_data.h"
#include "game/data/paths.h"
#include "game/state/report.h"
#include "library/core/clock.h"
#include "library/core/log.h"
#include "library/files/archive.h"
#include "library/files/streams.h"
#include "platform/files.h"
#include "platform/system.h"

namespace varn {
namespace {

constexpr Text MadeForNewer = "This file was made for a newer version of this program.\r\n\r\n %s";

struct Archive {
    enum State { Missing, NoArchive, TooOld, Unknown, Readable } state = Missing;
    int kind = 0;  // set if the archive is readable; must be the same for all of a game's archives
};

Archive Probe(const std::string& path) {
    constexpr int knownKinds[] = {library::ArchiveHeader::Plain, library::ArchiveHeader::Encrypted};
    const auto file = platform::File::Open(path);
    if (!file) return {};
    const auto head = library::ReadArchiveHeader(*file);
    if (!head) return {Archive::NoArchive};
    if (head->version != library::ArchiveHeader::CurrentVersion) return {Archive::TooOld};
    return {std::ranges::count(knownKinds, head->kind) ? Archive::Readable : Archive::Unknown, head->kind};
}

// Returns the error message for an archive whose header is valid, or "" if it can be used.
std::string FindErrorIn(const std::string& path, const ArchiveKey& key) {
    switch (library::PackArchive::FindError(path, key.text)) {
        case library::ArchiveError::None: return {};
        case library::ArchiveError::NoKey:
            return Localize("The game data is encrypted, and the key file is missing or empty.\r\n\r\n %s\r\n\r\n %s",
                            path, key.file);
        case library::ArchiveError::WrongKey:
            return Localize("The key file does not match the game data.\r\n\r\n %s\r\n\r\n %s", path, key.file);
        case library::ArchiveError::NoMemory:
            return Localize("The game cannot start because its data could not be read.\r\n\r\n %s", path);
        default:
            return Localize("The game cannot start because its data is corrupt or has been modified.\r\n\r\n %s", path);
    }
}

std::string FindErrorInside(const std::string& folder, const ArchiveKey& key) {
    std::string first;
    int kind = 0;
    for (const auto& entry : platform::ListFiles(folder, ArchiveExtension)) {
        const std::string path = folder + entry.name;
        const Archive archive = Probe(path);
        if (archive.state == Archive::Unknown) return Localize(MadeForNewer, path);
        if (archive.state == Archive::TooOld)
            return Localize(
                "The game cannot start because the format\r\nof this encrypted data is too old to read.\r\n\r\n %s",
                path);
        if (archive.state != Archive::Readable) continue;
        if (!first.empty() && archive.kind != kind)
            return Localize(
                "The game cannot start because these two data files are encrypted differently.\r\nAll data files must "
                "use the same version of encryption.\r\n\r\n %s\r\n\r\n %s",
                first, path);
        if (std::string error = FindErrorIn(path, key); !error.empty()) return error;
        first = path;
        kind = archive.kind;
    }
    return {};
}

}  // namespace

ArchiveKey ReadArchiveKey(const std::string& folder, const std::string& keyFile) {
    ArchiveKey key = {folder.substr(0, folder.size() - 1) + ".key", {}};
    if (!keyFile.empty()) key.file = keyFile.starts_with('/') ? keyFile : GamePath() + keyFile;
    if (platform::FileExists(key.file)) {
        auto text = library::ReadKeyFile(key.file);
        if (text)
            key.text = *std::move(text);
        else
            library::LogFormat("%s", text.GetError().text);
    }
    return key;
}

std::string FindDataError(const std::string& folder, const ArchiveKey& key) {
    const std::string path = folder.substr(0, folder.size() - 1) + std::string(ArchiveExtension);
    if (!AllowDataFolder(folder, platform::FileExists(path)))
        return Localize(
            "The game cannot start because this symbolic link points to files that are not part of it.\r\n\r\n %s",
            folder);
    switch (Probe(path).state) {
        case Archive::Readable: return FindErrorIn(path, key);
        case Archive::Unknown: return Localize(MadeForNewer, path);
        case Archive::Missing:
            if (platform::FolderExists(folder)) return FindErrorInside(folder, key);
            return Localize("The game cannot start because its data folder was not found.\r\n\r\n %s", folder);
        default:
            return Localize(
                "The game cannot start because this file is too old to read\r\nor does not contain game data.\r\n\r\n "
                "%s",
                path);
    }
}

void UseArchives(const std::string& folder, const ArchiveKey& key) {
    const auto dataArchive = platform::File::Open(folder.substr(0, folder.size() - 1) + std::string(ArchiveExtension));
    const auto isAllowed = [folder, dataArchive](const std::string& path) {
        const auto file = platform::File::Open(path);
        return (dataArchive && file && file->IsSameAs(*dataArchive)) || IsInsideGameFolder(folder, path);
    };
    library::SetArchiveSettings({.on = true,
                                 .extension = std::string(ArchiveExtension.substr(1)),
                                 .keyText = key.text,
                                 .isAllowed = isAllowed});
}

bool ReadBasicInfo(GameData& data) {
    const std::string inData = data.folder + "BasicData/Game.dat", inGameFolder = GamePath() + "Game.dat";
    for (const std::string& path : {inData, inGameFolder}) {
        if (IsInsideGameFolder(data.folder, path) && library::GetFileSize(path) >= 0)
            return ReadOrReport(LoadBasicInfo(data, path), "Error");
        // If the file was there, don't fall back to defaults: the game would reject its own saves as another game's.
        for (const std::string& corrupt : {path, path + ".broken"})
            if (platform::FileExists(corrupt)) {
                ReportFile(Localize("File Read Error"),
                           Localize("The file %s may have been altered or damaged.\nIt was not loaded.", corrupt));
                return false;
            }
    }
    ReportFile(Localize("Error"),
               Localize("The game's settings file, \"Game.dat\", was not found. The default settings will be "
                        "used.\r\n\r\nLocations searched:\r\n %s\r\n %s",
                        inData, inGameFolder));
    data.basic = {};
    data.rules = DataRules(data.basic);
    return true;
}

bool ReadDataFiles(GameData& data) {
    const int64_t startMs = library::GetMillisecondTime();
    if (!ReadOrReport(LoadDatabases(data)) || !ReadOrReport(LoadCommonEvents(data), "Read Failed")) return false;
    ReadOrReport(LoadTileSets(data));
    library::LogFormat("Databases, %d common events and %d tilesets read in %d ms", data.commonEvents.size(),
                       data.tileSets.size(), library::GetMillisecondTime() - startMs);
    return true;
}

void PreloadArchives(const std::string& folder) {
    constexpr int64_t MiB = 1 << 20, maxArchive = 128 * MiB, maxTotal = 3000 * MiB;
    int64_t budget = std::min(platform::FreeMemory() * 6 / 10, maxTotal);
    const auto load = [&](const std::string& path, int64_t size) {
        if (size >= std::min(budget, maxArchive)) return;
        budget -= size;
        library::PreloadArchive(path);
    };
    const std::string dataArchive = folder.substr(0, folder.size() - 1) + std::string(ArchiveExtension);
    if (const auto entry = platform::FindEntry(dataArchive)) return load(dataArchive, entry->size);
    for (const auto& entry : platform::ListFiles(folder, ArchiveExtension)) load(folder + entry.name, entry.size);
}

}  // namespace varn
