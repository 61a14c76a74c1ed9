#include "library/graphics/filters.h"

#include <algorithm>

#include "library/graphics/drawing.h"
#include "library/graphics/mesh.h"
#include "library/graphics/screens.h"
#include "library/graphics/texture_making.h"
#include "library/image/filter_work.h"

namespace library {

static const Error NoColors = {"The texture's format can't be used with this filter"},
                   NoArea = {"The area to filter is empty"},
                   NoPart = {"The area of the second texture is empty or outside that texture"};

// ---- Images and areas ----

struct FilterOperand {
    Texture* texture;  // null for the screen
    Size size;
    bool hasColors;
};
static std::optional<FilterOperand> FindOperand(int handle) {
    if (handle == BackScreen && graphics.backEnd) return FilterOperand{nullptr, graphics.screen, true};
    Texture* texture = LookupForReading(handle);
    if (!texture) return {};
    return FilterOperand{texture, texture->size, HasColors(texture->image->format)};
}

// One axis of the source area, and its position in the target. Clip returns false if nothing remains.
// `divisor` is the number of source pixels per target pixel.
struct AxisRange {
    int64_t from, to, at;
    bool Clip(int source, int target, int divisor) {
        if (from < 0) at += -from / divisor, from = 0;
        if (at < 0) from += -at * divisor, at = 0;
        to = std::min({to, int64_t{source}, from + (target - at) * divisor});
        return from < to;
    }
};
static bool ClipArea(Rect& area, Point& position, Size source, Size target, int divisor) {
    AxisRange x = {area.left, area.right, position.x}, y = {area.top, area.bottom, position.y};
    if (!x.Clip(source.width, target.width, divisor) || !y.Clip(source.height, target.height, divisor)) return false;
    area = {int(x.from), int(y.from), int(x.to), int(y.to)};
    position = {int(x.at), int(y.at)};
    return true;
}

// Maps `part` of `area` to the corresponding part of `cover`.
static Rect MapPart(const Rect& cover, const Rect& area, const Rect& part) {
    const auto map = [](int at, int from, int length, int coverFrom, int coverLength) {
        return coverFrom + int((int64_t{at} - from) * coverLength / length);
    };
    const Size full = SizeOf(area), coverSize = SizeOf(cover);
    const auto x = [&](int at) { return map(at, area.left, full.width, cover.left, coverSize.width); };
    const auto y = [&](int at) { return map(at, area.top, full.height, cover.top, coverSize.height); };
    const Rect found = {x(part.left), y(part.top), x(part.right), y(part.bottom)};
    return {found.left, found.top, std::max(found.right, found.left + 1), std::max(found.bottom, found.top + 1)};
}

// Clips a scaling filter but keeps the requested scale: a smaller source area gives a proportionally smaller result.
static bool ClipScaled(Size& size, Rect& area, Point& position, Size source, Size target) {
    const Rect requested = area, result = AreaAt(position, size);
    ClipRectToRect(area, AreaAt({}, source));
    if (area.IsEmpty()) return false;
    if (area != requested) {
        const Rect destination = MapPart(result, requested, area);
        position = {destination.left, destination.top};
        size = SizeOf(destination);
    }
    Rect visible = AreaAt(position, size);
    ClipRectToRect(visible, AreaAt({}, target));
    return !visible.IsEmpty();
}

// Clips the job to both images. `filter` is the job's own copy, because clipping changes the size of a scaling filter.
// `divisor` is as in AxisRange. Returns false if nothing remains.
static bool ClipJob(FilterJob& job, ImageFilter& filter, Size source, Size target, int divisor) {
    if (auto* cubic = std::get_if<Bicubic>(&filter))
        return ClipScaled(cubic->size, job.area, job.position, source, target);
    if (auto* lanczos = std::get_if<Lanczos3>(&filter))
        return ClipScaled(lanczos->size, job.area, job.position, source, target);
    const Rect requested = job.area;
    if (!ClipArea(job.area, job.position, source, target, divisor)) return false;
    if (TraitsOf(filter).scalesSecond) job.secondArea = MapPart(job.secondArea, requested, job.area);
    return true;
}

// ---- CPU fallback for filters that the renderer can't run ----

static Result<Image> Read(Texture* texture, const Rect& area) {
    const auto pixels = graphics.backEnd->readPixels(texture, area);
    if (!pixels) return pixels.GetError();
    Image copy = ConvertedCopy(*pixels, ARGB32);
    if (!copy) return NoMemory;
    return copy;
}

static Result<void> Write(Texture* texture, Point at, const ImageView& image) {
    if (texture) return graphics.backEnd->writePixels(*texture, at, image, image.Bounds());
    const DrawOn screen(BackScreen);
    DrawImage(image, at, {.blend = Blend::Copy, .opaque = true});
    return {};
}

static Result<void> FilterOnCpu(const FilterJob& job) {
    const bool planes = TraitsOf(job.filter).planes;
    const auto source = Read(job.source, planes ? AreaAt({}, job.source->size) : job.area);
    const auto second = job.second ? Read(job.second, job.secondArea) : Result<Image>(Image());
    if (!source || !second) return source ? second.GetError() : source.GetError();

    const Point at = {std::max(job.position.x, 0), std::max(job.position.y, 0)};
    const Size target = job.target ? job.target->size : graphics.screen;
    const Size size = job.SizeOfResult();
    const Rect destination = {at.x, at.y, std::min(ClampToInt(int64_t{job.position.x} + size.width), target.width),
                              std::min(ClampToInt(int64_t{job.position.y} + size.height), target.height)};
    auto result = Read(job.target, destination);  // some filters leave target pixels unchanged
    if (!result) return result.GetError();
    const Point corner =
        planes ? Point{job.area.left, job.area.top} : Point{at.x - job.position.x, at.y - job.position.y};
    const auto done =
        RunFilter({*source, *result, job.second ? &*second : nullptr, job.premultiplied}, job.filter, corner);
    return done ? Write(job.target, at, *result) : done;
}

// ---- Public functions ----

// Clears the part of `area` that the downscaled result doesn't cover.
static Result<void> ClearAround(Texture* texture, const Rect& area, const Rect& result) {
    Rect kept = result;
    ClipRectToRect(kept, area);
    if (kept.IsEmpty()) kept = {area.left, area.top, area.left, area.top};
    for (const Rect& rest : {Rect{area.left, area.top, area.right, kept.top},
                             {area.left, kept.bottom, area.right, area.bottom},
                             {area.left, kept.top, kept.left, kept.bottom},
                             {kept.right, kept.top, area.right, kept.bottom}}) {
        if (rest.IsEmpty()) continue;
        Image blank = MakeImage(rest.Width(), rest.Height(), ARGB32);
        if (!blank) return NoMemory;
        ClearArea(blank, blank.Bounds());
        if (const auto written = Write(texture, {rest.left, rest.top}, blank); !written) return written;
    }
    return {};
}

// Returns whether the filter can read and write images of these formats.
static bool FormatsFit(const FilterOperand& source, const FilterOperand& target, const Texture* second, bool planes) {
    if (!target.hasColors || (planes && !source.texture) || (!(planes && second) && !source.hasColors)) return false;
    // A chroma plane needs two channels, U and V.
    return !second || (planes ? second->image->format != TextureFormat::R8 : HasColors(second->image->format));
}

Result<void> FilterTexture(int source, int target, const ImageFilter& filter, const FilterOptions& options) {
    const auto from = FindOperand(source), to = FindOperand(target);
    Texture* second = LookupForReading(options.second);
    if (!from || !to || (options.second > 0 && !second)) return NoTexture;
    if (options.second == BackScreen || options.second == FrontScreen)
        return Error{"The screen can't be the second texture: copy it to a texture first"};
    const FilterTraits traits = TraitsOf(filter);
    if (!FormatsFit(*from, *to, second, traits.planes)) return NoColors;

    const Size all = traits.planes ? GetFilteredSize(filter, from->size) : from->size;
    const Rect requested = options.area.value_or(AreaAt({}, all));
    if (requested.IsEmpty()) return NoArea;
    const Rect secondAll = second ? AreaAt({}, second->size) : Rect{};
    const Rect cover = traits.planes ? secondAll : options.secondArea.value_or(secondAll);
    if (second && !Contains(second->size, cover)) return NoPart;
    const auto possible = CheckFilter(filter, traits.planes ? from->size : SizeOf(requested),
                                      second ? std::optional(SizeOf(cover)) : std::nullopt);
    if (!possible) return possible;

    ImageFilter clippedFilter = filter;
    FilterJob job = {.filter = clippedFilter,
                     .source = from->texture,
                     .target = to->texture,
                     .second = second,
                     .area = requested,
                     .secondArea = cover,
                     .position = options.position,
                     .premultiplied = options.premultiplied,
                     .toClipSpace = GetCameraToClipSpace()};  // before ScopedResolve can select another render target
    const auto* downScale = std::get_if<DownScale>(&filter);
    const int divisor = downScale ? GetDivisor(*downScale) : 1;
    if (!ClipJob(job, clippedFilter, all, to->size, divisor)) return {};
    const Size size = {job.area.Width() / divisor, job.area.Height() / divisor};
    if (!size.width || !size.height) return {};

    if (job.target) job.target->image->changed = true;
    const ScopedResolve resolvedSource(job.source), resolvedTarget(job.target), resolvedSecond(job.second);
    if (!graphics.backEnd->filterTexture(job))
        if (const auto done = FilterOnCpu(job); !done) return done;
    return downScale && source == target ? ClearAround(job.target, job.area, AreaAt(job.position, size))
                                         : Result<void>();
}

Result<void> FilterTexture(int texture, const ImageFilter& filter, const FilterOptions& options) {
    return FilterTexture(texture, texture, filter, options);
}

}  // namespace library
