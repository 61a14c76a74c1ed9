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

// Runs a table of graphics calls against a small pool of textures, fonts, a mask and an image,
// once for each renderer. Entries take handles from the pool, and those that create textures put
// them back through Keep, so later entries work on the results of earlier ones. The render target,
// draw area, second texture and screen mask also carry over from entry to entry, which produces
// combinations that no single entry sets up. Most results are ignored, since a call may fail as
// long as it returns.
struct Resources {
    // The test fills the first three textures and both fonts. The other textures start as -1 and
    // are replaced during the run, while the fonts stay the same.
    std::vector<int> textures, fonts;
    int mask = -1;
    Image image;
    // The seed is only a placeholder, as RandomValues has no default constructor. MakeRandomCalls
    // replaces the generator before the first call.
    RandomValues random{0};

    // One draw in 50 gives an arbitrary integer instead of a pool entry. Pool entries can be -1 as
    // well, so callees must cope with both.
    int Texture() { return random.Below(50) ? textures[size_t(random.Below(int(textures.size())))] : random.Int(); }
    int Font() { return fonts[size_t(random.Below(int(fonts.size())))]; }
    void Keep(const Result<int>& texture) {
        // A failed result draws no slot, so whether a creation succeeds also affects all later
        // random values.
        if (!texture) return;
        // With 12 textures this gives 3 + (0 to 8), so slots 3 to 11. The pool needs more than
        // three entries, or the limit passed to Below would be 0.
        int& slot = textures[size_t(3 + random.Below(int(textures.size()) - 3))];  // keep the first three
        // Deleting the old handle keeps the number of live textures bounded. The deleted texture
        // may still be set as the render target or second texture by an earlier entry.
        DeleteHandle(slot);
        slot = *texture;
    }
};

Color RandomColor(RandomValues& random) {
    return {Byte(random.Int()).value, Byte(random.Int()).value, Byte(random.Int()).value};
}

ImageFilter RandomFilter(RandomValues& random) {
    const auto floats = [&] { return ColorF{random.Float(), random.Float(), random.Float(), random.Float()}; };
    // Below(19) gives 0 to 18, so the default case stands for 18 alone. A new filter needs both
    // another case and a higher limit.
    switch (random.Below(19)) {
        case 0: return Mono{random.Int(), random.Int()};
        case 1: return Gauss{random.Int(), random.Int()};
        case 2: return DownScale{random.Int()};
        case 3:
            return BrightClip{random.Bool(), random.Int(),
                              random.Bool() ? std::optional(RandomColor(random)) : std::nullopt};
        case 4: return BrightnessScale{random.Int(), random.Int()};
        case 5: return Hsb{random.Bool(), random.Int(), random.Int(), random.Int()};
        case 6: return Invert{};
        case 7: return Level{random.Int(), random.Int(), random.Int(), random.Int(), random.Int()};
        case 8: return TwoColor{random.Int(), RandomColor(random), RandomColor(random)};
        case 9: return GradientMap{random.Bool()};
        case 10: return Replacement{RandomColor(random), RandomColor(random)};
        case 11: return PremultipliedAlpha{};
        case 12: return InterpolatedAlpha{};
        case 13: return YuvToRgb{random.Bool(), random.Bool(), random.Bool()};
        case 14: return Bicubic{{random.Int(), random.Int()}};
        case 15: return Lanczos3{{random.Int(), random.Int()}};
        case 16: return FloatColorScale{floats(), floats()};
        case 17: return BlendOver{BlendType(random.Below(18)), random.Int()};
        default: return MixChannels{{random.Below(9), random.Below(8), random.Below(8), random.Below(8)}};
    }
}

