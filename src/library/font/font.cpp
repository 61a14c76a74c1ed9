#include "library/font/font.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <utility>
#include <vector>

#include "library/core/handles.h"
#include "library/core/limits.h"
#include "library/core/log.h"
#include "library/font/bitmap_font.h"
#include "library/font/layout.h"
#include "library/graphics/glyph_drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "platform/font_faces.h"

namespace library {
namespace {

constexpr int MaxFonts = 40;
constexpr size_t MaxGlyphSets = 64, MaxFontImages = 256;

struct FontSystem {
    bool started = false;
    Font defaultFont;                                  // its glyphs are looked up on first use
    std::vector<std::shared_ptr<GlyphSet>> glyphSets;  // most recently requested last
};
FontSystem fonts;

// Replaces negative values with the defaults and clamps the settings to their limits.
FontSettings Resolved(FontSettings font) {
    const FontSettings defaults;
    const auto resolve = [](int value, int defaultValue, int highest) {
        return value < 0 ? defaultValue : std::min(value, highest);
    };
    font.size = resolve(font.size, defaults.size, limits::FontSize);
    font.thickness = resolve(font.thickness, defaults.thickness, 9);
    font.outline = resolve(font.outline, defaults.outline, limits::FontOutline);
    font.smoothing = std::min(font.smoothing, Smoothing::Finest);
    font.spacing = std::clamp(font.spacing, -limits::FontSize, limits::FontSize);
    return font;
}

// A glyph set stays cached after its last font is deleted, because games delete all fonts at once and recreate them.
std::shared_ptr<GlyphSet> FindGlyphSet(FontSettings style) {
    style.spacing = 0;
    const bool inTexture = UsesGpu();
    auto& glyphSets = fonts.glyphSets;
    auto found = std::ranges::find_if(
        glyphSets, [&](const auto& set) { return set->inTexture == inTexture && set->style == style; });
    if (found == glyphSets.end()) {
        if (glyphSets.size() >= MaxGlyphSets)
            if (auto unused = std::ranges::find_if(glyphSets, [](const auto& set) { return set.use_count() == 1; });
                unused != glyphSets.end())
                glyphSets.erase(unused);
        glyphSets.push_back(std::make_shared<GlyphSet>(style, inTexture));
    } else {
        std::rotate(found, found + 1, glyphSets.end());
    }
    return glyphSets.back();
}

Font* LookupFont(int font) {
    Font* record = font == DefaultFont && fonts.started ? &fonts.defaultFont : LookupHandle<Font>(font);
    if (!record) return nullptr;
    std::shared_ptr<GlyphSet>& glyphs = record->glyphs;
    if (!glyphs) glyphs = FindGlyphSet(record->settings);
    if (glyphs->inTexture && !UsesGpu())  // the GPU context was lost permanently
        glyphs = std::make_shared<GlyphSet>(glyphs->style, false, glyphs->sizedFace);
    return record;
}

const Error NoFont = {"The font does not exist"};

Result<int> AddFont(const FontSettings& settings, std::shared_ptr<GlyphSet> glyphs, int wanted = -1) {
    const int handle = AllocateHandle(HandleType::Font, wanted);
    Font* font = LookupHandle<Font>(handle);
    if (!font) return GetHandleError(HandleType::Font);
    font->settings = settings;
    font->glyphs = std::move(glyphs);
    return handle;
}

void ChangeDefaultFont(const FontSettings& resolved) {
    if (resolved != fonts.defaultFont.settings) fonts.defaultFont = {resolved, nullptr};
}
template <class Value>
void SetInDefaultFont(Value FontSettings::*setting, const Value& value) {
    FontSettings font = GetDefaultFont();
    font.*setting = value;
    ChangeDefaultFont(Resolved(font));
}

}  // namespace

// Clears `opaque`, since a glyph's shape is in its alpha. Uses bit operations because writing a single byte would force
// the Ink through memory.
static Ink WithoutOpaque(Ink ink) {
    constexpr uint64_t opaque = InkBits({.opaque = true}) ^ InkBits({});
    return std::bit_cast<Ink>(InkBits(ink) & ~opaque);
}

// Laid-out glyphs from the glyph pages, in drawing order.
struct PageText {
    struct Run {  // consecutive glyphs from the same texture
        GlyphLocation location;
        int image = -1;  // an inline image's texture, used instead of a page
        size_t end = 0;
        int Texture() const { return image != -1 ? image : GetGlyphTexture(location); }
        bool SharesTexture(const Glyph& glyph) const {
            return image == glyph.texture && location.page == glyph.location.page &&
                   location.generation == glyph.location.generation;
        }
    };
    std::vector<PageGlyph> glyphs;
    std::vector<Run> runs;
    bool complete = true;     // false if some of the text was drawn without being recorded here
    bool isOutdated = false;  // DrawnText::Draw could not draw it, so the next DrawText replaces it
};
static PageText scratchText;  // for text drawn without a DrawnText

namespace {

// A glyph's area in the text and in its texture. Smooth sampling needs the transparent margin as well.
struct GlyphAreas {
    RectF destination, part;
    float toOutline = 0;  // see PageGlyph
    GlyphAreas(const Font& font, const Glyph& glyph, Point position, bool smooth) {
        const bool isImage = glyph.texture != -1;
        const float margin = smooth && !isImage ? 1 : 0;
        const float width = float(glyph.width) + 2 * margin, height = float(glyph.height) + 2 * margin;
        const float x = float(position.x) - margin, y = float(position.y) - margin;
        const float u = isImage ? 0 : float(glyph.location.position.x + 1) - margin;
        const float v = isImage ? 0 : float(glyph.location.position.y + 1) - margin;
        destination = {x, y, x + width, y + height};
        part = glyph.rotated ? RectF(0, 0, height, width) : RectF(u, v, u + width, v + height);
        if (!isImage && font.glyphs->HasOutline()) toOutline = float(glyph.width + 2);
    }
};

void DrawPageText(const Font& font, std::string_view text, const TextStyle& style, const TextAxes& axes, Ink ink,
                  PageText& pageText) {
    const bool smooth = !axes.ArePixelAligned();
    size_t drawn = pageText.glyphs.size();
    const auto draw = [&] {
        if (drawn == pageText.glyphs.size()) return;
        DrawPageGlyphs(pageText.runs.back().Texture(), std::span(pageText.glyphs).subspan(drawn), ink);
        drawn = pageText.runs.back().end = pageText.glyphs.size();
    };
    LayoutText(font, text, style.vertical, [&](const Glyph& glyph, Point position) {
        if (pageText.runs.empty() || !pageText.runs.back().SharesTexture(glyph)) {
            draw();
            pageText.runs.emplace_back(glyph.location, glyph.texture);  // avoids a copy through memory
        }
        const auto& [destination, part, toOutline] = GlyphAreas(font, glyph, position, smooth);
        const PointF first = axes.Place(destination.left, destination.top),
                     last = axes.Place(destination.right, destination.bottom);
        pageText.glyphs.push_back({{first.x, first.y, last.x, last.y}, part, style.color, style.outline, toOutline});
        if (HasDedicatedPage(glyph.location)) draw();
    });
    draw();
}

// Draws text that can't be drawn as PageText: it is rotated, is vertical in a font with images, or uses a second
// texture, such as a wipe image.
[[gnu::cold]] void DrawTextQuads(const Font& font, std::string_view text, const TextStyle& style, const TextAxes& axes,
                                 Ink ink) {
    static std::vector<TextureQuad> quads;  // reused to avoid allocations
    PageText::Run run;
    const auto draw = [&] {
        if (!quads.empty()) DrawQuads(run.Texture(), quads, ink);
        quads.clear();
    };
    LayoutText(font, text, style.vertical, [&](const Glyph& glyph, Point position) {
        if (!run.SharesTexture(glyph)) draw(), run = {glyph.location, glyph.texture};
        const auto& [destination, part, toOutline] = GlyphAreas(font, glyph, position, !axes.ArePixelAligned());
        const auto corners = [](const RectF& area, const auto& corner) -> Corners {
            return {corner(area.left, area.top), corner(area.right, area.top), corner(area.right, area.bottom),
                    corner(area.left, area.bottom)};
        };
        const Corners positions = corners(destination, [&](float x, float y) { return axes.Place(x, y); });
        const auto add = [&](float shift, Color color) {
            const Corners texels = corners(part, [shift](float u, float v) { return PointF(u + shift, v); });
            quads.push_back(
                {positions, texels, color, {destination.left - part.left - shift, destination.top - part.top}});
        };
        if (toOutline != 0) add(toOutline, style.outline);
        add(0, style.color);
        if (auto& texels = quads.back().texels; glyph.rotated) std::ranges::rotate(texels, texels.end() - 1);
        if (HasDedicatedPage(glyph.location)) draw();
    });
    draw();
}

}  // namespace

void StartFonts() {
    StartHandles<Font>(MaxFonts, "Font");
    fonts.started = true;
}

void EndFonts() {
    EndHandles(HandleType::Font);
    fonts = {};
    DeleteGlyphPages();
}

Result<int> MakeFont(const FontSettings& font, int wanted) {
    const FontSettings settings = Resolved(font);
    return AddFont(settings, FindGlyphSet(settings), wanted);
}

void SetFontSpacing(int font, int spacing) {
    if (Font* record = LookupFont(font))
        record->settings.spacing = std::clamp(spacing, -limits::FontSize, limits::FontSize);
}

void DeleteAllFonts() { DeleteHandlesOfType(HandleType::Font); }

void ClearGlyphs() { ClearGlyphPages(); }

std::optional<FontState> GetFontState(int font) {
    const Font* record = LookupFont(font);
    if (!record) return {};
    return FontState{record->settings, record->glyphs->sizedFace.face->name, record->glyphs->LineAdvance()};
}

bool IsFontTextureCached(int font) {
    const Font* record = LookupFont(font);
    return record && record->glyphs->FitsTexture();
}

bool IsFontInstalled(std::string_view face, FontCharSet charSet) {
    return platform::IsFaceInstalled(face, LanguageOf(charSet));
}

std::vector<std::string> ListFonts(const FontSearch& search) {
    std::vector<std::string_view> languages;
    if (search.japanese) languages.push_back(LanguageOf(FontCharSet::ShiftJis));
    if (const auto language = LanguageOf(search.charSet); !language.empty()) languages.push_back(language);
    return platform::ListFaces(search.face, languages);
}

FontSettings GetDefaultFont() { return fonts.defaultFont.settings; }

void SetDefaultFont(const FontSettings& font) { ChangeDefaultFont(Resolved(font)); }

void SetDefaultFontName(std::string_view face) { SetInDefaultFont(&FontSettings::face, std::string(face)); }
void SetDefaultFontSize(int size) { SetInDefaultFont(&FontSettings::size, size); }
void SetDefaultFontSmoothing(Smoothing smoothing) { SetInDefaultFont(&FontSettings::smoothing, smoothing); }
void SetDefaultFontOutline(int outline) { SetInDefaultFont(&FontSettings::outline, outline); }
void SetDefaultFontThickness(int thickness) { SetInDefaultFont(&FontSettings::thickness, thickness); }
void SetDefaultFontSpacing(int spacing) { SetInDefaultFont(&FontSettings::spacing, spacing); }

Result<void> AddFontImage(int font, std::string_view character, int texture, Point offset, int advance) {
    Font* record = LookupFont(font);
    if (!record) return Report(NoFont);
    size_t position = 0;
    const char32_t code = ReadCharCode(character, position);
    const auto size = GetTextureSize(texture);
    if (!code || !size) return Report({!code ? "No character was given" : "The texture does not exist"});
    auto& [horizontal, vertical] = record->images;
    if (horizontal.size() >= MaxFontImages && !horizontal.contains(code))
        return Report({"The font has too many images"});
    constexpr int maxSize = std::numeric_limits<int16_t>::max() / 2;  // so that the sum of two values fits in int16_t
    if (size->width > maxSize || size->height > maxSize) return Report({"The image is too large to use in text"});
    const auto clamp = [maxSize](int number) { return int16_t(std::clamp(number, -maxSize, maxSize)); };

    const GlyphSet& glyphs = *record->glyphs;
    Glyph glyph = {.x = clamp(offset.x),
                   .y = clamp(offset.y),
                   .advance = clamp(advance),
                   .width = int16_t(size->width),
                   .height = int16_t(size->height),
                   .texture = texture};
    Glyph upright = glyph;
    upright.x = clamp(glyph.x + (glyphs.LineAdvance() - glyph.advance) / 2);
    horizontal[code] = glyph;
    glyph.rotated = true;
    vertical[code] = glyphs.IsUpright() ? upright : glyphs.Rotated(glyph);
    return {};
}

Result<int> LoadFont(std::span<const std::byte> file, int outline) {
    auto bitmapFont = ReadBitmapFont(file);
    if (!bitmapFont) return Report(bitmapFont.GetError());
    FontSettings& settings = bitmapFont->settings;
    settings.outline = std::clamp(outline, 0, limits::FontOutline);
    return AddFont(settings, std::make_shared<GlyphSet>(settings, UsesGpu(), bitmapFont->face));
}

Result<std::vector<std::byte>> MakeBitmapFont(int font, std::string_view characters) {
    const Font* record = LookupFont(font);
    if (!record) return Report(NoFont);
    return WriteBitmapFont(*record->glyphs, characters);
}

void DrawText(std::string_view text, PointF at, const TextStyle& style, Ink ink, DrawnText* drawn) {
    if (text.empty()) return;
    const Font* font = LookupFont(style.font);
    if (!font) {
        LogFormat("The font does not exist");
        return;
    }
    ink = WithoutOpaque(ink);
    if (!font->glyphs->inTexture) return DrawTextInMemory(*font, text, at, style, ink);
    ink = TintBeforeInverting(ink);
    const TextAxes axes(at, style.angle, style.scale, style.centre);
    const bool mayRotateImages = style.vertical && !font->images[true].empty();
    const bool isPageText = axes.AreAxisAligned() && !mayRotateImages && !GetDrawSettings().second.texture;
    if (drawn && (!drawn->glyphs || drawn->glyphs->isOutdated)) drawn->glyphs = std::make_shared<PageText>();
    if (!drawn) scratchText.glyphs.clear(), scratchText.runs.clear();
    PageText& pageText = drawn ? *drawn->glyphs : scratchText;
    pageText.complete &= isPageText;
    if (isPageText)
        DrawPageText(*font, text, style, axes, ink, pageText);
    else
        DrawTextQuads(*font, text, style, axes, ink);
}

bool DrawnText::Draw(Ink ink) const {
    if (!glyphs) return false;
    const auto isEvicted = [](const PageText::Run& run) { return run.Texture() == -1; };
    glyphs->isOutdated = !glyphs->complete || !UsesGpu() || GetDrawSettings().second.texture ||
                         std::ranges::any_of(glyphs->runs, isEvicted);
    if (glyphs->isOutdated) return false;
    ink = TintBeforeInverting(WithoutOpaque(ink));
    size_t from = 0;
    for (const PageText::Run& run : glyphs->runs) {
        DrawPageGlyphs(run.Texture(), std::span(glyphs->glyphs).subspan(from, run.end - from), ink);
        from = run.end;
    }
    return true;
}

std::optional<Size> GetTextSize(std::string_view text, int font, bool vertical) {
    const Font* record = LookupFont(font);
    if (!record) return {};
    return LayoutText(*record, text, vertical, [](const Glyph&, Point) {});
}

int GetTextWidth(std::string_view text, int font) { return GetTextSize(text, font).value_or(Size()).width; }

}  // namespace library
