#include <functional>
#include <limits>

#include "game/presentation/pictures.h"
#include "game/presentation/screen_effects.h"
#include "library/graphics/textures.h"
#include "platform/gpu/recording_device.h"
#include "tests/game/presentation/text_world.h"
#include "tests/support/media.h"
#include "tests/support/reference_image.h"
#include "tests/support/screen.h"

namespace varn {
namespace {

// Summarises a drawn frame: the bounding box of its non-black pixels, and the colour at the centre of that box.
struct DrawnArea {
    library::Rect box;
    uint32_t color = 0;
    bool operator==(const DrawnArea&) const = default;
};
void PrintTo(const DrawnArea& drawn, std::ostream* out) {
    *out << drawn.box.left << "," << drawn.box.top << " to " << drawn.box.right << "," << drawn.box.bottom << " "
         << std::hex << drawn.color << std::dec;
}

// Allows a difference of one pixel, because the edges of rotated pictures may be rounded either way.
bool Near(const library::Rect& a, const library::Rect& b) {
    return std::abs(a.left - b.left) <= 1 && std::abs(a.top - b.top) <= 1 && std::abs(a.right - b.right) <= 1 &&
           std::abs(a.bottom - b.bottom) <= 1;
}

class Pictures : public TextWorld {
protected:
    void SetUp() override {
        TextWorld::SetUp();
        SaveSolidImage("Red.png", {20, 10}, 0xFFC80000);
        SaveSolidImage("Grey.png", {20, 10}, 0xFF646464);
        // Four cells in one row: red, green, blue, white.
        library::Image sheet = library::MakeImage(80, 10, library::ARGB32);
        constexpr uint32_t colors[] = {0xFFFF0000, 0xFF00FF00, 0xFF0000FF, 0xFFFFFFFF};
        for (int y = 0; y < 10; ++y)
            for (int x = 0; x < 80; ++x) sheet.Row<uint32_t>(y)[x] = colors[x / 20];
        ASSERT_TRUE(library::WritePNG(folder / "Cells.png", sheet, 1));
    }
    void TearDown() override {
        game.state.pictures = {};
        game.now = {};
        TextWorld::TearDown();
    }
    void SaveSolidImage(std::string_view name, library::Size size, uint32_t color) {
        library::Image image = library::MakeImage(size.width, size.height, library::ARGB32);
        for (int y = 0; y < size.height; ++y) std::fill_n(image.Row<uint32_t>(y), size.width, color);
        ASSERT_TRUE(library::WritePNG(folder / name, image, 1));
    }

    static PictureShow Image(const char* name, int x, int y) {
        return {.source = name, .changes = {.positions = {{{x, y}}}, .opacity = 255, .blend = 0}};
    }
    PictureRecord& Show(int number, const PictureShow& show) {
        ShowPictures(game, number, number, show);
        return *game.state.pictures->Find(number);
    }
    void RunFrames(int count) {
        for (; count > 0; --count) game.state.pictures->UpdateAll(game);
    }
    int Get(int number, PropertyCode property) {
        return game.state.pictures->Find(number)->GetProperty(game, property);
    }

    DrawnArea Draw() {
        EXPECT_TRUE(BeginScreen(game));
        FinishMap(game);
        for (int layer : {-2, -1, 0, 1}) game.state.pictures->DrawLayer(game, layer);
        FinishScreen(game);
        const library::Image screen = *library::ReadTexture(library::BackScreen);
        library::Rect box = {Width, Height, 0, 0};
        const auto pixel = [&](int x, int y) { return screen.Row<uint32_t>(y)[x] & 0xFFFFFF; };
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < Width; ++x)
                if (pixel(x, y))
                    box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x + 1),
                           std::max(box.bottom, y + 1)};
        if (box.IsEmpty()) return {};
        return {box, pixel((box.left + box.right) / 2, (box.top + box.bottom) / 2)};
    }
};

