#include "messages/messages.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "messages/catalogue.h"

namespace varn {

static constexpr auto Sorted = [] {
    std::array<CatalogueRow, std::size(Catalogue)> rows;
    std::ranges::copy(Catalogue, rows.begin());
    std::ranges::sort(rows, {}, &CatalogueRow::japanese);
    return rows;
}();
static_assert(std::ranges::adjacent_find(Sorted, {}, &CatalogueRow::japanese) == Sorted.end(), "one row for each text");

std::string_view TranslateMsg(std::string_view japanese) {
    const auto row = std::ranges::lower_bound(Sorted, japanese, {}, &CatalogueRow::japanese);
    const int language = DisplayLanguage;
    if (row == Sorted.end() || row->japanese != japanese || language < 0 || language > 1) return "<ERROR STRING>";
    return language ? row->english : row->japanese;
}

int GetGameCodePage() {
    // By character set: Japanese twice, Korean, traditional and simplified Chinese, English, Western, the system's own.
    static constexpr int pages[] = {932, 932, 949, 950, 936, 1252, 1252, 0, 0, 0};
    const unsigned index = CharSetIndex;
    return index < std::size(pages) ? pages[index] : pages[1];
}

}  // namespace varn
