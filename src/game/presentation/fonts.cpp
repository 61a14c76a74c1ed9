#include "game/presentation/fonts.h"

#include <algorithm>
#include <span>

#include "game/data/error_report.h"
#include "game/state/game.h"
#include "library/core/text.h"
#include "library/files/streams.h"
#include "library/font/font.h"

namespace varn {
namespace {

// Typefaces for each character set, in order of preference. The last is used if none is installed.
constexpr std::string_view Japanese[] = {"Meiryo", "MS UI Gothic"};
constexpr std::string_view Korean[] = {"Malgun Gothic", "Batang", "Gulim", "Malgun Gothic"};
constexpr std::string_view TraditionalChinese[] = {"Microsoft JhengHei", "微軟正黑體", "PMingLiu", "新細明體",
                                                   "Microsoft JhengHei"};
constexpr std::string_view SimplifiedChinese[] = {
    "Microsoft YaHei", "黑体", "SimHei",      "KaiTi",    "楷体",
    "SimSun",          "宋体", "SimSun-ExtB", "中易宋体", "Microsoft YaHei"};
constexpr std::string_view English[] = {"Arial", "Segoe UI", "Times New Roman", "MS Serif", "System", "Arial"};
constexpr std::string_view Western[] = {"Segoe UI", "Times New Roman", "MS Serif", "Arial"};
constexpr std::span<const std::string_view> FacesOfCharacterSet[] = {
    Japanese, Japanese, Korean, TraditionalChinese, SimplifiedChinese, English, Western, Western};

std::string_view ChooseFace(int characterSet) {
    const size_t row = size_t(std::max(0, characterSet % 100));
    if (row >= std::size(FacesOfCharacterSet)) return {};
    const auto faces = FacesOfCharacterSet[row];
    const auto installed = std::ranges::find_if(faces, [](auto face) { return library::IsFontInstalled(face); });
    return installed == faces.end() ? faces.back() : *installed;
}

// Korean and Chinese games use their regional glyph forms as the fallback for characters that a typeface lacks.
library::FontCharSet CharSetOf(const Game& game) {
    const auto charSet = library::FontCharSet(game.data.basic.settings[BasicInfo::CharacterSet] % 100);
    const bool isRegional = charSet >= library::FontCharSet::Hangul && charSet <= library::FontCharSet::Gb2312;
    return isRegional ? charSet : library::FontCharSet::Default;
}

std::string ConfiguredFace(const Game& game, int slot) {
    const std::string& face = game.data.basic.strings[size_t(BasicInfo::FontFaces + slot)];
    return face.empty() ? game.fonts->defaultFace : face;
}

constexpr library::Smoothing Smooth = library::Smoothing::Finer;

}  // namespace

void SetupFontFaces(Game& game) {
    Fonts& fonts = *game.fonts;
    const auto& settings = game.data.basic.settings;
    fonts.defaultFace = ChooseFace(settings[BasicInfo::CharacterSet]);
    library::SetDefaultFont(
        {.face = fonts.defaultFace, .size = 10, .thickness = 5, .smoothing = Smooth, .charSet = CharSetOf(game)});
    for (int slot = 0; slot < Fonts::Slots; ++slot) fonts.faces[size_t(slot)] = ConfiguredFace(game, slot);
    fonts.smooth = settings[BasicInfo::TextSmoothing] == 0;
    fonts.pixelFont = settings[BasicInfo::TextSmoothing] == 2;
    ClearFontCache(game);
}

void ClearFontCache(Game& game) {
    game.fonts->cache.clear();
    ++game.fonts->changes;
}

int GetFont(Game& game, const FontStyle& style) {
    Fonts& fonts = *game.fonts;
    if (const auto cached = fonts.cache.find(style); cached != fonts.cache.end()) return cached->second;
    const library::FontSettings settings = {.face = fonts.faces[size_t(style.face)],
                                            .size = style.size,
                                            .thickness = style.thickness,
                                            .smoothing = style.smooth ? Smooth : library::Smoothing::None,
                                            .outline = style.outline,
                                            .charSet = CharSetOf(game)};
    // Leaves some of the library's fonts free for notices and the debug window. Evicted fonts are recreated on demand.
    constexpr size_t maxFonts = 32;
    if (fonts.cache.size() >= maxFonts) fonts.cache.clear();
    const int handle = library::MakeFont(settings).ValueOr(-1);
    if (handle < 0) ShowErrorBox(settings.face, "This font was not generable.");
    return fonts.cache[style] = handle;
}

void SetFontSlotFace(Game& game, int slot, std::string_view face) {
    game.state.system.fontFaces[size_t(slot)] = face;
    const bool usable = !face.empty() && library::IsFontInstalled(face);
    if (slot < Fonts::Slots)
        game.fonts->faces[size_t(slot)] = usable ? std::string(face) : ConfiguredFace(game, slot);
    else
        library::SetDefaultFontName(usable ? face : game.fonts->defaultFace);
    ClearFontCache(game);
}

}  // namespace varn