TEST_F(Pictures, AreDrawnAccordingToTheirParameters) {
    constexpr uint32_t red = 0xC80000;
    const auto with = [](auto change) {
        PictureShow show = Image("Red.png", 100, 50);
        change(show);
        return show;
    };
    const struct {
        const char* what;
        PictureShow show;
        DrawnArea drawn;
    } cases[] = {
        {"unchanged", with([](PictureShow&) {}), {{100, 50, 120, 60}, red}},
        {"centre", with([](PictureShow& s) { s.anchor = 1; }), {{90, 45, 110, 55}, red}},
        {"bottom left", with([](PictureShow& s) { s.anchor = 2; }), {{100, 40, 120, 50}, red}},
        {"top right", with([](PictureShow& s) { s.anchor = 3; }), {{80, 50, 100, 60}, red}},
        {"bottom centre", with([](PictureShow& s) { s.anchor = 6; }), {{90, 40, 110, 50}, red}},
        {"zoomed about its corner",
         with([](PictureShow& s) {
             s.anchor = 4;
             s.changes.zoom = {200, 300};
         }),
         {{60, 20, 100, 50}, red}},
        {"a quarter turn about its centre",
         with([](PictureShow& s) { s.changes.angle = 900; }),
         {{105, 45, 115, 65}, red}},
        {"half transparent", with([](PictureShow& s) { s.changes.opacity = 128; }), {{100, 50, 120, 60}, 0x640000}},
        {"another cell",
         with([](PictureShow& s) {
             s.source = "Cells.png";
             s.columns = 4;
             s.changes.pattern = 3;
         }),
         {{100, 50, 120, 60}, 0x0000FF}},
        {"cropped",
         with([](PictureShow& s) { s.source = "<CUT/X15-25/Y2-6>Cells.png"; }),
         {{100, 50, 110, 54}, 0x00FF00}},
        {"a quad",
         with([](PictureShow& s) {
             s.kind = PictureKind::Quad;
             s.changes.positions = {{{10, 10}, {60, 10}, {10, 40}, {60, 40}}};
         }),
         {{10, 10, 60, 40}, red}},
        {"linked to the map", with([](PictureShow& s) { s.mapLinked = true; }), {{100, 50, 120, 60}, red}},
        {"no such cell", with([](PictureShow& s) { s.changes.pattern = 2; }), {}},
        {"a box",
         with([](PictureShow& s) {
             s.kind = PictureKind::Window;
             s.source = "<SQUARE>";
             s.columns = 30;
             s.rows = 20;
             s.changes.color = {{50, 100, 0}};
         }),
         {{100, 50, 130, 70}, 0x80FF00}},
    };
    game.state.map.x.viewPosition = 80;  // the view is scrolled 20 pixels to the right
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        game.state.pictures = {};
        Show(1, c.show);
        const DrawnArea drawn = Draw();
        EXPECT_TRUE(Near(drawn.box, c.drawn.box)) << testing::PrintToString(drawn);
        for (int shift = 0; shift < 24; shift += 8)
            EXPECT_NEAR(int(drawn.color >> shift & 255), int(c.drawn.color >> shift & 255), 1);
    }
}

// An empty gauge, for example, must draw nothing, even after a load.
TEST_F(Pictures, CanBeCroppedToNothing) {
    for (const char* name :
         {"<CUT/X0-0/Y0-10>Red.png", "<CUT/X0-20/Y10-4>Red.png", "<CUT/X2147483647-1/Y0-9>Red.png"}) {
        SCOPED_TRACE(name);
        Show(1, Image(name, 100, 50));
        EXPECT_EQ(Draw(), DrawnArea());
        EXPECT_EQ(Get(1, PropertyCode::Width) * Get(1, PropertyCode::Height), 0);
        SaveWriter writer;
        writer(*game.state.pictures);
        SaveReader reader(writer.bytes);
        reader(*game.state.pictures);
        game.state.pictures->LoadImages(game);
        EXPECT_EQ(Draw(), DrawnArea());
        EXPECT_TRUE(game.state.pictures->Find(1));
    }
    EXPECT_TRUE(reports.empty());
}

TEST_F(Pictures, MirroredTextIsVisibleAtTheScreenEdge) {
    PictureShow text = Image("H", 100, Height - 5);
    text.kind = PictureKind::Text;
    text.changes.zoom = {{100, -100}};
    Show(1, text);
    RunFrames(1);
    EXPECT_FALSE(Draw().box.IsEmpty());
}

TEST_F(Pictures, HugeIconsFillTheScreen) {
    SaveSolidImage("BasicData/icon001.png", {16, 16}, 0xFFC80000);
    PictureShow text = Image("", 0, 0);
    text.kind = PictureKind::Text;
    text.source = CodesToTokens("\\i[1]");
    text.changes.zoom = {{1000000, 1000000}};
    Show(1, text).ApplyEffect(game, EffectCode::Zoom, {10000000, 10000000});
    RunFrames(1);
    EXPECT_EQ(Draw(), (DrawnArea{{0, 0, Width, Height}, 0xC80000}));
}

TEST_F(Pictures, ColoursAbove100PercentAreAdded) {
    PictureShow show = Image("Grey.png", 0, 0);
    show.changes.color = {{200, 100, 50}};
    Show(1, show);
    EXPECT_EQ(Draw().color, 0xC86432u);  // 200% doubles red, 100% keeps green, 50% halves blue

    game.state.system.tone.current = {-155, 0, 0};
    EXPECT_EQ(Draw().color, 0xC86432u);
    ApplyToPictures(game, -5, -5, EffectCode::Move, {1});  // the tone does apply to pictures in the map's layers
    RunFrames(1);
    EXPECT_EQ(Draw().color, 0x8B6432u);
}

