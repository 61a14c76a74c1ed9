#include "game/play/commands/files.h"

#include <algorithm>
#include <ctime>
#include <optional>
#include <span>

#include "game/data/error_report.h"
#include "game/data/limits.h"
#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/play/commands/values.h"
#include "game/play/game_files.h"
#include "game/play/scripts/command_run.h"
#include "game/play/scripts/script_text.h"
#include "game/presentation/screen_effects.h"
#include "game/state/game.h"
#include "library/files/streams.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/image/readers.h"
#include "platform/clock.h"

namespace varn {
namespace {

enum Encoding { Utf8, GameCharacterSet, Base64 };  // how a string represents a file's contents

int CharacterSet(const Game& game) { return game.data.basic.settings[BasicInfo::CharacterSet]; }

std::span<const std::byte> AsBytes(std::string_view text) { return std::as_bytes(std::span(text)); }

std::optional<std::string> ReadFileAs(Game& game, const std::string& name, int encoding) {
    if (encoding == Base64) {
        const auto bytes = ReadFileBytes(name);
        return ReadOrReport(game, bytes) ? std::optional(ToBase64(*bytes)) : std::nullopt;
    }
    const auto text = ReadTextFile(name);
    if (!ReadOrReport(game, text)) return {};
    return encoding == GameCharacterSet ? LocaleTextToUtf8(*text, CharacterSet(game)) : *text;
}

// Returns the bytes to write to the file, or nothing if the text should be Base64 but isn't valid.
std::optional<std::string> EncodeForFile(const Game& game, const std::string& text, int encoding) {
    if (encoding == Base64) return FromBase64(text);
    const std::string lines = ReplaceAll(ReplaceAll(text, "\r\n", "\n"), "\n", "\r\n");
    return encoding == GameCharacterSet ? Utf8ToLocaleText(lines, CharacterSet(game)) : lines;
}

bool IsInDataFolder(const Game& game, std::string_view name) {
    std::string_view folder = game.run.start.dataFolder;
    folder.remove_suffix(folder.ends_with('/'));
    return MatchesPattern(ReplaceAll(name, "\\", "/"), std::string(folder.substr(folder.rfind('/') + 1)) + "/*");
}

}  // namespace

bool MatchesPattern(std::string_view name, std::string_view pattern) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; };
    size_t n = 0, p = 0, star = pattern.npos, from = 0;
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            from = n;
        } else if (p < pattern.size() && lower(pattern[p]) == lower(name[n])) {
            ++p, ++n;
        } else if (star != pattern.npos) {
            p = star + 1;
            n = ++from;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', p) == pattern.npos;
}

bool MayUseFile(Game& game, std::string_view name, bool write) {
    if (name.empty()) {
        if (game.run.start.testPlay)
            Report(game, "[String] Error for Test Play only: The file name is empty. No file was written.");
        return false;
    }
    switch (const WriteError error = FindWriteError(name); error) {
        case WriteError::None: return true;
        case WriteError::Outside: {
            constexpr Text reason = "Error: No file output/reading outside the game folder. ([./] also cannot be used)";
            if (game.run.start.testPlay)
                ReportLines(
                    game,
                    Localize(
                        "[String] Error for Test Play only: The path is absolute or refers to a parent folder (..)."),
                    Localize(reason));
            else
                Report(game, reason);
            return false;
        }
        default:
            if (!write) return true;
            Report(game, error == WriteError::DataFile
                             ? Text("[String] Cannot write .dat or .project files to a folder named Basicdata.")
                             : Text("[String] Cannot write a file with an unsafe extension."));
            return false;
    }
}

std::string GameFile(std::string_view name) { return GamePath() + std::string(name); }

bool CheckUtf8(Game& game, std::string_view text) {
    if (IsUtf8(text)) return true;
    Report(game,
           "[String manipulation] Processing failed. The character encoding used to read the file may be different "
           "(Internal processing is UTF-8).");
    return false;
}

