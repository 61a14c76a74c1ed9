#include <algorithm>
#include <array>
#include <utility>

#include "library/software/draw.h"
#include "library/software/pixel_areas.h"
#include "library/software/pixels.h"
#include "library/software/texels.h"

namespace library {

namespace {

// Returns the size that a draw may read. A wipe image smaller than the source hides the rest of the source.
Size ReadableSize(const MemoryImage& source, const MemoryImage* wipe) {
    if (!wipe) return {source.width, source.height};
    return {std::min(source.width, wipe->width), std::min(source.height, wipe->height)};
}

// One axis of a scaled draw, in 64-bit arithmetic. `sourceLength` texels are mapped to `targetLength` target pixels.
struct Scale {
    int64_t start, targetLength, step;  // `step` is in target pixels per texel, in units of 1/65536
    int sourceLength;
    bool mirrored;
    Scale(int64_t from, int64_t to, int sourceLength)
        : start(std::min(from, to)),
          targetLength(std::max(from, to) - start),
          step(sourceLength ? targetLength * 65536 / sourceLength : 0),
          sourceLength(sourceLength),
          mirrored(from > to) {}
    int TexelAt(int position) const {
        const int texel = int(std::min<int64_t>((position - start) * 65536 / step, sourceLength - 1));
        return mirrored ? sourceLength - 1 - texel : texel;
    }
    // Returns the range of pixels between `low` and `high` that map to the first `readable` texels.
    std::pair<int, int> Visible(int low, int high, int readable) const {
        int first = int(std::clamp<int64_t>(start, low, high)),
            last = int(std::clamp<int64_t>(start + targetLength, low, high));
        while (first < last && TexelAt(first) >= readable) ++first;
        while (first < last && TexelAt(last - 1) >= readable) --last;
        return {first, last};
    }
};

void BlitRuns(MemoryImage& target, const MemoryImage& source, Rect area, Point at, Ink ink, const MemoryImage* wipe) {
    PixelRule rule;
    if (!ChoosePixelRule(rule, target, source, ink, wipe, BlitKind::Blit)) return;
    PixelRun run;
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; x += rule.longestRun) {
            const int count = std::min(area.right - x, rule.longestRun), u = x - at.x, v = y - at.y;
            rule.Prepare(run, source.At(u, v), wipe ? wipe->At(u, v) : nullptr, count);
            rule.Blend(target.At(x, y), run, count);
        }
}

}  // namespace

void Blit(MemoryImage& target, const MemoryImage& source, Point at, Ink ink, const MemoryImage* wipe) {
    const Rect clip = GetPixelClip(target);
    const Size size = ReadableSize(source, wipe);
    const Rect area = {std::max(at.x, clip.left), std::max(at.y, clip.top),
                       int(std::min(int64_t(at.x) + size.width, int64_t(clip.right))),
                       int(std::min(int64_t(at.y) + size.height, int64_t(clip.bottom)))};
    if (area.IsEmpty()) return;
    if (DrawPixelArea* draw = FindPixelAreaDraw(target, source, ink, wipe, BlitKind::Blit))
        return draw({target.At(area.left, area.top), source.At(area.left - at.x, area.top - at.y),
                     target.data->rowBytes, source.data->rowBytes, area.Width(), source.data->keyColor, area.Height(),
                     uint32_t(ink.opacity)});
    BlitRuns(target, source, area, at, ink, wipe);
}

void BlitScaled(MemoryImage& target, const MemoryImage& source, Rect destination, Ink ink, const MemoryImage* wipe) {
    const Scale horizontal(destination.left, destination.right, source.width),
        vertical(destination.top, destination.bottom, source.height);
    if (!horizontal.step || !vertical.step) return;
    if (horizontal.targetLength == source.width && vertical.targetLength == source.height && !horizontal.mirrored &&
        !vertical.mirrored)
        return Blit(target, source, {destination.left, destination.top}, ink, wipe);
    TexelPen pen(target, source, ink, wipe, BlitKind::Scaled);
    if (!pen) return;

    const Rect clip = GetPixelClip(target);
    const Size size = ReadableSize(source, wipe);
    const auto [left, right] = horizontal.Visible(clip.left, clip.right, size.width);
    const auto [top, bottom] = vertical.Visible(clip.top, clip.bottom, size.height);

    std::array<uint32_t, LongestRun> columns, texels;
    std::array<uint8_t, LongestRun> wipeTexels;
    // Process the columns in blocks, each from top to bottom. Adjacent rows with the same texels are drawn together.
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
                if (wipe) GatherTexels(wipeTexels.data(), wipe->At(0, texelRow), 1, columns.data(), count);
                pen.Draw(column, row, count, next - row, texels.data(), wipe ? wipeTexels.data() : nullptr);
            }
        }
}

}  // namespace library
