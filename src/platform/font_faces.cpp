#include "platform/font_faces.h"

#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include <hb-ft.h>

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <ranges>
#include <set>
#include <utility>

#include "platform/files.h"
#include "platform/report.h"
#include "platform/vertical_text.h"
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_TRUETYPE_TABLES_H

namespace platform {
namespace {

// Faces that games request, and their substitutes. The first installed substitute is used. Names in both lists are
// separated by "|". The language determines the fallback faces for missing characters.
struct StandIn {
    std::string_view names, faces;
    const char* language;
};
constexpr StandIn StandIns[] = {
    {"MS Gothic|ＭＳ ゴシック|MS ゴシック", "IPAGothic|Noto Sans Mono CJK JP", "ja"},
    {"MS PGothic|ＭＳ Ｐゴシック|MS Pゴシック|MS UI Gothic", "IPAPGothic|Noto Sans CJK JP|IPAGothic", "ja"},
    {"Meiryo|メイリオ|Meiryo UI|Yu Gothic|游ゴシック|Yu Gothic UI", "Noto Sans CJK JP|IPAPGothic|IPAGothic", "ja"},
    {"MS Mincho|ＭＳ 明朝|MS 明朝", "IPAMincho|Noto Serif CJK JP|IPAGothic|Noto Sans CJK JP", "ja"},
    {"MS PMincho|ＭＳ Ｐ明朝|MS P明朝|Yu Mincho|游明朝", "IPAPMincho|Noto Serif CJK JP|IPAPGothic|Noto Sans CJK JP",
     "ja"},
    {"Malgun Gothic|맑은 고딕|Gulim|굴림|Dotum|돋움", "Noto Sans CJK KR", "ko"},
    {"Batang|바탕|Gungsuh|궁서", "Noto Serif CJK KR|Noto Sans CJK KR", "ko"},
    {"Microsoft JhengHei|微軟正黑體", "Noto Sans CJK TC", "zh-tw"},
    {"PMingLiU|新細明體|MingLiU|細明體", "Noto Serif CJK TC|Noto Sans CJK TC", "zh-tw"},
    {"Microsoft YaHei|微软雅黑|SimHei|黑体", "Noto Sans CJK SC", "zh-cn"},
    {"SimSun|宋体|NSimSun|新宋体|SimSun-ExtB|中易宋体|KaiTi|楷体", "Noto Serif CJK SC|Noto Sans CJK SC", "zh-cn"},
    {"Arial|Segoe UI|Tahoma|Verdana|Microsoft Sans Serif|MS Sans Serif|System",
     "Liberation Sans|Nimbus Sans|DejaVu Sans", "ja"},
    {"Times New Roman|MS Serif|Georgia", "Liberation Serif|Nimbus Roman|DejaVu Serif", "ja"},
    {"Courier New|Consolas", "Liberation Mono|DejaVu Sans Mono", "ja"},
};

bool SameName(const char* a, const char* b) {
    return FcStrCmpIgnoreCase(reinterpret_cast<const FcChar8*>(a), reinterpret_cast<const FcChar8*>(b)) == 0;
}

auto Names(std::string_view list) {
    return list | std::views::split('|') |
           std::views::transform([](auto name) { return std::string(name.begin(), name.end()); });
}

const StandIn* FindStandIn(const std::string& name) {
    auto row = std::ranges::find_if(StandIns, [&](const StandIn& standIn) {
        return std::ranges::any_of(Names(standIn.names),
                                   [&](const std::string& one) { return SameName(one.c_str(), name.c_str()); });
    });
    return row == std::end(StandIns) ? nullptr : row;
}

struct AddedFont {
    std::string path;  // the path that fontconfig and FreeType open
    std::string name;  // for error reports
};

struct Release {
    void operator()(FcConfig* config) const { FcConfigDestroy(config); }
    void operator()(FcPattern* pattern) const { FcPatternDestroy(pattern); }
    void operator()(FcFontSet* fonts) const { FcFontSetDestroy(fonts); }
    void operator()(hb_font_t* font) const { hb_font_destroy(font); }
    void operator()(hb_buffer_t* buffer) const { hb_buffer_destroy(buffer); }
};
using Fonts = std::unique_ptr<FcFontSet, Release>;

std::string Text(const FcPattern* font, const char* property, int index = 0) {
    FcChar8* text = nullptr;
    return FcPatternGetString(font, property, index, &text) == FcResultMatch ? reinterpret_cast<char*>(text) : "";
}

// One face in a font file, shared by fonts of all sizes.
struct Outlines {
    std::shared_ptr<FT_LibraryRec_> library;
    FT_Face face = nullptr;
    int size = 0;                                // em size, in 1/64 pixel
    std::unique_ptr<hb_font_t, Release> shapes;  // created on demand for vertical text
    ~Outlines() { FT_Done_Face(face); }
};

// Returns the glyph that the face uses for a character in vertical text, or 0 if it lacks the character.
FT_UInt FindVerticalGlyph(Outlines& outlines, char32_t code, char32_t selector) {
    if (!outlines.shapes) {
        hb_face_t* face = hb_ft_face_create_referenced(outlines.face);
        outlines.shapes.reset(hb_font_create(face));
        hb_face_destroy(face);
    }
    const std::unique_ptr<hb_buffer_t, Release> text(hb_buffer_create());
    const uint32_t codes[] = {code, selector};
    hb_buffer_add_utf32(text.get(), codes, selector ? 2 : 1, 0, -1);
    hb_buffer_set_direction(text.get(), HB_DIRECTION_TTB);
    hb_buffer_guess_segment_properties(text.get());
    hb_shape(outlines.shapes.get(), text.get(), nullptr, 0);
    unsigned count = 0;
    const hb_glyph_info_t* glyphs = hb_buffer_get_glyph_infos(text.get(), &count);
    return count ? glyphs[0].codepoint : 0;
}

// The installed fonts: fontconfig's lists and the faces that are currently open.
class Installed {
public:
    Installed() : config(FcInitLoadConfigAndFonts()) {
        FT_Library made = nullptr;
        FT_Init_FreeType(&made);
        library.reset(made, FT_Done_FreeType);
    }

