// Calls the drawing, pixel access, mask and filter functions with random arguments. No call may overflow, access memory
// out of bounds or hang. The rendered output is not checked.
#include "tests/library/random_calls.h"
#include "library/font/font.h"
#include "library/graphics/filters.h"
#include "library/graphics/masks.h"
#include "library/image/image_file.h"
#include "tests/library/graphics/graphics_test.h"
#include "tests/support/support.h"

using namespace library;

namespace {

struct World {
    std::vector<int> textures, fonts;
    int mask = -1;
    Image image;
    Numbers any{0};

    int Texture() { return any.Below(50) ? textures[size_t(any.Below(int(textures.size())))] : any.Int(); }
    int Font() { return fonts[size_t(any.Below(int(fonts.size())))]; }
    void Keep(const Result<int>& texture) {
        if (!texture) return;
        int& slot = textures[size_t(3 + any.Below(int(textures.size()) - 3))];  // keep the first three
        DeleteHandle(slot);
        slot = *texture;
    }
};

Color AnyColor(Numbers& any) { return {Byte(any.Int()).value, Byte(any.Int()).value, Byte(any.Int()).value}; }

ImageFilter AnyFilter(Numbers& any) {
    const auto floats = [&] { return ColorF{any.Float(), any.Float(), any.Float(), any.Float()}; };
    switch (any.Below(19)) {
        case 0: return Mono{any.Int(), any.Int()};
        case 1: return Gauss{any.Int(), any.Int()};
        case 2: return DownScale{any.Int()};
        case 3: return BrightClip{any.Bool(), any.Int(), any.Bool() ? std::optional(AnyColor(any)) : std::nullopt};
        case 4: return BrightnessScale{any.Int(), any.Int()};
        case 5: return Hsb{any.Bool(), any.Int(), any.Int(), any.Int()};
        case 6: return Invert{};
        case 7: return Level{any.Int(), any.Int(), any.Int(), any.Int(), any.Int()};
        case 8: return TwoColor{any.Int(), AnyColor(any), AnyColor(any)};
        case 9: return GradientMap{any.Bool()};
        case 10: return Replacement{AnyColor(any), AnyColor(any)};
        case 11: return PremultipliedAlpha{};
        case 12: return InterpolatedAlpha{};
        case 13: return YuvToRgb{any.Bool(), any.Bool(), any.Bool()};
        case 14: return Bicubic{{any.Int(), any.Int()}};
        case 15: return Lanczos3{{any.Int(), any.Int()}};
        case 16: return FloatColorScale{floats(), floats()};
        case 17: return BlendOver{BlendType(any.Below(18)), any.Int()};
        default: return MixChannels{{any.Below(9), any.Below(8), any.Below(8), any.Below(8)}};
    }
}

constexpr Call<World> Calls[] = {
    {"DrawTexture", [](World& w, Numbers& any) { DrawTexture(w.Texture(), any.PlaceF(), any.Ink(), any.Flip()); }},
    {"DrawStretched", [](World& w, Numbers& any) { DrawStretched(w.Texture(), any.AreaF(), any.Ink()); }},
    {"DrawPart",
     [](World& w, Numbers& any) { DrawPart(w.Texture(), any.Area(), any.PlaceF(), any.Ink(), any.Flip()); }},
    {"DrawPartStretched",
     [](World& w, Numbers& any) { DrawPartStretched(w.Texture(), any.Area(), any.AreaF(), any.Ink()); }},
    {"DrawQuad",
     [](World& w, Numbers& any) {
         DrawQuad(w.Texture(), {any.PlaceF(), any.PlaceF(), any.PlaceF(), any.PlaceF()}, any.Ink());
     }},
    {"DrawRotated",
     [](World& w, Numbers& any) {
         const PointF scale = any.PlaceF();
         Rotation rotation = {
             .at = any.PlaceF(), .angle = any.Real(), .scale = scale, .flip = any.Flip(), .fast = any.Bool()};
         if (any.Bool()) rotation.pivot = any.PlaceF();
         if (any.Bool()) rotation.scale.y = scale.x;
         DrawRotated(w.Texture(), rotation, any.Ink());
     }},
    {"DrawTiled",
     [](World& w, Numbers& any) {
         // Use small scales rarely, since tiles smaller than a pixel are very numerous.
         const double scale = any.Below(3) ? 1 + any.Below(3) : any.Real();
         DrawTiled(w.Texture(), any.Area(), {any.Place(), scale, any.Real()}, any.Ink());
     }},
    {"DrawQuads",
     [](World& w, Numbers& any) {
         TextureQuad quad = {.color = AnyColor(any), .toSecond = any.PlaceF()};
         for (size_t i = 0; i < 4; ++i) quad.positions[i] = any.PlaceF(), quad.parts[i] = any.PlaceF();
         DrawQuads(w.Texture(), {&quad, 1}, any.Ink());
     }},
    {"DrawImage", [](World& w, Numbers& any) { DrawImage(w.image, any.PlaceF(), any.Ink()); }},
    {"boxes",
     [](World&, Numbers& any) {
         DrawBox(any.Area(), AnyColor(any), any.Ink());
         DrawBoxOutline(any.Area(), AnyColor(any), any.Ink());
     }},
    {"DrawLine", [](World&, Numbers& any) { DrawLine(any.Place(), any.Place(), AnyColor(any), any.Ink(), any.Int()); }},
    {"discs",
     [](World&, Numbers& any) {
         DrawDisc({any.Place(), {any.Int(), any.Int()}}, AnyColor(any), any.Ink());
         DrawRing({any.Place(), {any.Int(), any.Int()}}, AnyColor(any), any.Ink());
     }},
    {"triangles",
     [](World&, Numbers& any) {
         DrawTriangle({any.Place(), any.Place(), any.Place()}, AnyColor(any), any.Ink());
         DrawTriangleOutline({any.Place(), any.Place(), any.Place()}, AnyColor(any), any.Ink());
     }},
    {"DrawText",
     [](World& w, Numbers& any) {
         DrawText("Ag\n一", any.PlaceF(), {.font = w.Font(), .outline = AnyColor(any)}, any.Ink());
         DrawText("Ag", any.PlaceF(), {.font = w.Font(), .scale = any.PlaceF()}, any.Ink());
         DrawText("Ag", any.PlaceF(),
                  {.font = w.Font(), .scale = any.PlaceF(), .centre = any.PlaceF(), .angle = any.Real()}, any.Ink());
     }},

    {"settings",
     [](World& w, Numbers& any) {
         SetSecondTexture({any.Bool() ? 0 : w.Texture(), any.Int(), any.Int()});
         SetDrawArea(any.Bool() ? any.Area() : Rect{0, 0, Width, Height});
     }},
    {"SetRenderTarget", [](World& w, Numbers& any) { SetRenderTarget(any.Bool() ? BackScreen : w.Texture()); }},
    {"DrawOn",
     [](World& w, Numbers& any) {
         const DrawOn other(w.Texture());
         DrawTexture(w.Texture(), any.PlaceF(), any.Ink());
     }},
    {"ChangeScreenMode",
     [](World&, Numbers& any) {
         EXPECT_TRUE(ChangeScreenMode({Width, Height}, any.Bool() ? 16 : 32));
     }},
    {"clears", [](World&, Numbers& any) { any.Below(9) ? ClearArea(any.Area()) : ClearScreen(); }},

    {"MakePart",
     [](World& w, Numbers& any) {
         w.Keep(MakePart(w.Texture(), any.Area()));
         w.Keep(MakePart(w.Texture(), any.AreaF()));
     }},
    {"MakeTexture",
     [](World& w, Numbers& any) {
         const auto size = [&any]() -> Size {
             const auto side = [&any] { return any.Below(20) ? any.Below(300) : any.Int() / 100000; };
             return {side(), side()};
         };
         w.Keep(MakeTexture(size(), {.format = TextureFormat(any.Below(5)), .writeOnce = any.Bool()}));
         w.Keep(MakeTexture(size(), {.format = TextureFormat(any.Below(5)), .renderTarget = true}));
         w.Keep(MakeTexture(w.image));
     }},
    {"WriteTexture", [](World& w, Numbers& any) { (void)WriteTexture(w.Texture(), any.Place(), w.image, any.Area()); }},
    {"CopyTexture",
     [](World& w, Numbers& any) {
         (void)CopyTexture(any.Bool() ? BackScreen : w.Texture(), any.Area(), w.Texture(), any.Place());
     }},
    {"ReadTexture",
     [](World& w, Numbers& any) { (void)ReadTexture(any.Bool() ? BackScreen : w.Texture(), any.Area()); }},
    {"FilterTexture",
     [](World& w, Numbers& any) {
         FilterOptions options = {.position = any.Place(), .second = w.Texture(), .premultiplied = any.Bool()};
         if (any.Bool()) options.area = any.Area();
         if (any.Bool()) options.secondArea = any.Area();
         (void)FilterTexture(w.Texture(), w.Texture(), AnyFilter(any), options);
     }},

    {"masks",
     [](World& w, Numbers& any) {
         switch (any.Below(6)) {
             case 0: EXPECT_TRUE(MakeScreenMask()); break;
             case 1: DeleteScreenMask(); break;
             case 2: FillScreenMask(any.Bool()); break;
             case 3: SetMasked(any.Bool()); break;
             default: DrawMask(w.mask, any.Place(), MaskMode(any.Below(3)));
         }
     }},
    {"PresentFrame", [](World&, Numbers&) { PresentFrame(); }},
};

class RandomCalls : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override {
        ASSERT_TRUE(OpenGraphics(GetParam()));
        StartFonts();
    }
    void TearDown() override {
        EndFonts();
        CloseGraphics();
    }
};
INSTANTIATE_TEST_SUITE_P(, RandomCalls, testing::Values(Renderer::Software, Renderer::OpenGL3), NameOfWay);

}  // namespace

TEST_P(RandomCalls, SurviveExtremeArguments) {
    World world;
    const auto noise = [](int x, int y) { return uint32_t(x * 7919 + y * 104729) * 2654435761u; };
    world.image = MakePicture(70, 50, noise);
    world.textures = {MakeTexture(60, 40, noise),
                      MakeTexture(Size{90, 70}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1),
                      MakeTexture(17000, 3, noise)};
    world.textures.resize(12, -1);
    world.fonts = {MakeFont({.size = 20}).ValueOr(-1),
                   MakeFont({.size = 30, .smoothing = Smoothing::Finer, .outline = 3}).ValueOr(-1)};
    support::TemporaryFolder folder;
    EXPECT_TRUE(WriteBMP(folder / "mask.bmp", world.image));
    world.mask = LoadMask(folder / "mask.bmp").ValueOr(-1);

    CallAtRandom<World>(Calls, world, 3000);
}
