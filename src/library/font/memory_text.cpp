// Text without a graphics device: glyphs are written into an image in memory, straight into the screen's where that
// gives the same picture, else into one of their own that is then drawn like any other.
#include <algorithm>
#include <array>

#include "font/layout.h"
#include "graphics/back_end.h"
#include "graphics/masks.h"
#include "software/draw.h"
#include "software/memory_image.h"
#include "window/window.h"

namespace library {
namespace {

// The colour of each value that a glyph's picture holds.
struct PixelTable {
    uint32_t pixels[256];  // 0xAARRGGBB, 0: not written

    PixelTable(const GlyphSet& glyphs, const TextColors& colors) {
        const uint32_t text = uint32_t(colors.text) & 0xFFFFFF, edge = uint32_t(colors.edge) & 0xFFFFFF;
        for (uint32_t value = 0; value < 256; ++value) {
            if (!glyphs.IsSmooth())
                pixels[value] = value == 1 ? 0xFF000000 | text : value == 2 ? 0xFF000000 | edge : 0;
            else if (!glyphs.HasEdge())
                pixels[value] = value ? 16 * value << 24 | text : 0;
            else
                pixels[value] = Mix(value & 15, value >> 4, text, edge);
        }
    }

private:
    // Both levels are 0 to 15; the edge shows as far as the glyph does not cover it.
    static uint32_t Mix(uint32_t glyphLevel, uint32_t edgeLevel, uint32_t text, uint32_t edge) {
        if (glyphLevel == 15) return 0xFF000000 | text;
        const int alpha = int(glyphLevel ? 16 * glyphLevel + edgeLevel * (15 - glyphLevel) : 16 * edgeLevel);
        if (!alpha) return 0;
        uint32_t pixel = uint32_t(alpha) << 24;
        for (int shift = 0; shift < 24; shift += 8) {
            const int from = edge >> shift & 0xFF, to = text >> shift & 0xFF;
            pixel |= uint32_t(from + (to - from) * int(16 * glyphLevel) / alpha) << shift;
        }
        return pixel;
    }
};

void WriteGlyph(MemoryImage& image, Rect clip, const Glyph& glyph, Point position, const PixelTable& table) {
    Rect area = AreaAt(position, {glyph.width, glyph.height});
    ClipRectToRect(area, clip);
    for (int y = area.top; y < area.bottom; ++y) {
        const uint8_t* from = &glyph.levels[size_t(y - position.y) * glyph.width];
        auto* to = reinterpret_cast<uint32_t*>(image.pixels + ptrdiff_t(y) * image.data->rowBytes);
        for (int x = area.left; x < area.right; ++x)
            if (const uint32_t pixel = table.pixels[from[x - position.x]]) to[x] = pixel;
    }
}

// What the text covers, from its top left.
Rect FindInk(const Font& font, std::string_view text) {
    Rect ink;
    LayoutText(font, text, [&](const Glyph& glyph, Point at) {
        if (ink.IsEmpty()) ink = {at.x, at.y, at.x, at.y};
        ink = {std::min(ink.left, at.x), std::min(ink.top, at.y), std::max(ink.right, at.x + glyph.width),
               std::max(ink.bottom, at.y + glyph.height)};
    });
    return ink;
}

// What no place can be lies far outside.
int ToWhole(float place) { return place > -1e9f && place < 1e9f ? int(place) : 1 << 30; }

// A part of the rule image as if its outermost pixels went on beyond its sides: texts may reach over it.
MemoryImage CopyRule(const MemoryImage& rule, Rect part) {
    MemoryImage copy;
    if (SetupPixels(copy, part.Width(), part.Height(), 2, false)) return {};
    for (int y = 0; y < copy.height; ++y)
        for (int x = 0; x < copy.width; ++x)
            *copy.At(x, y) =
                *rule.At(std::clamp(part.left + x, 0, rule.width - 1), std::clamp(part.top + y, 0, rule.height - 1));
    return copy;
}

int Brightened(int color, const std::array<uint8_t, 3>& bright) {
    const Color c = SplitColorCode(color);
    return MakeColorCode(c.red * bright[0] / 255, c.green * bright[1] / 255, c.blue * bright[2] / 255);
}

}  // namespace

int DrawTextInMemory(const Font& font, std::string_view text, const TextColors& colors,
                     const TextPlacement& placement) {
    WaitWhileInactive();
    MemoryImage* screen = SoftDrawTarget();
    MemoryImage* work = SoftTextImage(true);
    if (!screen || !work) return -1;
    const DrawSettings& settings = CurrentDrawSettings();
    const PixelTable table(*font.glyphs,
                           {Brightened(colors.text, settings.bright), Brightened(colors.edge, settings.bright)});
    const auto write = [&](MemoryImage& image, Rect clip, Point origin) {
        ClipRectToRect(clip, {0, 0, image.width, image.height});
        LayoutText(font, text, [&](const Glyph& glyph, Point at) {
            WriteGlyph(image, clip, glyph, {origin.x + at.x, origin.y + at.y}, table);
        });
    };

    const TextAxes axes(placement);
    const MemoryImage rule = SoftRuleImage();
    const auto isSeen = [&](Rect ink) {
        const auto [left, top, right, bottom] =
            RectF{float(ink.left), float(ink.top), float(ink.right), float(ink.bottom)};
        const std::array corners = {axes.Place(left, top), axes.Place(right, top), axes.Place(right, bottom),
                                    axes.Place(left, bottom)};
        const auto [lowX, highX] = std::ranges::minmax(corners, {}, &PointF::x);
        const auto [lowY, highY] = std::ranges::minmax(corners, {}, &PointF::y);
        constexpr float near = 2;  // pixels that rounding may move it
        return lowX.x <= float(settings.area.right) + near && highX.x >= float(settings.area.left) - near &&
               lowY.y <= float(settings.area.bottom) + near && highY.y >= float(settings.area.top) - near;
    };
    const auto drawPart = [&](Rect ink) {
        if (!isSeen(ink)) return;
        const PointF first = axes.Place(float(ink.left), float(ink.top));
        const PointF last = axes.Place(float(ink.right), float(ink.bottom));
        const TextTurn& turn = placement.turn;
        const Rect area = {0, 0, ink.Width(), ink.Height()};
        FillPixels(*work, area, 0);
        write(*work, area, {-ink.left, -ink.top});
        const MemoryImage image = PartOf(*work, area), partOfRule = rule.data ? CopyRule(rule, ink) : MemoryImage();
        const MemoryImage* strengths = partOfRule.data ? &partOfRule : nullptr;
        if (turn.angle != 0)
            BlitRotated(*screen, image,
                        {.centre = {ToWhole(first.x + last.x) / 2, ToWhole(first.y + last.y) / 2},
                         .angle = float(turn.angle),
                         .scaleX = turn.scale.x,
                         .scaleY = turn.scale.y},
                        true, strengths);
        else if (turn.scale != PointF{1, 1})
            BlitScaled(*screen, image, {ToWhole(first.x), ToWhole(first.y), ToWhole(last.x), ToWhole(last.y)}, true,
                       strengths);
        else
            Blit(*screen, image, ToWhole(first.x), ToWhole(first.y), true, strengths);
    };

    BeginMaskedDraw(settings.area);
    const bool isCopy = settings.blend.mode == 0 || settings.blend == DrawBlendMode{1, 255};
    if (placement.wholePixels && !font.glyphs->IsSmooth() && isCopy && !rule.data) {
        write(*screen, settings.area, {ToWhole(axes.origin.x), ToWhole(axes.origin.y)});
    } else {
        SetPixelBright(0xFFFFFF);              // the colours have it already
        const Rect ink = FindInk(font, text);  // a text may be larger than the work image
        for (int top = ink.top, bottom; top < ink.bottom; top = bottom) {
            bottom = std::min(top + work->height, ink.bottom);
            for (int left = ink.left; left < ink.right; left += work->width)
                drawPart({left, top, std::min(left + work->width, ink.right), bottom});
        }
        SetPixelBright(uint32_t(settings.bright[0]) << 16 | settings.bright[1] << 8 | settings.bright[2]);
    }
    EndMaskedDraw(settings.area);
    return 0;
}

}  // namespace library
