// Resolves and checks a game's file paths, and reads and writes files in the game folder for scripts and the runtime.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files.h"
#include "platform/result.h"

namespace varn {

std::string GamePath();  // ends with "/"

// Returns the game folder, which is also the program's folder. Scripts, downloads and the player's settings write only
// through this object, so that a symbolic link can't redirect a write outside the folder:
//     const auto written = GameFolder().Write("Save/notes.txt", bytes);
//     if (!written) ShowErrorBox(written.GetError().text);
platform::Folder GameFolder();

// Returns whether the file is inside the game folder or the data folder, after following symbolic links. Any other
// file must be treated as missing.
bool IsInsideGameFolder(const std::string& dataFolder, std::string_view path);

// Checks the data folder, which may be a symbolic link. Once it is accepted, everything under its current target can be
// read, even if the link changes later. A link that leaves the game folder is therefore rejected if it can't be the
// game's data: when the game is packed, or when the target contains the game folder. Must be called before any other
// thread accesses files.
bool AllowDataFolder(const std::string& dataFolder, bool isPacked);

// Resolves a file name from the game's data or scripts, relative to the data folder. "../" reaches the game folder but
// no further. Returns "" if the file is outside both folders, including by way of a symbolic link.
std::string DataPath(const std::string& dataFolder, std::string_view name);

// Returns whether the named file, relative to the data folder, has changed. File caches take this predicate and evict
// the entries for which it is true.
using IsChanged = std::function<bool(std::string_view name)>;

bool IsMovieFileName(std::string_view name);

// Returns whether the path is relative, has no "." or ".." components, and stays inside the game folder after following
// symbolic links.
bool IsSafeRelativePath(std::string_view path);

// Reasons why event commands may not write to a path.
enum class WriteError {
    None,
    Outside,    // not a safe relative path
    DataFile,   // one of the game's data files, or an archive that could override them
    Dangerous,  // a program or a hidden file, which could be executed or configure other programs
};
WriteError FindWriteError(std::string_view path);
inline bool MayScriptsWrite(std::string_view path) { return FindWriteError(path) == WriteError::None; }

void ClearNetDownloadFolder();  // empties "_NetDownloadData" in the game folder

platform::Result<std::vector<std::byte>> ReadFileBytes(std::string_view name);  // relative to the game folder

// These write and read text files in the game folder: UTF-8, with CR LF line endings on disk and "\n" in memory.
platform::Result<> WriteTextFile(std::string_view name, std::string_view text);
platform::Result<std::string> ReadTextFile(std::string_view name);

// Returns an error message for the player if the game folder's disk has fewer than `bytes` free, or "" otherwise.
std::string DescribeFullDisk(size_t bytes);

}  // namespace varn
