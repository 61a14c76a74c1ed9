// Every call that draws, moves pixels, masks or filters, with any numbers: nothing may overflow, leave its memory or
// take long. What is seen is no matter here.
#include "library/random_calls.h"
#include "font/font.h"
#include "graphics/filters.h"
#include "graphics/graphics_test.h"
#include "graphics/masks.h"
#include "image/image_file.h"
#include "support/support.h"

using namespace library;

namespace {

struct World {
    std::vector<int> graphs, fonts;
    int mask = -1;
    BaseImage image, softImage;
    Numbers any{0};

    int Graph() { return any.Below(50) ? graphs[size_t(any.Below(int(graphs.size())))] : any.Int(); }
    int Font() { return fonts[size_t(any.Below(int(fonts.size())))]; }
    void Keep(int graph) {
        if (graph < 0) return;
        int& place = graphs[size_t(3 + any.Below(int(graphs.size()) - 3))];  // the first ones stay
        DeleteHandle(place);
        place = graph;
    }
};

GraphFilter AnyFilter(World& w) {
    Numbers& any = w.any;
    switch (any.Below(5)) {
        case 0: return Gauss{any.Int(), any.Int()};
        case 1: return Hsb{any.Bool(), any.Int(), any.Int(), any.Int()};
        case 2: return Invert{};
        case 3: return Level{any.Int(), any.Int(), any.Int(), any.Int(), any.Int()};
        default: return YuvToRgb{w.Graph(), any.Bool(), any.Bool()};
    }
}

constexpr Call<World> Calls[] = {
    {"RenderGraph", [](World& w, Numbers& any) { RenderGraph(any.Int(), any.Int(), w.Graph(), any.Bool()); }},
    {"RenderGraphF", [](World& w, Numbers& any) { RenderGraphF(any.Float(), any.Float(), w.Graph(), any.Bool()); }},
    {"RenderGraphStretched",
     [](World& w, Numbers& any) {
         RenderGraphStretched(any.Int(), any.Int(), any.Int(), any.Int(), w.Graph(), any.Bool());
     }},
    {"RenderGraphStretchedF",
     [](World& w, Numbers& any) {
         RenderGraphStretchedF(any.Float(), any.Float(), any.Float(), any.Float(), w.Graph(), any.Bool());
     }},
    {"RenderGraphRegion",
     [](World& w, Numbers& any) {
         RenderGraphRegion(any.Int(), any.Int(), any.Place(), {any.Int(), any.Int()}, w.Graph(), any.Bool(),
                           any.Flip());
     }},
    {"RenderGraphRegionF",
     [](World& w, Numbers& any) {
         RenderGraphRegionF(any.Float(), any.Float(), any.Place(), {any.Int(), any.Int()}, w.Graph(), any.Bool(),
                            any.Flip());
     }},
    {"RenderGraphRegionStretched",
     [](World& w, Numbers& any) {
         RenderGraphRegionStretched(any.Area(), any.Place(), {any.Int(), any.Int()}, w.Graph(), any.Bool());
     }},
    {"RenderGraphRegionStretchedF",
     [](World& w, Numbers& any) {
         RenderGraphRegionStretchedF(any.AreaF(), any.Place(), {any.Int(), any.Int()}, w.Graph(), any.Bool());
     }},
    {"RenderGraphQuadF",
     [](World& w, Numbers& any) {
         RenderGraphQuadF({any.PlaceF(), any.PlaceF(), any.PlaceF(), any.PlaceF()}, w.Graph(), any.Bool());
     }},
    {"RenderGraphRotatedF",
     [](World& w, Numbers& any) {
         RenderGraphRotatedF(any.Float(), any.Float(), any.Real(), any.Real(), w.Graph(), any.Bool(), any.Flip());
     }},
    {"RenderGraphRotatedScaledXY",
     [](World& w, Numbers& any) {
         RenderGraphRotatedScaledXY(any.Place(), any.Place(), any.PlaceF(), any.Real(), w.Graph(), any.Bool(),
                                    any.Flip());
     }},
    {"RenderGraphRotatedScaledXYFastF",
     [](World& w, Numbers& any) {
         RenderGraphRotatedScaledXYFastF(any.PlaceF(), any.PlaceF(), any.PlaceF(), any.Real(), w.Graph(), any.Bool(),
                                         any.Flip());
     }},
    {"RenderGraphTiledRotated",
     [](World& w, Numbers& any) {
         // Copies smaller than a pixel are many.
         const double scale = any.Below(3) ? 1 + any.Below(3) : any.Real();
         RenderGraphTiledRotated(any.Area(), any.Place(), scale, any.Real(), w.Graph(), any.Bool());
     }},
    {"RenderGraphWithBlendGraph",
     [](World& w, Numbers& any) {
         RenderGraphWithBlendGraph(any.Int(), any.Int(), w.Graph(), any.Bool(), w.Graph(), any.Int(), any.Int());
     }},
    {"RenderBaseImage", [](World& w, Numbers& any) { RenderBaseImage(any.Int(), any.Int(), w.image); }},
    {"RenderTexturedQuadList",
     [](World& w, Numbers& any) {
         TexturedQuad quad;
         for (TexturedCorner& corner : quad.corners) corner = {any.Float(), any.Float(), any.Float(), any.Float()};
         RenderTexturedQuadList({{&quad, 1}, w.Graph(), any.Bool()});
     }},
    {"RenderBox",
     [](World&, Numbers& any) { RenderBox(any.Int(), any.Int(), any.Int(), any.Int(), any.Int(), any.Bool()); }},
    {"RenderLine",
     [](World&, Numbers& any) { RenderLine(any.Int(), any.Int(), any.Int(), any.Int(), any.Int(), any.Int()); }},
    {"RenderCircle",
     [](World&, Numbers& any) { RenderCircle(any.Int(), any.Int(), any.Int(), any.Int(), any.Bool()); }},
    {"RenderOval",
     [](World&, Numbers& any) { RenderOval(any.Int(), any.Int(), any.Int(), any.Int(), any.Int(), any.Bool()); }},
    {"RenderTriangle",
     [](World&, Numbers& any) {
         RenderTriangle({any.Place(), any.Place(), any.Place()}, any.Int(), any.Bool());
     }},
    {"texts",
     [](World& w, Numbers& any) {
         DrawTextWithFont(any.Int(), any.Int(), "Ag\n一", any.Int(), w.Font(), any.Int());
         DrawScaledTextWithFont(any.Float(), any.Float(), any.PlaceF(), "Ag", any.Int(), w.Font(), any.Int());
         DrawRotatedTextWithFont(any.Float(), any.Float(), {any.PlaceF(), any.PlaceF(), any.Real()}, "Ag", any.Int(),
                                 w.Font(), any.Int());
     }},

    {"settings",
     [](World& w, Numbers& any) {
         constexpr int modes[] = {0, 1, 2, 3, 4, 10, 11, 14, INT_MIN, 99};
         ChangeBlendMode(modes[any.Below(std::size(modes))], any.Int());
         ChangeDrawBrightness(any.Int(), any.Int(), any.Int());
         ChangeDrawSampling(any.Int());
         SetBlendGraph(any.Bool() ? 0 : w.Graph(), any.Int(), any.Int());
         any.Bool() ? SetDrawClipRect(any.Area()) : ResetDrawSettings();
     }},
    {"SelectDrawScreen", [](World& w, Numbers& any) { SelectDrawScreen(any.Bool() ? BackScreen : w.Graph()); }},
    {"clears", [](World&, Numbers& any) { any.Below(9) ? ClearDrawScreenArea(any.Area()) : ClearWholeDrawScreen(); }},

    {"DeriveSubGraph",
     [](World& w, Numbers& any) { w.Keep(DeriveSubGraph(any.Int(), any.Int(), any.Int(), any.Int(), w.Graph())); }},
    {"DeriveSubGraphF",
     [](World& w, Numbers& any) {
         w.Keep(DeriveSubGraphF(any.Float(), any.Float(), any.Float(), any.Float(), w.Graph()));
     }},
    {"graphs",
     [](World& w, Numbers& any) {
         const auto side = [&any] { return any.Below(20) ? any.Below(300) : any.Int() / 100000; };
         w.Keep(CreateGraphOfSize(side(), side(), {.format = GraphFormat(any.Below(4))}));
         w.Keep(CreateScreenGraph(side(), side(), any.Bool()));
         w.Keep(CreateGraphFromBaseImage(w.image));
     }},
    {"TransferBaseImageToGraph",
     [](World& w, Numbers& any) { TransferBaseImageToGraph(w.image, any.Area(), w.Graph(), any.Place()); }},
    {"CaptureDrawScreenToGraph", [](World& w, Numbers& any) { CaptureDrawScreenToGraph(any.Area(), w.Graph()); }},
    {"CopyGraphRect", [](World& w, Numbers& any) { CopyGraphRect(w.Graph(), any.Area(), w.Graph(), any.Place()); }},
    {"ReadDrawScreenToBaseImage", [](World& w, Numbers& any) { ReadDrawScreenToBaseImage(any.Area(), w.softImage); }},
    {"ApplyGraphFilterToGraph",
     [](World& w, Numbers&) { ApplyGraphFilterToGraph(w.Graph(), w.Graph(), AnyFilter(w)); }},

    {"masks",
     [](World& w, Numbers& any) {
         switch (any.Below(6)) {
             case 0: CreateFullScreenMask(); break;
             case 1: DeleteFullScreenMask(); break;
             case 2: FillFullScreenMask(any.Int()); break;
             case 3: SetMaskScreenEnabled(any.Bool()); break;
             default: DrawMaskToScreen(any.Int(), any.Int(), w.mask, any.Int());
         }
     }},
    {"PresentFrame", [](World&, Numbers&) { PresentFrame(); }},
};

class RandomCalls : public testing::TestWithParam<GraphicsApiType> {
protected:
    void SetUp() override {
        ASSERT_TRUE(OpenGraphics(GetParam()));
        ASSERT_EQ(InitFontSystem(), 0);
    }
    void TearDown() override {
        TerminateFontSystem();
        CloseGraphics();
    }
};
INSTANTIATE_TEST_SUITE_P(, RandomCalls, testing::Values(GraphicsApiType::Software, GraphicsApiType::Direct3D11),
                         [](const auto& info) {
                             return info.param == GraphicsApiType::Software ? "Software" : "Device";
                         });

}  // namespace

TEST_P(RandomCalls, BearAnyNumbers) {
    World world;
    const auto noise = [](int x, int y) { return uint32_t(x * 7919 + y * 104729) * 2654435761u; };
    world.image = MakePicture(70, 50, noise), world.softImage = MakePicture(200, 100, noise);
    world.graphs = {MakeGraph(60, 40, noise), CreateScreenGraph(90, 70, false), MakeGraph(17000, 3, noise)};
    world.graphs.resize(12, -1);
    world.fonts = {CreateFontToHandle({.size = 20}), CreateFontToHandle({.size = 30, .type = 0x23, .edge = 3})};
    support::TemporaryFolder folder;
    WriteBaseImageAsBMP(folder / "mask.bmp", world.image);
    world.mask = LoadMaskFromFile(folder / "mask.bmp");

    CallAtRandom<World>(Calls, world, 3000);
}
