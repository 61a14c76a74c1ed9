#include "platform/font_faces.h"

#include <hb-ft.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "platform/font_list.h"
#include "platform/font_substitutes.h"
#include "platform/vertical_text.h"
#include FT_OUTLINE_H
#include FT_TRUETYPE_TABLES_H

namespace platform {
namespace {

// Returns the glyph that the face uses for a character in vertical text, or 0 if it lacks the character.
FT_UInt FindVerticalGlyph(LoadedFace& loadedFace, char32_t code, char32_t selector) {
    if (!loadedFace.shaper) {
        hb_face_t* face = hb_ft_face_create_referenced(loadedFace.face);
        loadedFace.shaper.reset(hb_font_create(face));
        hb_face_destroy(face);
    }
    const std::unique_ptr<hb_buffer_t, FontDeleter> text(hb_buffer_create());
    const uint32_t codes[] = {code, selector};
    hb_buffer_add_utf32(text.get(), codes, selector ? 2 : 1, 0, -1);
    hb_buffer_set_direction(text.get(), HB_DIRECTION_TTB);
    hb_buffer_guess_segment_properties(text.get());
    hb_shape(loadedFace.shaper.get(), text.get(), nullptr, 0);
    unsigned count = 0;
    const hb_glyph_info_t* glyphs = hb_buffer_get_glyph_infos(text.get(), &count);
    return count ? glyphs[0].codepoint : 0;
}

FaceMetrics ReadMetrics(FT_Face face) {
    FaceMetrics metrics{face->units_per_EM, face->ascender, -face->descender,
                        face->height - (face->ascender - face->descender)};
    // Games expect line heights based on the "win" metrics in the OS/2 table.
    const auto* os2 = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
    const auto* hhea = static_cast<const TT_HoriHeader*>(FT_Get_Sfnt_Table(face, FT_SFNT_HHEA));
    if (os2 && hhea && os2->usWinAscent + os2->usWinDescent > 0) {
        // If FreeType's height is based on the "typo" metrics, it is far too large in some fonts.
        const int height = std::min<int>(face->height, hhea->Ascender - hhea->Descender + hhea->Line_Gap);
        metrics.ascent = os2->usWinAscent;
        metrics.descent = os2->usWinDescent;
        metrics.lineGap = height - metrics.ascent - metrics.descent;
    }
    metrics.lineGap = std::max(metrics.lineGap, 0);
    return metrics;
}

class SystemFace : public FontFace {
public:
    SystemFace(std::shared_ptr<LoadedFace> loadedFace, bool isSubstitute, std::string_view language, bool bold,
               bool italic)
        : FontFace(loadedFace->face->family_name ? loadedFace->face->family_name : "", isSubstitute,
                   ReadMetrics(loadedFace->face)),
          primary(std::move(loadedFace)),
          language(language),
          bold(bold),
          italic(italic) {}

    bool Render(char32_t code, char32_t selector, const GlyphSize& size, GlyphBitmap& bitmap) override {
        if (code < ' ' || code == 0x7F) return false;
        LoadedFace& loadedFace = FindFaceFor(code);
        FT_Face face = loadedFace.face;
        FT_UInt glyph = selector ? FT_Face_GetCharVariantIndex(face, code, selector) : 0;
        if (!glyph) glyph = FT_Get_Char_Index(face, code);  // if no face has the character, this is the .notdef glyph
        if (size.vertical) bitmap.upright = ApplyVerticalForm(loadedFace, code, selector, glyph);
        const int em64 = size.em * 64 / size.stepsPerPixel;
        if (loadedFace.size != em64 && FT_Set_Char_Size(face, 0, em64, 72, 72)) return false;
        loadedFace.size = em64;
        if (FT_Load_Glyph(face, glyph, size.smooth ? FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP : FT_LOAD_TARGET_MONO) ||
            IsTooLarge(face->glyph->metrics, em64))
            return false;
        return size.smooth ? RenderSmooth(face, size, bitmap) : RenderAliased(face, size, bitmap);
    }

