#include "library/window/layout.h"

#include <cstdint>

namespace library {

Rect PlanWindow(const WindowWish& wish, const Desktop& desktop) {
    const Rect frame = wish.framed ? desktop.frame : Rect{};
    const Rect& work = desktop.workArea.IsEmpty() ? desktop.area : desktop.workArea;
    const Size frameSize = {frame.left + frame.right, frame.top + frame.bottom};
    const double width = std::max(wish.screen.width * wish.scaleX, 1.0);
    const double height = std::max(wish.screen.height * wish.scaleY, 1.0);
    const double fit =
        std::min({1.0, (work.Width() - frameSize.width) / width, (work.Height() - frameSize.height) / height});
    const auto whole = [](double length) { return std::max(int(length + 1e-6), 1); };
    const Size inside = {whole(width * fit), whole(height * fit)};

    const Size room = {std::max(work.Width() - inside.width - frameSize.width, 0),
                       std::max(work.Height() - inside.height - frameSize.height, 0)};
    const Point wanted = wish.place.value_or(Point{work.left + room.width / 2, work.top + room.height / 2});
    const Point corner = {std::clamp(wanted.x, work.left, work.left + room.width) + frame.left,
                          std::clamp(wanted.y, work.top, work.top + room.height) + frame.top};
    return {corner.x, corner.y, corner.x + inside.width, corner.y + inside.height};
}

Rect FitPicture(Size picture, Size area) {
    Size fitted = {int(int64_t(area.height) * picture.width / picture.height), area.height};
    if (fitted.width >= area.width) fitted = {area.width, int(int64_t(area.width) * picture.height / picture.width)};
    return CentrePicture(fitted, area);
}
Rect CentrePicture(Size picture, Size area) {
    return AreaAt({(area.width - picture.width) / 2, (area.height - picture.height) / 2}, picture);
}

Size KeepShape(Size picture, Size before, Size dragged) {
    constexpr int Least = 16;
    const bool wide = int64_t(dragged.width) * picture.height > int64_t(dragged.height) * picture.width;
    const bool byWidth = dragged.height == before.height || (dragged.width != before.width && wide);
    const Size size = byWidth ? Size{dragged.width, dragged.width * picture.height / picture.width}
                              : Size{dragged.height * picture.width / picture.height, dragged.height};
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
    const auto scaled = [](int place, int length, int from) {
        return int(std::clamp<int64_t>(int64_t{place} * length / from, 0, length));
    };
    return {place.left + scaled(inPicture.x, place.Width(), picture.width),
            place.top + scaled(inPicture.y, place.Height(), picture.height)};
}

}  // namespace library
