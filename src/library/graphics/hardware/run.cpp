#include "graphics/hardware/run.h"

#include <algorithm>
#include <string>

namespace library::hardware {

using enum gpu::Factor;
using enum gpu::BlendOperation;

struct BlendRow {
    Blend blend;
    const char* key;  // what the program has to do for it
    gpu::BlendState state;
};
static constexpr gpu::BlendState On(gpu::Factor source, gpu::Factor target, gpu::Factor sourceAlpha,
                                    gpu::Factor targetAlpha, gpu::BlendOperation operation = gpu::BlendOperation::Add) {
    return {true, source, target, operation, sourceAlpha, targetAlpha, operation};
}
// The first row also serves Copy, so that both share their draw calls.
static constexpr BlendRow BlendRows[] = {
    {Blend::Mix, "MIXED", On(One, InverseSourceAlpha, SourceAlpha, InverseSourceAlpha)},
    {Blend::Add, "AMOUNT", On(One, One, SourceAlpha, One)},
    {Blend::Subtract, "AMOUNT EVEN", On(One, One, SourceAlpha, One, ReverseSubtract)},
    {Blend::Multiply, "FACTOR", On(Zero, SourceColor, Zero, SourceAlpha)},
    {Blend::Inverted, "MIXED INVERTED", On(One, InverseSourceAlpha, SourceAlpha, InverseSourceAlpha)},
    {Blend::Fade, "FADED SECOND", {true, One, SecondColor, ReverseSubtract, Zero, SourceAlpha, Add}},
    {Blend::Replace, "", On(One, Zero, One, Zero)},
    // Where there is no second colour, these two draws do the same.
    {Blend::Fade, "FADED", On(Zero, SourceColor, Zero, SourceAlpha)},
    {Blend::Fade, "FADED STEP", {}},
};
static constexpr const BlendRow &FadedAlone = BlendRows[7], &LastStep = BlendRows[8];

Run run;

// By row of the blend, then by what they can do: a bit for each of these words.
static constexpr const char* Abilities[] = {"OPAQUE", "RULE", "MASKED", "STANDING", "VARIED"};
static std::array<std::array<gpu::Program*, 1 << std::size(Abilities)>, std::size(BlendRows)> programs;
void ForgetPrograms() { programs = {}; }

static gpu::Program* FindProgram(const BlendRow& row, std::array<bool, std::size(Abilities)> wanted) {
    size_t bits = 0;
    for (size_t i = 0; i < wanted.size(); ++i) bits |= size_t(wanted[i]) << i;
    gpu::Program*& known = programs[size_t(&row - BlendRows)][bits];
    if (known) return known;
    std::string keys = row.key;
    for (size_t i = 0; i < wanted.size(); ++i)
        if (wanted[i]) (keys += keys.empty() ? "" : " ") += Abilities[i];
    return known = FindProgram("draw", keys);
}

struct DrawValues {                         // draw.glsl
    PointF ruleScale, ruleShift;            // from a place in the picture's texture to one in the rule image's
    std::array<float, 4> ruleChannel = {};  // which of its channels counts
    float ruleEdge = 0, ruleStart = 0;      // width of the soft edge, and how far the border is
    float room[2] = {};
};

// Where the rule image lies over the picture, and what its border makes of it.
static DrawValues PlaceRule(const GraphTexture& picture, const Layer& layer, const gpu::Texture& texture) {
    const Graph &rule = *layer.rule, &graph = layer.graph;
    const float width = float(texture.desc.width), height = float(texture.desc.height);
    const int border = GetDrawSettings().rule.border, range = GetDrawSettings().rule.range;
    DrawValues values = {.ruleScale = {1 / (picture.pixelWidth * width), 1 / (picture.pixelHeight * height)},
                         .ruleShift = {(rule.corner.x - picture.left - graph.corner.x) / width,
                                       (rule.corner.y - picture.top - graph.corner.y) / height},
                         // The soft edge is `range` values wide; the border runs over the rule's values and this width
                         // together, in the same steps as in software.
                         .ruleEdge = float(range + 1),
                         .ruleStart = float(256 - border * (65536 / (range + 1) + 256) / 256)};
    values.ruleChannel[rule.image->HasAlpha() ? 3 : 0] = 1;
    if (range <= 1) values.ruleEdge = 1 / 256.f, values.ruleStart = (.5f - float(border)) * 65536;  // a hard one
    if (border == 255) values.ruleStart = -1e9f;                                                    // nothing is seen
    return values;
}

const GraphTexture* Run::Begin(const Layer& layer) {
    gpu::Texture* rule = layer.rule ? TakeOwnTexture(*layer.rule->image) : nullptr;
    const GraphTexture* picture = TextureToDraw(*layer.graph.image);
    if (!picture || (layer.rule && !rule)) return nullptr;
    gpu::Texture* wanted = picture->texture.get();
    if (IsDrawnOn(wanted) || wanted->desc.cube) return nullptr;  // nothing is drawn onto itself
    Ink ink = layer.ink;
    ink.opaque = ink.opaque && layer.graph.image->HasAlpha();
    Begin(wanted, ink, rule, rule ? ShaderValues(PlaceRule(*picture, layer, *rule)) : ShaderValues());
    return picture;
}

void Run::Begin(gpu::Texture* wanted, Ink ink, gpu::Texture* rule, const ShaderValues& values) {
    // Added quads join mixed ones where the target has no alpha: the quad then says what becomes of it.
    const bool added = ink.blend == Blend::Add && GetDrawTarget().texture->desc.format == gpu::Format::BGRX8;
    const BlendRow* row = std::ranges::find(BlendRows, added ? Blend::Mix : ink.blend, &BlendRow::blend);
    if (row == std::end(BlendRows)) row = BlendRows;
    if (row->state.target == SecondColor && !GetDevice()->HasSecondColor()) row = &FadedAlone;
    const bool masked = (ink.masked || GetDrawSettings().masked) && GetMaskTexture();
    const bool varied = added || ink.bright != Ink().bright;
    gpu::Texture* const depth = GetDrawSettings().depth ? TakeDrawDepth() : nullptr;
    std::array abilities = {ink.opaque, rule != nullptr, masked, depth != nullptr, false};
    const Paint paint = {.program = FindProgram(*row, abilities),
                         .lastStep = row == &FadedAlone ? FindProgram(LastStep, abilities) : nullptr,
                         .texture = wanted,
                         .second = rule,
                         .mask = masked ? GetMaskTexture() : nullptr,
                         .blend = &row->state,
                         .smooth = ink.smooth,
                         .corner = GetDrawCorner(),
                         .depth = depth,
                         .z = GetDrawSettings().depth.value_or(0),
                         .values = values};
    abilities.back() = true;
    BeginQuads(GetDrawTarget(), paint, false, varied ? FindProgram(*row, abilities) : nullptr);

    // The next draw may have another strength, but less than full brightness only if the program takes it.
    constexpr uint64_t strength = InkBits({.strength = 255}) & ~InkBits({.strength = 0});
    constexpr uint64_t bright = InkBits({}) & ~InkBits({.bright = {}});
    texture = rule ? nullptr : wanted;  // the rule image lies on each picture anew
    kind = InkBits(ink);
    fixed = ~(varied ? strength | bright : strength);
    leastColor = ink.blend == Blend::Copy ? 255 : 0;
    quadKind = added ? uint32_t(Quad::Added) : 0;
}

uint32_t MultiplyColors(uint32_t a, uint32_t b) {
    uint32_t result = 0;
    for (int shift = 0; shift < 32; shift += 8) result |= (a >> shift & 255) * (b >> shift & 255) / 255 << shift;
    return result;
}

PointF Run::TakeFlat(Color& color, Ink ink) {
    const FlatTexture flat = GetFlatTexture(texture);
    const Ink before = std::bit_cast<Ink>(kind);  // these two make no difference here
    ink.opaque = texture && before.opaque, ink.smooth = texture && before.smooth;
    if (!texture || !Takes(flat.texture, InkBits(ink))) Begin(flat.texture, ink);
    if (ink.blend != Blend::Inverted) return flat.white;
    // The inverse of a flat shape is taken of its colour, not of its white texture.
    color = {uint8_t(~color.red), uint8_t(~color.green), uint8_t(~color.blue)};
    return flat.black;
}

void Run::AddCut(RectF place, RectF texture, uint32_t color) const {
    if (place.left > place.right) std::swap(place.left, place.right), std::swap(texture.left, texture.right);
    if (place.top > place.bottom) std::swap(place.top, place.bottom), std::swap(texture.top, texture.bottom);
    const RectF cut = {std::max(place.left, area.left), std::max(place.top, area.top),
                       std::min(place.right, area.right), std::min(place.bottom, area.bottom)};
    if (!(cut.left < cut.right && cut.top < cut.bottom)) return;  // nor what is no number
    const float x = texture.Width() / place.Width(), y = texture.Height() / place.Height();
    AddUpright(cut,
               {texture.left + (cut.left - place.left) * x, texture.top + (cut.top - place.top) * y,
                texture.right + (cut.right - place.right) * x, texture.bottom + (cut.bottom - place.bottom) * y},
               color, quadKind);
}

// The part of a polygon on one side of a line: where the corners' number isn't below it, or not above. Returns the new
// number of corners.
static int CutPolygon(Corner* corners, int count, float Corner::*number, float line, bool above) {
    std::array<Corner, 12> kept;
    int keptCount = 0;
    for (int i = 0; i < count; ++i) {
        const Corner &a = corners[i], &b = corners[(i + 1) % count];
        const float da = a.*number - line, db = b.*number - line;
        const bool hasA = above ? da >= 0 : da <= 0, hasB = above ? db >= 0 : db <= 0;
        if (hasA) kept[keptCount++] = a;
        if (hasA == hasB) continue;
        // Neighbours share the side in opposite directions, or lie on both sides of the line, and must find the same
        // point on it.
        const bool forward = da < db;
        const Corner &low = forward ? a : b, &high = forward ? b : a;
        const float dl = forward ? da : db, dh = forward ? db : da, t = dl / (dl - dh);
        kept[keptCount++] = {low.x + (high.x - low.x) * t, low.y + (high.y - low.y) * t, low.u + (high.u - low.u) * t,
                             low.v + (high.v - low.v) * t};
    }
    std::copy_n(kept.begin(), keptCount, corners);
    return keptCount;
}

void CutQuadrangle(const QuadCorners& quad, const RectF& area, float Corner::*x, float Corner::*y,
                   const std::function<void(const QuadCorners&)>& add) {
    // Each triangle alone, since the texture doesn't run evenly over the whole.
    for (const int first : {0, 1}) {
        std::array<Corner, 12> corners = {quad[first], quad[first + 1], quad[3]};
        int count = CutPolygon(corners.data(), 3, x, area.left, true);
        count = CutPolygon(corners.data(), count, x, area.right, false);
        count = CutPolygon(corners.data(), count, y, area.top, true);
        count = CutPolygon(corners.data(), count, y, area.bottom, false);
        for (int i = 1; i + 1 < count; i += 2)
            add({corners[0], corners[i], corners[i + 1], corners[std::min(i + 2, count - 1)]});
    }
}

void Run::AddQuadrangle(const QuadCorners& quad, uint32_t color) const {
    const auto inside = [this](const Corner& c) {
        return c.x >= area.left && c.x <= area.right && c.y >= area.top && c.y <= area.bottom;
    };
    if (std::ranges::all_of(quad, inside))
        AddFree(quad, color, quadKind);
    else
        CutQuadrangle(quad, area, &Corner::x, &Corner::y,
                      [&](const QuadCorners& part) { AddFree(part, color, quadKind); });
}

}  // namespace library::hardware