platform::Result<void> SaveScreen(Game& game, const library::Rect& area, std::string_view name) {
    constexpr int compression = 6;
    EnsureScreenDrawn(game);
    const auto image = library::ReadTexture(library::GetDrawSettings().screen, area);
    if (!image) return image.GetError();
    const std::vector<uint8_t> file = library::EncodePNG(*image, compression);
    if (file.empty()) return platform::Error{"The image can't be encoded as PNG"};
    return WriteGameFile(game, name, std::as_bytes(std::span(file)));
}

static void ReadFile(CommandRun& run) {
    const auto [to, encoding, ok] = run.Ints<3>();
    const std::string file = run.Text(0);
    AwaitGameFile(run.game, file);
    auto text = MayUseFile(run.game, file, false) ? ReadFileAs(run.game, file, encoding) : std::nullopt;
    const bool readable = text && CheckUtf8(run.game, *text);
    if (readable) TruncateText(*text);
    if (readable && to) StoreText(run.game, to, *text);
    run.Store(ok, readable);
}

static void WriteFile(CommandRun& run) {
    const auto [encoding, append, ok] = run.Ints<3>();
    const std::string file = run.Text(0);
    const auto write = [&] {
        if (!MayUseFile(run.game, file, true)) return false;
        const auto bytes = EncodeForFile(run.game, run.Text(1), encoding);
        if (!bytes) {
            Report(run.game, "The Base64 string could not be restored correctly.");
            return false;
        }
        const auto written =
            append ? AppendToGameFile(run.game, file, AsBytes(*bytes)) : WriteGameFile(run.game, file, AsBytes(*bytes));
        if (written) return true;
        ReportLines(run.game,
                    Localize(encoding == Base64 ? Text("[Base64 output] Cannot output file.")
                                                : Text("[Text output] Cannot write the file.")),
                    written.GetError().text);
        return false;
    };
    run.Store(ok, write());
}

static void ListFiles(CommandRun& run) {
    const auto [to, folders, count] = run.Ints<3>();
    const std::string path = run.Text(0);
    run.Store(count, 0);  // the result if the folder can't be read
    if (path.starts_with('/') && run.game.run.start.testPlay)
        ReportLines(run.game, Localize("[String] Error for Test Play only: When listing the files in a folder,"),
                    Localize("the path must not start with \"/\"."));
    if (path.starts_with('/') || !MayUseFile(run.game, path, false)) return;
    const size_t end = path.find_last_of("/\\") + 1;  // 0 if there is no separator
    const std::string folder = path.substr(0, end);
    const std::string pattern = end < path.size() ? path.substr(end) : "*";
    AwaitGameFile(run.game, folder);
    if (const auto entry = library::FindEntry(GameFolder(), folder); !entry || !entry->isFolder) {
        ReportLines(run.game, Localize("[String] The specified folder does not exist."),
                    Localize("The folder may not exist, or access to it may be restricted"));
        return;
    }
    std::string names;
    int found = 0;
    for (const auto& entry : library::ListFolder(GameFolder(), folder)) {
        if (entry.isFolder != (folders != 0) || !MatchesPattern(entry.name, pattern)) continue;
        if (found++) names += '\n';
        names += entry.name;
    }
    if (to) StoreText(run.game, to, names);
    run.Store(count, found);
}

static void CopyFile(CommandRun& run) {
    const std::string from = run.Text(0), to = run.Text(1);
    AwaitGameFile(run.game, from);
    const bool isForbidden = IsInDataFolder(run.game, from) || IsInDataFolder(run.game, to) ||
                             FindWriteError(from) == WriteError::Outside || FindWriteError(to) == WriteError::Outside;
    const auto copy = [&] {
        if (isForbidden || FindWriteError(to) != WriteError::None) return false;
        const auto bytes = library::LoadOptionalFile(GameFolder(), from);
        return bytes && WriteGameFile(run.game, to, *bytes);
    };
    const bool copied = copy();
    if (!copied)
        ReportLines(run.game, Localize("Failed to copy file."),
                    isForbidden ? Localize("The Data folder, parent folders (../) and (./) cannot be used.")
                                : from + " => " + to);
    run.Store(run.Int(0), copied);
}

