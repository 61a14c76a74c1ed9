#include "graphics/hardware/painting.h"

#include <algorithm>
#include <string>

#include "graphics/hardware/operations.h"

namespace library::hardware {

using enum gpu::Factor;
using enum gpu::BlendOperation;

struct BlendRow {
    int mode;
    const char* key;  // what the program has to do for it
    gpu::BlendState state;
};
static constexpr gpu::BlendState Blend(gpu::Factor source, gpu::Factor target, gpu::Factor sourceAlpha,
                                       gpu::Factor targetAlpha, gpu::BlendOperation operation = Add) {
    return {true, source, target, operation, sourceAlpha, targetAlpha, operation};
}
// The first row also serves mode 0: with full opacity it copies opaque pixels, so both share their draw calls.
static constexpr BlendRow BlendRows[] = {
    {1, "MIXED", Blend(One, InverseSourceAlpha, SourceAlpha, InverseSourceAlpha)},
    {2, "AMOUNT", Blend(One, One, SourceAlpha, One)},
    {3, "AMOUNT EVEN", Blend(One, One, SourceAlpha, One, ReverseSubtract)},
    {4, "FACTOR", Blend(Zero, SourceColor, Zero, SourceAlpha)},
    {10, "MIXED INVERTED", Blend(One, InverseSourceAlpha, SourceAlpha, InverseSourceAlpha)},
    {11, "FADED", {true, One, SecondColor, ReverseSubtract, Zero, SourceAlpha, Add}},
    {14, "", Blend(One, Zero, One, Zero)},
};

Painting painting;
static const BlendRow* blend = BlendRows;
static bool takesDarkened = false;  // the run's program

static bool IsDarkened() { return CurrentDrawSettings().bright != std::array<uint8_t, 3>{255, 255, 255}; }

int ChangePaint() {
    quadSpace.texture = nullptr;
    return 0;
}

int UpdateVertexColor() {
    const DrawSettings& settings = CurrentDrawSettings();
    const BlendRow* row = std::ranges::find(BlendRows, settings.blend.mode, &BlendRow::mode);
    if (row == std::end(BlendRows)) row = BlendRows;
    if (row != blend || (IsDarkened() && !takesDarkened)) ChangePaint();
    blend = row;
    const auto& bright = settings.bright;
    painting.color =
        ToARGB({bright[0], bright[1], bright[2], uint8_t(settings.blend.mode ? settings.blend.parameter : 255)});
    return 0;
}

int ApplyDrawArea() {
    const Rect& area = CurrentDrawSettings().area;
    painting.area = {float(area.left), float(area.top), float(area.right), float(area.bottom)};
    return 0;
}

// Where the rule image lies over the picture, and what its border makes of it.
static void SetRule(Paint& paint, const GraphTexture& picture, const ImageDraw& draw) {
    const DrawSettings& settings = CurrentDrawSettings();
    const Graph& rule = *draw.rule;
    gpu::Texture* texture = TakeOwnTexture(*rule.image);
    if (!texture) return;
    const float width = texture->desc.width, height = texture->desc.height;
    const float strength = rule.image->format == GraphFormat::ARGB8 ? 0 : 1;
    const int border = settings.border, range = settings.range;
    // The soft edge is `range` values wide; the border runs over the rule's values and this width together, in the
    // same steps as in software.
    float edge = range + 1, start = 256 - border * (65536 / (range + 1) + 256) / 256;
    if (range <= 1) edge = 1 / 256.f, start = (.5f - border) * 65536;  // a hard one
    if (border == 255) start = -1e9f;                                  // nothing is seen
    paint.second = texture;
    paint.values = {1 / (picture.pixelWidth * width),
                    1 / (picture.pixelHeight * height),
                    (rule.corner.x - picture.left - draw.graph.corner.x) / width,
                    (rule.corner.y - picture.top - draw.graph.corner.y) / height,
                    strength,
                    0,
                    0,
                    1 - strength,
                    edge,
                    start};
}

static void BeginRun(gpu::Texture* texture, bool opaque, const GraphTexture* picture = nullptr,
                     const ImageDraw* draw = nullptr) {
    Paint paint = {.texture = texture,
                   .mask = GetMaskTexture(),
                   .blend = &blend->state,
                   .smooth = CurrentDrawSettings().sampling != 0,
                   .corner = GetDrawCorner()};
    if (draw && draw->rule) SetRule(paint, *picture, *draw);
    if (paint.mask) paint.values[12] = float(paint.corner.x), paint.values[13] = float(paint.corner.y);
    // How draw.glsl counts opacities; not where they become the target's own alpha.
    paint.values.back() = GetDrawTarget()->desc.format == gpu::Format::BGRX8 ? 255 / 256.f : 1;
    std::string keys = blend->key;
    const auto add = [&keys](bool wanted, const char* key) {
        if (wanted) (keys += keys.empty() ? "" : " ") += key;
    };
    add(opaque, "OPAQUE"), add(paint.second, "RULE"), add(paint.mask, "MASKED");
    paint.program = FindProgram("draw", keys);
    takesDarkened = IsDarkened();
    add(takesDarkened, "DARKENED");
    BeginQuads(*GetDrawTarget(), paint, false, takesDarkened ? FindProgram("draw", keys) : nullptr);
    quadSpace.texture = opaque || paint.second ? nullptr : texture;  // only plain draws go on with it
}

const GraphTexture* BeginRun(const ImageDraw& draw) {
    GraphImage& image = *draw.graph.image;
    const GraphTexture* picture = TextureToDraw(image);
    if (!picture || picture->texture.get() == GetDrawTarget()) return nullptr;  // nothing is drawn onto itself
    if (draw.rule && IsInPieces(*draw.rule->image)) return nullptr;
    BeginRun(picture->texture.get(), !draw.trans && image.HasAlpha(), picture, &draw);
    return picture;
}

uint32_t MultiplyColors(uint32_t a, uint32_t b) {
    uint32_t result = 0;
    for (int shift = 0; shift < 32; shift += 8) result |= (a >> shift & 255) * (b >> shift & 255) / 255 << shift;
    return result;
}

Vertex BeginFlat(int color) {
    const FlatTexture flat = GetFlatTexture(quadSpace.texture);
    if (flat.texture != quadSpace.texture) BeginRun(flat.texture, false);
    color = int(MultiplyColors(uint32_t(color) | 0xFF000000, painting.color));
    // The inverse of a flat shape is taken of its colour, not of its white texture.
    if (blend->mode == 10) return {0, 0, flat.black.x, flat.black.y, uint32_t(color) ^ 0xFFFFFF};
    return {0, 0, flat.white.x, flat.white.y, uint32_t(color)};
}

bool CutRectangle(RectF& place, RectF& texture) {
    if (place.left > place.right) std::swap(place.left, place.right), std::swap(texture.left, texture.right);
    if (place.top > place.bottom) std::swap(place.top, place.bottom), std::swap(texture.top, texture.bottom);
    const RectF& area = painting.area;
    const RectF cut = {std::max(place.left, area.left), std::max(place.top, area.top),
                       std::min(place.right, area.right), std::min(place.bottom, area.bottom)};
    if (!(cut.left < cut.right && cut.top < cut.bottom)) return false;  // nor what is no number
    const float x = texture.Width() / place.Width(), y = texture.Height() / place.Height();
    texture = {texture.left + (cut.left - place.left) * x, texture.top + (cut.top - place.top) * y,
               texture.right + (cut.right - place.right) * x, texture.bottom + (cut.bottom - place.bottom) * y};
    place = cut;
    return true;
}

// The part of a polygon on one side of a line: where the corners' number isn't below it, or not above. Returns the new
// number of corners.
static int CutPolygon(Vertex* corners, int count, float Vertex::*number, float line, bool above) {
    std::array<Vertex, 12> kept;
    int keptCount = 0;
    for (int i = 0; i < count; ++i) {
        const Vertex &a = corners[i], &b = corners[(i + 1) % count];
        const float da = a.*number - line, db = b.*number - line;
        const bool hasA = above ? da >= 0 : da <= 0, hasB = above ? db >= 0 : db <= 0;
        if (hasA) kept[keptCount++] = a;
        if (hasA == hasB) continue;
        // Neighbours share the side in opposite directions, or lie on both sides of the line, and must find the same
        // point on it.
        const bool forward = da < db;
        const Vertex &low = forward ? a : b, &high = forward ? b : a;
        const float dl = forward ? da : db, dh = forward ? db : da, t = dl / (dl - dh);
        kept[keptCount++] = {low.x + (high.x - low.x) * t, low.y + (high.y - low.y) * t, low.u + (high.u - low.u) * t,
                             low.v + (high.v - low.v) * t, low.color};
    }
    std::copy_n(kept.begin(), keptCount, corners);
    return keptCount;
}

void CutQuadrangle(const Quad& quad, const RectF& area, float Vertex::*x, float Vertex::*y,
                   const std::function<void(const Quad&)>& add) {
    // Each triangle alone, since the texture doesn't run evenly over the whole.
    for (const int first : {0, 1}) {
        std::array<Vertex, 12> corners = {quad[first], quad[first + 1], quad[3]};
        int count = CutPolygon(corners.data(), 3, x, area.left, true);
        count = CutPolygon(corners.data(), count, x, area.right, false);
        count = CutPolygon(corners.data(), count, y, area.top, true);
        count = CutPolygon(corners.data(), count, y, area.bottom, false);
        for (int i = 1; i + 1 < count; i += 2)
            add({corners[0], corners[i], corners[i + 1], corners[std::min(i + 2, count - 1)]});
    }
}

void AddQuadrangle(const Quad& quad) {
    const RectF area = painting.area;
    const auto inside = [&area](const Vertex& v) {
        return v.x >= area.left && v.x <= area.right && v.y >= area.top && v.y <= area.bottom;
    };
    if (std::ranges::all_of(quad, inside))
        AddQuad() = quad;
    else
        CutQuadrangle(quad, area, &Vertex::x, &Vertex::y, [](const Quad& part) { AddQuad() = part; });
}

}  // namespace library::hardware
