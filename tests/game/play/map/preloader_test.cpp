// Tests of which files are preloaded before they are needed.
#include <chrono>
#include <filesystem>
#include <functional>
#include <thread>

#include "game/data/files.h"
#include "game/play/preloader.h"
#include "game/presentation/images.h"
#include "game/presentation/sound.h"
#include "library/core/background.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/library.h"
#include "library/movie/movie.h"
#include "library/sound/sound_handles.h"
#include "library/window/window.h"
#include "platform/window.h"
#include "tests/game/play/map/map_world.h"
#include "tests/support/media.h"

namespace varn {
namespace {

class Preloading : public MapWorld {
protected:
    void SetUp() override {
        platform::UseHiddenDisplay();
        library::SelectRenderer(library::Renderer::Software);
        ASSERT_TRUE(library::StartLibrary());
        game.run.start.dataFolder = data.folder = folder / "";
    }
    void TearDown() override {
        game.now = {};
        game.images = {};
        library::EndLibrary();
        platform::UseHiddenDisplay(false);
    }

    void MakeImage(const std::string& name, library::Size size = {4, 4}) {
        const library::Image image = library::MakeImage(size.width, size.height, library::ARGB32);
        ASSERT_TRUE(library::WritePNG(folder / name, image, 1));
    }
    // Empties a file but keeps its modification time, so that only a copy that is already loaded is usable.
    void TruncateFile(const std::string& name) {
        const auto time = std::filesystem::last_write_time(folder / name);
        std::filesystem::remove(folder / name);
        support::WriteText(folder / name, "");
        std::filesystem::last_write_time(folder / name, time);
    }
    // Calls `frame` until nothing has been loading for 100 frames.
    void WaitForLoads(const std::function<void()>& frame) {
        const auto isLoading = [this] { return library::CountLoads() || game.now.preloader->IsReadingMap(); };
        for (int idleFrames = 0; idleFrames < 100; idleFrames = isLoading() ? 0 : idleFrames + 1) {
            frame();
            library::PumpMessages();
            std::this_thread::sleep_for(std::chrono::milliseconds(3));
        }
    }

