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

static void Need(bool done, const std::string& what) {
    if (done) return;
    std::fprintf(stderr, "Cannot read or write %s\n", what.c_str());
    std::exit(1);
}

template <class T>
static void Save(const std::string& path, char kind, const T& record) {
    Need(SaveRecord(path, kind, record), path);
}

static GameData Load(const std::filesystem::path& home) {
    GameData data;
    data.folder = (home / "Data/").string();
    Need(LoadBasicInfo(data, data.folder + "BasicData/Game.dat") && LoadDatabases(data) && LoadCommonEvents(data),
         data.folder);
    return data;
}

static void SaveSystem(const GameData& data, const Database& system) {
    Need(SaveDatabase(data.folder + "BasicData/SysDataBase", system), data.folder);
}

GameCopy::GameCopy(const std::string& sample, bool inSoftware) {
    std::string folder = std::filesystem::temp_directory_path() / "varn-bench-XXXXXX";
    Need(mkdtemp(folder.data()), folder);
    home = folder;
    std::filesystem::copy(sample, home, std::filesystem::copy_options::recursive);
    std::ofstream(home / "Game.ini") << "SoftModeFlag=" << inSoftware << "\n";
}

GameCopy::~GameCopy() { std::filesystem::remove_all(home); }

int GameCopy::Play(const std::function<InputDevices(Game&)>& devices) const {
    platform::SetProgramPath((home / "varn").string());
    return RunGame({(home / "varn").string()}, devices);
}

void GameCopy::MakeScript(const CommandList& script) {
    GameData data = Load(home);
    data.commonEvents.assign(1, {.start = {.kind = StartCondition::ParallelAlways}, .commands = script});
    Save(data.folder + "BasicData/CommonEvent.dat", 'C', data.commonEvents);
    Save(data.folder + "Maps/Empty.map", 'M', MapData());
    Database system = *data.databases[Database::System];
    system.Edit(sys::Maps).Resize(1);
    Put(system, sys::MapFile.Of(0), "Maps/Empty.map");
    SaveSystem(data, system);
}

void GameCopy::MakeAnswering() {
    constexpr int buttons = 2000000, confirm = 1, size = 100;
    MakeScript(ScriptWriter()
                   .Do(Code::ReadInput, {buttons})
                   .When(buttons, Compare::AllBits, confirm)
                   .Do(Code::Picture, {1, Keep, 1, size, size}, {"<SQUARE>"})
                   .Else()
                   .Do(Code::ErasePicture, {1})
                   .End());
}

void GameCopy::AddMovie(const std::string& file) {
    const std::string path = (home / "Data" / file).string(), pictures = "testsrc2=s=640x480:r=30:d=4",
                      command = "ffmpeg -nostdin -v error -f lavfi -i " + pictures + " -q:v 7 '" + path + "'";
    Need(std::system(command.c_str()) == 0, path);
}

// Returns an image with smooth gradients and noise, like a painting.
static library::Image Paint(library::Size size, Random& random) {
    library::Image image = library::MakeImage(size.width, size.height, library::XRGB32);
    const double hue = random() % 100;
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x)
            for (int c = 0; c < 3; ++c)
                image.Row(y)[x * 4 + c] =
                    uint8_t(128 + 100 * std::sin(hue + x * .01 * (c + 1) + y * .007) + random() % 5);
    return image;
}

void GameCopy::MakeGallery(int framesInRoom) {
    constexpr int rooms = 5, columns = 6, pictures = 30, percent = 100 / columns;
    constexpr library::Size size = {1280, 720};
    GameData data = Load(home);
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
                Need(bool(library::WritePNG(data.folder + file, Paint(size, random), 6)), file);
            else
                std::filesystem::copy(data.folder + FormatText("Pictures/Room%d-%d.png", room, i % 3),
                                      data.folder + file);
            const int x = i % columns * size.width / columns, y = i / columns * size.height / (pictures / columns);
            script.Do(Code::Picture, {i + 1, Keep, 0, 1, 1, x, y, 1, 255, 0, 0, percent, percent}, {file});
        }
        script.Do(Code::Wait, {framesInRoom}).Do(Code::Transfer, {room % (rooms - 1) + 1, 1, 1});
        EventPage page;
        page.start.kind = StartCondition::Auto;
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
    const GameData data = Load(home);
    Database system = *data.databases[Database::System];
    const int known = system[sys::Maps].Count();
    system.Edit(sys::Maps).Resize(known + count);
    for (int i = 0; i < count; ++i) {
        const std::string file = FormatText("Maps/More%d.map", i);
        std::filesystem::copy(data.folder + GetText(system, sys::MapFile.Of(i % known)), data.folder + file);
        Need(Put(system, sys::MapFile.Of(known + i), file), file);
    }
    SaveSystem(data, system);
}

}  // namespace bench
