#include "library/font/glyphs.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "library/core/log.h"
#include "library/font/built_in_face.h"
#include "library/image/image.h"
#include "platform/vertical_text.h"

namespace library {

std::string_view LanguageOf(FontCharSet charSet) {
    constexpr std::string_view languages[] = {"", "ja", "ko", "zh-tw", "zh-cn", "en", "fr", ""};
    return size_t(charSet) < std::size(languages) ? languages[size_t(charSet)] : "";
}

namespace {

constexpr int FullLevel = 64;

int StepsPerPixel(Smoothing smoothing) {
    constexpr int steps[] = {1, 1, 4, 8, 16};
    return steps[size_t(smoothing)];
}

// Returns the outline's shape around one pixel. Small shapes are hand-tuned; larger ones are circles.
std::vector<int> MakeStamp(int outline) {
    switch (outline) {
        case 1: return {0, 1, 0};
        case 2: return {1, 2, 2, 2, 1};
        case 3: return {0, 2, 2, 3, 2, 2, 0};
        case 4: return {2, 3, 4, 4, 4, 4, 4, 3, 2};
    }
    const int side = 2 * outline + 1;
    Image image = MakeImage(side, side, GrayPalette);
    std::vector<int> stamp(side, outline);
    if (!image) return stamp;
    ClearArea(image, image.Bounds());
    DrawCircle(image, {outline, outline}, outline, Color{255, 255, 255}, true);
    for (int y = 0; y < side; ++y) stamp[y] = int(side - std::count(image.Row(y), image.Row(y) + side, 0)) / 2;
    return stamp;
}

// One value per pixel of a glyph's bitmap, padded to leave space for the outline.
struct Plane {
    int width, height;
    std::vector<uint8_t> values;
    Plane(int width, int height) : width(width), height(height), values(size_t(width) * height) {}
    uint8_t* Row(int y) { return &values[size_t(y) * width]; }
};

template <class Convert>
Plane ConvertCoverage(const platform::GlyphBitmap& bitmap, int outline, Convert convert) {
    Plane plane(bitmap.width + 2 * outline, bitmap.height + 2 * outline);
    for (int y = 0; y < bitmap.height; ++y)
        std::transform(&bitmap.coverage[size_t(y) * bitmap.width],
                       &bitmap.coverage[size_t(y) * bitmap.width] + bitmap.width, plane.Row(y + outline) + outline,
                       convert);
    return plane;
}

// Builds the outline by stamping `stamp` around each pixel of the glyph, merging overlaps with `combine`. Values
// saturate at `full`, so a run of such pixels is stamped with a single fill per row.
template <class Combine>
Plane StampOutline(Plane& glyph, const std::vector<int>& stamp, uint8_t full, Combine combine) {
    Plane result(glyph.width, glyph.height);
    const int outline = int(stamp.size()) / 2;
    for (int y = outline; y < glyph.height - outline; ++y) {
        const uint8_t* from = glyph.Row(y);
        for (int right = glyph.width - outline, left; right > outline; right = left) {
            const uint8_t value = from[right - 1];
            for (left = right - 1; value == full && left > outline && from[left - 1] == full;) --left;
            if (!value) continue;
            for (int dy = -outline; dy <= outline; ++dy) {
                const int halfWidth = stamp[dy + outline], length = right - left + 2 * halfWidth;
                uint8_t* to = result.Row(y + dy) + left - halfWidth;
                if (value == full)
                    std::fill_n(to, length, full);
                else
                    for (int i = 0; i < length; ++i) to[i] = uint8_t(combine(to[i], value));
            }
        }
    }
    return result;
}

void RotateClockwise(platform::GlyphBitmap& bitmap) {
    std::vector<uint8_t> rotated(bitmap.coverage.size());
    for (int y = 0; y < bitmap.height; ++y)
        for (int x = 0; x < bitmap.width; ++x)
            rotated[size_t(x) * bitmap.height + (bitmap.height - 1 - y)] =
                bitmap.coverage[size_t(y) * bitmap.width + x];
    bitmap.coverage = std::move(rotated);
    std::swap(bitmap.width, bitmap.height);
}

uint8_t LevelOf(uint8_t coverage) { return uint8_t((coverage * FullLevel + 127) / 255); }

SizedFace OpenFace(const FontSettings& style) {
    auto face = platform::OpenFontFace(style.face, style.thickness * 100, style.italic, LanguageOf(style.charSet));
    static std::set<std::string> reported;
    if (!face)
        face = MakeBuiltInFace();
    else if (face->isSubstitute && reported.insert(style.face).second)
        LogFormat("The font %s is not installed; using %s instead", style.face, face->name);
    LineMetrics line = MeasureLine(face->metrics, style.size, StepsPerPixel(style.smoothing));
    line.glyph.smooth = style.smoothing != Smoothing::None;
    return {std::move(face), line};
}

}  // namespace

LineMetrics MeasureLine(const platform::FaceMetrics& face, int size, int stepsPerPixel) {
    // Normally the whole line is `size` high. If the typeface includes extra space in its lines, the line is enlarged
    // until the characters alone are that high. Font metrics can't be trusted, so the em is at most four times `size`.
    const double steps = double(std::max(size, face.fixedSize)) * stepsPerPixel;
    const double line = std::max(face.ascent + face.descent, 1);
    const bool isEnlarged = line + face.lineGap > face.unitsPerEm && face.lineGap < face.unitsPerEm;
    const double scale = steps / std::max(isEnlarged ? face.unitsPerEm - face.lineGap : line, face.unitsPerEm / 4.0);
    const auto pixels = [&](double value) { return int(std::floor(value / stepsPerPixel + 1e-6)); };
    return {{.stepsPerPixel = stepsPerPixel,
             .em = std::max(int(std::lround(face.unitsPerEm * scale)), 1),
             .baseline = int(std::lround(face.ascent * scale))},
            pixels(line * scale) + 1,
            pixels(line * scale - steps)};
}

GlyphSet::GlyphSet(const FontSettings& style, bool inTexture) : GlyphSet(style, inTexture, OpenFace(style)) {}

GlyphSet::GlyphSet(const FontSettings& style, bool inTexture, const SizedFace& face, bool isVertical)
    : style(style), inTexture(inTexture), isVertical(isVertical), sizedFace(face) {
    if (HasOutline()) outlineStamp = MakeStamp(style.outline);
    outlineWidth = int(outlineStamp.size()) / 2;
    height = sizedFace.line.height + 2 * outlineWidth;
    height += height % 2;
}

GlyphSet& GlyphSet::Vertical() {
    if (!vertical) vertical = std::make_unique<GlyphSet>(style, inTexture, sizedFace, true);
    return *vertical;
}

bool GlyphSet::FitsTexture() const {
    return inTexture && GlyphFitsPage({(height + 2) * (HasOutline() ? 2 : 1), height + 2});
}

uint32_t& GlyphSet::IndexOf(char32_t code, char32_t selector) {
    if (selector || code > 0xFFFF) return rareIndices[{code, selector}];
    std::unique_ptr<Row>& row = rows[code >> 8];
    if (!row) row = std::make_unique<Row>();
    return (*row)[code & 0xFF];
}

const Glyph& GlyphSet::Find(char32_t code, char32_t selector) {
    uint32_t& index = IndexOf(code, selector);
    if (!index) {
        glyphs.push_back(Make(code, selector));
        index = uint32_t(glyphs.size() - 1);
    } else if (inTexture && glyphs[index].width && GetGlyphTexture(glyphs[index].location) == -1) {
        glyphs[index] = Make(code, selector);
    }
    return glyphs[index];
}

int GlyphSet::Kerning(char32_t first, char32_t second) const {
    using platform::VerticalOrientation;
    if (isVertical && IsUpright() && platform::GetVerticalOrientation(first) != VerticalOrientation::Rotated) return 0;
    const auto& [face, line] = sizedFace;
    const int units = face->Kerning(first, second);
    const int steps = line.glyph.stepsPerPixel;
    return units ? int((int64_t{units} * line.glyph.em / face->metrics.unitsPerEm + steps / 4) / steps) : 0;
}

bool GlyphSet::Render(char32_t code, char32_t selector, platform::GlyphBitmap& bitmap) const {
    platform::GlyphSize size = sizedFace.line.glyph;
    size.vertical = isVertical && IsUpright();
    if (!sizedFace.face->Render(code, selector, size, bitmap)) return false;
    const auto pixels = [steps = size.stepsPerPixel](int value) { return (value + steps / 4) / steps; };
    // An upright glyph's `left` is relative to the centre of the column.
    if (bitmap.upright) bitmap.left += (LineAdvance() - 2 * outlineWidth) * size.stepsPerPixel / 2;
    bitmap.left = pixels(bitmap.left);
    bitmap.advance = pixels(bitmap.advance);
    return true;
}

Glyph GlyphSet::Rotated(Glyph glyph) const {
    const auto x = int16_t(LineAdvance() - glyph.y - glyph.height);
    glyph.y = std::exchange(glyph.x, x);
    std::swap(glyph.width, glyph.height);
    return glyph;
}

Glyph GlyphSet::Make(char32_t code, char32_t selector) {
    platform::GlyphBitmap bitmap;
    if (!Render(code, selector, bitmap)) return {};
    Glyph glyph{.advance = int16_t(bitmap.advance + 2 * outlineWidth)};
    if (bitmap.coverage.empty() || code == U' ' || code == U'\u3000') return glyph;  // some fonts have visible spaces
    glyph.x = int16_t(bitmap.left);
    glyph.y = int16_t(bitmap.top - (bitmap.upright ? 0 : sizedFace.line.topOffset / 2));
    glyph.width = int16_t(bitmap.width + 2 * outlineWidth);
    glyph.height = int16_t(bitmap.height + 2 * outlineWidth);
    if (isVertical && !bitmap.upright) {
        RotateClockwise(bitmap);
        glyph = Rotated(glyph);
    }
    if (inTexture)
        MakeTexture(bitmap, glyph);
    else
        MakeLevels(bitmap, glyph);
    return glyph;
}

void GlyphSet::MakeTexture(const platform::GlyphBitmap& bitmap, Glyph& glyph) {
    Plane levels = ConvertCoverage(bitmap, outlineWidth, LevelOf);
    const int halfWidth = glyph.width + 2;
    const int width = HasOutline() ? 2 * halfWidth : halfWidth;
    std::vector<uint32_t> pixels(size_t(width) * (glyph.height + 2));
    const auto write = [&](int left, Plane& plane, auto alpha) {
        for (int y = 0; y < plane.height; ++y)
            for (int x = 0; x < plane.width; ++x)
                pixels[size_t(y + 1) * width + left + 1 + x] = uint32_t(alpha(x, y)) << 24 | 0xFFFFFF;
    };
    if (HasOutline()) {
        Plane outline = StampOutline(levels, outlineStamp, FullLevel, [](int before, int added) {
            return before + (FullLevel - before) * added / FullLevel;
        });
        const auto alpha = [](int level) { return level ? 4 * level - 1 : 0; };
        write(0, levels, [&](int x, int y) { return alpha(levels.Row(y)[x]); });
        write(halfWidth, outline,
              [&](int x, int y) { return levels.Row(y)[x] == FullLevel ? 0 : alpha(outline.Row(y)[x]); });
    } else {
        write(0, levels, [&](int x, int y) {
            const int level = levels.Row(y)[x];
            return !IsSmooth() ? level ? 255 : 0 : level ? 4 * (level - 1) : 0;
        });
    }
    ImageView image{ARGB32, width, glyph.height + 2, width * 4, reinterpret_cast<uint8_t*>(pixels.data())};
    glyph.location = PlaceGlyph(image);
}

void GlyphSet::MakeLevels(const platform::GlyphBitmap& bitmap, Glyph& glyph) {
    const auto level = [smooth = IsSmooth()](uint8_t coverage) {
        return uint8_t(smooth ? std::max(LevelOf(coverage) / 4 - 1, 0) : coverage ? 1 : 0);
    };
    Plane levels = ConvertCoverage(bitmap, outlineWidth, level);
    if (HasOutline()) {
        Plane outline = StampOutline(levels, outlineStamp, IsSmooth() ? 15 : 1,
                                     [](int before, int added) { return std::max(before, added); });
        std::ranges::transform(
            levels.values, outline.values, levels.values.begin(), [&](int glyphLevel, int outlineLevel) {
                return uint8_t(IsSmooth() ? glyphLevel | outlineLevel << 4 : glyphLevel ? 1 : 2 * outlineLevel);
            });
    }
    glyph.levels = std::move(levels.values);
}

}  // namespace library