    void Add(const AddedFont& font) {
        if (!FcConfigAppFontAddFile(config.get(), reinterpret_cast<const FcChar8*>(font.path.c_str())))
            ReportLine(font.name + ": The file is not a font, or is corrupt");
    }

    // Returns the font with this name that is closest in weight, slant and width, or null if there is none.
    FcPattern* Find(const std::string& name, bool bold, bool italic) const {
        for (FcSetName set : {FcSetApplication, FcSetSystem}) {
            FcPattern* best = nullptr;
            int bestDistance = 0;
            const FcFontSet* fonts = FcConfigGetFonts(config.get(), set);
            for (int i = 0; fonts && i < fonts->nfont; ++i) {
                FcPattern* font = fonts->fonts[i];
                if (!HasName(font, name.c_str())) continue;
                const int distance = Distance(font, bold, italic);
                if (!best || distance < bestDistance) best = font, bestDistance = distance;
            }
            if (best) return best;
        }
        return nullptr;
    }

    bool Has(const std::string& name, std::string_view language) const {
        const FcPattern* font = Find(name, false, false);
        return font && HasLanguage(font, language);
    }

    std::vector<std::string> List(const std::string& face, std::span<const std::string_view> languages) const {
        std::set<std::string> names;
        for (FcSetName set : {FcSetApplication, FcSetSystem}) {
            const FcFontSet* fonts = FcConfigGetFonts(config.get(), set);
            for (int i = 0; fonts && i < fonts->nfont; ++i) {
                const FcPattern* font = fonts->fonts[i];
                FcBool isScalable = FcFalse;
                FcPatternGetBool(font, FC_SCALABLE, 0, &isScalable);
                if (!isScalable || IsVariable(font) || (!face.empty() && !HasName(font, face.c_str())) ||
                    !std::ranges::all_of(languages, [font](auto language) { return HasLanguage(font, language); }))
                    continue;
                const std::string name = Text(font, FC_FULLNAME);
                names.insert(name.empty() ? Text(font, FC_FAMILY) : name);
            }
        }
        return {names.begin(), names.end()};
    }

    // Returns the installed fonts, best match for the language first, omitting those that add no new characters.
    Fonts Sorted(const std::string& language) const {
        std::unique_ptr<FcPattern, Release> wanted(FcPatternCreate());
        FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>("sans-serif"));
        FcPatternAddString(wanted.get(), FC_LANG, reinterpret_cast<const FcChar8*>(language.c_str()));
        FcPatternAddBool(wanted.get(), FC_OUTLINE, FcTrue);
        FcConfigSubstitute(config.get(), wanted.get(), FcMatchPattern);
        FcDefaultSubstitute(wanted.get());
        FcResult result;
        return Fonts(FcFontSort(config.get(), wanted.get(), FcTrue, nullptr, &result));
    }

