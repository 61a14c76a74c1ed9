#include "font/font.h"

#include <algorithm>
#include <vector>

#include "core/handles.h"
#include "core/limits.h"
#include "core/log.h"
#include "font/layout.h"
#include "graphics/letters.h"
#include "graphics/screens.h"
#include "platform/font_faces.h"

namespace library {
namespace {

constexpr int MaximumFonts = 40;
constexpr size_t MaximumLooks = 64;

struct FontSystem {
    bool started = false;
    Font defaultFont;                              // its glyphs are looked up when a text needs them
    std::vector<std::shared_ptr<GlyphSet>> looks;  // the one asked for last at the end
};
FontSystem fonts;

// Negative numbers become defaults, and what is beyond all measure the largest.
FontSettings Resolved(FontSettings font) {
    const FontSettings defaults;
    const auto resolve = [](int value, int standard, int highest) {
        return value < 0 ? standard : std::min(value, highest);
    };
    font.size = resolve(font.size, defaults.size, limits::FontSize);
    font.thickness = resolve(font.thickness, defaults.thickness, 9);
    font.edge = resolve(font.edge, defaults.edge, limits::FontEdge);
    if (font.type < 0) font.type = defaults.type;
    font.space = std::clamp(font.space, -limits::FontSize, limits::FontSize);
    return font;
}

// Glyphs stay for a while after the last font that showed them: games delete all fonts at once and make them again.
std::shared_ptr<GlyphSet> FindGlyphSet(FontSettings look) {
    look.space = 0;
    if (!(look.type & 1)) look.edge = 0;
    const bool inTexture = IsGpuRenderingActive();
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
    if (font != DefaultFont) return LookupHandle<Font>(font);
    if (!fonts.started) return nullptr;
    if (!fonts.defaultFont.glyphs) fonts.defaultFont.glyphs = FindGlyphSet(fonts.defaultFont.settings);
    return &fonts.defaultFont;
}

template <class Value>
void SetInDefaultFont(Value FontSettings::*setting, const Value& value) {
    FontSettings font = GetDefaultFont();
    font.*setting = value;
    SetDefaultFont(font);
}

// Glyphs from the texture: one quad for each, and one below it for its edge.
void DrawTextQuads(const Font& font, std::string_view text, const TextLook& look, const Turn& turn, Ink ink) {
    static std::vector<GraphQuad> quads;  // keeps its memory from text to text
    quads.clear();
    int graph = -1;
    const auto flush = [&] {
        if (!quads.empty()) DrawQuads(graph, quads, ink);
        quads.clear();
    };
    const TextAxes axes(turn);
    const int margin = axes.AreWhole() ? 0 : 1;  // soft sides need the transparent pixels around the picture
    LayoutText(font, text, [&](const Glyph& glyph, Point position) {
        const int page = GetGlyphGraph(glyph.place);
        if (page == -1) return;
        if (page != graph) flush();
        graph = page;
        const Size size = {glyph.width + 2 * margin, glyph.height + 2 * margin};
        const Rect place = AreaAt({position.x - margin, position.y - margin}, size);
        const auto at = [&axes](int x, int y) { return axes.Place(float(x), float(y)); };
        const Corners places = {at(place.left, place.top), at(place.right, place.top), at(place.right, place.bottom),
                                at(place.left, place.bottom)};
        const auto add = [&](int left, int top, Color color) {
            const RectF part = AreaAt({left - margin, top - margin}, size);
            quads.push_back(
                {places,
                 {{{part.left, part.top}, {part.right, part.top}, {part.right, part.bottom}, {part.left, part.bottom}}},
                 color,
                 {float(place.left) - part.left, float(place.top) - part.top}});
        };
        const Point inPage = {glyph.place.position.x + 1, glyph.place.position.y + 1};
        if (font.glyphs->HasEdge()) add(inPage.x + glyph.width + 2, inPage.y, look.edge);
        add(inPage.x, inPage.y, look.color);
        if (IsAlone(glyph.place)) flush();
    });
    flush();
}

}  // namespace

int InitFontSystem() {
    if (InitHandleType<Font>(HandleType::Font, MaximumFonts, "Font") < 0) return -1;
    fonts.started = true;
    return 0;
}

int TerminateFontSystem() {
    if (TerminateHandleType(HandleType::Font) < 0) return -1;
    fonts = {};
    DeleteGlyphPages();
    return 0;
}

int CreateFontToHandle(const FontSettings& font, int wanted) {
    const int handle = AllocateHandle(HandleType::Font, wanted);
    if (Font* record = LookupHandle<Font>(handle)) {
        record->settings = Resolved(font);
        record->glyphs = FindGlyphSet(record->settings);
    }
    return handle;
}

int ResetAllFontHandles() { return DeleteHandlesOfType(HandleType::Font); }

int RecreateAllFontHandles() {
    ClearGlyphPages();
    return fonts.started ? 0 : -1;
}

bool IsFontInstalled(std::string_view face) { return platform::IsFaceInstalled(face); }

bool IsFontTextureCached(int font) {
    const Font* record = LookupFont(font);
    return record && record->glyphs->FitsTexture();
}

int GetFontHandleSize(int font) {
    const Font* record = LookupFont(font);
    return record ? record->settings.size : -1;
}

FontSettings GetDefaultFont() { return fonts.defaultFont.settings; }

void SetDefaultFont(const FontSettings& font) {
    const FontSettings settings = Resolved(font);
    if (settings != fonts.defaultFont.settings) fonts.defaultFont = {settings, nullptr};
}

void SetDefaultFontName(std::string_view face) { SetInDefaultFont(&FontSettings::face, std::string(face)); }
void SetDefaultFontSize(int size) { SetInDefaultFont(&FontSettings::size, size); }
void SetDefaultFontType(int type) { SetInDefaultFont(&FontSettings::type, type); }
void SetDefaultFontThickness(int thickness) { SetInDefaultFont(&FontSettings::thickness, thickness); }
void SetDefaultFontSpace(int space) { SetInDefaultFont(&FontSettings::space, space); }

void DrawText(std::string_view text, PointF at, const TextLook& look, Ink ink) {
    if (text.empty()) return;
    const Font* font = LookupFont(look.font);
    if (!font) {
        LogFormat("フォントハンドル値が異常です");
        return;
    }
    ink.opaque = false;  // letters are what isn't transparent
    const Turn turn = {.at = at, .angle = look.angle, .scale = look.scale, .pivot = look.centre};
    font->glyphs->inTexture ? DrawTextQuads(*font, text, look, turn, ink)
                            : DrawTextInMemory(*font, text, look, turn, ink);
}

int GetTextWidthWithFont(std::string_view text, int font) {
    const Font* record = LookupFont(font);
    return record ? LayoutText(*record, text, [](const Glyph&, Point) {}).width : -1;
}

}  // namespace library