TEST_F(Pictures, FadeInInPlaceAndMoveFromTheirCurrentState) {
    PictureShow show = Image("Red.png", 100, 50);
    show.changes.frames = 10;
    Show(1, show);
    RunFrames(5);
    EXPECT_EQ(Get(1, PropertyCode::X), 100);
    EXPECT_EQ(Get(1, PropertyCode::Opacity), 128);  // half faded in
    RunFrames(5);
    EXPECT_EQ(Get(1, PropertyCode::Opacity), 255);

    PictureRecord& picture = *game.state.pictures->Find(1);
    picture.Move(game, {.positions = {{{200, 50}}}, .frames = 10});
    RunFrames(5);
    EXPECT_EQ(Get(1, PropertyCode::X), 150);
    picture.Move(game, {.positions = {{{10, 0}}}, .relative = true, .zoom = {{200, 200}}, .frames = 2});
    RunFrames(2);
    EXPECT_EQ(Get(1, PropertyCode::X), 150 + 10 + 10);  // the running move advanced one more frame
    EXPECT_EQ(Get(1, PropertyCode::ZoomX), 200);

    show.anchor = 1;  // the current position is converted to the new anchor
    show.changes.positions = {{{300, 50}}};
    Show(1, show);
    RunFrames(0);
    EXPECT_EQ(Get(1, PropertyCode::X), 190);
}

TEST_F(Pictures, FreeCornersStartAtTheCornersOfTheImage) {
    PictureShow show = Image("Red.png", 100, 50);
    show.changes.zoom = {200, 200};
    PictureRecord& picture = Show(1, show);
    picture.Move(game,
                 {.positions = {{{100, 50}, {140, 50}, {100, 90}, {140, 90}}}, .usesCorners = true, .frames = 10});
    EXPECT_TRUE(Near(Draw().box, {100, 50, 140, 70}));
    RunFrames(10);
    EXPECT_TRUE(Near(Draw().box, {100, 50, 140, 90}));
}

TEST_F(Pictures, DelayedCommandsWait) {
    PictureShow show = Image("Red.png", 0, 0);
    show.changes.delay = 3;
    Show(1, show);
    RunFrames(3);
    EXPECT_EQ(Draw(), DrawnArea());
    RunFrames(1);
    EXPECT_NE(Draw(), DrawnArea());

    PictureRecord& picture = *game.state.pictures->Find(1);
    picture.Move(game, {.positions = {{{90, 0}}}, .frames = 100});
    picture.Erase(game, {.frames = 0, .delay = 1});
    picture.Move(game, {.positions = {{{5, 5}}}, .delay = 9});
    RunFrames(2);
    ASSERT_TRUE(game.state.pictures->Find(1)) << "the picture still has a pending command";
    EXPECT_FALSE(picture.IsMoving());
    EXPECT_EQ(Draw(), DrawnArea());
    RunFrames(8);
    EXPECT_FALSE(game.state.pictures->Find(1));

    game.run.start.frameStep = 2;  // 30 frames per second; delays are in 60ths of a second
    show.changes.delay = 8;
    Show(1, show);
    RunFrames(4);
    EXPECT_EQ(Draw(), DrawnArea());
    RunFrames(1);
    EXPECT_NE(Draw(), DrawnArea());
}

TEST_F(Pictures, ThatWereIdleShowEachChange) {
    const DrawnArea red = {{100, 50, 120, 60}, 0xC80000};
    const struct {
        const char* what;
        std::function<void(PictureRecord&)> change;
        DrawnArea expected;
    } cases[] = {
        {"moved",
         [this](PictureRecord& p) {
             p.Move(game, {.positions = {{{5, 5}}}});
         },
         {{5, 5, 25, 15}, 0xC80000}},
        {"moved later",
         [this](PictureRecord& p) {
             p.Move(game, {.positions = {{{5, 5}}}, .delay = 1}), RunFrames(3);
         },
         {{5, 5, 25, 15}, 0xC80000}},
        {"filtered",
         [this](PictureRecord& p) { p.ApplyEffect(game, EffectCode::Invert, {}); },
         {{100, 50, 120, 60}, 0x37FFFF}},
        {"another image",
         [this](PictureRecord& p) { p.Show(game, Image("Grey.png", 100, 50)); },
         {{100, 50, 120, 60}, 0x646464}},
        {"erased", [this](PictureRecord& p) { p.Erase(game, {}); }, {}},
    };
    for (const auto& [what, change, expected] : cases) {
        SCOPED_TRACE(what);
        game.state.pictures = {};
        PictureRecord& picture = Show(1, Image("Red.png", 100, 50));
        EXPECT_EQ(Draw(), red);
        EXPECT_EQ(Draw(), red);
        change(picture);
        EXPECT_EQ(Draw(), expected);
    }
}

