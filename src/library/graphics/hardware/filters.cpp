// Filters run as quads over the picture. Their rules are those of image/filter_rules.h.
#include <algorithm>

#include "graphics/hardware/operations.h"
#include "graphics/hardware/run.h"
#include "image/filter_rules.h"

namespace library::hardware {

// The picture on the way between two passes. It grows and is kept: filters often run every frame.
static std::shared_ptr<gpu::Texture> between;
static struct {
    std::shared_ptr<gpu::Texture> texture;
    std::array<uint8_t, 256> table = {};
} level;

void ReleaseFilterTextures() {
    between = nullptr;
    level = {};
}

static gpu::Texture* GetTextureBetween(Size size) {
    const gpu::TextureDesc old = between ? between->desc : gpu::TextureDesc{};
    if (old.width >= size.width && old.height >= size.height) return between.get();
    KeepUntilDrawn(between, {old.width, old.height});
    between = MakeTexture({std::max(size.width, old.width), std::max(size.height, old.height)}, gpu::Format::BGRA8);
    return between.get();
}

// A picture within a texture.
struct Place {
    gpu::Texture* texture;
    int left = 0, top = 0;
};

// What the shader files name.
struct FilterPlaces {
    PointF source, goal;
};
struct GaussValues : FilterPlaces {
    PointF way, last;
    std::array<float, 16> weights = {};
};
struct HsbShaderValues : FilterPlaces {
    float ownHue, addedHue, moreSaturation, moreBrightness;
};
struct YuvValues : FilterPlaces {
    PointF cells, alphaAt;
    float one, black, light, vToRed, uToGreen, vToGreen, uToBlue, room = 0;
};

template <class Values>
static void RunPass(gpu::Program* program, Values values, const Place& source, const Place& target, Size size,
                    bool overwrites, gpu::Texture* second = nullptr) {
    values.source = {source.left, source.top}, values.goal = {target.left, target.top};
    BeginQuads({target.texture}, {.program = program, .texture = source.texture, .second = second, .values = values},
               overwrites);
    AddUpright({target.left, target.top, target.left + size.width, target.top + size.height}, {}, 0);
}

// Filters of one pass: pass(shader file, values, second texture) does it.
static void RunFilter(const Invert&, Size, Graph*, const auto& pass) { pass("invert", FilterPlaces(), nullptr); }

static void RunFilter(const Level& filter, Size, Graph*, const auto& pass) {
    const auto table = MakeLevelTable(filter);
    if (!level.texture) level.texture = MakeTexture({256, 1}, gpu::Format::R8);
    if (level.texture && table != level.table) {
        BeforeTextureChange(level.texture.get());
        GetDevice()->Update({level.texture.get()}, {0, 0, 256, 1}, table.data(), 256);
        level.table = table;
    }
    pass("level", FilterPlaces(), level.texture.get());
}

static void RunFilter(const Hsb& filter, Size, Graph*, const auto& pass) {
    const HsbValues v = MakeHsbValues(filter);
    pass("hsb", HsbShaderValues{{}, float(v.ownHue), float(v.hue), float(v.saturation), float(v.brightness)}, nullptr);
}

static void RunFilter(const YuvToRgb& filter, Size luma, Graph* chroma, const auto& pass) {
    const Size size = chroma->size;
    const YuvWeights& w = filter.fullRange ? FullRange : StudioRange;
    const auto share = [](int full, int part) { return (full + part - 1) / part; };
    const int half = filter.rightAlpha ? luma.width / 2 : 0;
    pass("yuv",
         YuvValues{{},
                   {share(luma.width, size.width), share(luma.height, size.height)},
                   {half, half ? size.width / 2 : 0},
                   float(1 << w.shift),
                   float(w.black),
                   float(w.luma),
                   float(w.vToRed),
                   float(w.uToGreen),
                   float(w.vToGreen),
                   float(w.uToBlue)},
         TakeOwnTexture(*chroma->image));
}

bool Filter(Graph& source, Graph& target, const GraphFilter& filter, Graph* chroma) {
    for (const Graph* graph : {&source, &target, chroma})
        if (graph && IsInPieces(*graph->image)) return false;
    gpu::Texture* own = TakeOwnTexture(*target.image);
    const GraphTexture* picture = TextureToDraw(*source.image);
    if (!own || !picture) return false;
    const Rect sourcePixels = source.Pixels(), targetPixels = target.Pixels();
    const Place from = {picture->texture.get(), int(picture->left) + sourcePixels.left,
                        int(picture->top) + sourcePixels.top};
    const Place to = {own, targetPixels.left, targetPixels.top};
    const Size full = source.size, room = target.size;
    const YuvToRgb* yuv = std::get_if<YuvToRgb>(&filter);
    const Size size = {std::min(yuv && yuv->rightAlpha ? full.width / 2 : full.width, room.width),
                       std::min(full.height, room.height)};
    const bool whole = size == target.image->size;
    const auto copy = [&](const Place& source) {
        CopyArea(*source.texture, {source.left, source.top, source.left + size.width, source.top + size.height}, {own},
                 {to.left, to.top, to.left + size.width, to.top + size.height});
    };

    if (const Gauss* blur = std::get_if<Gauss>(&filter)) {
        const GaussWeights gauss = MakeGaussWeights(*blur);
        if (!gauss.count) {
            if (&source != &target) copy(from);
            return true;
        }
        gpu::Program* program = FindProgram("gauss", gauss.count == 16 ? "SIXTEEN" : gauss.count == 8 ? "EIGHT" : "");
        const Place halfway = {GetTextureBetween(size)};
        if (!program || !halfway.texture) return false;
        GaussValues values = {{}, {1, 0}, {size.width - 1, size.height - 1}};
        std::ranges::copy(gauss.weights, values.weights.begin());
        RunPass(program, values, from, halfway, size, true);
        values.way = {0, 1};
        RunPass(program, values, halfway, to, size, whole);
        return true;
    }

    // Nothing can be drawn onto itself.
    const bool apart = from.texture != own;
    const Place goal = apart ? to : Place{GetTextureBetween(size)};
    if (!goal.texture) return false;
    bool done = false;
    std::visit(
        [&](const auto& one) {
            if constexpr (!std::is_same_v<std::decay_t<decltype(one)>, Gauss>)
                RunFilter(one, full, chroma, [&](const char* file, const auto& values, gpu::Texture* second) {
                    gpu::Program* program = FindProgram(file);
                    done = program != nullptr;
                    if (done) RunPass(program, values, from, goal, size, !apart || whole, second);
                });
        },
        filter);
    if (done && !apart) copy(goal);
    return done;
}

}  // namespace library::hardware
