// Tests of map rendering. Every tile and every cell of a character's sprite sheet has a unique colour.
#include <limits>

#include "game/play/map/map_view.h"
#include "game/presentation/images.h"
#include "game/presentation/screen_effects.h"
#include "library/core/handles.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/library.h"
#include "platform/window.h"
#include "tests/game/play/map/map_world.h"

namespace varn {
namespace {

constexpr int TileSize = 32;

class MapDrawing : public MapWorld {
protected:
    void SetUp() override {
        platform::UseHiddenDisplay();
        EXPECT_TRUE(library::ChangeScreenMode({160, 96}));  // 5 x 3 cells
        library::SelectRenderer(library::Renderer::Software);
        ASSERT_TRUE(library::StartLibrary());
        library::SetRenderTarget(library::BackScreen);
        game.run.start.screenWidth = 160, game.run.start.screenHeight = 96;
        AddImage("Tiles.png", 8, 1, {TileSize, TileSize},
                 [](int column, int) { return 0xFF000010u + uint32_t(column); });
        AddImage("Lake.png", 6, 10, {TileSize / 2, TileSize / 2},
                 [](int column, int row) { return 0xFF200000u + uint32_t(column * 16 + row); });
        AddImage("Someone.png", 6, 4, {16, 40},
                 [](int column, int row) { return 0xFF00FF00u + uint32_t(column * 16 + row); });
        AddImage("Sky.png", 2, 1, {80, 96}, [](int column, int) { return column ? 0xFF8080FFu : 0xFF0000FFu; });
        TileSet tiles = *data.tileSets[0];
        tiles.images[0] = "Tiles.png";
        tiles.images[Lake] = "Lake.png";
        data.tileSets[0] = std::make_shared<const TileSet>(tiles);
    }
    void TearDown() override {
        game.now.screen.map = {};
        game.images = {};
        library::EndLibrary();
        platform::UseHiddenDisplay(false);
    }
    void AddImage(const char* name, int columns, int rows, library::Size cell, uint32_t (*color)(int column, int row)) {
        const library::Size size = {columns * cell.width, rows * cell.height};
        library::Image image = library::MakeImage(size.width, size.height, library::ARGB32);
        for (int y = 0; y < size.height; ++y)
            for (int x = 0; x < size.width; ++x) image.Row<uint32_t>(y)[x] = color(x / cell.width, y / cell.height);
        game.images->images[name] = std::make_shared<const Texture>(
            Texture{library::OwnedHandle(library::MakeTexture(image).ValueOr(-1)), size});
    }
    void Show() {
        game.now.screen.map->UpdateScroll(game);
        Paint();
    }
    void Paint() {
        library::ClearScreen();
        game.now.screen.map->DrawPanorama(game, MapInk(game));
        game.now.screen.map->DrawGround(game, MapInk(game));
        game.now.screen.map->DrawCharacters(game, MapInk(game));
        game.now.screen.map->DrawFog(game, MapInk(game));
        screen = *library::ReadTexture(library::BackScreen);
    }
    uint32_t At(int x, int y) { return screen.Row<uint32_t>(y)[x] & 0xFFFFFF; }
    static constexpr uint32_t TileColor(int tile) { return 0x10u + uint32_t(tile); }
    static constexpr uint32_t BodyColor(int column, int row) { return 0x00FF00u + uint32_t(column * 16 + row); }

