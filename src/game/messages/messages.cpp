#include "messages/messages.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace varn {

static_assert(
    [] {
        std::array<std::string_view, std::size(Catalogue)> keys;
        std::ranges::transform(Catalogue, keys.begin(), &CatalogueRow::japanese);
        std::ranges::sort(keys);
        return std::ranges::adjacent_find(keys) == keys.end();
    }(),
    "one row for each text");

static std::atomic<Language> displayLanguage = Language::English;
void ChooseLanguage(Language language) { displayLanguage = language; }
Language DisplayLanguage() { return displayLanguage; }

std::string_view InDisplayLanguage(Text text) {
    if (!text) return {};
    const CatalogueRow& row = Catalogue[text.row];
    return DisplayLanguage() == Language::Japanese ? row.japanese : row.english;
}

int GetGameCodePage() {
    // By character set: Japanese twice, Korean, traditional and simplified Chinese, English, Western, the system's own.
    static constexpr int pages[] = {932, 932, 949, 950, 936, 1252, 1252, 0, 0, 0};
    const unsigned index = CharSetIndex;
    return index < std::size(pages) ? pages[index] : pages[1];
}

}  // namespace varn
