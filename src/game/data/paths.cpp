#include "game/data/paths.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <optional>
#include <span>
#include <vector>

#include "game/data/files.h"
#include "game/data/text.h"
#include "game/messages/messages.h"
#include "library/core/text.h"
#include "library/files/streams.h"
#include "platform/system.h"

namespace varn {

namespace fs = std::filesystem;

std::string GamePath() { return platform::ProgramFolder(); }

platform::Folder GameFolder() { return platform::Folder(GamePath()); }

static std::string Lower(std::string_view text) {
    std::string result(text);
    for (char& c : result)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return result;
}

static std::string_view Extension(std::string_view name) {  // without the dot
    const size_t dot = name.rfind('.');
    return dot == name.npos ? std::string_view() : name.substr(dot + 1);
}

// Splits a path at slashes and backslashes, omitting empty components.
static std::vector<std::string_view> Components(std::string_view path) {
    std::vector<std::string_view> parts;
    while (!path.empty()) {
        const size_t end = std::min(path.find_first_of("/\\"), path.size());
        if (end > 0) parts.push_back(path.substr(0, end));
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return parts;
}

static bool IsDots(std::string_view component) { return component == "." || component == ".."; }

bool IsMovieFileName(std::string_view name) {
    const std::string extension = Lower(Extension(name));
    return extension == "mp4" || extension == "ogv" || extension == "mpg" || extension == "avi";
}

static fs::path StoredPath(std::string_view path) {
    return platform::ResolvePath(path.substr(0, path.find_last_not_of('/') + 1));
}

// Returns a file's canonical path, following symbolic links. If the file system can't resolve the path at all, returns
// it lexically normalised; opening the file will then report the error. Returns nothing if the links can be followed
// but not expanded, e.g. because the result is too long, since they could point anywhere.
static std::optional<fs::path> FollowLinks(std::string_view path) {
    const fs::path stored = StoredPath(path);
    std::error_code error;
    if (fs::path canonical = fs::weakly_canonical(stored, error); !error) return canonical;
    if (fs::status_known(fs::status(stored, error))) return std::nullopt;
    return stored.lexically_normal();
}

static bool IsInside(const std::optional<fs::path>& folder, std::string_view path) {
    const auto isInFolder = [&folder](std::string_view path) {
        const auto canonical = FollowLinks(path);
        return folder && canonical && std::ranges::mismatch(*folder, *canonical).in1 == folder->end();
    };
    const std::string_view trimmed = platform::TrimPathEnd(path);  // a lookup may find this name instead
    return isInFolder(path) && (trimmed.size() == path.size() || isInFolder(trimmed));
}

bool IsSafeRelativePath(std::string_view path) {
    if (path.empty() || path.front() == '/' || path.front() == '\\') return false;
    if (std::ranges::any_of(path, [](char c) { return c == ':' || uint8_t(c) < 0x20 || c == 0x7F; })) return false;
    if (std::ranges::any_of(Components(path), IsDots)) return false;
    return IsInside(FollowLinks(GamePath()), GamePath() + std::string(path));
}

static bool IsLink(std::string_view path) {
    std::error_code error;
    return fs::is_symlink(StoredPath(path), error);
}

// The target of the data folder's link when it was accepted. Scripts can redirect it by deleting and creating files.
static std::optional<fs::path> linkedDataFolder;

bool AllowDataFolder(const std::string& dataFolder, bool isPacked) {
    linkedDataFolder.reset();
    if (!IsLink(dataFolder) || IsInside(FollowLinks(GamePath()), dataFolder)) return true;
    const auto target = FollowLinks(dataFolder);
    if (isPacked || IsInside(target, GamePath())) return false;
    linkedDataFolder = target;
    return true;
}

bool IsInsideGameFolder(const std::string& dataFolder, std::string_view path) {
    return IsInside(FollowLinks(GamePath()), path) ||
           IsInside(IsLink(dataFolder) ? linkedDataFolder : FollowLinks(dataFolder), path);
}

std::string DataPath(const std::string& dataFolder, std::string_view name) {
    std::string_view start = dataFolder;
    // The OS would resolve ".." from a symbolic link's target, but the name means the folder that contains the link.
    if ((name.starts_with("../") || name.starts_with("..\\")) && IsLink(dataFolder)) {
        start = start.substr(0, start.rfind('/', start.size() - 2) + 1);
        name.remove_prefix(3);
    }
    const std::string path = std::string(start).append(name);
    // A name must not leave the game folder and re-enter it, or scripts could probe which folders exist outside.
    int stepsUp = 100;  // limited because each one resolves the whole path
    for (const std::string_view part : Components(std::string_view(path).substr(start.size())))
        if (part == ".." &&
            (--stepsUp < 0 || !IsInsideGameFolder(dataFolder, {path.data(), part.data() + part.size()})))
            return {};
    return IsInsideGameFolder(dataFolder, path) ? path : std::string();
}

// Maps can have any name, so they are recognised by their contents. Names are compared as in a file lookup.
static bool IsDataFile(std::string_view path, std::span<const std::string_view> parts) {
    const std::u32string name = platform::FoldName(parts.back());
    if (name.ends_with(U".VARN") || (parts.size() == 1 && (name == U"GAME.DAT" || name == U"GAME.INI"))) return true;
    const auto isBasicData = [](auto folder) { return platform::FoldName(folder) == U"BASICDATA"; };
    if ((name.ends_with(U".DAT") || name.ends_with(U".PROJECT")) &&
        std::ranges::any_of(parts.first(parts.size() - 1), isBasicData))
        return true;
    // An unreadable file may be a data file too. Check existence before opening, as a new save may appear in between.
    const bool exists = platform::FileExists(GamePath() + std::string(path));
    const auto existing = GameFolder().OpenFile(path);
    if (!existing) return exists;
    if (library::IsKeyFile(*existing)) return true;
    std::array<std::byte, 16> head;
    const auto header = std::span(head).first(existing->ReadAt(0, head));
    return HasDataFileSignature(header) || header.size() < std::min(size_t(existing->Size()), head.size());
}

// Returns whether the file exists and is a script or ELF executable, regardless of its name.
static bool IsProgram(std::string_view path) {
    const auto file = GameFolder().OpenFile(path);
    std::array<char, 4> head = {};
    if (file) file->ReadAt(0, std::as_writable_bytes(std::span(head)));
    const std::string_view start(head.data(), head.size());
    return start.starts_with("#!") || start == "\177ELF";
}

static bool IsProgramName(std::string_view name) {
    static constexpr std::string_view extensions[] = {
        "exe", "com",  "scr", "pif", "bat", "cmd",     "msi",      "msp", "reg", "lnk", "url", "hta",
        "cpl", "jar",  "dll", "sys", "drv", "ocx",     "vbs",      "vbe", "js",  "jse", "wsf", "wsh",
        "ps1", "psm1", "sh",  "so",  "run", "desktop", "appimage", "py",  "pl",  "rb"};
    const std::u32string folded = platform::FoldName(name);
    const bool isVersionedLibrary = folded.starts_with(U"LIB") && folded.find(U".SO.") != folded.npos;  // "libc.so.6"
    return isVersionedLibrary ||
           std::ranges::count(extensions, platform::FoldName(Extension(name)), platform::FoldName) > 0;
}

WriteError FindWriteError(std::string_view path) {
    if (!IsSafeRelativePath(path)) return WriteError::Outside;
    const auto parts = Components(path);
    if (IsDataFile(path, parts)) return WriteError::DataFile;
    const auto isHidden = [](std::string_view part) { return part.starts_with('.'); };  // they configure other programs
    const bool isDangerous = IsProgramName(parts.back()) || std::ranges::any_of(parts, isHidden) || IsProgram(path);
    return isDangerous ? WriteError::Dangerous : WriteError::None;
}

void ClearNetDownloadFolder() { GameFolder().Clear("_NetDownloadData"); }

platform::Result<> WriteTextFile(std::string_view name, std::string_view text) {
    const std::string lines = ReplaceAll(ReplaceAll(text, "\r\n", "\n"), "\n", "\r\n");
    if (library::WriteWholeFile(GameFolder(), name, std::as_bytes(std::span(lines)))) return {};
    return platform::Error{
        Localize("Unable to write to %s\r\nPlease check access permissions.", GamePath() + std::string(name))};
}

platform::Result<std::vector<std::byte>> ReadFileBytes(std::string_view name) {
    if (auto bytes = library::LoadOptionalFile(GameFolder(), name)) return *std::move(bytes);
    return platform::Error{Localize("VARN_FileReadText \r\nUnable to read %s\r\nPlease check access permissions.",
                                    GamePath() + std::string(name))};
}

platform::Result<std::string> ReadTextFile(std::string_view name) {
    const auto bytes = ReadFileBytes(name);
    if (!bytes) return bytes.GetError();
    std::string_view text(reinterpret_cast<const char*>(bytes->data()), bytes->size());
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    return ReplaceAll(text, "\r\n", "\n");
}

std::string DescribeFullDisk(size_t bytes) {
    const std::string folder = GamePath();
    if (!platform::FolderExists(folder) || platform::FreeSpace(folder) >= int64_t(bytes)) return {};
    return Localize("Save error: Not enough space on HDD") + "\n" +
           Localize("Please delete files you no longer need to free up space");
}

}  // namespace varn
