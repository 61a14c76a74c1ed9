#include "game/state/settings.h"

#include <algorithm>
#include <utility>
#include <variant>

#include "game/data/error_report.h"
#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/messages/messages.h"
#include "library/core/text.h"
#include "library/files/streams.h"
#include "library/files/write_behind.h"
#include "platform/clock.h"

namespace varn {
namespace {

constexpr const char* FileName = "Game.ini";

// The lines of the file, in order.
struct Row {
    std::string_view key;
    std::variant<bool Settings::*, int Settings::*, std::string Settings::*, WindowMode Settings::*> setting;
    Text note = {};  // written after the value
};
constexpr Row Rows[] = {
    {"Start", &Settings::starting},
    {"SoftModeFlag", &Settings::softMode},
    {"WindowModeFlag", &Settings::windowMode},
    {"SEandBGM", &Settings::soundMask, "  # 0:No Sound 1:Only SE 2:Only BGM 3:SE+BGM ON"},
    {"FrameSkip", &Settings::frameSkip},
    {"Proxy", &Settings::proxy},
    {"ProxyPort", &Settings::proxyPort},
    {"ScreenShotFlag", &Settings::screenshots},
    {"F12_Reset", &Settings::f12Resets},
    {"Display_Number", &Settings::display},
    {"Old_DirectX_Use", &Settings::oldGpu},
    {"ClipBoard_Use", &Settings::clipboard},
    {"MainText_to_ClipBoard", &Settings::messagesToClipboard},
};

// These convert values to and from their form in the file.
void Read(std::string_view value, bool& to) { to = ReadNumber(value) > 0; }
void Read(std::string_view value, int& to) { to = ReadNumber(value.substr(0, 1)); }
void Read(std::string_view value, std::string& to) { to = value; }
void Read(std::string_view value, WindowMode& to) { to = ReadNumber(value) > 0 ? Framed : FullScreen; }
std::string Write(int value) { return std::to_string(value); }
std::string Write(const std::string& value) { return value; }
std::string Write(WindowMode mode) { return mode == Framed ? "1" : "0"; }

// Returns the first occurrence of the key that isn't inside a value, since scripts can set the proxy values.
size_t FindKey(std::string_view text, std::string_view key) {
    for (size_t at = text.find(key); at != text.npos; at = text.find(key, at + 1))
        if (const size_t before = text.find_last_of("=\n", at); before == text.npos || text[before] == '\n') return at;
    return text.npos;
}

}  // namespace

Settings ParseSettings(std::string_view file) {
    std::string text(file);
    std::erase(text, ' ');
    Settings settings;
    for (const Row& row : Rows) {
        const std::string key = std::string(row.key) + '=';
        const size_t at = FindKey(text, key);
        if (at == text.npos) continue;
        std::string_view value = std::string_view(text).substr(at + key.size());
        value = value.substr(0, value.find('\n'));
        if (value.ends_with('\r')) value.remove_suffix(1);
        std::visit([&](auto setting) { Read(value, settings.*setting); }, row.setting);
    }
    return settings;
}

std::string FormatSettings(const Settings& settings) {
    std::string text;
    for (const Row& row : Rows) {
        text += std::string(row.key) + '=';
        text += std::visit([&](auto setting) { return Write(settings.*setting); }, row.setting);
        text += Localize(row.note) + '\n';
    }
    return text;
}

Settings ReadSettings() {
    const auto bytes = library::LoadOptionalFile(GameFolder(), FileName);
    if (!bytes) return {};
    return ParseSettings({reinterpret_cast<const char*>(bytes->data()), bytes->size()});
}

bool SettingsFile::Write(const Settings& ini, bool waits) {
    constexpr int64_t second = 1'000'000'000;
    written = ini;
    next = platform::NowNanoseconds() + second;
    std::string text = FormatSettings(ini);
    for (size_t at = text.find('\n'); at != text.npos; at = text.find('\n', at + 2)) text.insert(at, "\r");
    const platform::Folder folder = GameFolder();
    const auto bytes = std::as_bytes(std::span(text));
    if (waits) library::AwaitWrites(folder.Path() + FileName);  // an older write must not finish after this one
    if (waits ? folder.Write(FileName, bytes) : library::WriteBehind(folder, FileName, bytes)) return true;
    if (std::exchange(reported, true)) return false;
    std::string error = DescribeFullDisk(text.size());
    if (error.empty())
        error = Localize(
            "The game folder is not writable.\r\nSettings and saved games will be lost when you quit.\r\nPlease "
            "copy the game to a folder of your own.\r\n\r\n %s",
            folder.Path());
    ReportFile(Localize("Write Error"), error);
    return false;
}

void SettingsFile::WriteChanges(const Settings& ini) {
    if (ini != written && platform::NowNanoseconds() >= next) Write(ini, false);
}

}  // namespace varn
