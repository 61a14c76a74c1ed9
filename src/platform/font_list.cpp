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

std::string Text(const FcPattern* font, const char* property, int index = 0) {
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

int Distance(const FcPattern* font, bool bold, bool italic) {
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
std::unique_ptr<Installed> installed;

}  // namespace

Installed::Installed() : config(FcInitLoadConfigAndFonts()) {
    FT_Library made = nullptr;
    FT_Init_FreeType(&made);
    library.reset(made, FT_Done_FreeType);
}

void Installed::Add(const AddedFont& font) {
    if (!FcConfigAppFontAddFile(config.get(), reinterpret_cast<const FcChar8*>(font.path.c_str())))
        ReportLine(font.name + ": The file is not a font, or is corrupt");
}

FcPattern* Installed::Find(const std::string& name, bool bold, bool italic) const {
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

bool Installed::Has(const std::string& name, std::string_view language) const {
    const FcPattern* font = Find(name, false, false);
    return font && HasLanguage(font, language);
}

std::vector<std::string> Installed::List(const std::string& face, std::span<const std::string_view> languages) const {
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

Fonts Installed::Sorted(const std::string& language) const {
    std::unique_ptr<FcPattern, Release> wanted(FcPatternCreate());
    FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>("sans-serif"));
    FcPatternAddString(wanted.get(), FC_LANG, reinterpret_cast<const FcChar8*>(language.c_str()));
    FcPatternAddBool(wanted.get(), FC_OUTLINE, FcTrue);
    FcConfigSubstitute(config.get(), wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());
    FcResult result;
    return Fonts(FcFontSort(config.get(), wanted.get(), FcTrue, nullptr, &result));
}

std::shared_ptr<Outlines> Installed::Open(const FcPattern* font) {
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

Installed& System() {
    if (!installed) {
        installed = std::make_unique<Installed>();
        for (const AddedFont& font : std::exchange(addedFonts, {})) installed->Add(font);
    }
    return *installed;
}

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

}  // namespace platform
