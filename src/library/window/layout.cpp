#include "window/layout.h"

#include <cstdint>

namespace DoRir {

Rect FitPicture(Size picture, Size area) {
    Size fitted = {int(int64_t(area.height) * picture.width / picture.height), area.height};
    if (fitted.width >= area.width) fitted = {area.width, int(int64_t(area.width) * picture.height / picture.width)};
    const Point corner = {(area.width - fitted.width) / 2, (area.height - fitted.height) / 2};
    return {corner.x, corner.y, corner.x + fitted.width, corner.y + fitted.height};
}

Size KeepShape(Size picture, Size before, Size dragged, Size largest) {
    constexpr int Least = 16;
    const Size wanted = {std::min(dragged.width, largest.width), std::min(dragged.height, largest.height)};
    const bool wide = int64_t(wanted.width) * picture.height > int64_t(wanted.height) * picture.width;
    const bool byWidth = dragged.height == before.height || (dragged.width != before.width && wide);
    const Size size = byWidth ? Size{wanted.width, wanted.width * picture.height / picture.width}
                              : Size{wanted.height * picture.width / picture.height, wanted.height};
    if (size.width >= Least && size.height >= Least) return size;
    return picture.width > picture.height ? Size{picture.width * Least / picture.height, Least}
                                          : Size{Least, picture.height * Least / picture.width};
}

Point ToPicture(Point inWindow, const Rect& place, Size picture) {
    if (place.IsEmpty()) return {};
    return {int(int64_t(inWindow.x - place.left) * picture.width / place.Width()),
            int(int64_t(inWindow.y - place.top) * picture.height / place.Height())};
}

Point FromPicture(Point inPicture, const Rect& place, Size picture) {
    const int x = int(int64_t(inPicture.x) * place.Width() / picture.width);
    const int y = int(int64_t(inPicture.y) * place.Height() / picture.height);
    return {place.left + std::clamp(x, 0, place.Width()), place.top + std::clamp(y, 0, place.Height())};
}

}  // namespace DoRir