static void DeleteFile(CommandRun& run) {
    const std::string file = run.Text(0);
    const WriteError error = FindWriteError(file);
    const bool deleted = error == WriteError::None && DeleteGameFile(run.game, file);
    // A file that doesn't exist is not reported.
    if (!deleted && (error == WriteError::Outside || library::FindEntry(GameFolder(), file)))
        ReportLines(run.game, Localize("Failed to delete file."),
                    error == WriteError::Outside ? Localize("Files in parent folders (../) cannot be used.") : file);
    run.Store(run.Int(0), deleted);
}

static void FileInfo(CommandRun& run) {
    enum What { Exists, Size, Age, Year, Month, Day, Hour, Minute, Second };
    const auto [to, what] = run.Ints<2>();
    const std::string file = run.Text(0);
    if (!MayUseFile(run.game, file, false)) {
        run.Store(to, what == Exists ? 0 : -1);  // the same result as for a missing file
        return;
    }
    AwaitGameFile(run.game, file);
    const auto entry = library::FindEntry(GameFolder(), file);
    const bool isFile = entry && !entry->isFolder;
    int64_t answer = isFile;
    if (what == Size) answer = isFile ? entry->size : -1;
    if (what == Age) answer = entry ? int64_t(std::time(nullptr)) - entry->modified : -1;
    if (what >= Year && what <= Second) {
        const auto [year, month, day, hour, minute, second] = platform::ToLocalTime(entry ? entry->modified : 0);
        const int parts[] = {year, month, day, hour, minute, second};
        answer = entry ? parts[what - Year] : -1;
    }
    run.Store(to, Saturate(answer));
}

// Saves the most recently drawn frame.
static void Screenshot(CommandRun& run) {
    const auto [ok, x, y, width, height] = run.Ints<5>();
    const std::string file = run.Text(0);
    const StartValues& start = run.game.run.start;
    const int scale = start.screenScale;
    const auto pixels = [scale](int64_t position) { return Saturate(position * scale); };
    const library::Rect screen{0, 0, start.screenWidth, start.screenHeight};
    library::Rect area{pixels(x), pixels(y), width == Keep ? screen.right : pixels(int64_t{x} + width),
                       height == Keep ? screen.bottom : pixels(int64_t{y} + height)};
    library::ClipRectToRect(area, screen);
    const auto save = [&] {
        if (!MayUseFile(run.game, file, true)) return false;
        const auto saved = SaveScreen(run.game, area, file);
        if (saved) return true;
        ReportLines(run.game, Localize("Failed to save screenshot."), saved.GetError().text);
        return false;
    };
    run.Store(ok, save());
}

constinit const CommandInfo FileRows[] = {
    {Code::ReadFile, "ReadFile", "d to, n form=0, d ok=0", "P file", '-', ReadFile},
    {Code::WriteFile, "WriteFile", "n form=0, n append=0, d ok=0", "P file, O text", '-', WriteFile},
    {Code::ListFiles, "ListFiles", "d to, n what=0, d count=0", "P folder and pattern", '-', ListFiles},
    {Code::CopyFile, "CopyFile", "d ok=0", "P from, P to", '-', CopyFile},
    {Code::DeleteFile, "DeleteFile", "d ok=0", "P file", '-', DeleteFile},
    {Code::Screenshot, "Screenshot", "d ok=0, v x=0, v y=0, v width=K, v height=K", "P file", '-', Screenshot},
    {Code::FileInfo, "FileInfo", "d to, n what=0", "P file", '-', FileInfo},
};
constinit const std::span<const CommandInfo> FileCommands = FileRows;

}  // namespace varn
