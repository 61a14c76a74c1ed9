#include "library/graphics/hardware/batch.h"

#include <algorithm>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "library/graphics/hardware/blend_rows.h"

namespace library::hardware {

using enum gpu::Factor;
using enum gpu::BlendOperation;

// Blend modes that the software renderer also supports. Their shaders reproduce its arithmetic.
struct SoftwareRow {
    Blend blend;
    const char* defines;  // macros for draw.glsl
    gpu::BlendState state;
};
using blend_rows::On;
// Copy also uses the first row, so that Copy and Mix can share draw calls.
static constexpr SoftwareRow SoftwareRows[] = {
    {Blend::Mix, "MIXED", On(One, InverseSourceAlpha, SourceAlpha, InverseSourceAlpha)},
    {Blend::Add, "AMOUNT", On(One, One, SourceAlpha, One)},
    {Blend::Subtract, "AMOUNT EVEN", On(One, One, SourceAlpha, One, ReverseSubtract)},
    {Blend::Multiply, "FACTOR", On(Zero, SourceColor, Zero, SourceAlpha)},
    {Blend::Inverted, "MIXED INVERTED", On(One, InverseSourceAlpha, SourceAlpha, InverseSourceAlpha)},
    {Blend::Fade, "FADED DUAL_SOURCE", {true, One, SecondSourceColor, ReverseSubtract, Zero, SourceAlpha, Add}},
    {Blend::Replace, "", On(One, Zero, One, Zero)},
};
// Without dual-source blending, Fade needs these two passes.
static constexpr SoftwareRow FadeFirstPass = {Blend::Fade, "FADED", On(Zero, SourceColor, Zero, SourceAlpha)},
                             SubtractPass = {Blend::Fade, "FADED SUBTRACT_PASS", {}};

// The shader macros and blend state that implement a blend mode.
struct Method {
    std::string_view defines;
    const gpu::BlendState* state;
    bool isGpuOnly = false;  // uses the formula from blend_rows.h, not the software renderer's arithmetic
};
static Method MethodOf(const SoftwareRow& row) { return {row.defines, &row.state}; }

static Method FindMethod(Blend blend) {
    if (blend == Blend::Copy) blend = Blend::Mix;
    const auto found = std::ranges::find(SoftwareRows, blend, &SoftwareRow::blend);
    if (found != std::end(SoftwareRows)) {
        const bool twoPasses = found->state.target == SecondSourceColor && !GetDevice()->HasDualSourceBlending();
        return MethodOf(twoPasses ? FadeFirstPass : *found);
    }
    const BlendRow& row = RowOf(blend);
    // Indexed by family, then by whether transparent pixels are discarded.
    static constexpr const char* defines[][2] = {
        {"GPU_ONLY", "GPU_ONLY DISCARDS"},
        {"GPU_ONLY", "GPU_ONLY DISCARDS"},
        {"GPU_ONLY", "GPU_ONLY DISCARDS"},
        {"GPU_ONLY QUADRUPLE", "GPU_ONLY QUADRUPLE DISCARDS"},
        {"GPU_ONLY OPACITY_SCALED", "GPU_ONLY OPACITY_SCALED DISCARDS"},
        {"GPU_ONLY OPACITY_SCALED INVERTED", "GPU_ONLY OPACITY_SCALED INVERTED DISCARDS"},
        {"GPU_ONLY OPACITY_SCALED QUADRUPLE", "GPU_ONLY OPACITY_SCALED QUADRUPLE DISCARDS"}};
    return {defines[row.family][row.discards], &row.state, true};
}

Batch batch;

// The other options of draw.glsl, as bit flags.
enum DrawOption : unsigned {
    Opaque = 1,
    Wipes = 2,
    CrossFades = 4,
    Stencils = 8,
    OnScreen = 16,
    Masked = 32,
    DepthTested = 64,
    Adjusted = 128,
    Interpolated = 256,
    VertexInk = 512,
    Untextured = 1024,
    TintFirst = 2048,
};
static constexpr const char* DrawOptionMacros[] = {"OPAQUE",       "WIPE",       "CROSSFADE",    "STENCIL",
                                                   "ON_SCREEN",    "MASKED",     "DEPTH_TESTED", "ADJUSTED",
                                                   "INTERPOLATED", "VERTEX_INK", "UNTEXTURED",   "TINT_FIRST"};
static std::map<std::pair<unsigned, std::string_view>, gpu::Program*> programs;
void ReleasePrograms() { programs = {}; }

static gpu::Program* FindProgram(const Method& method, unsigned options) {
    const auto [found, isNew] = programs.try_emplace({options, method.defines});
    if (!isNew) return found->second;
    std::string defines(method.defines);
    for (size_t i = 0; i < std::size(DrawOptionMacros); ++i)
        if (options >> i & 1) (defines += defines.empty() ? "" : " ") += DrawOptionMacros[i];
    return found->second = FindProgram("draw", defines);
}

struct DrawValues {                           // matches constants1 in draw.glsl
    PointF secondScale, secondShift;          // map texture or target coordinates to coordinates in the second texture
    std::array<float, 4> secondChannel = {};  // selects the channel of the second texture
    float wipeEdge = 0, wipeStart = 0;        // width of the soft edge, and progress of the wipe
    float secondRatio = 0, alphaReference = 0;
    std::array<float, 4> secondBounds = {};  // left, top, right, bottom, in texture coordinates
    std::array<float, 3> added = {};
    float padding = 0;
    std::array<float, 3> passes = {};  // 1 or 0: whether an alpha below, equal to or above the reference passes
    float padding2 = 0;
};

// Sets the constants that position the second texture over the image and control how the two are combined.
static void PlaceSecond(DrawValues& values, const DeviceImage& image, const Layer& layer, const gpu::Texture& from) {
    const Texture &other = *layer.second, &texture = layer.texture;
    const SecondTexture& second = GetDrawSettings().second;
    const float width = float(from.desc.width), height = float(from.desc.height);
    if (second.onScreen) {
        values.secondScale = {1 / width, 1 / height};
        values.secondShift = {(other.offset.x - float(second.at.x)) / width,
                              (other.offset.y - float(second.at.y)) / height};
    } else {
        values.secondScale = {1 / (image.texelWidth * width), 1 / (image.texelHeight * height)};
        values.secondShift = {(other.offset.x + layer.toSecond.x - image.left - texture.offset.x) / width,
                              (other.offset.y + layer.toSecond.y - image.top - texture.offset.y) / height};
    }
    values.secondBounds = {(other.offset.x + .5f) / width, (other.offset.y + .5f) / height,
                           (other.offset.x + float(other.size.width) - .5f) / width,
                           (other.offset.y + float(other.size.height) - .5f) / height};
    values.secondRatio = float(second.ratio) / 255;
    // Wipe images store their values in the red channel. A wipe that uses any other image without alpha also reads red.
    const bool inRed = other.image->wipe || (second.kind == SecondTexture::Wipe && !other.image->HasAlpha());
    values.secondChannel[inRed ? 0 : 3] = 1;
    // The soft edge is `softness` values wide. The threshold sweeps across the image's values plus this width, in the
    // same steps as in the software renderer.
    const int threshold = second.threshold, softness = second.softness;
    values.wipeEdge = float(softness + 1);
    values.wipeStart = float(256 - threshold * (65536 / (softness + 1) + 256) / 256);
    if (softness <= 1) values.wipeEdge = 1 / 256.f, values.wipeStart = (.5f - float(threshold)) * 65536;  // hard edge
}

static void SetAddedColorAndAlphaTest(DrawValues& values) {
    const DrawSettings& settings = GetDrawSettings();
    for (size_t i = 0; i < 3; ++i) values.added[i] = float(settings.added[i]) / 255;
    values.alphaReference = float(settings.alphaReference);
    using enum Comparison;
    const Comparison test = settings.alphaTest;
    values.passes = {float(test == Less || test == LessEqual || test == NotEqual || test == Always),
                     float(test == Equal || test == LessEqual || test == GreaterEqual || test == Always),
                     float(test == Greater || test == GreaterEqual || test == NotEqual || test == Always)};
}

const DeviceImage* Batch::BindAnother(Texture& texture, Ink ink) {
    const DeviceImage* image = texture.image->onDevice.get();
    const uint64_t relevantBits = texture.image->HasAlpha() ? ~uint64_t(0) : ~(InkBits({.opaque = true}) ^ InkBits({}));
    return image->texture && TryJoin(image->texture.get(), InkBits(ink) & relevantBits) ? image
                                                                                        : Begin(LayerOf(texture, ink));
}

static bool IsMultisampled() { return GetDrawTarget().texture->desc.samples > 1; }

const DeviceImage* Batch::Begin(const Layer& layer) {
    // With multisampling, partly covered pixels sample outside the image, where an atlas holds other images.
    if (layer.texture.image->onDevice->atlas && IsMultisampled()) GetDedicatedTexture(*layer.texture.image);
    const DeviceImage* image = ImageToDraw(*layer.texture.image);
    const auto canSample = [](const gpu::Texture* texture) {  // a texture can't be drawn onto itself
        return texture && !IsDrawnOn(texture) && !texture->desc.cube;
    };
    if (!image || (layer.second && !canSample(GetDedicatedTexture(*layer.second->image)))) return nullptr;
    gpu::Texture* wanted = image->texture.get();
    if (!canSample(wanted)) return nullptr;
    Ink ink = layer.ink;
    ink.opaque = ink.opaque && layer.texture.image->HasAlpha();
    Begin(wanted, ink, layer.interpolated, image, &layer);
    return image;
}

void Batch::Begin(gpu::Texture* wanted, Ink ink, bool interpolated, const DeviceImage* image, const Layer* layer) {
    const DrawSettings& settings = GetDrawSettings();
    const Blend blend = NamedBlend(ink.blend);
    const bool tintFirst = ink.blend == Blend::InvertedColor || ink.blend == Blend::InvertedColorPremultiplied;
    // On a target without alpha, additive quads can share a batch with alpha-blended ones; a flag marks each of them.
    const bool canShareAdditive = !interpolated && HasNoAlpha(*GetDrawTarget().texture);
    const bool additive = blend == Blend::Add && canShareAdditive;
    const Method method = FindMethod(additive ? Blend::Mix : blend);
    const bool masked = (ink.masked || settings.masked) && GetMaskTexture();
    const bool vertexInk = !method.isGpuOnly && (additive || ink.tint != Ink().tint);
    gpu::Texture* const depth = settings.depth ? EnsureDrawDepth() : nullptr;
    const bool adjusted = settings.added != decltype(settings.added){} || settings.alphaTest != Comparison::Always;
    const auto optionIf = [](bool has, unsigned option) { return has ? option : 0; };
    unsigned options = optionIf(ink.opaque, Opaque) | optionIf(masked, Masked) | optionIf(depth, DepthTested) |
                       optionIf(adjusted, Adjusted) | optionIf(interpolated, Interpolated) |
                       optionIf(interpolated && !layer, Untextured) | optionIf(tintFirst, TintFirst);
    DrawValues values;
    gpu::Texture* const second = layer && layer->second ? GetDedicatedTexture(*layer->second->image) : nullptr;
    if (second) {
        PlaceSecond(values, *image, *layer, *second);
        constexpr unsigned kinds[] = {CrossFades, Wipes, Stencils};
        options |= kinds[settings.second.kind] | optionIf(settings.second.onScreen, OnScreen);
    }
    if (adjusted) SetAddedColorAndAlphaTest(values);
    const bool twoPasses = method.state == &FadeFirstPass.state;
    const Paint paint = {.program = FindProgram(method, options),
                         .subtractPass = twoPasses ? FindProgram(MethodOf(SubtractPass), options) : nullptr,
                         .texture = wanted,
                         .second = second,
                         .mask = masked ? GetMaskTexture() : nullptr,
                         .blend = method.state,
                         .smooth = ink.smooth,
                         .anisotropic = layer && layer->anisotropic,
                         .exactOpacity = method.isGpuOnly,
                         .origin = GetDrawOrigin(),
                         .depth = depth,
                         .z = settings.depth.value_or(0),
                         .values = values};
    BeginQuads(GetDrawTarget(), paint, false, vertexInk ? FindProgram(method, options | VertexInk) : nullptr);

    // The next draw in the batch may have a different opacity, but a different tint only if the shader supports it.
    constexpr uint64_t opacity = InkBits({.opacity = 255}) & ~InkBits({.opacity = 0});
    constexpr uint64_t tint = InkBits({}) & ~InkBits({.tint = {}});
    // Some batches can't be continued. A second texture is positioned separately for each image, and the next image may
    // not need anisotropic filtering. Shapes use an atlas, so an image that joined their batch would ignore the second
    // texture, or stay in the atlas despite multisampling.
    const bool cannotContinue =
        second || interpolated || paint.anisotropic || (!layer && (settings.second.texture || IsMultisampled()));
    source = cannotContinue ? nullptr : wanted;
    inkBits = InkBits(ink);
    fixedInkBits = ~(vertexInk || method.isGpuOnly ? opacity | tint : opacity);
    forcedOpacity = blend == Blend::Copy ? 255 : 0;
    quadKind = additive ? uint32_t(Quad::Additive) : 0;
    const bool both = vertexInk && canShareAdditive && (ink.blend == Blend::Mix || ink.blend == Blend::Add);
    additiveBits = both ? InkBits({.blend = Blend::Mix}) ^ InkBits({.blend = Blend::Add}) : 0;
}

PointF Batch::BindFlat(Ink ink) {
    const FlatTexture flat = GetFlatTexture(source);
    // `opaque` and `smooth` don't affect flat shapes, so match the batch.
    const Ink before = std::bit_cast<Ink>(inkBits);
    ink.opaque = source && before.opaque, ink.smooth = source && before.smooth;
    ink = TintBeforeInverting(ink);
    if (!source || !TryJoin(flat.texture, InkBits(ink))) Begin(flat.texture, ink);
    return flat.white;
}

PointF Batch::BeginInterpolated(Ink ink) {
    const FlatTexture flat = GetFlatTexture(nullptr);
    Begin(flat.texture, ink, true);
    return flat.white;
}

void Batch::AddClipped(RectF destination, RectF part, uint32_t color) const {
    if (destination.left > destination.right)
        std::swap(destination.left, destination.right), std::swap(part.left, part.right);
    if (destination.top > destination.bottom)
        std::swap(destination.top, destination.bottom), std::swap(part.top, part.bottom);
    const RectF clipped = {std::max(destination.left, area.left), std::max(destination.top, area.top),
                           std::min(destination.right, area.right), std::min(destination.bottom, area.bottom)};
    if (!(clipped.left < clipped.right && clipped.top < clipped.bottom)) return;  // also rejects NaN
    const float x = part.Width() / destination.Width(), y = part.Height() / destination.Height();
    AddAxisAligned(
        clipped,
        {part.left + (clipped.left - destination.left) * x, part.top + (clipped.top - destination.top) * y,
         part.right + (clipped.right - destination.right) * x, part.bottom + (clipped.bottom - destination.bottom) * y},
        color, quadKind);
}

// Clips a polygon in place, keeping the part where `coordinate` is at least `line` (if `above`) or at most `line`.
// Returns the new number of corners.
static int ClipPolygon(Corner* corners, int count, float Corner::*coordinate, float line, bool above) {
    std::array<Corner, 12> kept;
    int keptCount = 0;
    for (int i = 0; i < count; ++i) {
        const Corner &a = corners[i], &b = corners[(i + 1) % count];
        const float da = a.*coordinate - line, db = b.*coordinate - line;
        const bool hasA = above ? da >= 0 : da <= 0, hasB = above ? db >= 0 : db <= 0;
        if (hasA) kept[keptCount++] = a;
        if (hasA == hasB) continue;
        // Adjacent polygons traverse a shared edge in opposite directions, or are on opposite sides of the line.
        // Ordering the end points makes them compute exactly the same intersection.
        const bool forward = da < db;
        const Corner &low = forward ? a : b, &high = forward ? b : a;
        const float dl = forward ? da : db, dh = forward ? db : da, t = dl / (dl - dh);
        kept[keptCount++] = {low.x + (high.x - low.x) * t, low.y + (high.y - low.y) * t, low.u + (high.u - low.u) * t,
                             low.v + (high.v - low.v) * t};
        kept[keptCount - 1].*coordinate = line;  // must be exact: a u rounded below 0 would mark the quad as additive
    }
    std::copy_n(kept.begin(), keptCount, corners);
    return keptCount;
}

void ClipQuad(const QuadCorners& quad, const RectF& area, float Corner::*x, float Corner::*y,
              const std::function<void(const QuadCorners&)>& add) {
    // Clip the two triangles separately, since the texture mapping need not be affine across the whole quad.
    for (const int first : {0, 1}) {
        std::array<Corner, 12> corners = {quad[first], quad[first + 1], quad[3]};
        int count = ClipPolygon(corners.data(), 3, x, area.left, true);
        count = ClipPolygon(corners.data(), count, x, area.right, false);
        count = ClipPolygon(corners.data(), count, y, area.top, true);
        count = ClipPolygon(corners.data(), count, y, area.bottom, false);
        for (int i = 1; i + 1 < count; i += 2)
            add({corners[0], corners[i], corners[i + 1], corners[std::min(i + 2, count - 1)]});
    }
}

void Batch::AddQuad(const QuadCorners& quad, uint32_t color) const {
    if (std::ranges::all_of(quad, [this](const Corner& corner) { return IsInside(corner); }))
        AddArbitrary(quad, color, quadKind);
    else
        ClipQuad(quad, area, &Corner::x, &Corner::y,
                 [&](const QuadCorners& part) { AddArbitrary(part, color, quadKind); });
}

}  // namespace library::hardware
