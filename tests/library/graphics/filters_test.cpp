// Checks that every filter and blend type gives the same result on the GPU and in the software renderer.
#include "library/graphics/filters.h"

#include <algorithm>
#include <climits>
#include <optional>
#include <utility>

#include "graphics_test.h"
#include "library/image/filter_rules.h"

namespace library {
namespace {

// The list has each filter with its default parameters, plus variants for behaviour that the defaults don't cover.
template <size_t... Index>
std::vector<ImageFilter> MakeDefaults(std::index_sequence<Index...>) {
    return {ImageFilter(std::in_place_index<Index>)...};
}
std::vector<ImageFilter> ListFilters() {
    std::vector<ImageFilter> filters = MakeDefaults(std::make_index_sequence<std::variant_size_v<ImageFilter>>());
    for (int type = 0; type <= int(BlendType::MultiplyAlphaOnly); ++type)
        filters.push_back(BlendOver{BlendType(type), type % 2 ? 255 : 190});
    for (const ImageFilter& filter :
         std::initializer_list<ImageFilter>{Mono{100, -60},
                                            Gauss{8, 300},
                                            Gauss{16, 900},
                                            Gauss{32, 4000},
                                            DownScale{4},
                                            DownScale{8},
                                            BrightClip{false, 100},
                                            BrightClip{true, 100, Color{200, 100, 50, 90}},
                                            BrightnessScale{40, 200},
                                            BrightnessScale{200, 40},
                                            Hsb{false, 70, 60, -40},
                                            Hsb{true, 200, -100, 90},
                                            Level{20, 200, 150, 30, 240},
                                            TwoColor{120, {10, 200, 30, 40}, {250, 20, 90, 200}},
                                            GradientMap{true},
                                            Replacement{{0, 0, 0, 0}, {9, 8, 7, 200}},
                                            Bicubic{{45, 70}},
                                            Bicubic{{11, 7}},
                                            Lanczos3{{150, 90}},
                                            Lanczos3{{6, 11}},
                                            FloatColorScale{{.5, 2, 1, .9f}, {.1f, -.2f, 0, .05f}},
                                            YuvToRgb{.fullRange = true, .bt709 = true},
                                            MixChannels{{2, 7, 4, 1}}})
        filters.push_back(filter);
    return filters;
}

// A ball with a soft edge on a transparent background.
uint32_t Ball(int x, int y) {
    const int distance = (x - 30) * (x - 30) + (y - 24) * (y - 24), alpha = std::clamp(700 - distance, 0, 255);
    return ToARGB({uint8_t(x * 4), uint8_t(255 - y * 5), uint8_t(distance / 4), uint8_t(alpha)});
}

Image Read(int texture) { return ConvertedCopy(*ReadTexture(texture), ARGB32); }

struct FilterResult {
    bool succeeded;
    Image target;
};

// Applies each filter to a fresh copy of the same target, and returns the results in a fixed order.
std::vector<FilterResult> FilterAll(Renderer renderer) {
    std::vector<FilterResult> results;
    EXPECT_TRUE(OpenGraphics(renderer));
    constexpr int W = 60, H = 48;
    const int sources[] = {MakeTexture(W, H, TranslucentNoise), MakeTexture(W, H, Ball)};
    const int second = MakeTexture(W, H, [](int x, int y) { return Ball(y, x) ^ (x > 40 ? 0xFF00FF : 0); });
    const int larger = MakeTexture(90, 30, Ball),
              opaque = MakeTexture(Size{W, H}, {.format = TextureFormat::XRGB8}).ValueOr(-1);
    EXPECT_TRUE(WriteTexture(opaque, {}, MakeImage(W, H, TranslucentNoise)));
    const int luma = MakeTexture(Size{W, H}, {.format = TextureFormat::R8}).ValueOr(-1),
              chroma = MakeTexture(Size{W / 2, H / 2}, {.format = TextureFormat::RG8}).ValueOr(-1);
    const Image noise = MakeImage(W, H, TranslucentNoise);
    Image plane = MakeImage(W, H, R8), planes = MakeImage(W / 2, H / 2, RG8);
    CopyImage(noise, plane), CopyImage(noise, planes);
    EXPECT_TRUE(WriteTexture(luma, {}, plane) && WriteTexture(chroma, {}, planes));

    for (const ImageFilter& filter : ListFilters())
        for (int image : {sources[0], sources[1], opaque}) {
            const bool yuv = TraitsOf(filter).planes;
            if (yuv) image = luma;
            for (const bool premultiplied : {false, true})
                for (const FilterOptions& options : std::initializer_list<FilterOptions>{
                         {},
                         // This area extends beyond both the source and the target.
                         {.area = Rect{-5, 13, 50, 55}, .position = {20, -4}, .secondArea = Rect{3, 2, 58, 44}},
                         {.area = Rect{10, 10, 40, 30}, .position = {3, 3}, .second = larger}}) {
                    FilterOptions callOptions = options;
                    callOptions.premultiplied = premultiplied;
                    callOptions.second = yuv ? chroma : callOptions.second ? callOptions.second : second;
                    const int target = MakeTexture(70, 60, [](int x, int y) { return TranslucentNoise(y, x); });
                    const bool succeeded = bool(FilterTexture(image, target, filter, callOptions));
                    results.push_back({succeeded, Read(target)});
                    DeleteHandle(target);
                }
        }
    CloseGraphics();
    return results;
}

class AllFilters : public testing::TestWithParam<Renderer> {};

TEST_P(AllFilters, GiveTheSameResultOnTheGpuAndInSoftware) {
    static const auto software = FilterAll(Renderer::Software);
    const auto device = FilterAll(GetParam());
    const auto filters = ListFilters();
    ASSERT_EQ(device.size(), software.size());
    const size_t callsPerFilter = device.size() / filters.size();
    for (size_t i = 0; i < device.size(); ++i) {
        const ImageFilter& filter = filters[i / callsPerFilter];
        const auto* blend = std::get_if<BlendOver>(&filter);
        ASSERT_EQ(device[i].succeeded, software[i].succeeded) << "filter " << filter.index();
        // Resizing filters may differ by 1, and blends with a scaled second texture by 2.
        const bool scalesSecond = TraitsOf(filter).scalesSecond && i % 3 == 2;
        const int tolerance = TraitsOf(filter).resizes ? 1 : scalesSecond ? 2 : 0;
        const auto [difference, position] = FindDifference(device[i].target, software[i].target);
        EXPECT_LE(difference, tolerance) << "filter " << filter.index()
                                         << (blend ? ", blend " + std::to_string(int(blend->type)) : "") << ", call "
                                         << i % callsPerFilter << " at " << position.x << ", " << position.y;
    }
}

class TextureFilters : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override { ASSERT_TRUE(OpenGraphics(GetParam())); }
    void TearDown() override { CloseGraphics(); }
};

TEST_P(TextureFilters, AreaIsClippedToSourceAndTarget) {
    const struct {
        Rect area;
        Point position;
        Rect changed;
    } cases[] = {
        {{-10, 0, 50, 20}, {0, 0}, {10, 0, 60, 20}},
        {{0, 0, 20, 20}, {50, 40}, {50, 40, 60, 50}},
        {{0, 0, 20, 20}, {-5, -5}, {0, 0, 15, 15}},
        {{70, 0, 90, 20}, {0, 0}, {}},
        {{0, 0, 20, 20}, {60, 0}, {}},
        {{INT_MIN, INT_MIN, INT_MAX, INT_MAX}, {0, 0}, {}},
    };
    const int source = MakeTexture(60, 50, [](int, int) { return 0xFF000000; });
    for (const auto& c : cases) {
        const int target = MakeTexture(60, 50, [](int, int) { return 0xFF123456; });
        EXPECT_TRUE(FilterTexture(source, target, Invert{}, {.area = c.area, .position = c.position}));
        const Image pixels = Read(target);
        for (int y = 0; y < 50; ++y)
            for (int x = 0; x < 60; ++x) {
                const bool changed =
                    x >= c.changed.left && y >= c.changed.top && x < c.changed.right && y < c.changed.bottom;
                ASSERT_EQ(pixels.Row<uint32_t>(y)[x], changed ? 0xFFFFFFFF : 0xFF123456) << x << ", " << y;
            }
        DeleteHandle(target);
    }
    EXPECT_FALSE(FilterTexture(source, Invert{}, {.area = Rect{5, 5, 5, 9}}));
    EXPECT_FALSE(FilterTexture(source, BlendOver{}, {.second = source, .secondArea = Rect{50, 0, 70, 20}}));
    EXPECT_FALSE(FilterTexture(source, BlendOver{}));
    EXPECT_FALSE(FilterTexture(12345, Invert{}));
    const auto onScreen = FilterTexture(source, BlendOver{}, {.second = BackScreen});
    EXPECT_TRUE(!onScreen && onScreen.GetError().text.find("copy") != std::string::npos);
}

TEST_P(TextureFilters, DownScalingInPlaceClearsTheRest) {
    const int texture = MakeTexture(64, 64, [](int, int) { return 0xFF204060; });
    EXPECT_TRUE(FilterTexture(texture, DownScale{2}));
    const Image pixels = Read(texture);
    EXPECT_EQ(pixels.Row<uint32_t>(31)[31], 0xFF204060);
    EXPECT_EQ(pixels.Row<uint32_t>(31)[32], 0u);
    EXPECT_EQ(pixels.Row<uint32_t>(32)[0], 0u);
    EXPECT_TRUE(FilterTexture(texture, DownScale{8}, {.area = Rect{0, 0, 7, 7}}));
    EXPECT_EQ(Read(texture).Row<uint32_t>(0)[0], 0xFF204060) << "an area smaller than one block is unchanged";
}

TEST_P(TextureFilters, ScreenCanBeSourceOrTarget) {
    DrawBox({0, 0, Width, Height}, {1, 2, 3});
    SetDrawArea({0, 0, 5, 5});
    EXPECT_TRUE(FilterTexture(BackScreen, Invert{}, {.area = Rect{10, 10, 20, 20}, .position = {10, 10}}));
    EXPECT_EQ(PixelAt(10, 10), 0xFEFDFCu);
    EXPECT_EQ(PixelAt(20, 20), 0x010203u);
    const int copy = MakeTexture(30, 30, [](int, int) { return 0u; });
    EXPECT_TRUE(FilterTexture(BackScreen, copy, Invert{}));
    EXPECT_EQ(Read(copy).Row<uint32_t>(10)[10], 0xFF010203);
    EXPECT_TRUE(FilterTexture(copy, BackScreen, Invert{}, {.position = {100, 100}}));
    EXPECT_EQ(PixelAt(110, 110), 0xFEFDFCu);
}

// Includes multisampled targets, which are resolved only when they are not being rendered to.
TEST_P(TextureFilters, FiltersStayInOrderWithDraws) {
    for (const int samples : {1, 4}) {
        SCOPED_TRACE(samples);
        const int screen =
            MakeTexture(Size{20, 20}, {.format = TextureFormat::XRGB8, .renderTarget = true, .samples = samples})
                .ValueOr(-1);
        const int copy = MakeTexture(Size{20, 20}).ValueOr(-1),
                  over = MakeTexture(20, 20, [](int, int) { return 0xFF000000; });
        SetRenderTarget(screen);
        DrawBox({0, 0, 20, 20}, {200, 100, 50});
        EXPECT_TRUE(FilterTexture(screen, copy, Invert{}));
        EXPECT_TRUE(FilterTexture(over, MixChannels{{4, 5, 6, 7}}, {.second = screen}));
        EXPECT_TRUE(FilterTexture(screen, Invert{}));
        DrawBox({0, 0, 10, 20}, {1, 2, 3});
        SetRenderTarget(BackScreen);
        EXPECT_EQ(Read(copy).Row<uint32_t>(5)[5], 0xFF379BCD) << "as the source";
        EXPECT_EQ(Read(over).Row<uint32_t>(5)[5], 0xFFC86432) << "as the second texture";
        EXPECT_EQ(Read(screen).Row<uint32_t>(5)[15], 0xFF379BCD) << "as the target";
        EXPECT_EQ(Read(screen).Row<uint32_t>(5)[5], 0xFF010203) << "drawn on later";
    }
}

// Half-float and float textures keep values above 1 through a colour scale, a blur and a resize.
TEST_P(TextureFilters, FloatFormatsKeepValuesAboveOne) {
    for (const TextureFormat format : {TextureFormat::RGBA16F, TextureFormat::RGBA32F, TextureFormat::RGBA16}) {
        const int glow =
            MakeTexture(Size{20, 20}, {.format = format, .renderTarget = GetParam() != Renderer::Software}).ValueOr(-1);
        const int white = MakeTexture(20, 20, [](int, int) { return 0xFFFFFFFF; });
        ASSERT_TRUE(FilterTexture(white, glow, FloatColorScale{{3, 1, .5, 1}, {}}));
        ASSERT_TRUE(FilterTexture(glow, Gauss{8, 300}));
        for (const bool premultiplied : {false, true})
            ASSERT_TRUE(FilterTexture(glow, Bicubic{{20, 20}}, {.premultiplied = premultiplied}));
        const auto pixels = ReadTexture(glow);
        ASSERT_TRUE(pixels);
        const ColorF color = *GetPixelF(*pixels, {10, 10});
        const bool floats = GetParam() != Renderer::Software && format != TextureFormat::RGBA16;
        EXPECT_NEAR(color.red, floats ? 3 : 1, .02);
        EXPECT_NEAR(color.blue, .5, .01);
    }
}

// A minified checkerboard shows its average grey, which must follow each change to the texture.
TEST_P(TextureFilters, MipmapsAreRegeneratedAfterChanges) {
    if (GetParam() == Renderer::Software) return;
    const int board = MakeTexture(Size{64, 64}, {.levels = 0}).ValueOr(-1);
    const auto minifiedGray = [&] {
        ClearScreen();
        DrawStretched(board, {0, 0, 8, 8}, {.smooth = true});
        return int(PixelAt(4, 4) & 0xFF);
    };
    EXPECT_TRUE(
        WriteTexture(board, {}, MakeImage(64, 64, [](int x, int y) { return (x + y) % 2 ? 0xFFFFFFFF : 0xFF000000; })));
    EXPECT_NEAR(minifiedGray(), 127, 3);
    EXPECT_TRUE(FilterTexture(board, Level{.outputMaximum = 100}));
    EXPECT_NEAR(minifiedGray(), 50, 3);
}

INSTANTIATE_TEST_SUITE_P(, AllFilters, testing::Values(Renderer::OpenGL3, Renderer::OpenGL2), RendererName);
INSTANTIATE_TEST_SUITE_P(, TextureFilters, testing::ValuesIn(AllRenderers), RendererName);

}  // namespace
}  // namespace library
