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
Size ReadableSize(const MemoryImage& source, const MemoryImage* blend) {
    if (!blend) return {source.width, source.height};
    return {std::min(source.width, blend->width), std::min(source.height, blend->height)};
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

void BlitRuns(const PixelRule& rule, MemoryImage& target, const MemoryImage& source, Rect area, Point position,
              const MemoryImage* blend) {
    PixelRun run;
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; x += rule.longestRun) {
            const int count = std::min(area.right - x, rule.longestRun), u = x - position.x, v = y - position.y;
            rule.Prepare(run, source.At(u, v), blend ? blend->At(u, v) : nullptr, count);
            rule.Blend(target.At(x, y), run, count);
        }
}

}  // namespace

void Blit(MemoryImage& target, const MemoryImage& source, int x, int y, bool trans, const MemoryImage* blend) {
    const Rect clip = GetPixelClip(target);
    const Size size = ReadableSize(source, blend);
    const Rect area = {std::max(x, clip.left), std::max(y, clip.top),
                       int(std::min(int64_t(x) + size.width, int64_t(clip.right))),
                       int(std::min(int64_t(y) + size.height, int64_t(clip.bottom)))};
    if (area.IsEmpty()) return;
    const Transparency transparency = FindTransparency(source, trans, blend, Walk::Blit);
    if (DrawPixelArea* draw = FindPixelAreaDraw(target, source, transparency, blend))
        return draw({target.At(area.left, area.top), source.At(area.left - x, area.top - y), target.data->rowBytes,
                     source.data->rowBytes, area.Width(), area.Height(), source.data->keyColor,
                     uint32_t(drawState.blendParam)});
    PixelRule rule;
    if (ChoosePixelRule(rule, target, source, transparency, blend, Walk::Blit))
        BlitRuns(rule, target, source, area, {x, y}, blend);
}

void BlitScaled(MemoryImage& target, const MemoryImage& source, Rect place, bool trans, const MemoryImage* blend) {
    const Scale horizontal(place.left, place.right, source.width), vertical(place.top, place.bottom, source.height);
    if (!horizontal.step || !vertical.step) return;
    if (horizontal.place == source.width && vertical.place == source.height && !horizontal.mirrored &&
        !vertical.mirrored)
        return Blit(target, source, place.left, place.top, trans, blend);
    TexelPen pen(target, source, trans, blend, Walk::ScaledBlit);
    if (!pen) return;

    const Rect clip = GetPixelClip(target);
    const Size size = ReadableSize(source, blend);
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
                if (blend) GatherTexels(ruleImage.data(), blend->At(0, texelRow), 1, columns.data(), count);
                pen.Draw(column, row, count, next - row, texels.data(), blend ? ruleImage.data() : nullptr);
            }
        }
}

}  // namespace library
