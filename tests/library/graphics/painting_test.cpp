// A small painting tool built on the library: layers with alpha are rendered separately and composited over a
// background. The scene combines many drawing features and is compared with the reference image pictures/painting.png.
#include <cmath>

#include "graphics_test.h"
#include "library/image/image_file.h"
#include "tests/support/support.h"

using namespace library;

namespace {

class Painting {
public:
    explicit Painting(Size size) : size(size) {}
    ~Painting() {
        for (const Layer& layer : layers) DeleteHandle(layer.texture);
    }
    int AddLayer(Byte opacity = 255) {
        layers.push_back({MakeTexture(size, {.renderTarget = true, .samples = 4}).ValueOr(-1), opacity});
        return int(layers.size()) - 1;
    }
    void Paint(int layer, const std::function<void()>& strokes) {
        const DrawOn canvas(layers[size_t(layer)].texture);
        strokes();
    }
    void Show(PointF at) {
        for (const Layer& layer : layers)
            DrawTexture(layer.texture, at, {.blend = Blend::MixPremultiplied, .opacity = layer.opacity});
    }

private:
    struct Layer {
        int texture;
        Byte opacity;
    };
    const Size size;
    std::vector<Layer> layers;
};

constexpr Size CanvasSize = {400, 300};

// Creates a glow texture with premultiplied alpha.
int MakeGlow() {
    return MakeTexture(80, 80, [](int x, int y) {
        const double distance = std::hypot(x - 39.5, y - 39.5) / 40,
                     light = distance < 1 ? (1 - distance) * (1 - distance) : 0;
        return ToARGB({uint8_t(255 * light), uint8_t(200 * light), uint8_t(90 * light), uint8_t(120 * light)});
    });
}

void DrawLamp(int glow, Blend over, Blend additive) {
    DrawBox({37, 40, 43, 78}, {70, 50, 40}, {.blend = over});
    DrawDisc({{40, 36}, {8, 8}, true, true}, {250, 230, 160}, {.blend = over, .opacity = 200});
    DrawTexture(glow, {0, 0}, {.blend = additive});
}

void DrawCanvas(int day, int night, int leaf, int glow) {
    DrawTiled(leaf, {0, 0, CanvasSize.width, CanvasSize.height});
    // A button, lit from above.
    constexpr Color light = {120, 170, 250}, dark = {20, 40, 110};
    const ScreenVertex button[] = {
        {{10, 10}, {}, light}, {{110, 10}, {}, light}, {{10, 40}, {}, dark}, {{110, 40}, {}, dark}};
    DrawVertices(0, button, PrimitiveType::TriangleStrip);
    DrawBoxOutline({10, 10, 110, 40}, {255, 255, 255}, {.opacity = 120});
    for (int i = 1; i <= 6; ++i) DrawRing({{i * 36 - 10, 64}, {12, 12}}, {255, 220, 40}, {}, i);
    for (int i = 1; i <= 9; ++i) {
        const int left = 10 + i * (i - 1) + i * 4, side = i * 2;
        DrawBox({left, 90, left + side, 90 + side}, {20, 20, 20});
        DrawDisc({{left + i, 90 + i}, {i, i}, true, true}, {240, 90, 90});
    }
    // The three uses of a second texture: cross-fade, wipe and stencil.
    SetSecondTexture({.texture = night, .kind = SecondTexture::CrossFade, .ratio = 100});
    DrawTexture(day, {10, 120});
    SetSecondTexture({.texture = glow, .threshold = 90, .softness = 64, .at = {-10, -10}});
    DrawTexture(day, {80, 120});
    SetSecondTexture({.texture = glow, .kind = SecondTexture::Stencil, .at = {145, 105}, .onScreen = true});
    DrawTexture(day, {150, 120});
    SetSecondTexture();

    // A lamp on its own layer, and next to it the same lamp drawn directly on the background.
    Painting painting({80, 80});
    painting.Paint(painting.AddLayer(), [&] { DrawLamp(glow, Blend::Over, Blend::AddColor); });
    painting.Show({20, 200});
    const int copy = MakeTexture(Size{80, 80}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1);
    EXPECT_TRUE(CopyTexture(GetDrawSettings().screen, {120, 200, 200, 280}, copy));
    {
        const DrawOn canvas(copy);
        DrawLamp(glow, Blend::Mix, Blend::AddPremultiplied);
    }
    DrawTexture(copy, {120, 200});
    DeleteHandle(copy);
}

}  // namespace

class PaintingTest : public DeviceTest {};
INSTANTIATE_TEST_SUITE_P(, PaintingTest, GpuRenderers, RendererName);

TEST_P(PaintingTest, MatchesTheReferenceImage) {
    const int leaf =
        MakeTexture(20, 20, [](int x, int y) { return 0xFF205030 + uint32_t((x * 3 + y * 5) % 20) * 0x010201; });
    const int day =
        MakeTexture(60, 60, [](int x, int y) { return 0xFF000000 | uint32_t(200 + y / 2) << 8 | uint32_t(255 - x); });
    const int night = MakeTexture(60, 60, [](int x, int y) { return (x * 7 + y * 11) % 29 ? 0xFF101030 : 0xFFFFFFE0; });
    SetRenderTarget(MakeTexture(CanvasSize, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1));
    DrawCanvas(day, night, leaf, MakeGlow());
    const Image rendered = ReadScreen(CanvasSize);
    EXPECT_LE(FindDifference(rendered.Part({20, 200, 100, 280}), rendered.Part({120, 200, 200, 280})).largest, 3)
        << "compositing a layer must give the same result as drawing directly";

    const std::string file = support::ReadText(PICTURES "/painting.png");
    const auto reference = LoadImage(support::Bytes(file));
    const bool matches = reference && reference->width == CanvasSize.width && reference->height == CanvasSize.height &&
                         FindDifference(rendered, ConvertedCopy(*reference, ARGB32)).largest <= 4;
    if (!matches) {
        EXPECT_TRUE(WritePNG("painting.png", rendered, 9));
    }
    EXPECT_TRUE(matches) << "see painting.png";
}
