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
#include "library/graphics/letters.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "platform/font_faces.h"

namespace library {
namespace {

constexpr int MaximumFonts = 40;
constexpr size_t MaximumLooks = 64, MaximumPictures = 256;

struct FontSystem {
    bool started = false;
    Font defaultFont;                              // its glyphs are looked up on first use
    std::vector<std::shared_ptr<GlyphSet>> looks;  // most recently requested last
};
FontSystem fonts;

// Replaces negative values with the defaults and clamps the settings to their limits.
FontSettings Resolved(FontSettings font) {
    const FontSettings defaults;
    const auto resolve = [](int value, int standard, int highest) {
        return value < 0 ? standard : std::min(value, highest);
    };
    font.size = resolve(font.size, defaults.size, limits::FontSize);
    font.thickness = resolve(font.thickness, defaults.thickness, 9);
    font.edge = resolve(font.edge, defaults.edge, limits::FontEdge);
    font.smoothing = std::min(font.smoothing, Smoothing::Finest);
    font.space = std::clamp(font.space, -limits::FontSize, limits::FontSize);
    return font;
}

// A glyph set stays cached after its last font is deleted, because games delete all fonts at once and recreate them.
std::shared_ptr<GlyphSet> FindGlyphSet(FontSettings look) {
    look.space = 0;
    const bool inTexture = DrawsOnDevice();
    auto& looks = fonts.looks;
    auto found =
        std::ranges::find_if(looks, [&](const auto& set) { return set->inTexture == inTexture && set->look == look; });
    if (found == looks.end()) {
        if (looks.size() >= MaximumLooks)
            if (auto unused = std::ranges::find_if(looks, [](const auto& set) { return set.use_count() == 1; });
                unused != looks.end())
                looks.erase(unused);
        looks.push_back(std::make_shared<GlyphSet>(look, inTexture));
    } else {
        std::rotate(found, found + 1, looks.end());
    }
    return looks.back();
}

Font* LookupFont(int font) {
    Font* record = font == DefaultFont && fonts.started ? &fonts.defaultFont : LookupHandle<Font>(font);
    if (!record) return nullptr;
    std::shared_ptr<GlyphSet>& glyphs = record->glyphs;
    if (!glyphs) glyphs = FindGlyphSet(record->settings);
    if (glyphs->inTexture && !DrawsOnDevice())  // the GPU context was lost permanently
        glyphs = std::make_shared<GlyphSet>(glyphs->look, false, glyphs->sized);
    return record;
}

const Fault NoFont = {"The font does not exist"};

Result<int> KeepFont(const FontSettings& settings, std::shared_ptr<GlyphSet> glyphs, int wanted = -1) {
    const int handle = AllocateHandle(HandleType::Font, wanted);
    Font* font = LookupHandle<Font>(handle);
    if (!font) return WhyNoHandle(HandleType::Font);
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
static Ink Transparent(Ink ink) {
    constexpr uint64_t opaque = InkBits({.opaque = true}) ^ InkBits({});
    return std::bit_cast<Ink>(InkBits(ink) & ~opaque);
}

// Laid-out glyphs from the glyph pages, in drawing order.
struct PageText {
    struct Part {  // consecutive glyphs from the same texture
        GlyphPlace page;
        int picture = -1;  // an inline image's texture, used instead of a page
        size_t end = 0;
        int Texture() const { return picture != -1 ? picture : GetGlyphTexture(page); }
        bool Has(const Glyph& glyph) const {
            return picture == glyph.texture && page.page == glyph.place.page && page.filling == glyph.place.filling;
        }
    };
    std::vector<PageLetter> letters;
    std::vector<Part> parts;
    bool complete = true;  // false if some of the text was drawn without being recorded here
};
static PageText passing;  // scratch space for text drawn without a DrawnText

namespace {

// A glyph's area in the text and in its texture. Smooth (`soft`) sampling needs the transparent margin as well.
struct GlyphAreas {
    RectF place, part;
    float toEdge = 0;  // see PageLetter
    GlyphAreas(const Font& font, const Glyph& glyph, Point position, bool soft) {
        const bool isPicture = glyph.texture != -1;
        const float margin = soft && !isPicture ? 1 : 0;
        const float width = float(glyph.width) + 2 * margin, height = float(glyph.height) + 2 * margin;
        const float x = float(position.x) - margin, y = float(position.y) - margin;
        const float u = isPicture ? 0 : float(glyph.place.position.x + 1) - margin;
        const float v = isPicture ? 0 : float(glyph.place.position.y + 1) - margin;
        place = {x, y, x + width, y + height};
        part = glyph.rotated ? RectF(0, 0, height, width) : RectF(u, v, u + width, v + height);
        if (!isPicture && font.glyphs->HasEdge()) toEdge = float(glyph.width + 2);
    }
};

void DrawUprightText(const Font& font, std::string_view text, const TextLook& look, const TextAxes& axes, Ink ink,
                     PageText& page) {
    const bool soft = !axes.AreWhole();
    size_t drawn = page.letters.size();
    const auto draw = [&] {
        if (drawn == page.letters.size()) return;
        DrawPageLetters(page.parts.back().Texture(), std::span(page.letters).subspan(drawn), ink);
        drawn = page.parts.back().end = page.letters.size();
    };
    LayoutText(font, text, look.vertical, [&](const Glyph& glyph, Point position) {
        if (page.parts.empty() || !page.parts.back().Has(glyph)) {
            draw();
            page.parts.emplace_back(glyph.place, glyph.texture);  // avoids a copy through memory
        }
        const auto& [place, inTexture, toEdge] = GlyphAreas(font, glyph, position, soft);
        const PointF first = axes.Place(place.left, place.top), last = axes.Place(place.right, place.bottom);
        page.letters.push_back({{first.x, first.y, last.x, last.y}, inTexture, look.color, look.edge, toEdge});
        if (IsAlone(glyph.place)) draw();
    });
    draw();
}

// Draws text that is rotated or uses a second texture, such as a wipe image.
[[gnu::cold]] void DrawFreeText(const Font& font, std::string_view text, const TextLook& look, const TextAxes& axes,
                                Ink ink) {
    static std::vector<TextureQuad> quads;  // reused to avoid allocations
    PageText::Part part;
    const auto draw = [&] {
        if (!quads.empty()) DrawQuads(part.Texture(), quads, ink);
        quads.clear();
    };
    LayoutText(font, text, look.vertical, [&](const Glyph& glyph, Point position) {
        if (!part.Has(glyph)) draw(), part = {glyph.place, glyph.texture};
        const auto& [place, inTexture, toEdge] = GlyphAreas(font, glyph, position, !axes.AreWhole());
        const auto corners = [](const RectF& area, const auto& corner) -> Corners {
            return {corner(area.left, area.top), corner(area.right, area.top), corner(area.right, area.bottom),
                    corner(area.left, area.bottom)};
        };
        const Corners places = corners(place, [&](float x, float y) { return axes.Place(x, y); });
        const auto add = [&](float shift, Color color) {
            const Corners parts = corners(inTexture, [shift](float u, float v) { return PointF(u + shift, v); });
            quads.push_back({places, parts, color, {place.left - inTexture.left - shift, place.top - inTexture.top}});
        };
        if (toEdge != 0) add(toEdge, look.edge);
        add(0, look.color);
        if (auto& parts = quads.back().parts; glyph.rotated) std::ranges::rotate(parts, parts.end() - 1);
        if (IsAlone(glyph.place)) draw();
    });
    draw();
}

}  // namespace

void StartFonts() {
    StartHandles<Font>(MaximumFonts, "Font");
    fonts.started = true;
}

void EndFonts() {
    EndHandles(HandleType::Font);
    fonts = {};
    DeleteGlyphPages();
}

Result<int> MakeFont(const FontSettings& font, int wanted) {
    const FontSettings settings = Resolved(font);
    return KeepFont(settings, FindGlyphSet(settings), wanted);
}

void SetFontSpace(int font, int space) {
    if (Font* record = LookupFont(font))
        record->settings.space = std::clamp(space, -limits::FontSize, limits::FontSize);
}

void DeleteAllFonts() { DeleteHandlesOfType(HandleType::Font); }

void ForgetGlyphs() { ClearGlyphPages(); }

std::optional<FontState> GetFontState(int font) {
    const Font* record = LookupFont(font);
    if (!record) return {};
    return FontState{record->settings, record->glyphs->sized.face->name, record->glyphs->LineAdvance()};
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
void SetDefaultFontEdge(int edge) { SetInDefaultFont(&FontSettings::edge, edge); }
void SetDefaultFontThickness(int thickness) { SetInDefaultFont(&FontSettings::thickness, thickness); }
void SetDefaultFontSpace(int space) { SetInDefaultFont(&FontSettings::space, space); }

Result<void> AddFontPicture(int font, std::string_view character, int texture, Point offset, int advance) {
    Font* record = LookupFont(font);
    if (!record) return Report(NoFont);
    size_t position = 0;
    const char32_t code = ReadCharCode(character, position);
    const auto size = GetTextureSize(texture);
    if (!code || !size) return Report({!code ? "No character was given" : "The texture does not exist"});
    auto& [lying, vertical] = record->pictures;
    if (lying.size() >= MaximumPictures && !lying.contains(code)) return Report({"The font has too many images"});
    constexpr int most = std::numeric_limits<int16_t>::max() / 2;  // so that the sum of two values fits in int16_t
    if (size->width > most || size->height > most) return Report({"The image is too large to use in text"});
    const auto cut = [most](int number) { return int16_t(std::clamp(number, -most, most)); };

    const GlyphSet& glyphs = *record->glyphs;
    Glyph glyph = {.x = cut(offset.x),
                   .y = cut(offset.y),
                   .advance = cut(advance),
                   .width = int16_t(size->width),
                   .height = int16_t(size->height),
                   .texture = texture};
    Glyph upright = glyph;
    upright.x = cut(glyph.x + (glyphs.LineAdvance() - glyph.advance) / 2);
    lying[code] = glyph;
    glyph.rotated = true;
    vertical[code] = glyphs.StandsUpright() ? upright : glyphs.Rotated(glyph);
    return {};
}

Result<int> LoadFont(std::span<const std::byte> file, int edge) {
    auto letters = ReadBitmapFont(file);
    if (!letters) return Report(letters.Why());
    FontSettings& settings = letters->settings;
    settings.edge = std::clamp(edge, 0, limits::FontEdge);
    return KeepFont(settings, std::make_shared<GlyphSet>(settings, DrawsOnDevice(), letters->face));
}

Result<std::vector<std::byte>> MakeBitmapFont(int font, std::string_view characters) {
    const Font* record = LookupFont(font);
    if (!record) return Report(NoFont);
    return WriteBitmapFont(*record->glyphs, characters);
}

void DrawText(std::string_view text, PointF at, const TextLook& look, Ink ink, DrawnText* drawn) {
    if (text.empty()) return;
    const Font* font = LookupFont(look.font);
    if (!font) {
        LogFormat("The font does not exist");
        return;
    }
    ink = Transparent(ink);
    if (!font->glyphs->inTexture) return DrawTextInMemory(*font, text, at, look, ink);
    ink = ColoredFirst(ink);
    const TextAxes axes(at, look.angle, look.scale, look.centre);
    const bool mayRotatePictures = look.vertical && !font->pictures[true].empty();
    const bool upright = axes.AreUpright() && !mayRotatePictures && !GetDrawSettings().second.texture;
    if (drawn && !drawn->letters) drawn->letters = std::make_shared<PageText>();
    if (!drawn) passing.letters.clear(), passing.parts.clear();
    PageText& page = drawn ? *drawn->letters : passing;
    page.complete &= upright;
    if (upright)
        DrawUprightText(*font, text, look, axes, ink, page);
    else
        DrawFreeText(*font, text, look, axes, ink);
}

bool DrawnText::Draw(Ink ink) const {
    if (!letters || !letters->complete || !DrawsOnDevice() || GetDrawSettings().second.texture) return false;
    const auto& parts = letters->parts;
    if (std::ranges::any_of(parts, [](const PageText::Part& part) { return part.Texture() == -1; })) return false;
    ink = ColoredFirst(Transparent(ink));
    size_t from = 0;
    for (const PageText::Part& part : parts) {
        DrawPageLetters(part.Texture(), std::span(letters->letters).subspan(from, part.end - from), ink);
        from = part.end;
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
