// Filters run as quads over the picture. Their rules are those of image/filter_rules.h.
#include <algorithm>

#include "graphics/hardware/operations.h"
#include "graphics/hardware/painting.h"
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

struct Pass {
    const char* program;
    std::array<float, 20> values = {};  // behind the places of the picture
    gpu::Texture* second = nullptr;
};

static void Run(const Pass& pass, const Place& source, const Place& target, Size size, bool overwrites) {
    Paint paint = {.program = FindProgram(pass.program), .texture = source.texture, .second = pass.second};
    paint.values = {float(source.left), float(source.top), float(target.left), float(target.top)};
    std::ranges::copy(pass.values, paint.values.begin() + 4);
    BeginQuads(*target.texture, paint, overwrites);
    const float left = float(target.left), top = float(target.top), right = left + size.width,
                bottom = top + size.height;
    AddQuad() = {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
}

static Pass MakePass(const Invert&, Size, Graph*) { return {"invert"}; }

static Pass MakePass(const Level& filter, Size, Graph*) {
    const auto table = MakeLevelTable(filter);
    if (!level.texture) level.texture = MakeTexture({256, 1}, gpu::Format::R8);
    if (level.texture && table != level.table) {
        BeforeTextureChange(level.texture.get());
        GetDevice()->Update({level.texture.get()}, {0, 0, 256, 1}, table.data(), 256);
        level.table = table;
    }
    return {.program = "level", .second = level.texture.get()};
}

static Pass MakePass(const Hsb& filter, Size, Graph*) {
    const HsbValues values = MakeHsbValues(filter);
    return {"hsb", {float(values.ownHue), float(values.hue), float(values.saturation), float(values.brightness)}};
}

static Pass MakeBlurPass(const GaussWeights& gauss, Size size, bool alongRows) {
    Pass pass = {"gauss", {float(alongRows), float(!alongRows), float(size.width - 1), float(size.height - 1)}};
    std::ranges::copy(gauss.weights, pass.values.begin() + 4);
    return pass;
}

static Pass MakePass(const YuvToRgb& filter, Size luma, Graph* chroma) {
    const Size size = chroma->size;
    const YuvWeights& w = filter.fullRange ? FullRange : StudioRange;
    const auto share = [](int full, int part) { return float((full + part - 1) / part); };
    const int half = filter.rightAlpha ? luma.width / 2 : 0;
    return {.program = "yuv",
            .values = {share(luma.width, size.width), share(luma.height, size.height), float(half),
                       float(half ? size.width / 2 : 0), float(w.shift), float(w.black), float(w.luma), float(w.vToRed),
                       float(w.uToGreen), float(w.vToGreen), float(w.uToBlue)},
            .second = TakeOwnTexture(*chroma->image)};
}

int FilterGraph(Graph& source, Graph& target, const GraphFilter& filter, Graph* chroma) {
    for (const Graph* graph : {&source, &target, chroma})
        if (graph && IsInPieces(*graph->image)) return 1;
    gpu::Texture* own = TakeOwnTexture(*target.image);
    const GraphTexture* picture = TextureToDraw(*source.image);
    if (!own || !picture) return -1;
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
        CopyArea(*source.texture, {source.left, source.top, source.left + size.width, source.top + size.height}, *own,
                 {to.left, to.top, to.left + size.width, to.top + size.height});
    };

    if (const Gauss* blur = std::get_if<Gauss>(&filter)) {
        const GaussWeights gauss = MakeGaussWeights(*blur);
        if (!gauss.count) {
            if (&source != &target) copy(from);
            return 0;
        }
        const Place halfway = {GetTextureBetween(size)};
        if (!halfway.texture) return -1;
        Run(MakeBlurPass(gauss, size, true), from, halfway, size, true);
        Run(MakeBlurPass(gauss, size, false), halfway, to, size, whole);
        return 0;
    }

    const Pass pass = std::visit(
        [&](const auto& f) -> Pass {
            if constexpr (std::is_same_v<std::decay_t<decltype(f)>, Gauss>)
                return {};
            else
                return MakePass(f, full, chroma);
        },
        filter);
    if (from.texture != own) {
        Run(pass, from, to, size, whole);
        return 0;
    }
    // Nothing can be drawn onto itself.
    const Place halfway = {GetTextureBetween(size)};
    if (!halfway.texture) return -1;
    Run(pass, from, halfway, size, true);
    copy(halfway);
    return 0;
}

}  // namespace library::hardware
