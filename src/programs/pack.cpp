// A tool for authors: packs a game's data folder into one archive, from which the game runs without unpacking it.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "library/files/archive.h"
#include "library/files/streams.h"
#include "platform/files.h"

using library::PackArchive;

static constexpr const char* Usage =
    "pack [--key-file KEY] FOLDER [FILE]: packs the files in FOLDER into FILE (default: FOLDER.varn).\n"
    "pack [--key-file KEY] --list FILE: lists the files in the archive FILE.\n"
    "With --key-file, the archive is encrypted and protected against tampering, using the text in KEY as the key.\n";

static int Fail(const std::string& error) {
    std::fprintf(stderr, "%s.\n", error.c_str());
    return 1;
}

static int List(const std::string& file, const std::string& keyText) {
    const auto archive = PackArchive::Open(file, keyText);
    if (!archive) return Fail(file + ": " + archive.GetError().text);
    for (const std::string& name : (*archive)->Names()) std::puts(name.c_str());
    return 0;
}

static int Pack(const std::string& path, std::string file, const std::string& keyText) {
    std::error_code error;  // for an empty path, or if the current folder was deleted
    std::string folder = std::filesystem::absolute(path, error).lexically_normal();  // resolves "." to a name
    if (error) return Fail("Cannot find the folder \"" + path + '"');
    while (folder.size() > 1 && folder.ends_with('/')) folder.pop_back();
    if (!platform::FolderExists(folder)) return Fail("Cannot find the folder " + folder);
    if (file.empty()) file = folder + ".varn";
    const auto packed = PackArchive::Write(folder, file, keyText);
    if (!packed) return Fail(packed.GetError().text);
    std::printf("Files packed into %s: %d\n", file.c_str(), *packed);
    return 0;
}

int main(int count, char** arguments) {
    std::vector<std::string> words(arguments + 1, arguments + count);
    const auto takeOption = [&](std::string_view name) -> std::optional<std::string> {
        if (words.size() < 2 || words[0] != name) return std::nullopt;
        const std::string value = words[1];
        words.erase(words.begin(), words.begin() + 2);
        return value;
    };
    const auto keyFile = takeOption("--key-file"), listed = takeOption("--list");
    const bool hasUnknownOption = std::ranges::any_of(words, [](const auto& word) { return word.starts_with("--"); });
    if (hasUnknownOption || words.size() > 2 || words.empty() != listed.has_value()) {
        std::fputs(Usage, stderr);
        return 2;
    }
    const auto key = keyFile ? library::ReadKeyFile(*keyFile) : std::string();
    if (!key) return Fail(key.GetError().text);
    return listed ? List(*listed, *key) : Pack(words[0], words.size() > 1 ? words[1] : "", *key);
}
