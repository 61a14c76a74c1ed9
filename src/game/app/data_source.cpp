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

constexpr Text MadeForNewer = "このプログラムの新しいバージョン用に作られたファイルです。\r\n\r\n %s";

struct Archive {
    enum State { Missing, NoArchive, TooOld, Unknown, Readable } state = Missing;
    int kind = 0;  // of a readable one; those of one game must agree
};

Archive Probe(const std::string& path) {
    constexpr int knownKinds[] = {library::ArchiveHead::Plain, library::ArchiveHead::UnderKey};
    const auto file = platform::File::Open(path);
    if (!file) return {};
    const auto head = library::ReadArchiveHead(*file);
    if (!head) return {Archive::NoArchive};
    if (head->version != library::ArchiveHead::CurrentVersion) return {Archive::TooOld};
    return {std::ranges::count(knownKinds, head->kind) ? Archive::Readable : Archive::Unknown, head->kind};
}

// Of an archive whose head is sound.
std::string FindFaultIn(const std::string& path, const ArchiveKey& key) {
    switch (library::PackArchive::FindFault(path, key.text)) {
        case library::ArchiveFault::None: return {};
        case library::ArchiveFault::NoKey:
            return Say(
                "このゲームのデータを開くには鍵ファイルが必要です。見つからないか、空です。\r\n\r\n %s\r\n\r\n %s",
                path, key.file);
        case library::ArchiveFault::WrongKey:
            return Say("鍵ファイルがゲームのデータに合いません。\r\n\r\n %s\r\n\r\n %s", path, key.file);
        case library::ArchiveFault::NoMemory:
            return Say("以下のゲームデータの読み込みに失敗しました。起動を中止します。\r\n\r\n %s", path);
        default:
            return Say("以下のゲームデータは破損しているか、改変されています。起動を中止します。\r\n\r\n %s", path);
    }
}

std::string FindFaultInside(const std::string& folder, const ArchiveKey& key) {
    std::string first;
    int kind = 0;
    for (const auto& entry : platform::ListFiles(folder, ArchiveExtension)) {
        const std::string path = folder + entry.name;
        const Archive archive = Probe(path);
        if (archive.state == Archive::Unknown) return Say(MadeForNewer, path);
        if (archive.state == Archive::TooOld)
            return Say(
                "以下の暗号化データは、古すぎるフォーマットのため\r\n読み込むことができませんでした。\r\n起動を中断し"
                "ます。\r\n\r\n %s",
                path);
        if (archive.state != Archive::Readable) continue;
        if (!first.empty() && archive.kind != kind)
            return Say(
                "以下の2つの暗号化データの種類が異なります。\r\n暗号化のバージョンが統一されていなければデータを読み込"
                "むことはできません。\r\n起動を中断します。\r\n\r\n %s\r\n\r\n %s",
                first, path);
        if (std::string fault = FindFaultIn(path, key); !fault.empty()) return fault;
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
            library::LogFormat("%s", text.Why().text);
    }
    return key;
}

std::string FindDataFault(const std::string& folder, const ArchiveKey& key) {
    const std::string path = folder.substr(0, folder.size() - 1) + std::string(ArchiveExtension);
    switch (Probe(path).state) {
        case Archive::Readable: return FindFaultIn(path, key);
        case Archive::Unknown: return Say(MadeForNewer, path);
        case Archive::Missing:
            if (platform::FolderExists(folder)) return FindFaultInside(folder, key);
            return Say("以下のゲームデータのフォルダが見つかりませんでした、起動を中止します。\r\n\r\n %s", folder);
        default:
            return Say(
                "以下のゲームデータが古すぎるバージョンで読み込めないか、\r\nゲームデータと認識できませんでした。起動"
                "を中止します。\r\n\r\n %s",
                path);
    }
}

bool ReadBasicInfo(GameData& data) {
    const std::string inData = data.folder + "BasicData/Game.dat", beside = GamePath() + "Game.dat";
    for (const std::string& path : {inData, beside}) {
        if (library::GetFileSizeByPath(path) >= 0) return ReadOrReport(LoadBasicInfo(data, path), "エラー");
        // A game that has had settings is another one without them, and would take its own saves for somebody else's.
        for (const std::string& damaged : {path, path + ".broken"})
            if (platform::FileExists(damaged)) {
                ReportFile(
                    Say("ファイル読み込みエラー"),
                    Say("ファイル %s が改竄されたか、破損している可能性があります。\nロードを中止します。", damaged));
                return false;
            }
    }
    ReportFile(Say("エラー"), Say("ゲームの基本情報「Game.dat」が見つかりません。標準の設定で始めます。\r\n\r\n"
                                  "探した場所:\r\n %s\r\n %s",
                                  inData, beside));
    data.basic = {};
    data.rules = DataRules(data.basic);
    return true;
}

bool ReadDataFiles(GameData& data) {
    const int64_t begun = library::GetMillisecondTime();
    if (!ReadOrReport(LoadDatabases(data)) || !ReadOrReport(LoadCommonEvents(data), "読み込み失敗")) return false;
    ReadOrReport(LoadTileSets(data));
    library::LogFormat("Databases, %d common events and %d tilesets read in %d ms", data.commonEvents.size(),
                       data.tileSets.size(), library::GetMillisecondTime() - begun);
    return true;
}

void LoadArchivesAhead(const std::string& folder) {
    constexpr int64_t MiB = 1 << 20, largest = 128 * MiB, most = 3000 * MiB;
    int64_t left = std::min(platform::FreeMemory() * 6 / 10, most);
    const auto load = [&](const std::string& path, int64_t size) {
        if (size >= std::min(left, largest)) return;
        left -= size;
        library::LoadArchiveAhead(path);
    };
    const std::string whole = folder.substr(0, folder.size() - 1) + std::string(ArchiveExtension);
    if (const auto entry = platform::FindEntry(whole)) return load(whole, entry->size);
    for (const auto& entry : platform::ListFiles(folder, ArchiveExtension)) load(folder + entry.name, entry.size);
}

}  // namespace varn
