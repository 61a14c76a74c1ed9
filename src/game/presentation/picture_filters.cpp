// Filters for a picture's image. Each filter runs once, and the filtered copy is drawn from then on.
#include <algorithm>
#include <optional>

#include "game/presentation/picture.h"
#include "library/graphics/filters.h"

namespace varn {

static std::optional<library::ImageFilter> MakeFilter(const PictureFilterEntry& entry) {
    const auto [a, b, c, d] = entry.values;
    const auto byte = [](int value) { return std::clamp(value, 0, 255); };
    switch (entry.kind) {
        case PictureFilterEntry::TurnHue: return library::Hsb{false, (a % 360 + 180) % 360 - 180, b, c};
        case PictureFilterEntry::SetHue: return library::Hsb{true, a, b, c};
        case PictureFilterEntry::Blur:
            return library::Gauss{a <= 7    ? 8
                                  : a <= 11 ? 16
                                            : 32,
                                  std::clamp(a, 0, 16) * (std::clamp(a, 0, 1000) + 1) * 10};
        case PictureFilterEntry::Invert: return library::Invert{};
        case PictureFilterEntry::Level: return library::Level{byte(a), byte(b), 100, byte(c), byte(d)};
        default: return {};
    }
}

void PictureRecord::RunFilters(size_t first) {
    lastDraw = {};
    if (!image || image->isMovie) return;
    for (size_t i = first; i < filters.size(); ++i) {
        const auto filter = MakeFilter(filters[i]);
        if (!filter) continue;
        const auto source = filtered && i ? filtered : image;
        // A copy of the picture may share these pixels, so filter in place only if nothing else refers to them.
        if (!filtered || filtered.use_count() > (source == filtered ? 2 : 1)) filtered = source->MakeEmptyCopy();
        (void)library::FilterTexture(source->texture, filtered->texture, *filter);
    }
}

}  // namespace varn
