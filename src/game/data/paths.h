// Files that scripts and the program itself read and write beside the data.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace varn {

std::string GetExeFolderUtf8();  // ends with "/"

bool IsMovieFileName(std::string_view name);
bool IsSafeRelativePath(std::string_view path);  // stays within the game's folder, links followed
bool MayScriptsWrite(std::string_view path);     // safe, no data file, nothing that a desktop would run

// Makes the folders in front of the last "/" of `name` below `base`; returns what stands behind it.
std::string MakeFolders(std::string_view name, std::string_view base);
void ClearNetDownloadFolder();  // "_NetDownloadData" beside the program

// A text file: UTF-8, lines end with CR LF on disk. A failure has been shown when false or nothing comes back.
bool WriteTextFile(std::string_view path, std::string_view text);
std::optional<std::string> ReadTextFile(std::string_view path);

}  // namespace varn
