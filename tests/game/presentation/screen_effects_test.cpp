#include <limits>

#include "game/presentation/pictures.h"
#include "game/presentation/screen_effects.h"

#include "library/graphics/textures.h"
#include "tests/game/presentation/text_world.h"

namespace varn {
namespace {

// Draws one grey box for the map and another for the pictures above it.
class Screen : public TextWorld {
protected:
    void TearDown() override {
        game.now = {};
        game.state.pictures = {};
        TextWorld::TearDown();
    }
    struct Colors {
        uint32_t map, above;
        bool operator==(const Colors& other) const { return Near(map, other.map) && Near(above, other.above); }
    };
    static bool Near(uint32_t a, uint32_t b) {  // filters and blends may round differently
        bool near = true;
        for (int shift = 0; shift < 24; shift += 8)
            near &= std::abs(int(a >> shift & 255) - int(b >> shift & 255)) <= 3;
        return near;
    }
    Colors Draw() {
        if (BeginScreen(game)) {
            library::DrawBox({0, 0, Width, 100}, library::FromARGB(0xFF000000 | map), MapInk(game));
            FinishMap(game);
            game.state.pictures->DrawLayer(game, 0);
            library::DrawBox({0, 100, Width, 200}, library::FromARGB(0xFF000000 | above));
            DrawFlash(game);
            FinishScreen(game);
        }
        const library::Image screen = *library::ReadTexture(library::BackScreen);
        return {screen.Row<uint32_t>(50)[50] & 0xFFFFFF, screen.Row<uint32_t>(150)[50] & 0xFFFFFF};
    }
    Colors DrawAfter(int frames) {
        for (; frames > 0; --frames) UpdateScreenEffects(game);
        return Draw();
    }
    uint32_t map = 0x808080, above = 0x808080;
};

TEST_F(Screen, ToneAffectsOnlyTheMap) {
    ScreenTone& tone = game.state.system.tone;
    tone.target = {-255, 0, 100};
    tone.time = {11, 11};
    EXPECT_EQ(DrawAfter(1), (Colors{0x808080, 0x808080}));
    EXPECT_EQ(DrawAfter(10), (Colors{0x0C80DA, 0x808080}));
    EXPECT_EQ(DrawAfter(1), (Colors{0x0080E4, 0x808080}));
    DrawAfter(2);
    EXPECT_LT(tone.time.remaining, 0);
}

TEST_F(Screen, FlashFadesOverEverything) {
    game.state.system.flash = {.color = {510, 0, 0}, .time = {4, 4}};
    EXPECT_EQ(DrawAfter(2), (Colors{0xBF4040, 0xBF4040}));
    EXPECT_EQ(DrawAfter(2), (Colors{0x808080, 0x808080}));
}

TEST_F(Screen, FiltersApplyToTheMapOrTheWholeScreen) {
    map = above = 0x804040;
    SetScreenFilter(game, FilterCode::TurnMapHue, {180, 0, 0}, 0);
    EXPECT_EQ(Draw(), (Colors{0x408080, 0x804040}));
    SetScreenFilter(game, FilterCode::TurnScreenHue, {180, 0, 0}, 0);
    EXPECT_EQ(Draw(), (Colors{0x804040, 0x408080}));
    SetScreenFilter(game, FilterCode::TurnScreenHue, {0, 0, 0}, 10);
    DrawAfter(10);
    SetScreenFilter(game, FilterCode::BlurScreen, {8, 0, 0}, 0);
    EXPECT_EQ(Draw(), (Colors{0x408080, 0x804040})) << "blurring doesn't change a solid colour";
    SetScreenFilter(game, FilterCode::None, {}, 0);
    EXPECT_EQ(Draw(), (Colors{0x804040, 0x804040}));
}

TEST_F(Screen, ATransitionFadesFromTheOldImageToTheNew) {
    HoldScreen(game);
    Draw();
    map = 0;
    EXPECT_EQ(DrawAfter(3), (Colors{0x808080, 0x808080}));
    game.state.system.transitionFrames = 10;
    ShowScreen(game);
    EXPECT_TRUE(game.now.screen.transition.Running());
    EXPECT_EQ(DrawAfter(5), (Colors{0x404040, 0x808080}));
    EXPECT_EQ(DrawAfter(5), (Colors{0, 0x808080}));
    DrawAfter(1);
    EXPECT_FALSE(game.now.screen.transition.Running());
}

TEST_F(Screen, ATransitionMayHaveTheMaximumDuration) {
    HoldScreen(game);
    Draw();
    game.state.system.transitionFrames = std::numeric_limits<int>::max();
    ShowScreen(game);
    map = 0;
    EXPECT_TRUE(Near(DrawAfter(1).map, 0x808080));
}

// The wipe image gets brighter towards the right, and its dark parts change first.
TEST_F(Screen, AWipeImageDeterminesWhichPartsChangeFirst) {
    library::Image wipe = library::MakeImage(Width, Height, library::ARGB32);
    for (int y = 0; y < Height; ++y)
        for (int x = 0; x < Width; ++x) wipe.Row<uint32_t>(y)[x] = 0xFF000000 | uint32_t(x * 255 / Width) * 0x10101;
    ASSERT_TRUE(library::WritePNG(folder / "Picture/Wipe.png", wipe, 1));
    DataTable& wipes = game.now.system.Edit(sys::TransitionWipes);
    wipes.fields = AssignFieldIndices({{"File", true}});
    wipes.entries = {{.texts = {"Picture\1\2\1Wipe.png"}},  // a backslash as a script stores it
                     {.texts = {"Picture/Wipe.png"}}};
    game.state.system.transitionFrames = 10;
    for (const int entry : {0, 1, -1}) {
        SCOPED_TRACE(entry);
        map = 0x808080;
        HoldScreen(game);
        Draw();
        map = 0;
        game.state.system.transitionWipe = entry;
        InvalidateFiles(game, {"Picture/Wipe.png"});  // discards any cached copy of the wipe image
        ShowScreen(game);
        DrawAfter(5);
        const library::Image screen = *library::ReadTexture(library::BackScreen);
        EXPECT_NEAR(int(screen.Row<uint32_t>(50)[20] & 0xFF), entry < 0 ? 0x40 : 0, 1);
        EXPECT_NEAR(int(screen.Row<uint32_t>(50)[300] & 0xFF), entry < 0 ? 0x40 : 0x80, 1);
        DrawAfter(6);
    }
}

TEST_F(Screen, MapScreenshotPicturesUpdateWithTheMap) {
    PictureShow show = {.source = "<MAP_SCREENSHOT>",
                        .changes = {.positions = {{{0, 60}}}, .opacity = 255, .blend = 0}};
    ShowPictures(game, 1, 1, show);
    ApplyToPictures(game, 1, 1, EffectCode::Invert, {});
    for (uint32_t color : {0x102030u, 0x405060u}) {
        map = color;
        Draw();
        const library::Image screen = *library::ReadTexture(library::BackScreen);
        EXPECT_EQ(screen.Row<uint32_t>(50)[50] & 0xFFFFFF, color);
        EXPECT_EQ(screen.Row<uint32_t>(80)[50] & 0xFFFFFF, 0xFFFFFF - color);
    }
}

TEST_F(Screen, SystemStateLoadsFromCurrentAndOldVersions) {
    SystemState& system = game.state.system;
    system.messageFontSize = 31;
    system.choiceCursorBlend = 1;
    system.tileImages = {{"Sky.png", 4, 10, -3, 5}};
    system.lastMessage = "Hello";
    SetScreenFilter(game, FilterCode::BlurScreen, {5}, 9);
    SaveWriter writer;
    writer(system);

    SystemState loaded;
    SaveReader reader(writer.bytes);
    reader(loaded);
    ASSERT_TRUE(reader.Ok() && !reader.Remaining());
    EXPECT_EQ(loaded.messageFontSize, 31);
    EXPECT_EQ(loaded.tileImages.at(0).x, -3);
    EXPECT_EQ(loaded.lastMessage, "Hello");
    EXPECT_EQ(loaded.filters[1].blur.target, 5);
    EXPECT_EQ(loaded.fontFaces.size(), 5u);

    system.tileImages = {};
    writer.bytes.clear();
    writer(system);
    const struct {
        int version;
        size_t size;
    } versions[] = {{100, 183 + 4 + 4 + 5 * 4 + 5 * 4}, {98, 174}, {97, 166}};
    for (const auto& [version, size] : versions) {
        writer.bytes.resize(size);
        SaveReader old(writer.bytes, version);
        SystemState state;
        old(state);
        EXPECT_TRUE(old.Ok() && !old.Remaining()) << version;
        EXPECT_EQ(state.messageFontSize, 31);
        EXPECT_EQ(state.choiceCursorBlend, version == 100);
    }
}

}  // namespace
}  // namespace varn
