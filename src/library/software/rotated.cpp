// Draws that are not axis-aligned: triangles, quads and rotated images. All of them traverse the target row by row and
// step through the source in fixed point.
#include <algorithm>
#include <cmath>
#include <utility>

#include "library/core/cpu_dispatch.h"
#include "library/core/math.h"
#include "library/core/triangles.h"
#include "library/software/texels.h"

namespace library {

namespace {

// Fixed point with 18 fractional bits. Using 64 bits keeps positions far outside the image correct.
using Fixed = int64_t;
constexpr int FractionBits = 18;
constexpr Fixed One = 1 << FractionBits;

struct Texture {
    const MemoryImage& image;
    const MemoryImage* wipe;
    Fixed width = Fixed(wipe ? std::min(image.width, wipe->width) : image.width) * One;
    Fixed height = Fixed(wipe ? std::min(image.height, wipe->height) : image.height) * One;
};

struct TexelStepper {  // source position and step along a row of the target
    Fixed u, v, du, dv;
    TexelStepper After(int64_t pixels) const { return {u + pixels * du, v + pixels * dv, du, dv}; }
};

// Returns the range of steps for which the position is at least 0 and less than `limit`.
std::pair<int64_t, int64_t> StepsInside(Fixed position, Fixed step, Fixed limit, int64_t count) {
    const auto isInside = [limit](Fixed p) { return p >= 0 && p < limit; };
    if (isInside(position) && isInside(position + (count - 1) * step)) return {0, count};  // the common case
    if (step < 0) position = limit - 1 - position, step = -step;
    if (step == 0) return {0, position >= 0 && position < limit ? count : 0};
    const auto stepsTo = [&](Fixed distance) { return distance <= 0 ? 0 : std::min((distance - 1) / step + 1, count); };
    return {stepsTo(-position), stepsTo(limit - position)};
}

// Computes texel offsets. In images of up to 16384 pixels per side, positions inside the image fit in 32 bits, and any
// intermediate overflow cancels out.
template <class Position>
void ComputeTexelOffsets(uint32_t* offsets, const TexelStepper& stepper, uint32_t rowLength, int count) {
    const Position u = Position(stepper.u), v = Position(stepper.v), du = Position(stepper.du),
                   dv = Position(stepper.dv);
    for (int i = 0; i < count; ++i)
        offsets[i] = uint32_t((v + Position(i) * dv) >> FractionBits) * rowLength +
                     uint32_t((u + Position(i) * du) >> FractionBits);
}
constexpr auto ComputeTexelOffsets32 = VersionsOf<ComputeTexelOffsets<uint32_t>>;

void DrawRow(TexelPen& pen, int x, int y, const Texture& texture, TexelStepper stepper, int count) {
    const auto [firstU, lastU] = StepsInside(stepper.u, stepper.du, texture.width, count);
    const auto [firstV, lastV] = StepsInside(stepper.v, stepper.dv, texture.height, count);
    const int first = int(std::max(firstU, firstV)), last = int(std::min(lastU, lastV));
    std::array<uint32_t, LongestRun> offsets, texels;
    std::array<uint8_t, LongestRun> wipeTexels;
    const auto gather = [&](void* run, const MemoryImage& image, const TexelStepper& start, int length) {
        const int texelSize = image.data->format->bytesPerPixel;
        const auto computeOffsets = std::max(texture.width, texture.height) >> 32 ? ComputeTexelOffsets<uint64_t>
                                                                                  : ComputeTexelOffsets32[pixelVersion];
        computeOffsets(offsets.data(), start, uint32_t(image.data->rowBytes / texelSize), length);
        GatherTexels(run, image.pixels, texelSize, offsets.data(), length);
    };
    for (int i = first; i < last; i += pen.LongestRun()) {
        const int length = std::min(last - i, pen.LongestRun());
        if (uint32_t* destination = pen.CopyDestination(x + i, y)) {
            gather(destination, texture.image, stepper.After(i), length);
            continue;
        }
        gather(texels.data(), texture.image, stepper.After(i), length);
        if (texture.wipe) gather(wipeTexels.data(), *texture.wipe, stepper.After(i), length);
        pen.Draw(x + i, y, length, 1, texels.data(), texture.wipe ? wipeTexels.data() : nullptr);
    }
}

}  // namespace

void BlitTriangle(MemoryImage& target, const MemoryImage& source, const std::array<TexturedPoint, 3>& corners, Ink ink,
                  const MemoryImage* wipe) {
    // The order of vertices with equal x determines where texel stepping starts, so it affects the output.
    auto [a, b, c] = corners;
    if (a.x > b.x) std::swap(a, b);
    if (a.x > c.x) std::swap(a, c);
    if (b.x > c.x) std::swap(b, c);
    struct Direction {
        double x, y;
    };
    const Direction edge1 = {double(b.x) - a.x, double(b.y) - a.y}, edge2 = {double(c.x) - a.x, double(c.y) - a.y};
    const double area = edge2.x * edge1.y - edge1.x * edge2.y;  // twice the signed area
    TexelPen pen(target, source, ink, wipe, BlitKind::Rotated);
    if (area == 0 || !pen) return;

    struct Slope {  // change in a texel coordinate per pixel to the right and per pixel down
        double x, y;
    };
    const auto slopeOf = [&](double first, double second) {
        return Slope{(second * edge1.y - first * edge2.y) * One / area,
                     (first * edge2.x - second * edge1.x) * One / area};
    };
    const Slope u = slopeOf(double(b.u) - a.u, double(c.u) - a.u), v = slopeOf(double(b.v) - a.v, double(c.v) - a.v);
    const auto positionAt = [](int start, const Slope& slope, int64_t right, int64_t down) {
        constexpr int64_t Far = 1 << 26;
        constexpr double Farthest = 0x1p60;
        if (std::max(std::abs(right), std::abs(down)) <= Far)
            return start * One + right * TruncateToInt(slope.x) + down * TruncateToInt(slope.y);
        // Over such a distance, the truncation errors of the steps would add up to whole texels.
        return Fixed(
            std::clamp(double(start * One) + double(right) * slope.x + double(down) * slope.y, -Farthest, Farthest));
    };
    const Texture texture{source, wipe};
    const TexturedPoint start = a;
    const TriangleRows rows({{{a.x, a.y}, {b.x, b.y}, {c.x, c.y}}});
    RasterizeTriangles({&rows, 1}, GetPixelClip(target), [&](const Rect& run) {
        const int64_t right = int64_t(run.left) - start.x, down = int64_t(run.top) - start.y;
        DrawRow(pen, run.left, run.top, texture,
                {positionAt(start.u, u, right, down), positionAt(start.v, v, right, down), TruncateToInt(u.x),
                 TruncateToInt(v.x)},
                run.Width());
    });
}

void BlitQuad(MemoryImage& target, const MemoryImage& source, const std::array<Point, 4>& corners, Ink ink,
              const MemoryImage* wipe) {
    const int width = source.width, height = source.height;
    const TexturedPoint topLeft{corners[0].x, corners[0].y, 0, 0}, topRight{corners[1].x, corners[1].y, width, 0};
    const TexturedPoint bottomRight{corners[2].x, corners[2].y, width, height};
    const TexturedPoint bottomLeft{corners[3].x, corners[3].y, 0, height};
    BlitTriangle(target, source, {topLeft, topRight, bottomLeft}, ink, wipe);
    BlitTriangle(target, source, {topRight, bottomLeft, bottomRight}, ink, wipe);
}

void BlitRotated(MemoryImage& target, const MemoryImage& source, const BlitRotation& rotation, Ink ink,
                 const MemoryImage* wipe) {
    const float scaleX = rotation.scaleX, scaleY = rotation.scaleY;
    TexelPen pen(target, source, ink, wipe, BlitKind::Rotated);
    if (scaleX == 0 || scaleY == 0 || !std::isfinite(scaleX) || !std::isfinite(scaleY) ||
        !std::isfinite(rotation.angle) || !pen)
        return;

    // Uses single precision and truncates each result towards zero. NaN and out-of-range values end up far outside.
    const auto fixed = [](float value) {
        constexpr float Far = 0x1p56f;
        return Fixed(value > -Far && value < Far ? value : Far);
    };
    const Fixed sine = fixed(float(std::sin(double(rotation.angle))) * One);
    const Fixed cosine = fixed(float(std::cos(double(rotation.angle))) * One);
    const float s = float(sine), c = float(cosine);
    const float halfWidth = float(source.width) * scaleX * 0.5f, halfHeight = float(source.height) * scaleY * 0.5f;
    const Fixed x = rotation.centre.x * One, y = rotation.centre.y * One;
    const Fixed a = fixed(c * halfWidth - s * halfHeight), b = fixed(c * halfHeight + s * halfWidth);
    const Fixed d = fixed(c * halfWidth + s * halfHeight), e = fixed(c * halfHeight - s * halfWidth);
    struct Position {
        Fixed x, y;
    };
    // Clockwise, starting with the source's top-left corner.
    std::array<Position, 4> corners = {{{x - a, y - b}, {x + d, y - e}, {x + a, y + b}, {x - d, y + e}}};

    if (rotation.flip.x || rotation.flip.y) {
        if (rotation.flip.x) std::swap(corners[0], corners[1]), std::swap(corners[2], corners[3]);
        if (rotation.flip.y) std::swap(corners[0], corners[3]), std::swap(corners[1], corners[2]);
        std::array<Point, 4> pixels;
        std::ranges::transform(corners, pixels.begin(), [](const Position& corner) {
            return Point{TruncateToInt(double(corner.x / One)), TruncateToInt(double(corner.y / One))};
        });
        return BlitQuad(target, source, pixels, ink, wipe);
    }

    const auto [lowX, highX] = std::ranges::minmax(corners, {}, &Position::x);
    const auto [lowY, highY] = std::ranges::minmax(corners, {}, &Position::y);
    if (lowY.y == highY.y) return;
    const Rect clip = GetPixelClip(target);
    const auto clampedPixel = [](Fixed position, int margin, int low, int high) {
        return int(std::clamp<int64_t>(position / One + margin, low, high));
    };
    const int left = clampedPixel(lowX.x, -2, clip.left, clip.right),
              right = clampedPixel(highX.x, 4, clip.left, clip.right);
    const int top = clampedPixel(lowY.y, -2, clip.top, clip.bottom),
              bottom = clampedPixel(highY.y, 4, clip.top, clip.bottom);
    if (left >= right || top >= bottom) return;

    // Compute the source position for the top and bottom rows, and interpolate linearly between them.
    const auto positionAt = [&](int row) {
        const int64_t dx = int64_t(left) - rotation.centre.x, dy = int64_t(row) - rotation.centre.y;
        return Position{fixed(float(dx * cosine + dy * sine) / scaleX) + (source.width >> 1) * One,
                        fixed(float(dy * cosine - dx * sine) / scaleY) + (source.height >> 1) * One};
    };
    const Position first = positionAt(top), last = positionAt(bottom);
    constexpr float LongestStep = 0x1p40f;  // a whole row of such steps can't overflow
    const Fixed uByX = Fixed(std::clamp(c / scaleX, -LongestStep, LongestStep));
    const Fixed vByX = Fixed(std::clamp(-s / scaleY, -LongestStep, LongestStep));
    const Fixed uByY = (last.x - first.x) / (bottom - top), vByY = (last.y - first.y) / (bottom - top);
    const Texture texture{source, wipe};
    for (int row = top; row < bottom; ++row)
        DrawRow(pen, left, row, texture, {first.x + (row - top) * uByY, first.y + (row - top) * vByY, uByX, vByX},
                right - left);
}

}  // namespace library
