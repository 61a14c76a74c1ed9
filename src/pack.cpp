// For people who make games: packs the data folder of a game into one file, from which the game is played as it is.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "files/archive.h"
#include "files/streams.h"
#include "platform/files.h"

static int Fail(const std::string& why) {
    std::fprintf(stderr, "%s\n", why.c_str());
    return 1;
}

int main(int count, char** arguments) {
    std::vector<std::string> words(arguments + 1, arguments + count);
    std::string keyText;
    if (words.size() > 1 && words[0] == "--key-file") {
        const auto key = library::ReadKeyFile(words[1]);
        if (!key) return Fail(key.Why().text);
        keyText = *key;
        words.erase(words.begin(), words.begin() + 2);
    }
    const bool isUnknown = std::ranges::any_of(words, [](const auto& word) { return word.starts_with("--"); });
    if (words.empty() || words.size() > 2 || isUnknown) {
        std::fprintf(stderr,
                     "pack [--key-file KEY] FOLDER [FILE]: packs all files of the folder into FOLDER.varn, or into the "
                     "file.\nWith a key nobody reads or changes them who doesn't have the text in the file KEY.\n");
        return 2;
    }
    std::string folder = std::filesystem::absolute(words[0]).lexically_normal();  // "." has a name, too
    while (folder.size() > 1 && folder.ends_with('/')) folder.pop_back();
    if (!platform::FolderExists(folder)) return Fail("There is no folder " + folder + ".");
    const auto written = library::PackArchive::Write(folder, words.size() > 1 ? words[1] : folder + ".varn", keyText);
    return written ? 0 : Fail(written.Why().text + ".");
}