TEST_F(Pictures, FadeOutInPlace) {
    PictureRecord& picture = Show(1, Image("Red.png", 100, 50));
    picture.Move(game, {.positions = {{{200, 50}}}, .frames = 10});
    picture.Erase(game, {.frames = 4});
    picture.Erase(game, {.frames = 0});  // ignored, because it is already fading out
    RunFrames(2);
    EXPECT_EQ(Draw().box.left, 200);
    EXPECT_NEAR(int(Draw().color >> 16), 100, 1);
    EXPECT_NEAR(Get(1, PropertyCode::Opacity), 128, 1);
    RunFrames(2);
    EXPECT_FALSE(game.state.pictures->Find(1));

    PictureShow show = Image("Red.png", 100, 50);
    Show(1, show).Erase(game, {.frames = 10});
    RunFrames(4);
    show.changes.frames = 10;
    Show(1, show);  // fades back in from half opacity
    EXPECT_NEAR(Get(1, PropertyCode::Opacity), 128, 1);
    RunFrames(10);
    EXPECT_EQ(Get(1, PropertyCode::Opacity), 255);
}

TEST_F(Pictures, AppearInPlaceWhenTheirPositionIsRelative) {
    game.state.map.x.viewPosition = 400;
    PictureShow show = Image("Red.png", 50, 20);
    show.mapLinked = show.changes.relative = true;
    show.changes.frames = 10;
    Show(1, show);
    RunFrames(5);
    EXPECT_EQ(Draw().box, (library::Rect{50, 20, 70, 30}));
    show.kind = PictureKind::Quad;
    show.changes.positions = {{{10, 10}, {60, 10}, {10, 40}, {60, 40}}};
    Show(2, show);
    game.state.pictures->Find(1)->EraseNow();
    RunFrames(5);
    EXPECT_TRUE(Near(Draw().box, {10, 10, 60, 40}));

    show = {.kind = PictureKind::Text, .source = "a", .changes = {.positions = {{{90, 0}}}, .opacity = 255}};
    Show(3, show);
    show.changes.positions = {};
    show.changes.relative = true;
    show.changes.frames = 10;
    Show(3, show);  // shown again at the same position
    RunFrames(5);
    EXPECT_EQ(Get(3, PropertyCode::X), 90);
}

TEST_F(Pictures, MoviesPlayUntilSomethingElseIsShown) {
    support::RunFfmpeg("-f lavfi -i \"color=red:s=32x16:r=25:d=1\" -c:v libtheora " + folder / "Clip.ogv");
    PictureRecord& picture = Show(1, Image("Clip.ogv", 0, 0));
    RunFrames(1);
    EXPECT_EQ(picture.movie.playing, 1);
    EXPECT_EQ(Get(1, PropertyCode::MovieLength), 1000);
    ApplyToPictures(game, 1, 1, EffectCode::MovieSpeed, {50});
    ApplyToPictures(game, 1, 1, EffectCode::MovieSpeed, {0});
    RunFrames(1);
    EXPECT_EQ(picture.movie.playing, 0);

    ApplyToPictures(game, 1, 1, EffectCode::MoviePosition, {520});
    PictureShow quad = Image("Clip.ogv", 0, 0);
    quad.kind = PictureKind::Quad;
    Show(1, quad);
    RunFrames(1);
    EXPECT_EQ(Get(1, PropertyCode::MoviePosition), 520) << "changing to a quad keeps the playback position";
    Show(1, Image("Clip.ogv", 0, 0));
    EXPECT_EQ(Get(1, PropertyCode::MoviePosition), 0);
    RunFrames(1);
    EXPECT_EQ(picture.movie.playing, 1);
    EXPECT_EQ(picture.movie.speed, 50);

    game.now.screen.images = {};  // forces all files to be reloaded
    game.state.pictures->LoadImages(game);
    RunFrames(1);
    EXPECT_EQ(picture.movie.playing, 1);

    ApplyToPictures(game, 1, 1, EffectCode::MovieSpeed, {10000});
    EXPECT_TRUE(support::Eventually([&] { return RunFrames(1), picture.movie.playing == 0; }));
    ApplyToPictures(game, 1, 1, EffectCode::MovieSpeed, {100});
    EXPECT_EQ(Get(1, PropertyCode::MoviePosition), 960) << "changing the speed doesn't restart a finished movie";

    PictureShow shape = Image("<SQUARE>", 0, 0);
    shape.kind = PictureKind::Window;
    Show(1, shape);
    EXPECT_FALSE(picture.image);
}