    library::Image screen;
};

TEST_F(MapDrawing, TilesAreDrawnInFrontOfOrAboveCharacters) {
    // The character is 40 pixels tall and centred in its cell, so its head extends into the cell above.
    BuildMap({".*.^.", ".a.b.", ".^..."});
    Show();
    EXPECT_EQ(At(5, 5), TileColor(Free));
    EXPECT_EQ(At(48, 50), BodyColor(1, 0));
    EXPECT_EQ(At(48, 26), TileColor(Above)) << "this tile covers all characters";
    EXPECT_EQ(At(112, 26), BodyColor(1, 0)) << "this tile covers only characters further up than this one";
    FindEvent(0).SlideByPixels(game, 0, 8);
    FindEvent(0).SnapDrawnPosition(game);
    Show();
    EXPECT_EQ(At(48, 66), TileColor(InFront)) << "the character's feet are behind the tile";
    FindEvent(0).topPriority = true;
    Show();
    EXPECT_EQ(At(48, 66), BodyColor(1, 0));
}

TEST_F(MapDrawing, TileFlagChangesApplyImmediatelyWithoutReloading) {
    AddImage("Tiles.png", 7, 1, {TileSize, TileSize}, [](int column, int) { return 0xFF000010u + uint32_t(column); });
    BuildMap({"...", ".a."});
    Show();
    EXPECT_EQ(At(48, 26), BodyColor(1, 0));
    EXPECT_EQ(reports.size(), 1u) << "the image is too narrow";
    Run({Line(0, Code::TileFlags, {TileSet::BaseTiles + Free, TileSet::AlwaysAbove})});
    Show();
    EXPECT_EQ(At(48, 26), TileColor(Free));
    EXPECT_EQ(reports.size(), 1u) << "the image was not reloaded";
}

TEST_F(MapDrawing, AutotilesAreDrawnInQuartersAndAnimate) {
    BuildMap(Sketch(3, "....."));
    map.SetTiles(1, {1, 1, 2, 2}, (Lake + 1) * MapData::EmptyCell + 123, false);
    const auto lakeColor = [](int column, int row) { return 0x200000u + uint32_t(column * 16 + row); };
    Show();
    EXPECT_EQ(At(34, 34), lakeColor(0, 0));
    EXPECT_EQ(At(60, 34), lakeColor(1, 2));
    EXPECT_EQ(At(34, 60), lakeColor(0, 5));
    EXPECT_EQ(At(60, 60), lakeColor(1, 7));
    map.frames = 20;
    Show();
    EXPECT_EQ(At(34, 34), lakeColor(2, 0));
    map.frames = 60;
    Show();
    EXPECT_EQ(At(34, 34), lakeColor(0, 0));
    EXPECT_EQ(GetTileProperty(game, TileProperty::Pattern, 3, 2, 1, true), 2);
    EXPECT_EQ(GetTileProperty(game, TileProperty::ImageCell, 3, 3, 1, true), 44);
    EXPECT_EQ(GetTileProperty(game, TileProperty::CycleLength, 2, 2, 1, false), 60);
}

TEST_F(MapDrawing, UpperLayersCoverLowerOnes) {
    BuildMap(Sketch(3, "....."));
    constexpr int water = (Lake + 1) * MapData::EmptyCell;
    map.SetTiles(0, {0, 0, 1, 1}, water, false);
    map.SetTiles(1, {0, 0, 1, 1}, Wall, false);
    map.SetTiles(1, {1, 0, 3, 1}, water, false);
    map.SetTiles(2, {2, 0, 3, 1}, Counter, false);
    Show();
    EXPECT_EQ(At(5, 5), TileColor(Wall));
    EXPECT_EQ(At(TileSize + 5, 5), 0x200000u);
    EXPECT_EQ(At(2 * TileSize + 5, 5), TileColor(Counter));
}

TEST_F(MapDrawing, ImagesCanReplaceTiles) {
    AddImage("Ground.png", 2, 1, {TileSize, TileSize}, [](int column, int) { return 0xFF000001u + uint32_t(column); });
    AddImage("House.png", 1, 1, {2 * TileSize, 2 * TileSize}, [](int, int) { return 0xFF0000AAu; });
    AddImage("Tree.png", 1, 1, {TileSize, 2 * TileSize}, [](int, int) { return 0xFF0000BBu; });
    game.state.system.mapFromImages = true;
    auto& images = game.state.system.tileImages;
    images.resize(50);
    images[33 + Free] = {.file = "Ground.png", .frames = 2, .period = 10};
    images[33 + Wall] = {.file = "House.png"};
    images[33 + Above] = {.file = "Tree.png", .y = -TileSize};
    BuildMap({"#......", ".......", "......b", "....*..", "......."});
    map.tileImages[Lake] = "Tree.png";  // not a valid autotile image
    Show();
    EXPECT_TRUE(reports.empty()) << "the tileset's images are ignored";
    EXPECT_EQ(At(5, 5), 0xAAu);
    EXPECT_EQ(At(TileSize + 5, TileSize + 5), 0xAAu) << "the neighbouring ground does not cover the house";
    EXPECT_EQ(At(2 * TileSize + 5, 5), 1u);
    EXPECT_EQ(At(4 * TileSize + 5, 2 * TileSize + 5), 0xBBu) << "the base of the tree is below the screen";
    map.x.viewPosition = TileSize * 4;
    map.frames = 10;
    Show();
    EXPECT_EQ(At(5, 5), 0xAAu) << "the house extends into view from the left";
    EXPECT_EQ(At(TileSize + 5, 5), 2u);
}

TEST_F(MapDrawing, OneImageMayBeAsLargeAsTheMap) {
    AddImage("Ground.png", 1, 1, {TileSize, TileSize}, [](int, int) { return 0xFF000001u; });
    AddImage("Land.png", 1, 1, {180 * TileSize, TileSize}, [](int, int) { return 0xFF0000AAu; });
    game.state.system.mapFromImages = true;
    auto& images = game.state.system.tileImages;
    images.resize(50);
    images[33 + Free] = {.file = "Ground.png"};
    images[33 + Wall] = {.file = "Land.png"};
    const std::string land = "#" + std::string(179, '.'), ground(180, '.');
    BuildMap({land, ground, ground});
    map.x.viewPosition = 175 * TileSize * 4;
    Show();
    EXPECT_EQ(At(155, 5), 0xAAu);
    EXPECT_EQ(At(155, TileSize + 5), 1u);
}

TEST_F(MapDrawing, CharactersAreDrawnAccordingToTheirState) {
    BuildMap({".....", "..a..", "....."});
    const int x = 2 * TileSize + TileSize / 2, y = 50;
    FindEvent(0).Face(9);
    FindEvent(0).pattern = 2;
    Show();
    EXPECT_EQ(At(x, y), BodyColor(5, 3));
    FindEvent(0).fixedFrame = 8;
    Show();
    EXPECT_EQ(At(x, y), BodyColor(1, 1));
    FindEvent(0).fixedFrame = 0;
    FindEvent(0).opacity = 0;
    Show();
    EXPECT_EQ(At(x, y), TileColor(Free));
    FindEvent(0).opacity = 255;
    map.SetTiles(0, {2, 1, 3, 2}, Bush, false);
    Show();
    EXPECT_EQ(At(x, 47), BodyColor(5, 3));
    EXPECT_NEAR(At(x, 60) >> 8 & 0xFF, 85, 3) << "the feet are translucent in a bush";
    FindEvent(0).tile = Wall;
    Show();
    EXPECT_EQ(At(x, 40), TileColor(Wall));
    Hero().graphic = "Someone.png";
    Show();
    EXPECT_TRUE(reports.empty()) << "shadow images are optional";
}

TEST_F(MapDrawing, FourDirectionSpritesFaceUpOrDownOnDiagonals) {
    data.basic.settings[BasicInfo::Facings] = 4;
    AddImage("Someone.png", 3, 4, {16, 40}, [](int column, int row) { return 0xFF000000u + BodyColor(column, row); });
    BuildMap({".....", "..a..", "....."});
    for (const auto& [direction, row] : {std::pair{1, 0}, {3, 0}, {7, 3}, {9, 3}, {4, 1}}) {
        Put(9100006, direction);
        Show();
        EXPECT_EQ(At(2 * TileSize + TileSize / 2, 50), BodyColor(1, row)) << direction;
    }
}

TEST_F(MapDrawing, ScriptsCanQueryACharactersSizeBeforeItIsDrawn) {
    BuildMap({"a"});
    Run({Line(0, Code::Query, {V + 1, 31, 0}), Line(0, Code::Query, {V + 2, 32, 0})});
    EXPECT_EQ((Point{Get(V + 1), Get(V + 2)}), (Point{16, 40}));
}

TEST_F(MapDrawing, ShadowsAreDrawnUnderCharactersAndTileEvents) {
    AddImage("Shade.png", 6, 4, {48, 8},  // wider than the character and the tile
             [](int column, int row) { return 0xFF333300u + uint32_t(column * 16 + row); });
    DataTable& shadows = game.now.system.Edit(sys::Shadows);
    shadows.fields = AssignFieldIndices({{"File", true}});
    shadows.entries = {{.texts = {"Shade.png"}}};
    BuildMap({".....", ".a.b.", "....."}, {{{.graphic = "Someone.png", .shadow = 0}}, {{.tile = Wall, .shadow = 0}}});
    Show();
    EXPECT_EQ(At(TileSize - 4, 2 * TileSize - 2), 0x333310u);
    EXPECT_EQ(At(3 * TileSize - 4, 2 * TileSize - 2), 0x333300u) << "a tile event's shadow is not animated";
    FindEvent(0).height = 300;
    Show();
    EXPECT_EQ(At(TileSize + TileSize / 2, 2 * TileSize - 4), 0x333310u)
        << "visible although its character is off screen";
}

TEST_F(MapDrawing, OverlaysUseTheSheetLayoutOfTheirCharacter) {
    AddImage("BodyT.png", 8, 4, {16, 40},
             [](int column, int row) { return 0xFF00FF00u + uint32_t(column * 16 + row); });
    AddImage("Hat.png", 8, 4, {16, 40}, [](int column, int row) { return 0xFFFF0000u + uint32_t(column * 16 + row); });
    BuildMap({".....", "..a..", "....."});
    FindEvent(0).graphic = "BodyT.png";
    FindEvent(0).SetOverlayGraphics("Hat.png", 1);
    FindEvent(0).Face(6);
    Show();
    EXPECT_EQ(At(2 * TileSize + 9, 50), 0xFF0002u) << "at its left edge";
    EXPECT_EQ(At(2 * TileSize + 23, 50), 0xFF0002u);
    EXPECT_EQ(At(2 * TileSize + 25, 50), TileColor(Free));
    EXPECT_TRUE(reports.empty());
}

TEST_F(MapDrawing, TheViewScrollsZoomsAndWrapsAround) {
    BuildMap({"#.....", "......", "......", "......"}, {}, 3);
    map.x.viewPosition = 5 * TileSize * 4;
    Show();
    EXPECT_EQ(At(TileSize - 1, 5), TileColor(Free));
    EXPECT_EQ(At(TileSize, 5), TileColor(Wall)) << "the first column follows the last";
    map.x.viewPosition = 0;
    map.zoom.current = {0, 0, 200};
    Show();
    EXPECT_EQ(At(2 * TileSize - 1, 2 * TileSize - 1), TileColor(Wall));
    EXPECT_EQ(At(2 * TileSize, 5), TileColor(Free));
    game.state.system.tileSmoothing = 1;
    Show();
    EXPECT_EQ(At(TileSize, TileSize), TileColor(Wall)) << "smoothing doesn't change the result";
    game.state.system.tileSmoothing = 0;
    for (const int wraps : {0, 1000, -1000}) {
        map.zoom.current = {240 + 2 * wraps * 6 * TileSize, 0, 200};
        Show();
        EXPECT_EQ(At(159, 5), TileColor(Wall)) << "zoomed about an off-screen point: " << wraps;
    }
    map.zoom.current = {0, 0, 50};
    Show();
    EXPECT_EQ(At(TileSize / 2 - 1, 5), TileColor(Wall));
    EXPECT_EQ(At(159, 95), TileColor(Free)) << "the map fills the screen";
    EXPECT_EQ(At(6 * TileSize / 2, 5), TileColor(Wall));
}

// When a looping map is zoomed out, its last rows and the characters on them appear above the first row.
TEST_F(MapDrawing, CharactersAreDrawnAcrossTheEdgeOfALoopingMap) {
    Sketch rows(12, ".....");
    rows[11] = "..a..";
    BuildMap(rows, {}, 3);
    map.zoom.current = {80, 48, 50};
    Show();
    EXPECT_EQ(At(80, 15), BodyColor(1, 0));
    rows = Sketch(12, ".....");
    rows[2] = "..a..";
    BuildMap(rows, {}, 3);
    map.zoom.current = {80, 48, 50};
    Show();
    EXPECT_EQ(At(80, 63), BodyColor(1, 0));
}

TEST_F(MapDrawing, BackdropsDriftAndScrollWithTheMap) {
    BuildMap(Sketch(5, "...................."));
    map.SetTiles(0, {0, 0, 20, 5}, MapData::EmptyCell, false);
    BackdropSettings& sky = game.state.system.panorama;
    sky = {.number = -2, .driftX = 8, .followRate = 2, .image = "Sky.png"};
    Show();
    EXPECT_EQ(At(80, 5), 0x0000FFu) << "it has drifted one pixel";
    EXPECT_EQ(At(81, 5), 0x8080FFu);
    EXPECT_EQ(At(0, 5), 0x8080FFu) << "it repeats";
    map.x.viewPosition = 40 * 4;
    sky.driftX = 0;
    ++game.images->changes;  // reloading the images must not restart the drift
    Show();
    EXPECT_EQ(At(60, 5), 0x0000FFu);
    EXPECT_EQ(At(61, 5), 0x8080FFu) << "half as fast as the map";
    game.now.screen.map = {};
    Paint();
    EXPECT_EQ(At(59, 5), 0x0000FFu);
    EXPECT_EQ(At(60, 5), 0x8080FFu) << "the same applies in a map's first frame";
    map.zoom.current = {80, 48, 50};
    Show();
    EXPECT_NE(At(2, 2), 0u) << "it still fills the screen when zoomed out";
    EXPECT_NE(At(157, 93), 0u);
    map.zoom.current = {480, 48, 200};
    Show();
    EXPECT_NE(At(157, 93), 0u) << "it still fills the screen when zoomed about an off-screen point";
    map.zoom = {};
    game.state.system.fog = {.number = -2, .opacity = 128, .image = "Sky.png"};
    Show();
    EXPECT_NEAR(At(79, 5) & 0xFF, 0xFF, 2);
    EXPECT_NEAR(At(79, 5) >> 8 & 0xFF, 0x40, 2);
    EXPECT_TRUE(reports.empty());
}

TEST_F(MapDrawing, ANewFileDoesNotRestartABackdropsDrift) {
    BuildMap({"....."});
    map.SetTiles(0, {0, 0, 5, 1}, MapData::EmptyCell, false);
    AddImage("Dusk.png", 2, 1, {80, 96}, [](int column, int) { return column ? 0xFFFF8000u : 0xFFFF0000u; });
    const auto drift = [&](const BackdropSettings& settings) {  // returns the screen column where the image starts
        game.state.system.panorama = settings;
        Show();
        int x = 0;
        while (x < 159 && (At(x, 5) & 0xFF00 || !(At((x + 159) % 160, 5) & 0xFF00))) ++x;
        return x;
    };
    EXPECT_EQ(drift({.number = -2, .driftX = 80, .image = "Sky.png"}), 10);
    EXPECT_EQ(drift({.number = -2, .driftX = 80, .image = "Dusk.png"}), 20);
    EXPECT_EQ(drift({.number = 1, .driftX = 80, .image = "Sky.png"}), 10) << "a new number restarts it";
    EXPECT_EQ(drift({.number = 1, .driftX = 0, .image = "Dusk.png"}), 0) << "this image doesn't drift";
}

TEST_F(MapDrawing, AMissingBackdropIsReportedOnceAndDrawnOnceItExists) {
    BuildMap(Sketch(3, "....."));
    auto& images = game.now.system.Edit(sys::Backdrops);
    images.fields = AssignFieldIndices({{"File", true}, {"X"}, {"Y"}});
    images.entries = {{"", {0, 0}, {"Mist.png"}}};
    for (const int number : {-2, 0}) {
        for (int i = 0; i < 3; ++i) {
            game.state.system.fog = {.number = number, .image = "Mist.png"};  // as a script may do in every frame
            Show();
        }
        EXPECT_EQ(GetText(system_id::FogImage), "");
        EXPECT_EQ(reports.size(), number ? 2u : 1u) << "the missing file itself is reported only once";
        reports.clear();
    }
    AddImage("Mist.png", 1, 1, {160, 96}, [](int, int) { return 0xFF00FF00u; });
    ++game.images->changes;
    game.state.system.fog.opacity = 255;
    Show();
    EXPECT_EQ(At(5, 5), 0x00FF00u);
    EXPECT_EQ(GetText(system_id::FogImage), "Mist.png");
}

// Scripts can set any value, and none may cause an overflow.
TEST_F(MapDrawing, ExtremeValuesDoNotOverflow) {
    BuildMap(Sketch(3, ".a..."), {}, 3);
    constexpr int maxInt = std::numeric_limits<int>::max(), minInt = std::numeric_limits<int>::min();
    FindEvent(0).through = true;
    for (const int number : {minInt, maxInt}) {
        SCOPED_TRACE(number);
        SystemState& system = game.state.system;
        system.fog = {.number = -2, .driftX = number, .driftY = number, .followRate = 1, .image = "Sky.png"};
        system.panorama = system.fog;
        system.cameraOffset = {number, number};
        system.characterShiftY = number;
        FindEvent(0).Jump(game, number, number);
        FindEvent(0).shake = {
            .amplitude = {BeyondAnyMap, BeyondAnyMap}, .swings = maxInt, .halfSwing = maxInt, .countdown = maxInt};
        FindEvent(0).opacityShift = {.value = {number, -1}, .time = {1, 2}};
        FindEvent(0).height = number;
        for (int i = 0; i < 3; ++i) RunMapFrame(6), Show();
        FindEvent(0).tile = maxInt;
        Show();
        FindEvent(0).tile = -1;
        ViewCentredOn(game, {1, 1});
    }
}

}  // namespace
}  // namespace varn
