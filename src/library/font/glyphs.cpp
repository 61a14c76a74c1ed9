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
std::vector<int> MakeStamp(int edge) {
    switch (edge) {
        case 1: return {0, 1, 0};
        case 2: return {1, 2, 2, 2, 1};
        case 3: return {0, 2, 2, 3, 2, 2, 0};
        case 4: return {2, 3, 4, 4, 4, 4, 4, 3, 2};
    }
    const int side = 2 * edge + 1;
    Image image = MakeImage(side, side, GrayPalette);
    std::vector<int> stamp(side, edge);
    if (!image) return stamp;
    ClearArea(image, image.Bounds());
    DrawCircle(image, {edge, edge}, edge, Color{255, 255, 255}, true);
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
Plane ConvertCoverage(const platform::GlyphPicture& picture, int edge, Convert convert) {
    Plane plane(picture.width + 2 * edge, picture.height + 2 * edge);
    for (int y = 0; y < picture.height; ++y)
        std::transform(&picture.coverage[size_t(y) * picture.width],
                       &picture.coverage[size_t(y) * picture.width] + picture.width, plane.Row(y + edge) + edge,
                       convert);
    return plane;
}

// Builds the outline by stamping `stamp` around each pixel of the glyph, merging overlaps with `combine`. Values
// saturate at `full`, so a run of such pixels is stamped with a single fill per row.
template <class Combine>
Plane StampEdge(Plane& glyph, const std::vector<int>& stamp, uint8_t full, Combine combine) {
    Plane result(glyph.width, glyph.height);
    const int edge = int(stamp.size()) / 2;
    for (int y = edge; y < glyph.height - edge; ++y) {
        const uint8_t* from = glyph.Row(y);
        for (int right = glyph.width - edge, left; right > edge; right = left) {
            const uint8_t value = from[right - 1];
            for (left = right - 1; value == full && left > edge && from[left - 1] == full;) --left;
            if (!value) continue;
            for (int dy = -edge; dy <= edge; ++dy) {
                const int reach = stamp[dy + edge], length = right - left + 2 * reach;
                uint8_t* to = result.Row(y + dy) + left - reach;
                if (value == full)
                    std::fill_n(to, length, full);
                else
                    for (int i = 0; i < length; ++i) to[i] = uint8_t(combine(to[i], value));
            }
        }
    }
    return result;
}

void TurnByQuarter(platform::GlyphPicture& picture) {  // clockwise
    std::vector<uint8_t> rotated(picture.coverage.size());
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < picture.width; ++x)
            rotated[size_t(x) * picture.height + (picture.height - 1 - y)] =
                picture.coverage[size_t(y) * picture.width + x];
    picture.coverage = std::move(rotated);
    std::swap(picture.width, picture.height);
}

uint8_t LevelOf(uint8_t coverage) { return uint8_t((coverage * FullLevel + 127) / 255); }

SizedFace OpenFace(const FontSettings& look) {
    auto face = platform::OpenFontFace(look.face, look.thickness * 100, look.italic, LanguageOf(look.charSet));
    static std::set<std::string> reported;
    if (!face)
        face = MakeBuiltInFace();
    else if (face->isStandIn && reported.insert(look.face).second)
        LogFormat("The font %s is not installed; using %s instead", look.face, face->name);
    LineMeasures line = MeasureLine(face->metrics, look.size, StepsPerPixel(look.smoothing));
    line.glyph.smooth = look.smoothing != Smoothing::Hard;
    return {std::move(face), line};
}

}  // namespace

LineMeasures MeasureLine(const platform::FaceMetrics& face, int size, int stepsPerPixel) {
    // Normally the whole line is `size` high. If the typeface includes extra space in its lines, the line is enlarged
    // until the characters alone are that high. Font metrics can't be trusted, so the em is at most four times `size`.
    const double steps = double(std::max(size, face.fixedSize)) * stepsPerPixel;
    const double line = std::max(face.ascent + face.descent, 1);
    const bool grows = line + face.lineGap > face.unitsPerEm && face.lineGap < face.unitsPerEm;
    const double scale = steps / std::max(grows ? face.unitsPerEm - face.lineGap : line, face.unitsPerEm / 4.0);
    const auto pixels = [&](double value) { return int(std::floor(value / stepsPerPixel + 1e-6)); };
    return {{.stepsPerPixel = stepsPerPixel,
             .em = std::max(int(std::lround(face.unitsPerEm * scale)), 1),
             .baseLine = int(std::lround(face.ascent * scale))},
            pixels(line * scale) + 1,
            pixels(line * scale - steps)};
}

GlyphSet::GlyphSet(const FontSettings& look, bool inTexture) : GlyphSet(look, inTexture, OpenFace(look)) {}

GlyphSet::GlyphSet(const FontSettings& look, bool inTexture, const SizedFace& face, bool isVertical)
    : look(look), inTexture(inTexture), isVertical(isVertical), sized(face) {
    if (HasEdge()) stamp = MakeStamp(look.edge);
    edgeWidth = int(stamp.size()) / 2;
    height = sized.line.height + 2 * edgeWidth;
    height += height % 2;
}

GlyphSet& GlyphSet::Vertical() {
    if (!vertical) vertical = std::make_unique<GlyphSet>(look, inTexture, sized, true);
    return *vertical;
}

bool GlyphSet::FitsTexture() const {
    return inTexture && GlyphFitsPage({(height + 2) * (HasEdge() ? 2 : 1), height + 2});
}

