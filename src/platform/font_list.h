// The installed fonts, for font_faces.cpp: fontconfig's lists, and the faces that are currently open in FreeType.
#pragma once
#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include <hb.h>

#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include FT_FREETYPE_H

namespace platform {

// A game's own font; see AddFont in font_faces.h.
struct AddedFont {
    std::string path;  // the path that fontconfig and FreeType open
    std::string name;  // for error reports
};

struct FontDeleter {
    void operator()(FcConfig* config) const { FcConfigDestroy(config); }
    void operator()(FcPattern* pattern) const { FcPatternDestroy(pattern); }
    void operator()(FcFontSet* fonts) const { FcFontSetDestroy(fonts); }
    void operator()(hb_font_t* font) const { hb_font_destroy(font); }
    void operator()(hb_buffer_t* buffer) const { hb_buffer_destroy(buffer); }
};
using FontSet = std::unique_ptr<FcFontSet, FontDeleter>;

// One face in a font file, shared by fonts of all sizes.
struct LoadedFace {
    std::shared_ptr<FT_LibraryRec_> library;
    FT_Face face = nullptr;
    int size = 0;                                    // em size, in 1/64 pixel
    std::unique_ptr<hb_font_t, FontDeleter> shaper;  // created on demand for vertical text
    ~LoadedFace() { FT_Done_Face(face); }
};

class InstalledFonts {
public:
    InstalledFonts();
    void Add(const AddedFont& font);

    // Returns the font with this name that is closest in weight, slant and width, or null if there is none.
    FcPattern* Find(const std::string& name, bool bold, bool italic) const;
    bool Has(const std::string& name, std::string_view language) const;
    std::vector<std::string> List(const std::string& face, std::span<const std::string_view> languages) const;
    // Returns the installed fonts, best match for the language first, omitting those that add no new characters.
    FontSet SortForLanguage(const std::string& language) const;

    std::shared_ptr<LoadedFace> Open(const FcPattern* font);

private:
    std::unique_ptr<FcConfig, FontDeleter> config;
    std::shared_ptr<FT_LibraryRec_> library;
    std::map<std::pair<std::string, int>, std::weak_ptr<LoadedFace>> openFaces;
};

InstalledFonts& GetInstalledFonts();  // reads the font lists on the first call

}  // namespace platform
