#include "library/window/layout.h"

#include <cstdint>

namespace library {

Rect PlanWindow(const WindowPlacement& placement, const Desktop& desktop) {
    const Rect frame = placement.framed ? desktop.frame : Rect{};
    const Rect& work = desktop.workArea.IsEmpty() ? desktop.area : desktop.workArea;
    const Size frameSize = {frame.left + frame.right, frame.top + frame.bottom};
    const double width = std::max(placement.screen.width * placement.scaleX, 1.0);
    const double height = std::max(placement.screen.height * placement.scaleY, 1.0);
    const double fitScale =
        std::min({1.0, (work.Width() - frameSize.width) / width, (work.Height() - frameSize.height) / height});
    const auto toPixels = [](double length) { return std::max(int(length + 1e-6), 1); };
    const Size clientSize = {toPixels(width * fitScale), toPixels(height * fitScale)};

    const Size slack = {std::max(work.Width() - clientSize.width - frameSize.width, 0),
                        std::max(work.Height() - clientSize.height - frameSize.height, 0)};
    const Point wanted = placement.position.value_or(Point{work.left + slack.width / 2, work.top + slack.height / 2});
    const Point corner = {std::clamp(wanted.x, work.left, work.left + slack.width) + frame.left,
                          std::clamp(wanted.y, work.top, work.top + slack.height) + frame.top};
    return {corner.x, corner.y, corner.x + clientSize.width, corner.y + clientSize.height};
}

Rect FitImage(Size image, Size area) {
    Size fitted = {int(int64_t(area.height) * image.width / image.height), area.height};
    if (fitted.width >= area.width) fitted = {area.width, int(int64_t(area.width) * image.height / image.width)};
    return CentreImage(fitted, area);
}
Rect CentreImage(Size image, Size area) {
    return AreaAt({(area.width - image.width) / 2, (area.height - image.height) / 2}, image);
}

Size KeepAspectRatio(Size image, Size previous, Size dragged) {
    constexpr int MinSide = 16;
    const bool wide = int64_t(dragged.width) * image.height > int64_t(dragged.height) * image.width;
    const bool byWidth = dragged.height == previous.height || (dragged.width != previous.width && wide);
    const Size size = byWidth ? Size{dragged.width, dragged.width * image.height / image.width}
                              : Size{dragged.height * image.width / image.height, dragged.height};
    if (size.width >= MinSide && size.height >= MinSide) return size;
    return image.width > image.height ? Size{image.width * MinSide / image.height, MinSide}
                                      : Size{MinSide, image.height * MinSide / image.width};
}

Point ToImage(Point inWindow, const Rect& destination, Size image) {
    if (destination.IsEmpty()) return {};
    return {int(int64_t(inWindow.x - destination.left) * image.width / destination.Width()),
            int(int64_t(inWindow.y - destination.top) * image.height / destination.Height())};
}

Point FromImage(Point inImage, const Rect& destination, Size image) {
    const auto scaled = [](int position, int length, int from) {
        return int(std::clamp<int64_t>(int64_t{position} * length / from, 0, length));
    };
    return {destination.left + scaled(inImage.x, destination.Width(), image.width),
            destination.top + scaled(inImage.y, destination.Height(), image.height)};
}

}  // namespace library