    std::shared_ptr<Outlines> Open(const FcPattern* font) {
        const std::string path = Text(font, FC_FILE);
        int index = 0;
        FcPatternGetInteger(font, FC_INDEX, 0, &index);
        std::weak_ptr<Outlines>& known = open[{path, index}];
        if (auto outlines = known.lock()) return outlines;
        FT_Face face = nullptr;
        if (FT_New_Face(library.get(), path.c_str(), index, &face)) return nullptr;
        if (!FT_IS_SCALABLE(face)) {
            FT_Done_Face(face);
            return nullptr;
        }
        auto outlines = std::make_shared<Outlines>(library, face);
        known = outlines;
        return outlines;
    }

private:
    static bool IsVariable(const FcPattern* font) {  // a variable font's named instances are listed separately
        FcBool variable = FcFalse;
        return FcPatternGetBool(font, FC_VARIABLE, 0, &variable) == FcResultMatch && variable;
    }

    static bool HasLanguage(const FcPattern* font, std::string_view language) {
        FcLangSet* languages = nullptr;
        return language.empty() ||
               (FcPatternGetLangSet(font, FC_LANG, 0, &languages) == FcResultMatch &&
                FcLangSetHasLang(languages, reinterpret_cast<const FcChar8*>(std::string(language).c_str())) ==
                    FcLangEqual);
    }

    static bool HasName(const FcPattern* font, const char* name) {
        if (IsVariable(font)) return false;
        for (const char* property : {FC_FAMILY, FC_FULLNAME}) {
            FcChar8* one = nullptr;
            for (int i = 0; FcPatternGetString(font, property, i, &one) == FcResultMatch; ++i)
                if (SameName(reinterpret_cast<char*>(one), name)) return true;
        }
        return false;
    }

    static int Distance(const FcPattern* font, bool bold, bool italic) {
        double weight = FC_WEIGHT_REGULAR;
        int slant = FC_SLANT_ROMAN;
        double width = FC_WIDTH_NORMAL;
        FcPatternGetDouble(font, FC_WEIGHT, 0, &weight);
        FcPatternGetInteger(font, FC_SLANT, 0, &slant);
        FcPatternGetDouble(font, FC_WIDTH, 0, &width);
        return std::abs(int(weight) - (bold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR)) +
               ((slant != FC_SLANT_ROMAN) != italic ? 1000 : 0) + 10 * std::abs(int(width) - FC_WIDTH_NORMAL);
    }

