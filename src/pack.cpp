// For people who make games: packs the data folder of a game into one file, from which the game is played as it is.
#include <cstdio>
#include <string>

#include "files/archive.h"
#include "platform/files.h"

int main(int count, char** arguments) {
    if (count < 2 || count > 3) {
        std::fprintf(stderr, "pack FOLDER [FILE]: packs all files of the folder into FOLDER.varn, or into the file.\n");
        return 2;
    }
    std::string folder = arguments[1];
    while (folder.size() > 1 && folder.ends_with('/')) folder.pop_back();
    const std::string file = count > 2 ? arguments[2] : folder + ".varn";
    if (!platform::FolderExists(folder)) {
        std::fprintf(stderr, "There is no folder %s.\n", folder.c_str());
        return 1;
    }
    if (library::PackArchive::Write(folder, file) != 0) {
        std::fprintf(stderr, "%s could not be written.\n", file.c_str());
        return 1;
    }
    return 0;
}