    int Kerning(char32_t first, char32_t second) override {
        if (!FT_HAS_KERNING(primary->face)) return 0;
        FT_Vector distance{};
        FT_Get_Kerning(primary->face, FT_Get_Char_Index(primary->face, first), FT_Get_Char_Index(primary->face, second),
                       FT_KERNING_UNSCALED, &distance);
        return int(distance.x);
    }

private:
    // Returns true if the character is upright in vertical text, and if so replaces `glyph` with its vertical form.
    static bool ApplyVerticalForm(LoadedFace& loadedFace, char32_t code, char32_t selector, FT_UInt& glyph) {
        const VerticalOrientation orientation = GetVerticalOrientation(code);
        if (orientation == VerticalOrientation::Rotated) return false;
        const FT_UInt form = FindVerticalGlyph(loadedFace, code, selector);
        if (!form || form == glyph) return orientation == VerticalOrientation::Upright;
        glyph = form;
        return true;
    }

    // A game's font is untrusted. These limits exceed the widest glyph of any writing system.
    static bool IsTooLarge(const FT_Glyph_Metrics& metrics, int64_t em64) {
        return std::max(metrics.width, metrics.height) / 64 > INT16_MAX / 2 ||
               metrics.width * metrics.height > 64 * em64 * em64;
    }

    // Returns the distance from the pen down to the baseline of an upright glyph in vertical text, in 1/64 pixel.
    static int VerticalBaseline(const FT_Glyph_Metrics& metrics) {
        return int(metrics.vertBearingY + metrics.horiBearingY);
    }

    // Returns this face if it has the character, otherwise the first fallback that does, or this face if none does.
    LoadedFace& FindFaceFor(char32_t code) {
        if (FT_Get_Char_Index(primary->face, code)) return *primary;
        if (!fallbacks) fallbacks = GetInstalledFonts().SortForLanguage(language);
        for (int i = 0; fallbacks && i < fallbacks->nfont; ++i) {
            FcCharSet* characters = nullptr;
            if (FcPatternGetCharSet(fallbacks->fonts[i], FC_CHARSET, 0, &characters) != FcResultMatch ||
                !FcCharSetHasChar(characters, code))
                continue;
            auto loadedFace = GetInstalledFonts().Open(fallbacks->fonts[i]);
            if (!loadedFace || !FT_Get_Char_Index(loadedFace->face, code)) continue;
            openFallbacks[i] = loadedFace;
            return *openFallbacks[i];
        }
        return *primary;
    }

    // Synthesises bold and italic if the face lacks that style.
    void SynthesizeStyle(FT_Face face, int em64) const {
        FT_Outline& outline = face->glyph->outline;
        if (bold && !(face->style_flags & FT_STYLE_FLAG_BOLD)) FT_Outline_EmboldenXY(&outline, em64 / 32, 0);
        const FT_Matrix slant = {0x10000, 0x0366A, 0, 0x10000};
        if (italic && !(face->style_flags & FT_STYLE_FLAG_ITALIC)) FT_Outline_Transform(&outline, &slant);
    }

    bool RenderSmooth(FT_Face face, const GlyphSize& size, GlyphBitmap& bitmap) const {
        FT_GlyphSlot slot = face->glyph;
        const int step = 64 / size.stepsPerPixel;  // in 1/64 pixel, like outlines
        const auto toSteps = [&size](FT_Fixed advance) {
            return int(std::lround(advance / 65536.0 * size.stepsPerPixel));
        };
        const int advance = toSteps(slot->linearHoriAdvance);
        const int baseline = bitmap.upright ? VerticalBaseline(slot->metrics) / step * step : size.baseline * step;
        SynthesizeStyle(face, size.em * step);
        FT_BBox box;
        FT_Outline_Get_CBox(&slot->outline, &box);
        const int left = int(std::floor(double(box.xMin) / step));
        FT_Outline_Translate(&slot->outline, -left * step, -(baseline % 64));
        if (FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL)) return false;
        const FT_Bitmap& source = slot->bitmap;
        bitmap.left = left + slot->bitmap_left * size.stepsPerPixel - (bitmap.upright ? advance / 2 : 0);
        bitmap.top = baseline / 64 - slot->bitmap_top;
        bitmap.advance = bitmap.upright ? toSteps(slot->linearVertAdvance) : advance;
        bitmap.width = int(source.width);
        bitmap.height = int(source.rows);
        bitmap.coverage.resize(source.width * source.rows);
        for (unsigned y = 0; y < source.rows; ++y)
            std::copy_n(source.buffer + ptrdiff_t(y) * source.pitch, source.width, &bitmap.coverage[y * source.width]);
        return true;
    }

