#include "app/game_ini.h"

#include <algorithm>
#include <utility>

#include "core/text.h"
#include "data/error_report.h"
#include "data/paths.h"
#include "data/text.h"
#include "files/streams.h"
#include "messages/messages.h"
#include "platform/clock.h"

namespace varn {
namespace {

// Every key with its place in the record, in the order of the file. A number takes so many characters; 0: all.
struct NumberKey {
    const char* name;
    int GameIni::*value;
    size_t characters;
};
constexpr NumberKey NumberKeys[] = {
    {"Start=", &GameIni::start, 0},
    {"SoftModeFlag=", &GameIni::softMode, 1},
    {"WindowModeFlag=", &GameIni::windowMode, 2},
    {"SEandBGM=", &GameIni::soundMask, 1},
    {"FrameSkip=", &GameIni::frameSkip, 1},
    {"ScreenShotFlag=", &GameIni::screenShot, 1},
    {"F12_Reset=", &GameIni::f12Reset, 1},
    {"Display_Number=", &GameIni::display, 1},
    {"Old_DirectX_Use=", &GameIni::oldDirectX, 1},
    {"ClipBoard_Use=", &GameIni::clipboard, 1},
    {"MainText_to_ClipBoard=", &GameIni::messagesToClipboard, 1},
};

}  // namespace

GameIni ParseGameIni(std::string_view file) {
    std::string text(file);
    std::erase(text, ' ');
    const auto valueOf = [&](std::string_view key) -> std::string_view {  // null data when the key is absent
        const size_t at = text.find(key);
        if (at == text.npos) return {};
        const std::string_view rest = std::string_view(text).substr(at + key.size());
        const std::string_view line = rest.substr(0, rest.find('\n'));
        return line.substr(0, line.size() - line.ends_with('\r'));
    };
    GameIni ini;
    for (const NumberKey& key : NumberKeys)
        if (const auto value = valueOf(key.name); value.data())
            ini.*key.value = ReadNumber(value.substr(0, key.characters ? key.characters : value.npos));
    ini.proxy = valueOf("Proxy=");
    ini.proxyPort = valueOf("ProxyPort=");
    return ini;
}

std::string FormatGameIni(const GameIni& ini) {
    return Say(
        "Start=%d\nSoftModeFlag=%d\nWindowModeFlag=%d\nSEandBGM=%d  # 0:SE･BGMなし 1:SEのみ 2:BGMのみ "
        "3:SE+BGMあり\nFrameSkip=%d\nProxy=%s\nProxyPort=%s\nScreenShotFlag=%d\nF12_Reset=%d\nDisplay_Number=%d\nOld_"
        "DirectX_Use=%d\nClipBoard_Use=%d\nMainText_to_ClipBoard=%d\n",
        ini.start, ini.softMode, ini.windowMode, ini.soundMask, ini.frameSkip, ini.proxy, ini.proxyPort, ini.screenShot,
        ini.f12Reset, ini.display, ini.oldDirectX, ini.clipboard, ini.messagesToClipboard);
}

GameIni ReadGameIni() {
    const auto bytes = library::LoadWholeFile(GetExeFolderUtf8() + "Game.ini");
    if (!bytes) return {};
    return ParseGameIni({reinterpret_cast<const char*>(bytes->data()), bytes->size()});
}

bool GameIniFile::Write(const GameIni& ini) {
    constexpr int64_t second = 1'000'000'000;
    written = ini;
    next = platform::NowNanoseconds() + second;
    std::string text = FormatGameIni(ini);
    for (size_t at = text.find('\n'); at != text.npos; at = text.find('\n', at + 2)) text.insert(at, "\r");
    const platform::Folder folder = GameFolder();
    if (folder.Write("Game.ini", std::as_bytes(std::span(text)))) return true;
    if (!std::exchange(told, true))
        ReportFile(Say("書き込みエラー"), Say("ゲームのフォルダに書き込めません。\r\n設定とセーブデータは、終了すると失"
                                              "われます。\r\nゲームをご自分のフォルダにコピーしてください。"
                                              "\r\n\r\n %s",
                                              folder.Path()));
    return false;
}

void GameIniFile::Follow(const GameIni& ini) {
    if (ini != written && platform::NowNanoseconds() >= next) Write(ini);
}

}  // namespace varn