    support::TemporaryFolder folder;
};

TEST_F(Preloading, PreloadsImagesThatTheMapAndItsScriptsName) {
    const std::string preloaded[] = {"Someone.png", "Own.png", "Cut.png", "Called.png", "Next.png", "Automatic.png"};
    const std::string notPreloaded[] = {"Value.png", "Uncalled.png", "Beyond.png"};
    for (const auto& name : preloaded) MakeImage(name);
    for (const auto& name : notPreloaded) MakeImage(name);

    const auto show = [](const char* name) { return Line(0, Code::Picture, {1}, {name}); };
    data.commonEvents.resize(4);
    data.commonEvents[1] = {"Calls", {}, List({Line(0, Code::Call, {2})})};
    data.commonEvents[2] = {"Shows", {}, List({show("Called.png")})};
    data.commonEvents[3] = {"Other", {}, List({show("Uncalled.png")})};
    data.commonEvents[0] = {"Menu", {StartCondition::Automatic, {}}, List({show("Automatic.png")})};
    // The next map has a transfer to a third map, which is too far ahead to preload.
    MapData next;
    next.events = {std::make_shared<const MapEvent>(
        MapEvent{.pages = {{.graphic = "Next.png", .commands = List({Line(0, Code::Transfer, {0})})}}})};
    ASSERT_TRUE(SaveRecord(folder / "Next.map", 'M', next));
    next.events = {std::make_shared<const MapEvent>(MapEvent{.pages = {{.graphic = "Beyond.png"}}})};
    ASSERT_TRUE(SaveRecord(folder / "Beyond.map", 'M', next));
    varn::Put(game.now.system, sys::MapFile.Of(2), "Next.map");
    varn::Put(game.now.system, sys::MapFile.Of(0), "Beyond.map");

    EventPage page = Person();
    page.commands = List({show("Own.png"), show("<CUT/X0-2/Y0-2>Cut.png"), show("\\s[0]Value.png"), show("Missing.png"),
                          Line(0, Code::Call, {0}, {"Calls"}), Line(0, Code::Transfer, {2})});
    BuildMap({"@a"}, {{page}});
    WaitForLoads([this] { game.now.preloader->Continue(game); });
    for (const auto& name : preloaded) TruncateFile(name);
    for (const auto& name : notPreloaded) TruncateFile(name);
    for (const auto& name : preloaded) EXPECT_TRUE(game.images->files.Load(folder / "", name)) << name;
    for (const auto& name : notPreloaded) EXPECT_FALSE(game.images->files.Load(folder / "", name)) << name;
    EXPECT_TRUE(reports.empty());
}

TEST_F(Preloading, PreloadsMoviesAndSounds) {
    support::RunFfmpeg("-f lavfi -i testsrc=s=32x16:r=25:d=1 -c:v libtheora " + folder / "Film.ogv");
    for (const char* name : {"Bell.mp3", "Song.mp3", "Listed.mp3", "Town.mp3"})
        support::RunFfmpeg("-f lavfi -i sine=d=1 " + folder / name);
    for (const int kind : {SoundManager::Music, SoundManager::Effect}) {
        DataTable& table = game.now.system.Edit(sys::Music + kind);
        table.fields = AssignFieldIndices({{"File", true}, {"Volume"}, {"Tempo"}, {"Loop start"}});
        table.entries.resize(1 + sys::SpareSoundEntries, {.numbers = {0, 0, 0}, .texts = {""}});
    }
    varn::Put(game.now.system, {sys::SoundEffects, 0, sys::SoundFile}, "Listed.mp3");
    varn::Put(game.now.system, {sys::Music, 0, sys::SoundFile}, "Town.mp3");
    varn::Put(game.now.system, sys::MapFile.Of(2), "Town.map");
    varn::Put(game.now.system, sys::MapMusic.Of(2), 0);

    EventPage page = Person();
    const auto sound = [](int kind, int entry, const char* file) {
        return Line(0, Code::Sound, {kind, entry, 0, 0, 100, 100, 0, -1}, {file});
    };
    page.commands = List({Line(0, Code::Picture, {1}, {"Film.ogv"}), sound(SoundManager::Effect, -2, "Bell.mp3\n80"),
                          sound(SoundManager::Music, -2, "Song.mp3"), sound(SoundManager::Effect, 0, ""),
                          Line(0, Code::Transfer, {2})});
    BuildMap({"@a"}, {{page}});
    WaitForLoads([this] { game.now.preloader->Continue(game); });
    for (const char* name : {"Film.ogv", "Bell.mp3", "Song.mp3", "Listed.mp3", "Town.mp3"}) TruncateFile(name);

    const TexturePtr movie = game.images->files.Load(folder / "", "Film.ogv");
    ASSERT_TRUE(movie);
    EXPECT_EQ(library::GetMovieState(movie->handle)->frames, 25);
    EXPECT_FALSE(game.images->files.Load(folder / "", "Film.ogv"));  // a second user has to open the file again
    EXPECT_TRUE(game.sound->PlayFile(game, {.kind = SoundManager::Effect, .text = "Bell.mp3"}));
    EXPECT_GE(game.sound->PlayFile(game, {.kind = SoundManager::Music, .text = "Song.mp3"}).value_or(-1), 0);
    EXPECT_TRUE(game.sound->LoadListedSound(game, SoundManager::Effect, 0));
    EXPECT_TRUE(game.sound->LoadListedSound(game, SoundManager::Music, 0)) << "the music of the next map";
    EXPECT_TRUE(reports.empty());
    game.sound->Reset();
}

TEST_F(Preloading, FilesAreReadOnceUntilTheyChange) {
    const std::string gameFolder = folder / "";
    ImageFiles& files = game.images->files;
    MakeImage("Door.png", {8, 6});
    files.QueuePreload({"Door.png"});
    files.Preload(gameFolder);
    EXPECT_EQ(files.Load(gameFolder, "Door.png")->size,
              (library::Size{8, 6}));  // requested before the preload has finished
    TruncateFile("Door.png");
    EXPECT_TRUE(files.Load(gameFolder, "Door.png"));  // still cached, although nothing references it

    MakeImage("Door.png", {5, 5});
    files.EvictChanged([](std::string_view name) { return name == "Door.png"; });
    EXPECT_EQ(files.Load(gameFolder, "Door.png")->size, (library::Size{5, 5}));
    MakeImage("Door.png", {7, 7});
    std::filesystem::last_write_time(folder / "Door.png",
                                     std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    EXPECT_EQ(files.Load(gameFolder, "Door.png")->size, (library::Size{7, 7}));
    EXPECT_FALSE(files.Load(gameFolder, "None.png"));
}

TEST_F(Preloading, MemoryForImagesIsBounded) {
    ImageFiles& files = game.images->files;
    MakeImage("0", {2048, 2048});
    std::vector<std::string> names = {"0"};
    while (names.size() < 20) {
        names.push_back(std::to_string(names.size()));
        std::filesystem::copy(folder / "0", folder / names.back());
    }
    const int before = library::CountTextures();
    files.QueuePreload(names);
    WaitForLoads([&] { files.Preload(folder / ""); });
    EXPECT_LE(library::CountTextures() - before, 8);  // 32 million pixels
    EXPECT_GE(library::CountTextures() - before, 6);
}

TEST_F(Preloading, MemoryForSoundsIsBounded) {
    const std::vector<int16_t> eightMegabytes(4 << 20);
    support::WriteText(folder / "0", support::MakeWave(48000, 1, eightMegabytes));
    SoundFiles files;
    for (int i = 0; i < 8; ++i) {
        if (i) std::filesystem::copy(folder / "0", folder / std::to_string(i));
        files.QueuePreload({std::to_string(i), true});
    }
    const auto count = [] {
        int sounds = 0;
        library::ForEachHandle<library::Sound>([&sounds](int, library::Sound&) { ++sounds; });
        return sounds;
    };
    WaitForLoads([&] { files.Preload(game.run.start); });
    EXPECT_EQ(count(), 4);
    files.ClearPreloadQueue();
    files.QueuePreload({"7", true});  // as on the next map
    WaitForLoads([&] { files.Preload(game.run.start); });
    EXPECT_EQ(count(), 1);
}

}  // namespace
}  // namespace varn