    bool RenderAliased(FT_Face face, const GlyphSize& size, GlyphBitmap& bitmap) const {
        FT_GlyphSlot slot = face->glyph;
        const auto toPixels = [](FT_Pos length) { return int(length + 32) / 64; };
        const int baseline = bitmap.upright ? toPixels(VerticalBaseline(slot->metrics)) : size.baseline;
        if (slot->format == FT_GLYPH_FORMAT_OUTLINE) {
            SynthesizeStyle(face, size.em * 64);
            if (FT_Render_Glyph(slot, FT_RENDER_MODE_MONO)) return false;
        }
        const FT_Bitmap& source = slot->bitmap;
        const int advance = toPixels(slot->advance.x);
        bitmap.left = slot->bitmap_left - (bitmap.upright ? advance / 2 : 0);
        bitmap.top = baseline - slot->bitmap_top;
        bitmap.advance = bitmap.upright ? toPixels(slot->metrics.vertAdvance) : advance;
        bitmap.width = int(source.width);
        bitmap.height = int(source.rows);
        bitmap.coverage.resize(source.width * source.rows);
        for (unsigned y = 0; y < source.rows; ++y)
            for (unsigned x = 0; x < source.width; ++x)
                bitmap.coverage[y * source.width + x] =
                    source.buffer[ptrdiff_t(y) * source.pitch + x / 8] & 0x80 >> x % 8 ? 255 : 0;
        return true;
    }

    std::shared_ptr<LoadedFace> primary;
    std::string language;
    bool bold, italic;
    FontSet fallbacks;
    std::map<int, std::shared_ptr<LoadedFace>> openFallbacks;  // fallback faces, by index in `fallbacks`
};

constexpr const char* DefaultFace = "ＭＳ ゴシック";

// Strips the "@" prefix that marks a face for vertical text.
std::string StripVerticalPrefix(std::string_view name) { return std::string(name.substr(name.starts_with('@'))); }

}  // namespace

bool IsFaceInstalled(std::string_view requestedName, std::string_view language) {
    const std::string name = StripVerticalPrefix(requestedName);
    if (GetInstalledFonts().Has(name, language)) return true;
    const Substitute* substitute = FindSubstitute(name);
    return substitute && std::ranges::any_of(SplitNames(substitute->faces), [language](const std::string& face) {
               return GetInstalledFonts().Has(face, language);
           });
}

std::vector<std::string> ListFaces(std::string_view name, std::span<const std::string_view> languages) {
    return GetInstalledFonts().List(StripVerticalPrefix(name), languages);
}

std::shared_ptr<FontFace> OpenFontFace(std::string_view requestedName, int weight, bool italic,
                                       std::string_view requestedLanguage) {
    const bool bold = weight >= 700;
    const bool hasName = !requestedName.empty();
    const std::string name = hasName ? StripVerticalPrefix(requestedName) : DefaultFace;
    const Substitute* substitute = FindSubstitute(name);
    const std::string language(!requestedLanguage.empty() ? requestedLanguage
                               : substitute               ? substitute->language
                                                          : "ja");
    auto open = [&](const FcPattern* font, bool isSubstitute) -> std::shared_ptr<FontFace> {
        auto loadedFace = font ? GetInstalledFonts().Open(font) : nullptr;
        if (!loadedFace) return nullptr;
        return std::make_shared<SystemFace>(std::move(loadedFace), isSubstitute && hasName, language, bold, italic);
    };
    if (auto face = open(GetInstalledFonts().Find(name, bold, italic), false)) return face;
    if (substitute)
        for (const std::string& one : SplitNames(substitute->faces))
            if (auto face = open(GetInstalledFonts().Find(one, bold, italic), true)) return face;
    const FontSet fonts = GetInstalledFonts().SortForLanguage(language);
    for (int i = 0; fonts && i < fonts->nfont; ++i)
        if (auto face = open(fonts->fonts[i], true)) return face;
    return nullptr;
}

}  // namespace platform
