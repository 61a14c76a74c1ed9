#include "state/settings.h"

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
    int Settings::*value;
    size_t characters;
};
constexpr NumberKey NumberKeys[] = {
    {"Start=", &Settings::start, 0},
    {"SoftModeFlag=", &Settings::softMode, 1},
    {"WindowModeFlag=", &Settings::windowMode, 2},
    {"SEandBGM=", &Settings::soundMask, 1},
    {"FrameSkip=", &Settings::frameSkip, 1},
    {"ScreenShotFlag=", &Settings::screenShot, 1},
    {"F12_Reset=", &Settings::f12Reset, 1},
    {"Display_Number=", &Settings::display, 1},
    {"Old_DirectX_Use=", &Settings::oldDirectX, 1},
    {"ClipBoard_Use=", &Settings::clipboard, 1},
    {"MainText_to_ClipBoard=", &Settings::messagesToClipboard, 1},
};

}  // namespace

Settings ParseSettings(std::string_view file) {
    std::string text(file);
    std::erase(text, ' ');
    const auto valueOf = [&](std::string_view key) -> std::string_view {  // null data when the key is absent
        const size_t at = text.find(key);
        if (at == text.npos) return {};
        const std::string_view rest = std::string_view(text).substr(at + key.size());
        const std::string_view line = rest.substr(0, rest.find('\n'));
        return line.substr(0, line.size() - line.ends_with('\r'));
    };
    Settings ini;
    for (const NumberKey& key : NumberKeys)
        if (const auto value = valueOf(key.name); value.data())
            ini.*key.value = ReadNumber(value.substr(0, key.characters ? key.characters : value.npos));
    ini.proxy = valueOf("Proxy=");
    ini.proxyPort = valueOf("ProxyPort=");
    return ini;
}

std::string FormatSettings(const Settings& ini) {
    return Say(
        "Start=%d\nSoftModeFlag=%d\nWindowModeFlag=%d\nSEandBGM=%d  # 0:SE･BGMなし 1:SEのみ 2:BGMのみ "
        "3:SE+BGMあり\nFrameSkip=%d\nProxy=%s\nProxyPort=%s\nScreenShotFlag=%d\nF12_Reset=%d\nDisplay_Number=%d\nOld_"
        "DirectX_Use=%d\nClipBoard_Use=%d\nMainText_to_ClipBoard=%d\n",
        ini.start, ini.softMode, ini.windowMode, ini.soundMask, ini.frameSkip, ini.proxy, ini.proxyPort, ini.screenShot,
        ini.f12Reset, ini.display, ini.oldDirectX, ini.clipboard, ini.messagesToClipboard);
}

Settings ReadSettings() {
    const auto bytes = library::LoadWholeFile(GetExeFolderUtf8() + "Game.ini");
    if (!bytes) return {};
    return ParseSettings({reinterpret_cast<const char*>(bytes->data()), bytes->size()});
}

bool SettingsFile::Write(const Settings& ini) {
    constexpr int64_t second = 1'000'000'000;
    written = ini;
    next = platform::NowNanoseconds() + second;
    std::string text = FormatSettings(ini);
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

void SettingsFile::Follow(const Settings& ini) {
    if (ini != written && platform::NowNanoseconds() >= next) Write(ini);
}

}  // namespace varn