uint32_t& GlyphSet::PlaceOf(char32_t code, char32_t selector) {
    if (selector || code > 0xFFFF) return rarePlaces[{code, selector}];
    std::unique_ptr<Row>& row = rows[code >> 8];
    if (!row) row = std::make_unique<Row>();
    return (*row)[code & 0xFF];
}

const Glyph& GlyphSet::Find(char32_t code, char32_t selector) {
    uint32_t& place = PlaceOf(code, selector);
    if (!place) {
        glyphs.push_back(Make(code, selector));
        place = uint32_t(glyphs.size() - 1);
    } else if (inTexture && glyphs[place].width && GetGlyphTexture(glyphs[place].place) == -1) {
        glyphs[place] = Make(code, selector);
    }
    return glyphs[place];
}

int GlyphSet::Kerning(char32_t first, char32_t second) const {
    using platform::VerticalOrientation;
    if (isVertical && StandsUpright() && platform::GetVerticalOrientation(first) != VerticalOrientation::Rotated)
        return 0;
    const auto& [face, line] = sized;
    const int units = face->Kerning(first, second);
    const int steps = line.glyph.stepsPerPixel;
    return units ? int((int64_t{units} * line.glyph.em / face->metrics.unitsPerEm + steps / 4) / steps) : 0;
}

bool GlyphSet::Render(char32_t code, char32_t selector, platform::GlyphPicture& picture) const {
    platform::GlyphSize size = sized.line.glyph;
    size.vertical = isVertical && StandsUpright();
    if (!sized.face->Render(code, selector, size, picture)) return false;
    const auto pixels = [steps = size.stepsPerPixel](int value) { return (value + steps / 4) / steps; };
    // An upright glyph's `left` is relative to the centre of the column.
    if (picture.upright) picture.left += (LineAdvance() - 2 * edgeWidth) * size.stepsPerPixel / 2;
    picture.left = pixels(picture.left);
    picture.advance = pixels(picture.advance);
    return true;
}

Glyph GlyphSet::Rotated(Glyph glyph) const {
    const auto x = int16_t(LineAdvance() - glyph.y - glyph.height);
    glyph.y = std::exchange(glyph.x, x);
    std::swap(glyph.width, glyph.height);
    return glyph;
}

Glyph GlyphSet::Make(char32_t code, char32_t selector) {
    platform::GlyphPicture picture;
    if (!Render(code, selector, picture)) return {};
    Glyph glyph{.advance = int16_t(picture.advance + 2 * edgeWidth)};
    if (picture.coverage.empty() || code == U' ' || code == U'\u3000') return glyph;  // some fonts have visible spaces
    glyph.x = int16_t(picture.left);
    glyph.y = int16_t(picture.top - (picture.upright ? 0 : sized.line.topOffset / 2));
    glyph.width = int16_t(picture.width + 2 * edgeWidth);
    glyph.height = int16_t(picture.height + 2 * edgeWidth);
    if (isVertical && !picture.upright) {
        TurnByQuarter(picture);
        glyph = Rotated(glyph);
    }
    if (inTexture)
        MakeTexture(picture, glyph);
    else
        MakeLevels(picture, glyph);
    return glyph;
}

void GlyphSet::MakeTexture(const platform::GlyphPicture& picture, Glyph& glyph) {
    Plane levels = ConvertCoverage(picture, edgeWidth, LevelOf);
    const int halfWidth = glyph.width + 2;
    const int width = HasEdge() ? 2 * halfWidth : halfWidth;
    std::vector<uint32_t> pixels(size_t(width) * (glyph.height + 2));
    const auto write = [&](int left, Plane& plane, auto alpha) {
        for (int y = 0; y < plane.height; ++y)
            for (int x = 0; x < plane.width; ++x)
                pixels[size_t(y + 1) * width + left + 1 + x] = uint32_t(alpha(x, y)) << 24 | 0xFFFFFF;
    };
    if (HasEdge()) {
        Plane edge =
            StampEdge(levels, stamp, FullLevel, [](int e, int v) { return e + (FullLevel - e) * v / FullLevel; });
        const auto alpha = [](int level) { return level ? 4 * level - 1 : 0; };
        write(0, levels, [&](int x, int y) { return alpha(levels.Row(y)[x]); });
        write(halfWidth, edge, [&](int x, int y) { return levels.Row(y)[x] == FullLevel ? 0 : alpha(edge.Row(y)[x]); });
    } else {
        write(0, levels, [&](int x, int y) {
            const int level = levels.Row(y)[x];
            return !IsSmooth() ? level ? 255 : 0 : level ? 4 * (level - 1) : 0;
        });
    }
    ImageView image{ARGB32, width, glyph.height + 2, width * 4, reinterpret_cast<uint8_t*>(pixels.data())};
    glyph.place = PlaceGlyph(image);
}

void GlyphSet::MakeLevels(const platform::GlyphPicture& picture, Glyph& glyph) {
    const auto level = [smooth = IsSmooth()](uint8_t coverage) {
        return uint8_t(smooth ? std::max(LevelOf(coverage) / 4 - 1, 0) : coverage ? 1 : 0);
    };
    Plane levels = ConvertCoverage(picture, edgeWidth, level);
    if (HasEdge()) {
        Plane edge = StampEdge(levels, stamp, IsSmooth() ? 15 : 1, [](int e, int v) { return std::max(e, v); });
        std::ranges::transform(levels.values, edge.values, levels.values.begin(), [&](int v, int e) {
            return uint8_t(IsSmooth() ? v | e << 4 : v ? 1 : 2 * e);
        });
    }
    glyph.levels = std::move(levels.values);
}

}  // namespace library
