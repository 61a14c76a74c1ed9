#include "game/messages/messages.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace varn {

static_assert(
    [] {
        std::array<std::string_view, std::size(Catalogue)> keys;
        std::ranges::transform(Catalogue, keys.begin(), &CatalogueRow::english);
        std::ranges::sort(keys);
        return std::ranges::adjacent_find(keys) == keys.end();
    }(),
    "each English text must appear only once in the catalogue");

static std::atomic<Language> displayLanguage = Language::English;
void SetLanguage(Language language) { displayLanguage = language; }
Language DisplayLanguage() { return displayLanguage; }

std::string_view InDisplayLanguage(Text text) {
    if (!text) return {};
    const CatalogueRow& row = Catalogue[text.row];
    return DisplayLanguage() == Language::Japanese ? row.japanese : row.english;
}

}  // namespace varn
