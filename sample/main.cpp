// Generates the sample game "Lantern Bay" in a folder: its data, images, sounds and font. There are no external assets,
// and every run writes identical files.
#include <cstdio>

#include "exit_on_failure.h"
#include "font.h"
#include "game.h"
#include "game/data/files.h"
#include "pictures.h"
#include "platform/files.h"
#include "sounds.h"

namespace sample {

// An invalid record never reaches the disk, because && skips SaveRecord when Valid returns false.
// Both outcomes go through one ExitOnFailure call, with the same path.
template <class T>
static void Save(const std::string& path, char kind, const T& record) {
    ExitOnFailure(Valid(record) && varn::SaveRecord(path, kind, record), path);
}

static void Save(const std::string& path, const varn::Database& database) {
    ExitOnFailure(SaveDatabase(path, database), path);
}

static void WriteData(const std::string& folder) {
    const std::string basic = folder + "BasicData/";
    Save(basic + "Game.dat", 'G', MakeBasicInfo());
    Save(basic + "DataBase", MakeUserDatabase());
    Save(basic + "CDataBase", MakeChangeableDatabase());
    // Kept in a variable because the loop at the end reads each map's file name from it, so the
    // saved database and the files on disk agree.
    const varn::Database system = MakeSystemDatabase();
    Save(basic + "SysDataBase", system);
    Save(basic + "CommonEvent.dat", 'C', MakeCommonEvents());
    Save(basic + "TileSetData.dat", 'T', varn::TileSetList{std::make_shared<const varn::TileSet>(MakeTileSet())});
    // Each entry pairs a map with its parent: House and Pier belong to Village, and Village has -1
    // because it has no parent.
    Save(basic + "MapTree.dat", 'R',
         std::vector<varn::MapTreeNode>{{map::Village, -1}, {map::House, map::Village}, {map::Pier, map::Village}});
    for (const int number : {map::Village, map::House, map::Pier})
        Save(folder + GetText(system, varn::sys::MapFile.Of(number)), 'M', MakeMap(number));
}

}  // namespace sample

int main(int count, char** arguments) {
    if (count != 2) {
        std::fprintf(stderr, "Usage: %s FOLDER\n", arguments[0]);
        return 2;
    }
    // Both paths end in a slash, since the functions below append folder and file names directly.
    const std::string game = std::string(arguments[1]) + "/", data = game + "Data/";
    // The folders have to exist before the calls below save into them, so this loop runs first.
    for (const char* folder :
         {"BasicData", "Backdrop", "Characters", "Effects", "Maps", "Pictures", "Sound", "Tiles", "Window"})
        sample::ExitOnFailure(platform::MakeFolders(data + folder), data + folder);
    sample::WriteData(data);
    sample::DrawTiles(data);
    sample::DrawPeople(data);
    sample::DrawWindows(data);
    sample::DrawScenes(data);
    sample::WriteSounds(data + "Sound/");
    sample::WriteFont(game + "Lantern.ttf");
}