TEST_F(Pictures, EffectsChangeTheirAppearanceOverTime) {
    const struct {
        const char* what;
        EffectCode effect;
        std::array<int, 4> values;
        std::vector<std::pair<int, DrawnArea>> expected;  // frame number and expected result
    } cases[] = {
        {"shift",
         EffectCode::Shift,
         {40, 20, 0, 4},
         {{2, {{120, 60, 140, 70}, 0x646464}}, {4, {{140, 70, 160, 80}, 0x646464}}}},
        {"shake",
         EffectCode::Shake,
         {8, 0, 2, 4},
         {{2, {{96, 50, 116, 60}, 0x646464}}, {16, {{100, 50, 120, 60}, 0x646464}}}},
        {"focus", EffectCode::Focus, {0, 0, 200, 0}, {{1, {{200, 100, 240, 120}, 0x646464}}}},
        {"tint", EffectCode::Tint, {-200, -200, -200, 4}, {{1, {}}, {4, {{100, 50, 120, 60}, 0x646464}}}},
        {"tone", EffectCode::Tone, {200, 0, 0, 0}, {{1, {{100, 50, 120, 60}, 0xC86464}}}},
        {"zoom", EffectCode::Zoom, {200, 100, 0, 0}, {{1, {{100, 50, 140, 60}, 0x646464}}}},
        {"rotation", EffectCode::Rotation, {900, 0, 0, 0}, {{1, {{105, 45, 115, 65}, 0x646464}}}},
        {"fade", EffectCode::Opacity, {-255, 0, 0, 2}, {{2, {}}}},
        {"orbit", EffectCode::Orbit, {30, 0, 0, 0}, {{1, {{130, 50, 150, 60}, 0x646464}}}},
        {"invert", EffectCode::Invert, {}, {{0, {{100, 50, 120, 60}, 0x9B9B9B}}}},
        {"reset", EffectCode::EndEffects, {}, {{0, {{100, 50, 120, 60}, 0x646464}}}},
    };
    for (const auto& c : cases) {
        game.state.pictures = {};
        Show(1, Image("Grey.png", 100, 50));
        ApplyToPictures(game, 1, 1, c.effect, c.values);
        int frames = 0;
        for (const auto& [at, expected] : c.expected) {
            SCOPED_TRACE(c.what + std::to_string(at));
            RunFrames(at - frames);
            frames = at;
            const DrawnArea drawn = Draw();
            EXPECT_TRUE(Near(drawn.box, expected.box) && drawn.color == expected.color)
                << testing::PrintToString(drawn);
        }
    }
}

TEST_F(Pictures, EffectsDoNotCarryOverToANewPictureWithTheSameNumber) {
    Show(1, Image("Grey.png", 100, 50)).ApplyEffect(game, EffectCode::Shift, {40, 0, 0, 0});
    game.state.pictures->Find(1)->Erase(game, {});
    Show(1, Image("Red.png", 100, 50));
    EXPECT_EQ(Draw().box.left, 100);
}

TEST_F(Pictures, PatternsAnimateBackAndForth) {
    PictureShow show = Image("Cells.png", 0, 0);
    show.columns = 4;
    Show(1, show);
    ApplyToPictures(game, 1, 1, EffectCode::PatternsPingPong, {1, 3, 0, 2});
    std::string shown;
    for (int i = 0; i < 6; ++i, RunFrames(2)) {
        const uint32_t color = Draw().color;
        shown += color == 0xFF0000 ? 'r' : color == 0x00FF00 ? 'g' : color == 0x0000FF ? 'b' : '?';
    }
    EXPECT_EQ(shown, "rgbgrg");
    ApplyToPictures(game, 1, 1, EffectCode::PatternsPingPong, {2, 2, 0, 2});
    RunFrames(6);
    EXPECT_EQ(Draw().color, 0x00FF00u);

    show.changes.pattern = 1;
    ApplyToPictures(game, 1, 1, EffectCode::PatternsOnce, {1, 3, 0, 2});
    RunFrames(5);
    Show(1, show);  // while the animation's last cell is still shown
    EXPECT_EQ(Draw().color, 0x0000FFu);
    RunFrames(1);
    EXPECT_EQ(Draw().color, 0xFF0000u);
}

TEST_F(Pictures, AreFilteredAgainAfterTheGpuContextIsLost) {
    library::EndLibrary();
    platform::gpu::SimulateLossDetection();
    Start(library::Renderer::OpenGL3);
    Show(1, Image("Red.png", 0, 0));
    ApplyToPictures(game, 1, 1, EffectCode::Invert, {});
    EXPECT_EQ(Draw().color, 0x37FFFFu);
    platform::gpu::LoseDevice();
    library::PresentFrame();
    EXPECT_EQ(Draw().color, 0x37FFFFu);
    platform::gpu::SimulateLossDetection(false);
}

