// Saves and loads pictures. A save stores the target of a movement but not its starting point, and a picture's settings
// but not its pixels.
#include <algorithm>
#include <limits>

#include "game/data/limits.h"
#include "game/presentation/picture_images.h"
#include "game/presentation/pictures.h"

namespace varn {
namespace {

template <class Archive>
void PackedColor(Archive& a, ColorPercent& color) {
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
            a.UncountedList(values, size_t(std::max(length, 0)));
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

// The values that a save represents differently from PictureRecord.
struct Stored {
    bool isText, isFrame, isQuad;
    std::string content;  // the text, or the name of the image or shape
    PictureEffects effects;
    int source = -1;  // 2 means a screen capture
    int hasCrop;
    library::Point cropCorner;
    library::Size cropSize;

    explicit Stored(const PictureRecord& p)
        : isText(p.kind == PictureKind::Text),
          isFrame(p.kind == PictureKind::Window || p.kind == PictureKind::Shape),
          isQuad(p.kind == PictureKind::Quad),
          content(isText ? p.text->Text() : p.fileName),
          effects(p.effects ? *p.effects : PictureEffects()),
          hasCrop(p.crop.has_value()) {
        if (!p.crop) return;
        cropCorner = {p.crop->left, p.crop->top};
        cropSize = library::SizeOf(*p.crop);
    }
};

template <class Archive>
void PictureFields(Archive& a, PictureRecord& p, Stored& stored) {
    a(p.number, p.erasing, p.erased);
    As<int16_t>(a, p.anchor);
    a(stored.isText, stored.isFrame);
    a.Text16(stored.content);
    if (stored.content == PictureImages::Screen) stored.source = 2;

    As<int32_t>(a, p.x.position.target, p.y.position.target);
    a(p.columns, p.rows, p.pattern, p.opacity.target, p.blend);
    AsClamped(a, limits::Frames, p.remainingFrames, p.totalFrames);
    As<int32_t>(a, p.x.zoom.target, p.y.zoom.target);
    a(p.angle.target);
    for (auto& channel : p.color) a(channel.target);
    for (auto& channel : p.color) a(channel.start);

    PictureEffects& e = stored.effects;
    const auto numbers = [&a](auto&... all) { AsClamped(a, limits::Number, all...); };
    if (a.version >= 105) {
        PackedColor(a, e.tone.target);
        PackedColor(a, e.tone.start);
        numbers(e.tone.time.remaining, e.tone.time.total);
        numbers(e.shift.x.target, e.shift.y.target, e.shift.x.start, e.shift.y.start, e.shift.time.remaining,
                e.shift.time.total);
        numbers(e.focus.x.target, e.focus.x.start, e.focus.y.target, e.focus.y.start, e.focus.time.remaining,
                e.focus.time.total, e.focus.zoom.target, e.focus.zoom.start);
    }
    a.Since(107, p.mapLinked);
    a.Since(114, p.tiledWindow, stored.isQuad);
    if (a.version >= 114)
        for (PictureAxis* axis : {&p.x, &p.y})
            for (auto& corner : axis->corners) As<int32_t>(a, corner.target);
    if (a.version >= 115) {
        PackedColor(a, e.flash.color);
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
        PictureShape shape = p.kind == PictureKind::Shape ? p.shape : PictureShape();  // ignored when loading
        a(shape.kind, shape.parameter);
        As<int32_t>(a, shape.filled);
    }
    if (a.version >= 129) {
        for (auto* tween : {&e.orbit, &e.zoom})
            numbers(tween->x.target, tween->x.start, tween->y.target, tween->y.start, tween->time.total,
                    tween->time.remaining);
        numbers(e.rotation.value.target, e.rotation.value.start, e.rotation.time.total, e.rotation.time.remaining);
        As<int32_t>(a, p.sharp);
        numbers(e.opacity.value.target, e.opacity.value.start, e.opacity.time.total, e.opacity.time.remaining);
    }
    int loops = !p.image || !p.image->isMovie ? -1 : p.image->loops;
    a.Since(135, p.movie.time, p.movie.playing, loops, p.movie.volume, p.movie.speed);
    if (a.version >= 137) {
        Filters(a, p.filters);
        a(p.maskMode, stored.source, stored.hasCrop, stored.cropCorner.x, stored.cropSize.width, stored.cropCorner.y,
          stored.cropSize.height);
    }
}

// Turns the loaded values into a valid picture. Its image is loaded later.
void Complete(PictureRecord& p, Stored& stored) {
    using enum PictureKind;
    const std::string& content = stored.content;
    p.kind = stored.isText    ? Text
             : stored.isFrame ? (content.starts_with('<') ? Shape : Window)
             : stored.isQuad  ? Quad
                              : Image;
    if (p.kind == Text)
        p.text.GetOrCreate().SetText(content);
    else
        p.fileName = content;
    p.shape = FindShape(p.fileName);
    for (auto& channel : p.color)
        channel = {std::clamp(channel.target, -255, 255), std::clamp(channel.start, -255, 255)};
    PictureEffects::Flash& flash = stored.effects.flash;
    flash.phase = std::clamp(flash.phase, 0, 2 * std::max(flash.period, 0));
    if (stored.effects != PictureEffects()) p.effects.GetOrCreate() = stored.effects;
    const auto pixels = [](int value) { return std::clamp(value, 0, 65536); };
    if (stored.hasCrop)
        p.crop = library::AreaAt({pixels(stored.cropCorner.x), pixels(stored.cropCorner.y)},
                                 {pixels(stored.cropSize.width), pixels(stored.cropSize.height)});

    // A change in progress resumes at its target.
    for (PictureAxis* axis : {&p.x, &p.y}) {
        axis->position.start = axis->position.target;
        axis->zoom.start = axis->zoom.target;
        for (auto& corner : axis->corners) corner.start = corner.target;
    }
    p.angle.start = p.angle.target;
    p.opacity.start = p.opacity.target;
    p.startAnchor = p.anchor;

    const bool hasCells = p.kind == Image || p.kind == Quad;
    const bool badCells =
        hasCells && (p.columns < 1 || p.rows < 1 || int64_t{p.columns} * p.rows >= PictureRecord::MaxCells);
    if ((p.kind != Text && content.empty()) || stored.source > 0 || badCells) p.EraseNow();
}

}  // namespace

void Fields(SaveWriter& a, Pictures& list) {
    const size_t count = std::min<size_t>(list.pictures.size(), std::numeric_limits<int16_t>::max());
    a(int16_t(count));
    for (size_t i = 0; i < count; ++i) {
        Stored stored(list.pictures[i]);
        PictureFields(a, list.pictures[i], stored);
    }
}

void Fields(SaveReader& a, Pictures& list) {
    int16_t count = -1;
    a(count);
    if (count < 0) return a.Fail();
    list.pictures.clear();
    for (int i = 0; i < count && a.Ok(); ++i) {
        PictureRecord& picture = list.pictures.emplace_back();
        Stored stored(picture);
        PictureFields(a, picture, stored);
        Complete(picture, stored);
    }
    std::erase_if(list.pictures, [](const PictureRecord& picture) { return picture.erased; });
    std::ranges::stable_sort(list.pictures, {}, &PictureRecord::number);
    const auto duplicates = std::ranges::unique(list.pictures, {}, &PictureRecord::number);
    list.pictures.erase(duplicates.begin(), duplicates.end());
}

}  // namespace varn
