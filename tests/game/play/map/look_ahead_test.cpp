// Which images are read before anybody draws them.
#include <chrono>
#include <filesystem>
#include <functional>
#include <thread>

#include "game/data/files.h"
#include "game/play/look_ahead.h"
#include "game/presentation/images.h"
#include "library/core/background.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/library.h"
#include "library/window/window.h"
#include "platform/window.h"
#include "tests/game/play/map/map_world.h"

namespace varn {
namespace {

class Ahead : public MapWorld {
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
    // Whoever reads the file from now on finds nothing in it.
    void Spoil(const std::string& name) {
        const auto time = std::filesystem::last_write_time(folder / name);
        support::WriteText(folder / name, "");
        std::filesystem::last_write_time(folder / name, time);
    }
    // Frames, until for a while nothing has been loading.
    static void WaitForLoads(const std::function<void()>& frame) {
        for (int quiet = 0; quiet < 100; quiet = library::CountLoads() ? 0 : quiet + 1) {
            frame();
            library::PumpMessages();
            std::this_thread::sleep_for(std::chrono::milliseconds(3));
        }
    }

    support::TemporaryFolder folder;
};

TEST_F(Ahead, ReadsWhatTheDataName) {
    const std::string read[] = {"Someone.png", "Own.png", "Cut.png", "Called.png", "Next.png", "Automatic.png"};
    const std::string notRead[] = {"Value.png", "Uncalled.png", "Beyond.png"};
    for (const auto& name : read) MakeImage(name);
    for (const auto& name : notRead) MakeImage(name);

    const auto show = [](const char* name) { return Line(0, Code::Picture, {1}, {name}); };
    data.commonEvents.resize(4);
    data.commonEvents[1] = {"Calls", {}, List({Line(0, Code::Call, {2})})};
    data.commonEvents[2] = {"Shows", {}, List({show("Called.png")})};
    data.commonEvents[3] = {"Other", {}, List({show("Uncalled.png")})};
    data.commonEvents[0] = {"Menu", {StartCondition::Automatic, {}}, List({show("Automatic.png")})};
    // The map behind the door leads on, but that is too far away.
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
    Draw({"@a"}, {{page}});
    WaitForLoads([this] { game.now.lookAhead->Continue(game); });
    for (const auto& name : read) Spoil(name);
    for (const auto& name : notRead) Spoil(name);
    for (const auto& name : read) EXPECT_TRUE(game.images->files.Load(folder / "", name)) << name;
    for (const auto& name : notRead) EXPECT_FALSE(game.images->files.Load(folder / "", name)) << name;
    EXPECT_TRUE(reports.empty());
}

TEST_F(Ahead, FilesAreReadOnceUntilTheyChange) {
    const std::string home = folder / "";
    ImageFiles& files = game.images->files;
    MakeImage("Door.png", {8, 6});
    files.Expect({"Door.png"});
    files.ReadAhead(home);
    EXPECT_EQ(files.Load(home, "Door.png")->size, (library::Size{8, 6}));  // sooner than it is ready
    Spoil("Door.png");
    EXPECT_TRUE(files.Load(home, "Door.png"));  // although nobody holds it

    MakeImage("Door.png", {5, 5});
    files.Forget([](std::string_view name) { return name == "Door.png"; });
    EXPECT_EQ(files.Load(home, "Door.png")->size, (library::Size{5, 5}));
    MakeImage("Door.png", {7, 7});
    std::filesystem::last_write_time(folder / "Door.png",
                                     std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    EXPECT_EQ(files.Load(home, "Door.png")->size, (library::Size{7, 7}));
    EXPECT_FALSE(files.Load(home, "None.png"));
}

TEST_F(Ahead, MemoryIsBounded) {
    ImageFiles& files = game.images->files;
    MakeImage("0", {2048, 2048});
    std::vector<std::string> names = {"0"};
    while (names.size() < 20) {
        names.push_back(std::to_string(names.size()));
        std::filesystem::copy(folder / "0", folder / names.back());
    }
    const int before = library::CountTextures();
    files.Expect(names);
    WaitForLoads([&] { files.ReadAhead(folder / ""); });
    EXPECT_LE(library::CountTextures() - before, 8);  // 32 million pixels
    EXPECT_GE(library::CountTextures() - before, 6);
}

}  // namespace
}  // namespace varn
