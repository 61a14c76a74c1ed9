#include <algorithm>
#include <array>
#include <utility>

#include "software/draw.h"
#include "software/pixel_areas.h"
#include "software/pixels.h"
#include "software/texels.h"

namespace library {

namespace {

// The size that a draw may read: a rule image smaller than the source hides what lies outside it.
Size ReadableSize(const MemoryImage& source, const MemoryImage* rule) {
    if (!rule) return {source.width, source.height};
    return {std::min(source.width, rule->width), std::min(source.height, rule->height)};
}

// One axis of a scaled draw, in 64 bits: `place` pixels of the target show `length` texels.
struct Scale {
    int64_t start, place, step;  // step: pixels of the target for one texel, in 1/65536
    int length;
    bool mirrored;
    Scale(int64_t from, int64_t to, int length)
        : start(std::min(from, to)),
          place(std::max(from, to) - start),
          step(length ? place * 65536 / length : 0),
          length(length),
          mirrored(from > to) {}
    int TexelAt(int position) const {
        const int texel = int(std::min<int64_t>((position - start) * 65536 / step, length - 1));
        return mirrored ? length - 1 - texel : texel;
    }
    // The pixels between low and high that show one of the first `readable` texels.
    std::pair<int, int> Visible(int low, int high, int readable) const {
        int first = int(std::clamp<int64_t>(start, low, high)),
            last = int(std::clamp<int64_t>(start + place, low, high));
        while (first < last && TexelAt(first) >= readable) ++first;
        while (first < last && TexelAt(last - 1) >= readable) --last;
        return {first, last};
    }
};

void BlitRuns(MemoryImage& target, const MemoryImage& source, Rect area, Point at, Ink ink, const MemoryImage* rule) {
    PixelRule pixels;
    if (!ChoosePixelRule(pixels, target, source, ink, rule, Walk::Blit)) return;
    PixelRun run;
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; x += pixels.longestRun) {
            const int count = std::min(area.right - x, pixels.longestRun), u = x - at.x, v = y - at.y;
            pixels.Prepare(run, source.At(u, v), rule ? rule->At(u, v) : nullptr, count);
            pixels.Blend(target.At(x, y), run, count);
        }
}

}  // namespace

void Blit(MemoryImage& target, const MemoryImage& source, Point at, Ink ink, const MemoryImage* rule) {
    const Rect clip = GetPixelClip(target);
    const Size size = ReadableSize(source, rule);
    const Rect area = {std::max(at.x, clip.left), std::max(at.y, clip.top),
                       int(std::min(int64_t(at.x) + size.width, int64_t(clip.right))),
                       int(std::min(int64_t(at.y) + size.height, int64_t(clip.bottom)))};
    if (area.IsEmpty()) return;
    if (DrawPixelArea* draw = FindPixelAreaDraw(target, source, ink, rule, Walk::Blit))
        return draw({target.At(area.left, area.top), source.At(area.left - at.x, area.top - at.y),
                     target.data->rowBytes, source.data->rowBytes, area.Width(), source.data->keyColor, area.Height(),
                     uint32_t(ink.strength)});
    BlitRuns(target, source, area, at, ink, rule);
}

void BlitScaled(MemoryImage& target, const MemoryImage& source, Rect place, Ink ink, const MemoryImage* rule) {
    const Scale horizontal(place.left, place.right, source.width), vertical(place.top, place.bottom, source.height);
    if (!horizontal.step || !vertical.step) return;
    if (horizontal.place == source.width && vertical.place == source.height && !horizontal.mirrored &&
        !vertical.mirrored)
        return Blit(target, source, {place.left, place.top}, ink, rule);
    TexelPen pen(target, source, ink, rule, Walk::ScaledBlit);
    if (!pen) return;

    const Rect clip = GetPixelClip(target);
    const Size size = ReadableSize(source, rule);
    const auto [left, right] = horizontal.Visible(clip.left, clip.right, size.width);
    const auto [top, bottom] = vertical.Visible(clip.top, clip.bottom, size.height);

    std::array<uint32_t, LongestRun> columns, texels;
    std::array<uint8_t, LongestRun> ruleImage;
    // Columns in blocks, and each block down all rows: neighbours that show the same texels are drawn together.
    const int rowsAtOnce = pen.LongestRun() > 1 ? bottom - top : 1;
    for (int firstRow = top; firstRow < bottom; firstRow += rowsAtOnce)
        for (int column = left; column < right; column += pen.LongestRun()) {
            const int count = std::min(right - column, pen.LongestRun());
            for (int i = 0; i < count; ++i) columns[i] = uint32_t(horizontal.TexelAt(column + i));
            for (int row = firstRow, next; row < firstRow + rowsAtOnce; row = next) {
                const int texelRow = vertical.TexelAt(row);
                for (next = row + 1; next < firstRow + rowsAtOnce && vertical.TexelAt(next) == texelRow;) ++next;
                GatherRow(texels.data(), source.At(0, texelRow), source.width, source.data->format->bytesPerPixel,
                          columns.data(), count);
                if (rule) GatherTexels(ruleImage.data(), rule->At(0, texelRow), 1, columns.data(), count);
                pen.Draw(column, row, count, next - row, texels.data(), rule ? ruleImage.data() : nullptr);
            }
        }
}

}  // namespace library