TEST_F(Pictures, ShareOneImageAndReloadItWhenItsFileChanges) {
    const int before = library::CountTextures();
    ShowPictures(game, 1, 100, Image("Red.png", 0, 0));
    EXPECT_EQ(library::CountTextures(), before + 2);  // the image and its cell

    ApplyToPictures(game, 7, 7, EffectCode::Invert, {});
    ApplyToPictures(game, 200, 201, EffectCode::Copy, {7});  // copies are not filtered again
    game.state.pictures->pictures.erase(game.state.pictures->pictures.begin(), game.state.pictures->pictures.end() - 1);
    EXPECT_EQ(Draw().color, 0x37FFFFu);
    ApplyToPictures(game, 201, 201, EffectCode::EndFilters, {});
    EXPECT_EQ(Draw().color, 0xC80000u);

    SaveSolidImage("Red.png", {30, 30}, 0xFF00C800);
    InvalidateFiles(game, {"RED.PNG"});
    EXPECT_EQ(Draw(), (DrawnArea{{0, 0, 30, 30}, 0x00C800}));
    std::filesystem::remove(folder / "Red.png");
    InvalidateFiles(game, {"Red.png"});
    EXPECT_EQ(Draw(), (DrawnArea{{0, 0, 30, 30}, 0x00C800})) << "the image is kept when its file is deleted";
    EXPECT_TRUE(reports.empty());
}

TEST_F(Pictures, CannotShowFilesFromOutsideTheGame) {
    const support::TemporaryFolder outside;
    std::filesystem::copy(folder / "Red.png", outside / "Photo.png");
    std::filesystem::create_directory_symlink(outside.path, folder / "Album");
    for (const std::string& name :
         {"../" + outside.path.substr(outside.path.rfind('/') + 1) + "/Photo.png", std::string("Album/Photo.png")}) {
        reports.clear();
        Show(1, Image(name.c_str(), 0, 0));
        EXPECT_FALSE(game.state.pictures->Find(1)->image) << name;
        EXPECT_FALSE(LoadTexture(game, name)) << name;
        ASSERT_EQ(reports.size(), 2u) << name;
        for (const std::string& report : reports) EXPECT_NE(report.find(name), report.npos) << report;
    }
}

TEST_F(Pictures, AreCopiedAndMovedByNumber) {
    Show(3, Image("Red.png", 0, 0));
    Show(11, Image("Grey.png", 50, 0));
    ApplyToPictures(game, 10, 12, EffectCode::Copy, {3});
    const auto numbers = [this] {
        std::string text;
        for (const auto& picture : game.state.pictures->pictures)
            text += std::to_string(picture.number) + (picture.erased ? "- " : " ");
        return text;
    };
    EXPECT_EQ(numbers(), "3 10 11 12 ");
    EXPECT_EQ(game.state.pictures->Find(11)->fileName, "Red.png");
    ApplyToPictures(game, 5, 4, EffectCode::Move, {3});  // a reversed range still counts upwards
    EXPECT_EQ(numbers(), "3- 5 6 10 11 12 ");
    ApplyToPictures(game, 1, 2, EffectCode::Copy, {99});
    RunFrames(1);
    EXPECT_EQ(numbers(), "5 6 10 11 12 ");
}

TEST_F(Pictures, SupportMouseHitTesting) {
    PictureShow show = Image("Red.png", 100, 50);
    show.changes.angle = 900;
    Show(1, show);
    show = Image("Red.png", 0, 0);
    show.kind = PictureKind::Quad;
    show.changes.positions = {{{0, 0}, {40, 20}, {0, 20}, {40, 40}}};
    Show(2, show);
    show.changes.positions = {{{20, 0}, {20, 0}, {0, 40}, {40, 40}}};  // a triangle
    Show(3, show);
    show.changes.positions = {{{0, 0}, {40, 40}, {0, 40}, {40, 0}}};  // twisted
    Show(4, show);
    show.changes.zoom = {0, 0};  // a point
    Show(5, show);
    Draw();
    Show(6, show);  // not drawn yet, so it has no area
    const struct {
        int picture, x, y;
        bool over;
    } cases[] = {{1, 110, 46, true},   {1, 101, 55, false}, {2, 20, 20, true},   {2, 30, 5, false},
                 {2, 0, 0, true},      {3, 20, 20, true},   {3, 70, 100, false}, {4, 20, 35, true},
                 {5, 300, 200, false}, {6, 300, 200, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.picture << " at " << c.x << "," << c.y);
        game.input.mouseX = c.x;
        game.input.mouseY = c.y;
        EXPECT_EQ(Get(c.picture, PropertyCode::UnderMouse), c.over);
    }
}

