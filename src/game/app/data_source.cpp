#include "app/data_source.h"

#include <algorithm>

#include "data/error_report.h"
#include "data/game_data.h"
#include "data/paths.h"
#include "files/archive.h"
#include "files/streams.h"
#include "platform/files.h"
#include "platform/system.h"
#include "state/report.h"

namespace varn {
namespace {

constexpr Text MadeForNewer = "このプログラムの新しいバージョン用に作られたファイルです。\r\n\r\n %s";

struct Archive {
    enum State { Missing, NoArchive, TooOld, Unknown, Readable } state = Missing;
    int kind = 0;  // of a readable one; those of one game must agree
};

Archive Probe(const std::string& path) {
    constexpr int knownKinds[] = {0, 300};
    const auto file = platform::File::Open(path);
    if (!file) return {};
    const auto head = library::ReadArchiveHead(*file);
    if (!head) return {Archive::NoArchive};
    if (head->version != library::ArchiveHead::CurrentVersion) return {Archive::TooOld};
    return {std::ranges::count(knownKinds, head->kind) ? Archive::Readable : Archive::Unknown, head->kind};
}

std::string FindFaultInside(const std::string& folder) {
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
        first = path;
        kind = archive.kind;
    }
    return {};
}

}  // namespace

std::string FindDataFault(const std::string& folder) {
    const std::string path = folder.substr(0, folder.size() - 1) + std::string(ArchiveExtension);
    switch (Probe(path).state) {
        case Archive::Readable: return {};
        case Archive::Unknown: return Say(MadeForNewer, path);
        case Archive::Missing:
            if (platform::FolderExists(folder)) return FindFaultInside(folder);
            return Say("以下のゲームデータのフォルダが見つかりませんでした、起動を中止します。\r\n\r\n %s", folder);
        default:
            return Say(
                "以下のゲームデータが古すぎるバージョンで読み込めないか、\r\nゲームデータと認識できませんでした。起動"
                "を中止します。\r\n\r\n %s",
                path);
    }
}

bool ReadBasicInfo(GameData& data) {
    const std::string inData = data.folder + "BasicData/Game.dat", beside = GetExeFolderUtf8() + "Game.dat";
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
    if (!ReadOrReport(LoadDatabases(data)) || !ReadOrReport(LoadCommonEvents(data), "読み込み失敗")) return false;
    ReadOrReport(LoadTileSets(data));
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
