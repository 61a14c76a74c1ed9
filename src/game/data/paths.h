// Files that scripts and the program itself read and write beside the data.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files.h"
#include "platform/result.h"

namespace varn {

std::string GamePath();  // ends with "/"

// The game's own folder, which is the program's. All that scripts, downloads and the player's settings write goes
// through it, so that no link leads them out:
//     if (const auto written = GameFolder().Write("Save/notes.txt", bytes); !written) Report(written.Why().text);
platform::Folder GameFolder();

// Whether the file lies in the game's own folder or in its data folder, links followed. All others count as missing.
bool IsInsideGameFolder(const std::string& dataFolder, std::string_view path);

// The data folder may be a link to where the game's data are. All that lies there can be read from then on, wherever
// the link leads later. So one that leads out is refused when it isn't what holds the game: beside an archive that
// does, or above the game's own folder. To be called before any other thread asks for files.
bool AdmitDataFolder(const std::string& dataFolder, bool isPacked);

// The path of a file that the game's data or scripts name, from the data folder on. "../" leads to the game's own
// folder and no further: what lies outside of both, by links too, has none ("").
std::string DataPath(const std::string& dataFolder, std::string_view name);

// Whether the file of this name, seen from the data folder, has changed. Whoever remembers something of files gets such
// a question, and forgets what it is true for.
using IsChanged = std::function<bool(std::string_view name)>;

bool IsMovieFileName(std::string_view name);

// Stays within the game's folder, which is the program's: relative, no "." or "..", links followed.
bool IsSafeRelativePath(std::string_view path);

// What event commands may write.
enum class WriteFault {
    None,
    Outside,    // not a safe relative path
    DataFile,   // a data file of the game, or an archive that would hide some
    Dangerous,  // a program, or a hidden file: those are run, or tell programs what to do
};
WriteFault FindWriteFault(std::string_view path);
inline bool MayScriptsWrite(std::string_view path) { return FindWriteFault(path) == WriteFault::None; }

void ClearNetDownloadFolder();  // "_NetDownloadData" beside the program

platform::Result<std::vector<std::byte>> ReadFileBytes(std::string_view name);  // of the game's folder

// Text files of the game's folder: UTF-8, with CR LF on disk and "\n" in memory.
platform::Result<> WriteTextFile(std::string_view name, std::string_view text);
platform::Result<std::string> ReadTextFile(std::string_view name);

// What to tell the player when a file of so many bytes could not be written there and the disk is full; else empty.
std::string DescribeFullDisk(size_t bytes);

}  // namespace varn