    std::unique_ptr<FcConfig, Release> config;
    std::shared_ptr<FT_LibraryRec_> library;
    std::map<std::pair<std::string, int>, std::weak_ptr<Outlines>> open;
};

std::vector<AddedFont> addedFonts;  // queued until the font lists are read
std::unique_ptr<Installed> installed;

Installed& System() {
    if (!installed) {
        installed = std::make_unique<Installed>();
        for (const AddedFont& font : std::exchange(addedFonts, {})) installed->Add(font);
    }
    return *installed;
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
    SystemFace(std::shared_ptr<Outlines> outlines, bool isStandIn, std::string_view language, bool bold, bool italic)
        : FontFace(outlines->face->family_name ? outlines->face->family_name : "", isStandIn,
                   ReadMetrics(outlines->face)),
          own(std::move(outlines)),
          language(language),
          bold(bold),
          italic(italic) {}

    bool Render(char32_t code, char32_t selector, const GlyphSize& size, GlyphPicture& picture) override {
        if (code < ' ' || code == 0x7F) return false;
        Outlines& outlines = Holder(code);
        FT_Face face = outlines.face;
        FT_UInt glyph = selector ? FT_Face_GetCharVariantIndex(face, code, selector) : 0;
        if (!glyph) glyph = FT_Get_Char_Index(face, code);  // if no face has the character, this is the .notdef glyph
        if (size.vertical) picture.upright = StandUpright(outlines, code, selector, glyph);
        const int pixels64 = size.em * 64 / size.stepsPerPixel;
        if (outlines.size != pixels64 && FT_Set_Char_Size(face, 0, pixels64, 72, 72)) return false;
        outlines.size = pixels64;
        if (FT_Load_Glyph(face, glyph, size.smooth ? FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP : FT_LOAD_TARGET_MONO) ||
            IsTooLarge(face->glyph->metrics, pixels64))
            return false;
        return size.smooth ? RenderSmooth(face, size, picture) : RenderHard(face, size, picture);
    }

    int Kerning(char32_t first, char32_t second) override {
        if (!FT_HAS_KERNING(own->face)) return 0;
        FT_Vector distance{};
        FT_Get_Kerning(own->face, FT_Get_Char_Index(own->face, first), FT_Get_Char_Index(own->face, second),
                       FT_KERNING_UNSCALED, &distance);
        return int(distance.x);
    }

private:
    // Returns true if the character is upright in vertical text, and if so replaces `glyph` with its vertical form.
    static bool StandUpright(Outlines& outlines, char32_t code, char32_t selector, FT_UInt& glyph) {
        const VerticalOrientation stands = GetVerticalOrientation(code);
        if (stands == VerticalOrientation::Rotated) return false;
        const FT_UInt form = FindVerticalGlyph(outlines, code, selector);
        if (!form || form == glyph) return stands == VerticalOrientation::Upright;
        glyph = form;
        return true;
    }

    // A game's font is untrusted. These limits exceed the widest glyph of any writing system.
    static bool IsTooLarge(const FT_Glyph_Metrics& metrics, int64_t em64) {
        return std::max(metrics.width, metrics.height) / 64 > INT16_MAX / 2 ||
               metrics.width * metrics.height > 64 * em64 * em64;
    }

    // Returns the distance from the pen down to the baseline of an upright glyph in vertical text, in 1/64 pixel.
    static int VerticalBaseLine(const FT_Glyph_Metrics& metrics) {
        return int(metrics.vertBearingY + metrics.horiBearingY);
    }

    // Returns this face if it has the character, otherwise the first fallback that does, or this face if none does.
    Outlines& Holder(char32_t code) {
        if (FT_Get_Char_Index(own->face, code)) return *own;
        if (!others) others = System().Sorted(language);
        for (int i = 0; others && i < others->nfont; ++i) {
            FcCharSet* characters = nullptr;
            if (FcPatternGetCharSet(others->fonts[i], FC_CHARSET, 0, &characters) != FcResultMatch ||
                !FcCharSetHasChar(characters, code))
                continue;
            auto outlines = System().Open(others->fonts[i]);
            if (!outlines || !FT_Get_Char_Index(outlines->face, code)) continue;
            keptOpen[i] = outlines;
            return *keptOpen[i];
        }
        return *own;
    }

    // Synthesises bold and italic if the face lacks that style.
    void Style(FT_Face face, int em64) const {
        FT_Outline& outline = face->glyph->outline;
        if (bold && !(face->style_flags & FT_STYLE_FLAG_BOLD)) FT_Outline_EmboldenXY(&outline, em64 / 32, 0);
        const FT_Matrix slant = {0x10000, 0x0366A, 0, 0x10000};
        if (italic && !(face->style_flags & FT_STYLE_FLAG_ITALIC)) FT_Outline_Transform(&outline, &slant);
    }

    bool RenderSmooth(FT_Face face, const GlyphSize& size, GlyphPicture& picture) const {
        FT_GlyphSlot slot = face->glyph;
        const int step = 64 / size.stepsPerPixel;  // in 1/64 pixel, like outlines
        const auto steps = [&size](FT_Fixed advance) {
            return int(std::lround(advance / 65536.0 * size.stepsPerPixel));
        };
        const int advance = steps(slot->linearHoriAdvance);
        const int baseLine = picture.upright ? VerticalBaseLine(slot->metrics) / step * step : size.baseLine * step;
        Style(face, size.em * step);
        FT_BBox box;
        FT_Outline_Get_CBox(&slot->outline, &box);
        const int left = int(std::floor(double(box.xMin) / step));
        FT_Outline_Translate(&slot->outline, -left * step, -(baseLine % 64));
        if (FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL)) return false;
        const FT_Bitmap& bitmap = slot->bitmap;
        picture.left = left + slot->bitmap_left * size.stepsPerPixel - (picture.upright ? advance / 2 : 0);
        picture.top = baseLine / 64 - slot->bitmap_top;
        picture.advance = picture.upright ? steps(slot->linearVertAdvance) : advance;
        picture.width = int(bitmap.width);
        picture.height = int(bitmap.rows);
        picture.coverage.resize(bitmap.width * bitmap.rows);
        for (unsigned y = 0; y < bitmap.rows; ++y)
            std::copy_n(bitmap.buffer + ptrdiff_t(y) * bitmap.pitch, bitmap.width, &picture.coverage[y * bitmap.width]);
        return true;
    }

