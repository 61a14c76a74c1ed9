#include "games.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "common.h"
#include "game/app/run_game.h"
#include "game/data/files.h"
#include "game/data/script_writer.h"
#include "library/core/text.h"
#include "library/image/image_file.h"
#include "platform/system.h"

namespace bench {

using namespace varn;
using library::FormatText;

static void ExitOnFailure(bool succeeded, const std::string& path) {
    if (succeeded) return;
    std::fprintf(stderr, "Cannot read or write %s\n", path.c_str());
    std::exit(1);
}

template <class T>
static void Save(const std::string& path, char kind, const T& record) {
    ExitOnFailure(SaveRecord(path, kind, record), path);
}

static GameData LoadGameData(const std::filesystem::path& gameFolder) {
    GameData data;
    data.folder = (gameFolder / "Data/").string();
    ExitOnFailure(
        LoadBasicInfo(data, data.folder + "BasicData/Game.dat") && LoadDatabases(data) && LoadCommonEvents(data),
        data.folder);
    return data;
}

static void SaveSystem(const GameData& data, const Database& system) {
    ExitOnFailure(SaveDatabase(data.folder + "BasicData/SysDataBase", system), data.folder);
}

GameCopy::GameCopy(const std::string& sample, bool inSoftware) {
    std::string folder = std::filesystem::temp_directory_path() / "varn-bench-XXXXXX";
    ExitOnFailure(mkdtemp(folder.data()), folder);
    gameFolder = folder;
    std::filesystem::copy(sample, gameFolder, std::filesystem::copy_options::recursive);
    std::ofstream(gameFolder / "Game.ini") << "SoftModeFlag=" << inSoftware << "\n";
}

GameCopy::~GameCopy() { std::filesystem::remove_all(gameFolder); }

int GameCopy::Play(const std::function<InputDevices(Game&)>& getInput) const {
    platform::SetProgramPath((gameFolder / "varn").string());
    return RunGame({(gameFolder / "varn").string()}, getInput);
}

void GameCopy::ReplaceWithScript(const CommandList& script) {
    GameData data = LoadGameData(gameFolder);
    data.commonEvents.assign(1, {.start = {.trigger = StartCondition::ParallelAlways}, .commands = script});
    Save(data.folder + "BasicData/CommonEvent.dat", 'C', data.commonEvents);
    Save(data.folder + "Maps/Empty.map", 'M', MapData());
    Database system = *data.databases[Database::System];
    system.Edit(sys::Maps).Resize(1);
    Put(system, sys::MapFile.Of(0), "Maps/Empty.map");
    SaveSystem(data, system);
}

void GameCopy::ReplaceWithKeyTest() {
    constexpr int buttonsVariable = 2000000, confirm = 1, size = 100;
    ReplaceWithScript(ScriptWriter()
                          .Do(Code::ReadInput, {buttonsVariable})
                          .If(buttonsVariable, Compare::AllBits, confirm)
                          .Do(Code::Picture, {1, Keep, 1, size, size}, {"<SQUARE>"})
                          .Else()
                          .Do(Code::ErasePicture, {1})
                          .End());
}

void GameCopy::AddMovie(const std::string& file) {
    const std::string path = (gameFolder / "Data" / file).string(), source = "testsrc2=s=640x480:r=30:d=4",
                      command = "ffmpeg -nostdin -v error -f lavfi -i " + source + " -q:v 7 '" + path + "'";
    ExitOnFailure(std::system(command.c_str()) == 0, path);
}

// Returns an image with smooth gradients and noise, like a painting.
static library::Image MakePainting(library::Size size, Random& random) {
    library::Image image = library::MakeImage(size.width, size.height, library::XRGB32);
    const double hue = random() % 100;
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x)
            for (int c = 0; c < 3; ++c)
                image.Row(y)[x * 4 + c] =
                    uint8_t(128 + 100 * std::sin(hue + x * .01 * (c + 1) + y * .007) + random() % 5);
    return image;
}

void GameCopy::ReplaceWithGallery(int framesPerRoom) {
    constexpr int rooms = 5, columns = 6, pictures = 30, scalePercent = 100 / columns;
    constexpr library::Size size = {1280, 720};
    GameData data = LoadGameData(gameFolder);
    data.basic.screenWidth = size.width;
    data.basic.screenHeight = size.height;
    Save(data.folder + "BasicData/Game.dat", 'G', data.basic);
    data.commonEvents.assign(1, {});
    Save(data.folder + "BasicData/CommonEvent.dat", 'C', data.commonEvents);
    Database system = *data.databases[Database::System];
    system.Edit(sys::Maps).Resize(rooms);
    Random random;
    for (int room = 0; room < rooms; ++room) {
        ScriptWriter script;
        for (int i = 0; i < (room ? pictures : 0); ++i) {
            const std::string file = FormatText("Pictures/Room%d-%d.png", room, i);
            if (i < 3)
                ExitOnFailure(bool(library::WritePNG(data.folder + file, MakePainting(size, random), 6)), file);
            else
                std::filesystem::copy(data.folder + FormatText("Pictures/Room%d-%d.png", room, i % 3),
                                      data.folder + file);
            const int x = i % columns * size.width / columns, y = i / columns * size.height / (pictures / columns);
            script.Do(Code::Picture, {i + 1, Keep, 0, 1, 1, x, y, 1, 255, 0, 0, scalePercent, scalePercent}, {file});
        }
        script.Do(Code::Wait, {framesPerRoom}).Do(Code::Transfer, {room % (rooms - 1) + 1, 1, 1});
        EventPage page;
        page.start.trigger = StartCondition::Auto;
        page.commands = script;
        MapData map;
        map.events = {std::make_shared<const MapEvent>(MapEvent{.pages = {page}})};
        const std::string file = FormatText("Maps/Room%d.map", room);
        Save(data.folder + file, 'M', map);
        if (room) CopyEntries(system, sys::Maps, 0, system, sys::Maps, room, 1);
        Put(system, sys::MapFile.Of(room), file);
    }
    SaveSystem(data, system);
}

void GameCopy::AddMaps(int count) {
    const GameData data = LoadGameData(gameFolder);
    Database system = *data.databases[Database::System];
    const int originalCount = system[sys::Maps].Count();
    system.Edit(sys::Maps).Resize(originalCount + count);
    for (int i = 0; i < count; ++i) {
        const std::string file = FormatText("Maps/More%d.map", i);
        std::filesystem::copy(data.folder + GetText(system, sys::MapFile.Of(i % originalCount)), data.folder + file);
        ExitOnFailure(Put(system, sys::MapFile.Of(originalCount + i), file), file);
    }
    SaveSystem(data, system);
}

}  // namespace bench