// MakeRandomCalls picks entries by index, so adding, removing or reordering them changes what a
// given seed does.
constexpr Call<Resources> Calls[] = {
    {"DrawTexture",
     [](Resources& r, RandomValues& random) {
         // C++ doesn't fix the order in which function arguments are evaluated, so the same seed
         // can give other values with another compiler. Braced lists, as in RandomValues, are
         // evaluated from left to right.
         DrawTexture(r.Texture(), random.PositionF(), random.Ink(), random.Flip());
     }},
    {"DrawStretched",
     [](Resources& r, RandomValues& random) { DrawStretched(r.Texture(), random.AreaF(), random.Ink()); }},
    {"DrawPart",
     [](Resources& r, RandomValues& random) {
         DrawPart(r.Texture(), random.Area(), random.PositionF(), random.Ink(), random.Flip());
     }},
    {"DrawPartStretched",
     [](Resources& r, RandomValues& random) {
         DrawPartStretched(r.Texture(), random.Area(), random.AreaF(), random.Ink());
     }},
    {"DrawQuad",
     [](Resources& r, RandomValues& random) {
         DrawQuad(r.Texture(), {random.PositionF(), random.PositionF(), random.PositionF(), random.PositionF()},
                  random.Ink());
     }},
    {"DrawRotated",
     [](Resources& r, RandomValues& random) {
         // Drawn first so that its x can be used again below.
         const PointF scale = random.PositionF();
         Rotation rotation = {.at = random.PositionF(),
                              .angle = random.Real(),
                              .scale = scale,
                              .flip = random.Flip(),
                              .fast = random.Bool()};
         // Otherwise the pivot keeps its default, so both cases are covered.
         if (random.Bool()) rotation.pivot = random.PositionF();
         // Two independent draws are rarely equal, so uniform scaling would hardly occur without
         // this.
         if (random.Bool()) rotation.scale.y = scale.x;
         DrawRotated(r.Texture(), rotation, random.Ink());
     }},
    {"DrawTiled",
     [](Resources& r, RandomValues& random) {
         // Use small scales rarely, since tiles smaller than a pixel are very numerous.
         const double scale = random.Below(3) ? 1 + random.Below(3) : random.Real();
         DrawTiled(r.Texture(), random.Area(), {random.Position(), scale, random.Real()}, random.Ink());
     }},
    {"DrawQuads",
     [](Resources& r, RandomValues& random) {
         TextureQuad quad = {.color = RandomColor(random), .toSecond = random.PositionF()};
         for (size_t i = 0; i < 4; ++i) quad.positions[i] = random.PositionF(), quad.texels[i] = random.PositionF();
         DrawQuads(r.Texture(), {&quad, 1}, random.Ink());
     }},
    {"DrawImage", [](Resources& r, RandomValues& random) { DrawImage(r.image, random.PositionF(), random.Ink()); }},
    {"boxes",
     [](Resources&, RandomValues& random) {
         DrawBox(random.Area(), RandomColor(random), random.Ink());
         DrawBoxOutline(random.Area(), RandomColor(random), random.Ink());
     }},
    {"DrawLine",
     [](Resources&, RandomValues& random) {
         DrawLine(random.Position(), random.Position(), RandomColor(random), random.Ink(), random.Int());
     }},
    {"discs",
     [](Resources&, RandomValues& random) {
         DrawDisc({random.Position(), {random.Int(), random.Int()}}, RandomColor(random), random.Ink());
         DrawRing({random.Position(), {random.Int(), random.Int()}}, RandomColor(random), random.Ink());
     }},
    {"triangles",
     [](Resources&, RandomValues& random) {
         DrawTriangle({random.Position(), random.Position(), random.Position()}, RandomColor(random), random.Ink());
         DrawTriangleOutline({random.Position(), random.Position(), random.Position()}, RandomColor(random),
                             random.Ink());
     }},
    {"DrawText",
     [](Resources& r, RandomValues& random) {
         // The text has a line break and a non-ASCII character. The next two draws add scaling,
         // then scaling with a centre and an angle.
         DrawText("Ag\n一", random.PositionF(), {.font = r.Font(), .outline = RandomColor(random)}, random.Ink());
         DrawText("Ag", random.PositionF(), {.font = r.Font(), .scale = random.PositionF()}, random.Ink());
         DrawText("Ag", random.PositionF(),
                  {.font = r.Font(), .scale = random.PositionF(), .centre = random.PositionF(), .angle = random.Real()},
                  random.Ink());
     }},

    {"settings",
     [](Resources& r, RandomValues& random) {
         // Both settings stay in force for later entries. Going back to the full screen half of
         // the time keeps a tiny or distant draw area from hiding most of the later drawing.
         SetSecondTexture({random.Bool() ? 0 : r.Texture(), random.Int(), random.Int()});
         SetDrawArea(random.Bool() ? random.Area() : Rect{0, 0, Width, Height});
     }},
    {"SetRenderTarget",
     [](Resources& r, RandomValues& random) { SetRenderTarget(random.Bool() ? BackScreen : r.Texture()); }},
    {"DrawOn",
     [](Resources& r, RandomValues& random) {
         // The object needs a name to live until the end of the entry. A temporary would be
         // destroyed before the draw below.
         const DrawOn other(r.Texture());
         DrawTexture(r.Texture(), random.PositionF(), random.Ink());
     }},
    {"ChangeScreenMode",
     [](Resources&, RandomValues& random) {
         // The result is checked here because both arguments are ordinary: a constant size and a
         // depth of 16 or 32.
         EXPECT_TRUE(ChangeScreenMode({Width, Height}, random.Bool() ? 16 : 32));
     }},
    {"clears", [](Resources&, RandomValues& random) { random.Below(9) ? ClearArea(random.Area()) : ClearScreen(); }},

    {"MakePart",
     [](Resources& r, RandomValues& random) {
         // Parts go into the same pool as their sources, so there can be parts of parts, and a
         // source can be deleted while its part is still in the pool.
         r.Keep(MakePart(r.Texture(), random.Area()));
         r.Keep(MakePart(r.Texture(), random.AreaF()));
     }},
    {"MakeTexture",
     [](Resources& r, RandomValues& random) {
         const auto size = [&random]() -> Size {
             // Usually 0 to 299. The division limits the rare other sides to between -21474 and
             // 21474: INT_MAX gives 21474, -1000000 gives -10, and the ordinary values of Int give
             // 0.
             const auto side = [&random] { return random.Below(20) ? random.Below(300) : random.Int() / 100000; };
             return {side(), side()};
         };
         r.Keep(MakeTexture(size(), {.format = TextureFormat(random.Below(5)), .writeOnce = random.Bool()}));
         // Render targets are made separately, so that writeOnce is never combined with
         // renderTarget.
         r.Keep(MakeTexture(size(), {.format = TextureFormat(random.Below(5)), .renderTarget = true}));
         r.Keep(MakeTexture(r.image));
     }},
    {"WriteTexture",
     [](Resources& r, RandomValues& random) {
         (void)WriteTexture(r.Texture(), random.Position(), r.image, random.Area());
     }},
    {"CopyTexture",
     [](Resources& r, RandomValues& random) {
         (void)CopyTexture(random.Bool() ? BackScreen : r.Texture(), random.Area(), r.Texture(), random.Position());
     }},
    {"ReadTexture",
     [](Resources& r, RandomValues& random) {
         (void)ReadTexture(random.Bool() ? BackScreen : r.Texture(), random.Area());
     }},
    {"FilterTexture",
     [](Resources& r, RandomValues& random) {
         // The second texture and the two passed to FilterTexture are drawn independently, so the
         // same texture can appear in more than one role.
         FilterOptions options = {.position = random.Position(), .second = r.Texture(), .premultiplied = random.Bool()};
         // The areas keep their defaults half of the time, so filters also run without explicit
         // areas.
         if (random.Bool()) options.area = random.Area();
         if (random.Bool()) options.secondArea = random.Area();
         (void)FilterTexture(r.Texture(), r.Texture(), RandomFilter(random), options);
     }},

    {"masks",
     [](Resources& r, RandomValues& random) {
         // Values 4 and 5 both reach the default case, so a third of these calls draw a mask. The
         // steps come in any order, so masks are also drawn when no screen mask has been made or
         // after it was deleted.
         switch (random.Below(6)) {
             // Must succeed even if an earlier call has already made a screen mask.
             case 0: EXPECT_TRUE(MakeScreenMask()); break;
             case 1: DeleteScreenMask(); break;
             case 2: FillScreenMask(random.Bool()); break;
             case 3: SetMasked(random.Bool()); break;
             default: DrawMask(r.mask, random.Position(), MaskMode(random.Below(3)));
         }
     }},
    {"PresentFrame", [](Resources&, RandomValues&) { PresentFrame(); }},
};