    bool RenderHard(FT_Face face, const GlyphSize& size, GlyphPicture& picture) const {
        FT_GlyphSlot slot = face->glyph;
        const auto pixels = [](FT_Pos length) { return int(length + 32) / 64; };
        const int baseLine = picture.upright ? pixels(VerticalBaseLine(slot->metrics)) : size.baseLine;
        if (slot->format == FT_GLYPH_FORMAT_OUTLINE) {
            Style(face, size.em * 64);
            if (FT_Render_Glyph(slot, FT_RENDER_MODE_MONO)) return false;
        }
        const FT_Bitmap& bitmap = slot->bitmap;
        const int advance = pixels(slot->advance.x);
        picture.left = slot->bitmap_left - (picture.upright ? advance / 2 : 0);
        picture.top = baseLine - slot->bitmap_top;
        picture.advance = picture.upright ? pixels(slot->metrics.vertAdvance) : advance;
        picture.width = int(bitmap.width);
        picture.height = int(bitmap.rows);
        picture.coverage.resize(bitmap.width * bitmap.rows);
        for (unsigned y = 0; y < bitmap.rows; ++y)
            for (unsigned x = 0; x < bitmap.width; ++x)
                picture.coverage[y * bitmap.width + x] =
                    bitmap.buffer[ptrdiff_t(y) * bitmap.pitch + x / 8] & 0x80 >> x % 8 ? 255 : 0;
        return true;
    }

    std::shared_ptr<Outlines> own;
    std::string language;
    bool bold, italic;
    Fonts others;
    std::map<int, std::shared_ptr<Outlines>> keptOpen;  // fallback faces, by index in `others`
};

constexpr const char* DefaultFace = "ＭＳ ゴシック";

// Strips the "@" prefix that marks a face for vertical text.
std::string PlainName(std::string_view name) { return std::string(name.substr(name.starts_with('@'))); }

}  // namespace

void AddFont(std::span<const std::byte> file, std::string_view name) {
    // Create an anonymous file for fontconfig and FreeType to open. It stays open until the program exits.
    const int memory = memfd_create("font", MFD_CLOEXEC);
    if (memory < 0) return;
    while (!file.empty()) {
        const ssize_t written = write(memory, file.data(), file.size());
        if (written <= 0) {
            close(memory);
            return;
        }
        file = file.subspan(size_t(written));
    }
    AddedFont font = {"/proc/self/fd/" + std::to_string(memory), std::string(name)};
    if (installed)
        installed->Add(font);
    else
        addedFonts.push_back(std::move(font));
}

bool IsFaceInstalled(std::string_view asked, std::string_view language) {
    const std::string name = PlainName(asked);
    if (System().Has(name, language)) return true;
    const StandIn* standIn = FindStandIn(name);
    return standIn && std::ranges::any_of(Names(standIn->faces),
                                          [language](const std::string& face) { return System().Has(face, language); });
}

std::vector<std::string> ListFaces(std::string_view name, std::span<const std::string_view> languages) {
    return System().List(PlainName(name), languages);
}

std::shared_ptr<FontFace> OpenFontFace(std::string_view asked, int weight, bool italic, std::string_view wanted) {
    const bool bold = weight >= 700;
    const bool named = !asked.empty();
    const std::string name = named ? PlainName(asked) : DefaultFace;
    const StandIn* standIn = FindStandIn(name);
    const std::string language(!wanted.empty() ? wanted : standIn ? standIn->language : "ja");
    auto open = [&](const FcPattern* font, bool replaced) -> std::shared_ptr<FontFace> {
        auto outlines = font ? System().Open(font) : nullptr;
        if (!outlines) return nullptr;
        return std::make_shared<SystemFace>(std::move(outlines), replaced && named, language, bold, italic);
    };
    if (auto face = open(System().Find(name, bold, italic), false)) return face;
    if (standIn)
        for (const std::string& one : Names(standIn->faces))
            if (auto face = open(System().Find(one, bold, italic), true)) return face;
    const Fonts fonts = System().Sorted(language);
    for (int i = 0; fonts && i < fonts->nfont; ++i)
        if (auto face = open(fonts->fonts[i], true)) return face;
    return nullptr;
}

}  // namespace platform
