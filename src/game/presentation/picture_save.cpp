// Pictures in saved games. A save has where a change leads, not where it began, and how a picture looks, not its
// pixels.
#include <algorithm>
#include <limits>

#include "data/limits.h"
#include "presentation/picture_images.h"
#include "presentation/pictures.h"

namespace varn {
namespace {

template <class Archive>
void Packed(Archive& a, ColorPercent& color) {
    int packed = color[0] * 65536 + color[1] * 256 + color[2];
    a(packed);
    if constexpr (Archive::Reading) color = {packed >> 16 & 255, packed >> 8 & 255, packed & 255};
}

template <class Archive>
void Filters(Archive& a, std::vector<PictureFilterEntry>& filters) {
    int count = int(filters.size());
    a(count);
    for (int i = 0; i < count; ++i) {
        int length = 5;
        if constexpr (Archive::Reading) {
            std::vector<int> values;
            a(length);
            a.Run(values, size_t(std::max(length, 0)));
            if (!a.Ok()) return;
            values.resize(5);
            filters.push_back({values[0], {values[1], values[2], values[3], values[4]}});
        } else {
            a(length, filters[size_t(i)].kind, filters[size_t(i)].values);
        }
    }
}

template <class Archive>
void Location(Archive& a, ScriptLocation& location) {
    a(location.event, location.commonEvent, location.line);
}

template <class Archive>
void Picture(Archive& a, PictureRecord& p) {
    using enum PictureKind;
    bool isText = p.kind == Text, isFrame = p.kind == Window || p.kind == Shape, isQuad = p.kind == Quad;
    std::string content = isText ? p.text->Text() : p.fileName;
    a(p.number, p.erasing, p.erased);
    As<int16_t>(a, p.anchor);
    a(isText, isFrame);
    a.Text16(content);

    As<int32_t>(a, p.x.place.target, p.y.place.target);
    a(p.columns, p.rows, p.pattern, p.opacity.target, p.blend);
    Cut(a, limits::Frames, p.moveLeft, p.moveTotal);
    As<int32_t>(a, p.x.zoom.target, p.y.zoom.target);
    a(p.angle.target);
    for (auto& channel : p.color) a(channel.target);
    for (auto& channel : p.color) a(channel.start);

    PictureEffects e = p.effects ? *p.effects : PictureEffects();
    const auto numbers = [&a](auto&... all) { Cut(a, limits::Number, all...); };
    if (a.version >= 105) {
        Packed(a, e.tone.target);
        Packed(a, e.tone.start);
        numbers(e.tone.time.left, e.tone.time.total);
        numbers(e.shift.x.target, e.shift.y.target, e.shift.x.start, e.shift.y.start, e.shift.time.left,
                e.shift.time.total);
        numbers(e.focus.x.target, e.focus.x.start, e.focus.y.target, e.focus.y.start, e.focus.time.left,
                e.focus.time.total, e.focus.zoom.target, e.focus.zoom.start);
    }
    a.Since(107, p.mapLinked);
    a.Since(114, p.tiledWindow, isQuad);
    if (a.version >= 114)
        for (PictureAxis* axis : {&p.x, &p.y})
            for (auto& corner : axis->corners) As<int32_t>(a, corner.target);
    if (a.version >= 115) {
        Packed(a, e.flash.color);
        numbers(e.flash.period, e.flash.phase, e.flash.mode);
    }
    if (a.version >= 116)
        numbers(e.zoomPulse.x, e.zoomPulse.y, e.zoomPulse.countdown, e.zoomPulse.period, e.zoomPulse.pause);
    if (a.version >= 117)
        numbers(e.animation.first, e.animation.last, e.animation.countdown, e.animation.interval, e.animation.mode,
                e.animation.pattern);
    if (a.version >= 115) {
        Location(a, p.shownBy);
        Location(a, p.movedBy);
    }
    if (a.version >= 118) {
        PictureShape shape = p.kind == Shape ? p.shape : PictureShape();  // when read, the name tells it
        a(shape.kind, shape.parameter);
        As<int32_t>(a, shape.filled);
    }
    if (a.version >= 129) {
        for (auto* pair : {&e.orbit, &e.zoom})
            numbers(pair->x.target, pair->x.start, pair->y.target, pair->y.start, pair->time.total, pair->time.left);
        numbers(e.turn.value.target, e.turn.value.start, e.turn.time.total, e.turn.time.left);
        As<int32_t>(a, p.sharp);
        numbers(e.fade.value.target, e.fade.value.start, e.fade.time.total, e.fade.time.left);
    }
    int loops = !p.image || !p.image->isMovie ? -1 : p.image->loops;
    a.Since(135, p.movie.time, p.movie.playing, loops, p.movie.volume, p.movie.speed);
    int source = content == PictureImages::Screen ? 2 : -1, hasCut = !p.cut.IsEmpty(), width = p.cut.Width(),
        height = p.cut.Height();
    if (a.version >= 137) {
        Filters(a, p.filters);
        a(p.maskMode, source, hasCut, p.cut.left, width, p.cut.top, height);
    }
    if constexpr (!Archive::Reading) return;

    p.kind = isText ? Text : isFrame ? (content.starts_with('<') ? Shape : Window) : isQuad ? Quad : Image;
    if (isText)
        p.text.Make().SetText(content);
    else
        p.fileName = content;
    p.shape = FindShape(p.fileName);
    for (auto& channel : p.color)
        channel = {std::clamp(channel.target, -255, 255), std::clamp(channel.start, -255, 255)};
    e.flash.phase = std::clamp(e.flash.phase, 0, 2 * std::max(e.flash.period, 0));
    if (e != PictureEffects()) p.effects.Make() = e;
    width = std::clamp(width, 1, 65536);
    height = std::clamp(height, 1, 65536);
    p.cut.left = std::clamp(p.cut.left, 0, 65536);
    p.cut.top = std::clamp(p.cut.top, 0, 65536);
    p.cut = hasCut ? library::Rect{p.cut.left, p.cut.top, p.cut.left + width, p.cut.top + height} : library::Rect();

    // The change goes on from where it leads.
    for (PictureAxis* axis : {&p.x, &p.y}) {
        axis->place.start = axis->place.target;
        axis->zoom.start = axis->zoom.target;
        for (auto& corner : axis->corners) corner.start = corner.target;
    }
    p.angle.start = p.angle.target;
    p.opacity.start = p.opacity.target;
    p.startAnchor = p.anchor;

    const bool tooManyCells =
        !isText && !isFrame && (p.columns < 1 || p.rows < 1 || int64_t{p.columns} * p.rows >= PictureRecord::MostCells);
    if ((!isText && content.empty()) || source > 0 || tooManyCells) p.EraseNow();
}

}  // namespace

void Fields(SaveWriter& a, Pictures& list) {
    const size_t count = std::min<size_t>(list.pictures.size(), std::numeric_limits<int16_t>::max());
    a(int16_t(count));
    for (size_t i = 0; i < count; ++i) Picture(a, list.pictures[i]);
}

void Fields(SaveReader& a, Pictures& list) {
    int16_t count = -1;
    a(count);
    if (count < 0) return a.Fail();
    list.pictures.clear();
    for (int i = 0; i < count && a.Ok(); ++i) Picture(a, list.pictures.emplace_back());
    std::erase_if(list.pictures, &PictureRecord::erased);
    std::ranges::stable_sort(list.pictures, {}, &PictureRecord::number);
    const auto doubles = std::ranges::unique(list.pictures, {}, &PictureRecord::number);
    list.pictures.erase(doubles.begin(), doubles.end());
}

}  // namespace varn