TEST_F(Pictures, WrapAroundOnLoopingMaps) {
    PictureShow show = Image("Red.png", 10, 0);
    show.mapLinked = true;
    Show(1, show);
    auto& map = game.state.map.x;
    map.cells = 20;  // 640 pixels
    map.loops = true;
    map.viewPosition = 600 * 4;
    EXPECT_EQ(Draw().box, (library::Rect{50, 0, 70, 10}));
    show.changes.positions[0] = {60, 0};
    show.changes.frames = 10;
    Show(1, show);
    RunFrames(5);
    EXPECT_EQ(Draw().box.left, 55) << "it takes the shorter way around";
    show.changes.positions[0] = {50, 0};
    show.changes.frames = 0;
    Show(1, show);
    show.mapLinked = false;
    show.changes.relative = true;  // when unlinked from the map, it keeps its position on the screen
    show.changes.positions = {};
    Show(1, show);
    EXPECT_EQ(Get(1, PropertyCode::X), 50);

    PictureShow wide = Image("Red.png", 500, 0);
    wide.mapLinked = true;
    wide.changes.zoom = {{1000, 100}};
    map.viewPosition = 0;
    Show(1, wide);
    EXPECT_EQ(Draw().box, (library::Rect{0, 0, 60, 10})) << "it extends across the edge of the map";
}

// Scripts can set any value. None may cause an overflow, and even a huge gradient must be drawn quickly.
TEST_F(Pictures, ExtremeValuesDoNotOverflow) {
    constexpr int maxInt = std::numeric_limits<int>::max(), minInt = std::numeric_limits<int>::min();
    const std::pair<PictureKind, const char*> kinds[] = {{PictureKind::Image, "Red.png"},
                                                         {PictureKind::Quad, "Red.png"},
                                                         {PictureKind::Window, "Cells.png"},
                                                         {PictureKind::Shape, "<SQUARE>"},
                                                         {PictureKind::Shape, "<GRADX-900-009>"},
                                                         {PictureKind::Shape, "<GRADY-900-009>"},
                                                         {PictureKind::Text, "Text"}};
    for (const auto& [kind, source] : kinds)
        for (const int n : {minInt, maxInt})
            for (const EffectCode effect :
                 {EffectCode(-1), EffectCode::Shift, EffectCode::Shake, EffectCode::Focus, EffectCode::ZoomPulse,
                  EffectCode::Orbit, EffectCode::Zoom, EffectCode::Rotation, EffectCode::Opacity}) {
                SCOPED_TRACE(testing::Message() << source << ' ' << n << " effect " << int(effect));
                const bool hasSize = kind == PictureKind::Window || kind == PictureKind::Shape;
                PictureShow show = {.kind = kind, .source = source, .mapLinked = n > 0};
                if (hasSize) show.columns = show.rows = n;
                show.changes = {.positions = {{{n, n}, {n, 0}, {0, n}, {n, n}}},
                                .opacity = n,
                                .blend = 0,
                                .zoom = {{n, n}},
                                .angle = n,
                                .color = {{n, n, n}},
                                .frames = n};
                Show(1, Image("Red.png", 0, 0));
                PictureRecord& picture = Show(1, show);
                picture.ApplyEffect(game, effect, {n, n, n, maxInt});
                for (int i = 0; i < 2; ++i) RunFrames(1), Draw();
                for (int property = 0; property <= 20; ++property) picture.GetProperty(game, PropertyCode(property));
            }
}

TEST_F(Pictures, InvalidSourcesAndDivisionsAreReported) {
    for (const char* name : {"None.png", "<OTHER>", ""}) Show(1, Image(name, 0, 0));
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_NE(reports[0].find("None.png"), std::string::npos);
    reports.clear();

    PictureShow shape = Image("<STAR>", 0, 0);
    shape.kind = PictureKind::Window;
    Show(1, shape);
    PictureShow divided = Image("Red.png", 0, 0);
    divided.columns = divided.rows = 100;
    Show(2, divided);
    divided.columns = 30;
    divided.rows = 1;
    Show(3, divided);
    EXPECT_EQ(reports.size(), 3u);
    EXPECT_EQ(Draw().box, (library::Rect{0, 0, 20, 10})) << "the last one is shown undivided";
}