class RandomCalls : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override {
        // If this fails, SetUp returns before StartFonts and GoogleTest skips the test body.
        ASSERT_TRUE(OpenGraphics(GetParam()));
        StartFonts();
    }
    void TearDown() override {
        // Shuts down in the reverse order of SetUp, so fonts end while graphics are still open.
        EndFonts();
        CloseGraphics();
    }
};
// Both renderers start from the same seed, but their sequences can drift apart once a texture can
// be created with only one of them.
INSTANTIATE_TEST_SUITE_P(, RandomCalls, testing::Values(Renderer::Software, Renderer::OpenGL3), RendererName);

}  // namespace

TEST_P(RandomCalls, SurviveExtremeArguments) {
    Resources resources;
    resources.image = MakeImage(70, 50, TranslucentNoise);
    // These are the three textures that Keep never replaces: a small one, a render target and one
    // far wider than it is high. Their order doesn't matter, but they must come first.
    resources.textures = {MakeTexture(60, 40, TranslucentNoise),
                          MakeTexture(Size{90, 70}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1),
                          MakeTexture(17000, 3, TranslucentNoise)};
    // Adds the nine slots that Keep may fill. Until then they hold -1, so early calls often get an
    // invalid handle.
    resources.textures.resize(12, -1);
    resources.fonts = {MakeFont({.size = 20}).ValueOr(-1),
                       MakeFont({.size = 30, .smoothing = Smoothing::Finer, .outline = 3}).ValueOr(-1)};
    support::TemporaryFolder folder;
    // LoadMask reads from a path here, so the noise image is written to disk first.
    EXPECT_TRUE(WriteBMP(folder / "mask.bmp", resources.image));
    resources.mask = LoadMask(folder / "mask.bmp").ValueOr(-1);

    // The template argument must be given, because it can't be deduced from an array passed as a
    // span.
    MakeRandomCalls<Resources>(Calls, resources, 3000);
}
