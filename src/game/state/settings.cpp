#include "game/state/settings.h"

#include <algorithm>
#include <utility>

#include "game/data/error_report.h"
#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/messages/messages.h"
#include "library/core/text.h"
#include "library/files/streams.h"
#include "platform/clock.h"

namespace varn {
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
    const auto flag = [&](std::string_view key, bool& to) {
        if (const auto value = valueOf(key); value.data()) to = ReadNumber(value) > 0;
    };
    const auto digit = [&](std::string_view key, int& to) {
        if (const auto value = valueOf(key); value.data()) to = ReadNumber(value.substr(0, 1));
    };
    Settings ini;
    bool windowed = true;
    flag("Start=", ini.starting);
    flag("SoftModeFlag=", ini.softMode);
    flag("WindowModeFlag=", windowed);
    digit("SEandBGM=", ini.soundMask);
    digit("FrameSkip=", ini.frameSkip);
    flag("ScreenShotFlag=", ini.screenshots);
    flag("F12_Reset=", ini.f12Resets);
    digit("Display_Number=", ini.display);
    flag("Old_DirectX_Use=", ini.oldCards);
    flag("ClipBoard_Use=", ini.clipboard);
    flag("MainText_to_ClipBoard=", ini.messagesToClipboard);
    ini.windowMode = windowed ? Framed : FullScreen;
    ini.proxy = valueOf("Proxy=");
    ini.proxyPort = valueOf("ProxyPort=");
    return ini;
}

std::string FormatSettings(const Settings& ini) {
    return Say(
        "Start=%d\nSoftModeFlag=%d\nWindowModeFlag=%d\nSEandBGM=%d  # 0:No Sound 1:Only SE 2:Only BGM 3:SE+BGM "
        "ON\nFrameSkip=%d\nProxy=%s\nProxyPort=%s\nScreenShotFlag=%d\nF12_Reset=%d\nDisplay_Number=%d\nOld_DirectX_Use="
        "%d\nClipBoard_Use=%d\nMainText_to_ClipBoard=%d\n",
        ini.starting, ini.softMode, ini.windowMode == Framed, ini.soundMask, ini.frameSkip, ini.proxy, ini.proxyPort,
        ini.screenshots, ini.f12Resets, ini.display, ini.oldCards, ini.clipboard, ini.messagesToClipboard);
}

Settings ReadSettings() {
    const auto bytes = library::LoadFileIfAny(GamePath() + "Game.ini");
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
    if (std::exchange(told, true)) return false;
    std::string why = DescribeFullDisk(text.size());
    if (why.empty())
        why =
            Say("The game's folder can't be written.\r\nSettings and saved games are lost when the game "
                "ends.\r\nPlease copy the game into a folder of your own.\r\n\r\n %s",
                folder.Path());
    ReportFile(Say("Write Error"), why);
    return false;
}

void SettingsFile::Follow(const Settings& ini) {
    if (ini != written && platform::NowNanoseconds() >= next) Write(ini);
}

}  // namespace varn