// Every format version starts a saved picture with the same fields, so older saves are tested by truncating a new one.
TEST_F(Pictures, AreSavedAndLoaded) {
    PictureShow show = Image("Cells.png", 30, 20);
    show.columns = 4;
    show.changes.pattern = 2;
    show.changes.frames = 20;
    show.changes.color = {{100, 50, 100}};
    Show(5, show);
    PictureRecord& picture = *game.state.pictures->Find(5);
    picture.ApplyEffect(game, EffectCode::Shift, {10, 0, 0, 0});
    picture.ApplyEffect(game, EffectCode::Invert, {});
    RunFrames(20);
    const DrawnArea drawn = Draw();
    Show(6, {.kind = PictureKind::Text, .source = "Hello", .changes = {.opacity = 255}});
    Show(7, Image("<SCREENSHOT>", 0, 0));

    SaveWriter writer;
    writer(*game.state.pictures);
    game.state.pictures = {};
    SaveReader reader(writer.bytes);
    reader(*game.state.pictures);
    ASSERT_TRUE(reader.Ok() && !reader.Remaining());
    ASSERT_EQ(game.state.pictures->pictures.size(), 2u) << "a screenshot picture is not restored";
    game.state.pictures->LoadImages(game);
    EXPECT_EQ(GetPictureText(game, 6), "Hello");
    game.state.pictures->pictures.pop_back();
    EXPECT_EQ(Draw(), drawn);

    constexpr size_t filterSize = 4 + 5 * 4;
    const struct {
        int version;
        size_t size;  // of a picture, after its file name
        DrawnArea drawn;
    } oldSaves[] = {
        {138, 383 + filterSize + 28, drawn},
        {104, 72, {{30, 20, 50, 30}, 0x008000}},  // a picture ends after its colours
    };
    writer.bytes[0] = 1;  // the number of pictures
    for (const auto& save : oldSaves) {
        SCOPED_TRACE(save.version);
        writer.bytes.resize(2 + 12 + sizeof "Cells.png" + save.size);
        SaveReader old(writer.bytes, save.version);
        old(*game.state.pictures);
        ASSERT_TRUE(old.Ok() && !old.Remaining());
        game.state.pictures->LoadImages(game);
        EXPECT_EQ(Draw(), save.drawn);
    }

    writer.bytes.pop_back();
    SaveReader truncated(writer.bytes, 104);
    truncated(*game.state.pictures);
    EXPECT_FALSE(truncated.Ok());
}

TEST_F(Pictures, EffectsFromCorruptSavesRunSafely) {
    PictureEffects& effects = Show(1, Image("Red.png", 0, 0)).effects.GetOrCreate();
    for (int* value : {&effects.flash.period, &effects.zoomPulse.period, &effects.zoomPulse.countdown,
                       &effects.animation.pattern, &effects.animation.interval})
        *value = std::numeric_limits<int>::max();
    effects.animation.countdown = 1;
    game.state.pictures->Find(1)->remainingFrames = std::numeric_limits<int>::min();
    SaveWriter writer;
    writer(*game.state.pictures);
    SaveReader reader(writer.bytes);
    reader(*game.state.pictures);
    RunFrames(2);
    EXPECT_TRUE(game.state.pictures->Find(1));
}

TEST_F(Pictures, MatchTheReferenceImage) {
    library::Image skin = library::MakeImage(24, 24, library::ARGB32);
    for (int y = 0; y < 24; ++y)
        for (int x = 0; x < 24; ++x)
            skin.Row<uint32_t>(y)[x] = 0xFF202040u + uint32_t(x % 8 * 24 << 16) + uint32_t(y % 8 * 24 << 8);
    ASSERT_TRUE(library::WritePNG(folder / "Frame.png", skin, 1));
    const auto window = [](const char* source, int x, int y, int width, int height) {
        PictureShow show = Image(source, x, y);
        show.kind = PictureKind::Window;
        show.columns = width;
        show.rows = height;
        return show;
    };
    Show(1, window("<GRADX-900-009>", 0, 0, 320, 120));
    Show(2, window("<GRADY-990-099>", 0, 240, 320, -120));  // drawn upwards from the bottom
    Show(3, window("Frame.png", 10, 10, 90, 60));
    PictureShow tiled = window("Frame.png", 110, 10, 90, 60);
    tiled.tiledWindow = true;
    Show(4, tiled);
    int x = 10;
    for (const char* shape : {"<SQUARE>FRAME", "<CIRCLE>", "<CIRCLE>FRAME", "<TRI-UP>", "<TRI-RIGHT>FRAME", "<LINE>"})
        Show(x, window(shape, x, 80, 40, 30)), x += 50;
    for (int i = 0; i < 3; ++i) {
        PictureShow text = {.kind = PictureKind::Text,
                            .source = "Turned text",
                            .changes = {.positions = {{{160, 180}}}, .opacity = 255 - i * 80, .angle = i * 450}};
        text.anchor = i == 2 ? 1 : 0;
        if (i == 1) text.changes.zoom = {150, 100};
        Show(500 + i, text);
    }
    PictureShow quad = Image("Cells.png", 0, 0);
    quad.kind = PictureKind::Quad;
    quad.changes.positions = {{{20, 140}, {110, 160}, {40, 230}, {90, 200}}};
    Show(600, quad);
    PictureShow additive = Image("Cells.png", 230, 20);
    additive.changes.blend = 1;
    additive.changes.angle = 300;
    additive.changes.opacity = 160;
    Show(601, additive);
    for (int i = 0; i < 3; ++i) {  // subtracted, multiplied, inverted
        PictureShow blended = Image("Cells.png", 215, 150 + i * 25);
        blended.changes.blend = 2 + i;
        Show(602 + i, blended);
    }
    RunFrames(1);
    Draw();
    support::ExpectMatchesReference("pictures", *library::ReadTexture(library::BackScreen));
}

}  // namespace
}  // namespace varn
