#include "platform/font_list.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <set>

#include "platform/font_faces.h"
#include "platform/font_substitutes.h"
#include "platform/report.h"

namespace platform {
namespace {

std::string GetString(const FcPattern* font, const char* property, int index = 0) {
    FcChar8* text = nullptr;
    return FcPatternGetString(font, property, index, &text) == FcResultMatch ? reinterpret_cast<char*>(text) : "";
}

bool IsVariable(const FcPattern* font) {  // a variable font's named instances are listed separately
    FcBool variable = FcFalse;
    return FcPatternGetBool(font, FC_VARIABLE, 0, &variable) == FcResultMatch && variable;
}

bool HasLanguage(const FcPattern* font, std::string_view language) {
    FcLangSet* languages = nullptr;
    return language.empty() ||
           (FcPatternGetLangSet(font, FC_LANG, 0, &languages) == FcResultMatch &&
            FcLangSetHasLang(languages, reinterpret_cast<const FcChar8*>(std::string(language).c_str())) ==
                FcLangEqual);
}

bool HasName(const FcPattern* font, const char* name) {
    if (IsVariable(font)) return false;
    for (const char* property : {FC_FAMILY, FC_FULLNAME}) {
        FcChar8* one = nullptr;
        for (int i = 0; FcPatternGetString(font, property, i, &one) == FcResultMatch; ++i)
            if (SameName(reinterpret_cast<char*>(one), name)) return true;
    }
    return false;
}

int StyleDistance(const FcPattern* font, bool bold, bool italic) {
    double weight = FC_WEIGHT_REGULAR;
    int slant = FC_SLANT_ROMAN;
    double width = FC_WIDTH_NORMAL;
    FcPatternGetDouble(font, FC_WEIGHT, 0, &weight);
    FcPatternGetInteger(font, FC_SLANT, 0, &slant);
    FcPatternGetDouble(font, FC_WIDTH, 0, &width);
    return std::abs(int(weight) - (bold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR)) +
           ((slant != FC_SLANT_ROMAN) != italic ? 1000 : 0) + 10 * std::abs(int(width) - FC_WIDTH_NORMAL);
}

std::vector<AddedFont> addedFonts;  // queued until the font lists are read
std::unique_ptr<InstalledFonts> installedFonts;

}  // namespace

InstalledFonts::InstalledFonts() : config(FcInitLoadConfigAndFonts()) {
    FT_Library freeType = nullptr;
    FT_Init_FreeType(&freeType);
    library.reset(freeType, FT_Done_FreeType);
}

void InstalledFonts::Add(const AddedFont& font) {
    if (!FcConfigAppFontAddFile(config.get(), reinterpret_cast<const FcChar8*>(font.path.c_str())))
        ReportLine(font.name + ": The file is not a font, or is corrupt");
}

FcPattern* InstalledFonts::Find(const std::string& name, bool bold, bool italic) const {
    for (FcSetName set : {FcSetApplication, FcSetSystem}) {
        FcPattern* best = nullptr;
        int bestDistance = 0;
        const FcFontSet* fonts = FcConfigGetFonts(config.get(), set);
        for (int i = 0; fonts && i < fonts->nfont; ++i) {
            FcPattern* font = fonts->fonts[i];
            if (!HasName(font, name.c_str())) continue;
            const int distance = StyleDistance(font, bold, italic);
            if (!best || distance < bestDistance) best = font, bestDistance = distance;
        }
        if (best) return best;
    }
    return nullptr;
}

bool InstalledFonts::Has(const std::string& name, std::string_view language) const {
    const FcPattern* font = Find(name, false, false);
    return font && HasLanguage(font, language);
}

std::vector<std::string> InstalledFonts::List(const std::string& face,
                                              std::span<const std::string_view> languages) const {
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
            const std::string name = GetString(font, FC_FULLNAME);
            names.insert(name.empty() ? GetString(font, FC_FAMILY) : name);
        }
    }
    return {names.begin(), names.end()};
}

FontSet InstalledFonts::SortForLanguage(const std::string& language) const {
    std::unique_ptr<FcPattern, FontDeleter> pattern(FcPatternCreate());
    FcPatternAddString(pattern.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>("sans-serif"));
    FcPatternAddString(pattern.get(), FC_LANG, reinterpret_cast<const FcChar8*>(language.c_str()));
    FcPatternAddBool(pattern.get(), FC_OUTLINE, FcTrue);
    FcConfigSubstitute(config.get(), pattern.get(), FcMatchPattern);
    FcDefaultSubstitute(pattern.get());
    FcResult result;
    return FontSet(FcFontSort(config.get(), pattern.get(), FcTrue, nullptr, &result));
}

std::shared_ptr<LoadedFace> InstalledFonts::Open(const FcPattern* font) {
    const std::string path = GetString(font, FC_FILE);
    int index = 0;
    FcPatternGetInteger(font, FC_INDEX, 0, &index);
    std::weak_ptr<LoadedFace>& cached = openFaces[{path, index}];
    if (auto loadedFace = cached.lock()) return loadedFace;
    FT_Face face = nullptr;
    if (FT_New_Face(library.get(), path.c_str(), index, &face)) return nullptr;
    if (!FT_IS_SCALABLE(face)) {
        FT_Done_Face(face);
        return nullptr;
    }
    auto loadedFace = std::make_shared<LoadedFace>(library, face);
    cached = loadedFace;
    return loadedFace;
}

InstalledFonts& GetInstalledFonts() {
    if (!installedFonts) {
        installedFonts = std::make_unique<InstalledFonts>();
        for (const AddedFont& font : std::exchange(addedFonts, {})) installedFonts->Add(font);
    }
    return *installedFonts;
}

void AddFont(std::span<const std::byte> file, std::string_view name) {
    // Create an anonymous file for fontconfig and FreeType to open. It stays open until the program exits.
    const int descriptor = memfd_create("font", MFD_CLOEXEC);
    if (descriptor < 0) return;
    while (!file.empty()) {
        const ssize_t written = write(descriptor, file.data(), file.size());
        if (written <= 0) {
            close(descriptor);
            return;
        }
        file = file.subspan(size_t(written));
    }
    AddedFont font = {"/proc/self/fd/" + std::to_string(descriptor), std::string(name)};
    if (installedFonts)
        installedFonts->Add(font);
    else
        addedFonts.push_back(std::move(font));
}

}  // namespace platform
