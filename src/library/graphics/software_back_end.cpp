// Drawing without a device: textures and the screen are images in memory.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "library/core/math.h"
#include "library/graphics/back_end.h"
#include "library/software/draw.h"
#include "library/window/window.h"
#include "platform/window.h"

namespace library {
namespace software {

static struct {
    MemoryImage screen;
    MemoryImage texture;            // the part of a screen texture that is drawn on
    MemoryImage* target = nullptr;  // one of these
    MemoryImage text;               // that is drawn as a picture

    MemoryImage strengths;  // the wipe image's, when it is an ordinary texture: one byte a pixel
    // Of draws that join two pictures: the result, the numbers of the pixels, and where each is seen.
    MemoryImage joined, numbers, seen;
    MemoryPixels opaque = {.format = &XRGB32, .hasKeyColor = false};  // what a picture with alpha counts as for some

    const ImageView* mask = nullptr;
    MemoryImage covered;  // what a masked draw must not change

    // What the window shows.
    std::vector<uint8_t> shown;
    Appearance appearance;
} state;

static bool MakeEmpty(MemoryImage& image, Size size, PixelKind kind, bool alpha) {
    MemoryImage made;
    if (!SetupPixels(made, size.width, size.height, kind, alpha)) return false;
    made.data->hasKeyColor = alpha;  // without alpha no colour is transparent
    FillPixels(made, made.Bounds(), 0);
    image = std::move(made);
    return true;
}

// An image of this size, its pixels left from before.
static MemoryImage TakeWork(MemoryImage& work, Size size, bool alpha = false) {
    if (work.width < size.width || work.height < size.height)
        if (!MakeEmpty(work, {std::max(work.width, size.width), std::max(work.height, size.height)}, PixelKind::XRGB32,
                       alpha))
            return {};
    return BorrowPart(work, AreaAt({}, size));
}

// ---- service ----

static bool ResizeScreen() {
    state.shown.clear();
    return MakeEmpty(state.screen, GetScreenSize(), PixelKind::XRGB32, false);
}

static bool Open(bool /*cardOnly*/) {
    state.target = &state.screen;
    return ResizeScreen();
}
static void Close() { state = {}; }

static void Show(std::optional<platform::Window::Rows> changed) {
    state.appearance = GetAppearance();
    if (state.appearance.hidden || state.shown.empty()) return;
    const MemoryImage& screen = state.screen;
    const auto& [left, top, right, bottom] = state.appearance.place;
    GetMainWindow()->ShowPicture(reinterpret_cast<const uint32_t*>(state.shown.data()), screen.width, screen.height,
                                 screen.data->rowBytes, {left, top, right, bottom}, state.appearance.smooth, changed);
}
static void ShowAgain() { Show({}); }

static void ShowScreen() {
    const size_t rowBytes = size_t(state.screen.data->rowBytes), bytes = rowBytes * size_t(state.screen.height);
    if (state.shown.size() != bytes || state.appearance != GetAppearance()) {
        state.shown.assign(state.screen.pixels, state.screen.pixels + bytes);
        return ShowAgain();
    }
    const auto isSame = [&](int y) {
        return !std::memcmp(&state.shown[size_t(y) * rowBytes], state.screen.At(0, y), rowBytes);
    };
    platform::Window::Rows changed = {0, state.screen.height};
    while (changed.begin < changed.end && isSame(changed.begin)) ++changed.begin;
    while (changed.begin < changed.end && isSame(changed.end - 1)) --changed.end;
    if (changed.begin == changed.end) return;
    std::copy_n(state.screen.At(0, changed.begin), size_t(changed.end - changed.begin) * rowBytes,
                &state.shown[size_t(changed.begin) * rowBytes]);
    Show(changed);
}

// ---- pixels ----

static const Fault NoMemory = {"There is no memory for the picture"};

static MemoryImage PreparePixels(const ImageView& picture) {
    const bool alpha = picture.format.HasAlpha();
    MemoryImage made;
    if (!SetupPixels(made, picture.width, picture.height, PixelKind::XRGB32, alpha)) return {};
    made.data->hasKeyColor = alpha;
    return Transfer(picture, picture.Bounds(), made, {}) ? made : MemoryImage();
}
static Result<void> MakePixels(TextureImage& image) {
    if (image.memory.data) return {};
    if (image.target && image.HasAlpha()) return Fault{"Without a graphics device nothing with alpha can be drawn on"};
    constexpr TextureFormat formats[] = {
        TextureFormat::XRGB8, TextureFormat::R8, TextureFormat::RG8, {}, TextureFormat::ARGB8};
    if (const int channels = CountChannels(image.format)) image.format = formats[channels];
    const PixelKind kind = image.format == TextureFormat::R8    ? PixelKind::Byte
                           : image.format == TextureFormat::RG8 ? PixelKind::TwoBytes
                                                                : PixelKind::XRGB32;
    return MakeEmpty(image.memory, image.size, kind, image.HasAlpha()) ? Result<void>() : NoMemory;
}
static void ReleasePixels(TextureImage& image) { image.memory = {}; }

static Rect WholeOf(const Texture& texture) { return AreaAt({}, texture.size); }
static MemoryImage PixelsOf(const Texture& texture) { return BorrowPart(texture.image->memory, texture.Pixels()); }

static ImageView ViewPixels(const Texture* texture, Rect area) {
    ImageView view = ViewOf(BorrowPart(texture ? PixelsOf(*texture) : state.screen, area));
    // The renderer knows such pixels as one value for all channels.
    if (texture && texture->image->format == TextureFormat::R8) view.format = R8;
    if (texture && texture->image->format == TextureFormat::RG8) view.format = RG8;
    return view;
}
static ImageView ViewPixels(const Texture& texture) {
    return ViewPixels(&texture, {0, 0, texture.size.width, texture.size.height});
}
static Result<ImageView> ReadPixels(Texture* texture, Rect area) { return ViewPixels(texture, area); }

static Result<void> WritePixels(Texture& texture, Point at, const ImageView& image, Rect area) {
    if (image.format.blockType) {
        Image pixels = MakeImage(image.width, image.height, ARGB32);
        if (!pixels || !CopyImage(image, pixels)) return NoMemory;
        return WritePixels(texture, at, pixels, area);
    }
    MemoryImage target = PixelsOf(texture);
    ImageView pixels = ViewPixels(texture);
    const bool written = texture.image->format == TextureFormat::RG8 ? CopyArea(image, area, pixels, at)
                                                                     : Transfer(image, area, target, at);
    return written ? Result<void>() : Fault{"Such pixels can't be written into the texture"};
}

static Result<void> CopyPixels(Texture* source, Rect area, Texture& target, Point at) {
    const MemoryImage from = BorrowPart(source ? PixelsOf(*source) : state.screen, area);
    MemoryImage to = PixelsOf(target);
    // Areas of one image may overlap.
    const bool same = from.data.get() == to.data.get();
    const Image copy = same ? CloneImage(ViewOf(from)) : Image();
    if (same && !copy) return NoMemory;
    same ? Transfer(copy, copy.Bounds(), to, at) : CopyRect(to, from, from.Bounds(), at);
    return {};
}

static void Clear(Rect area) { FillPixels(*state.target, area, 0); }
static void Fill(Texture& texture, Rect area, Color color) {
    MemoryImage image = PixelsOf(texture);
    const bool hasColors = image.data->format->bytesPerPixel == 4;
    FillPixels(image, area, hasColors ? ToARGB(color) : uint32_t(color.green << 8 | color.red));
}

static bool FilterTexture(const FilterJob& job) {
    const auto [x, y] = job.position;
    const bool planes = TraitsOf(job.filter).planes;
    if (x < 0 || y < 0 || (planes && (job.area.left || job.area.top))) return false;
    Rect place = AreaAt(job.position, job.SizeOfResult());
    ClipRectToRect(place, AreaAt({}, job.target ? job.target->size : GetScreenSize()));
    const ImageView source = ViewPixels(job.source, planes ? WholeOf(*job.source) : job.area);
    const ImageView second = job.second ? ViewPixels(job.second, job.secondArea) : ImageView();
    ImageView target = ViewPixels(job.target, place);
    return bool(FilterImage(source, target, job.filter, job.second ? &second : nullptr, job.multiplied));
}

// ---- settings ----

static void SetArea() { SetPixelClip(GetDrawSettings().area); }

static void SetScreen(Texture* screen, int /*face*/, int /*level*/) {
    state.texture = screen ? PartOf(screen->image->memory, screen->Pixels()) : MemoryImage();
    state.target = screen ? &state.texture : &state.screen;
}

// A wipe on the picture is a matter of strength, which all draws know. With any other second picture the two are joined
// first, in a work image that is then drawn like all pictures.
static bool JoinsPictures() {
    const SecondPicture& how = GetDrawSettings().second;
    return how.kind != SecondPicture::Wipe || how.onScreen;
}

static void SetSecondPicture() {
    const SecondPicture& wanted = GetDrawSettings().second;
    BuildBorderTable(wanted.border, wanted.range);
    state.strengths = {};
    const Texture* second = FindSecondPicture();
    if (!second || JoinsPictures() || second->image->format == TextureFormat::R8) return;
    const ImageView pixels = ViewPixels(*second);
    if (!MakeEmpty(state.strengths, second->size, PixelKind::Byte, false)) return;
    // Its alpha counts, or the red of one without.
    const int channel = pixels.format.bytesPerPixel < 4 ? 0 : second->image->HasAlpha() ? 3 : 2;
    for (int y = 0; y < pixels.height; ++y)
        for (int x = 0; x < pixels.width; ++x) *state.strengths.At(x, y) = pixels.At(x, y)[channel];
}

// Of a wipe; one byte a pixel; for one draw.
static MemoryImage StrengthsOf(const Texture& second) {
    return state.strengths.data ? state.strengths : PixelsOf(second);
}

// From a place on the picture to that on the second one.
static Rect PlaceOnSecond(const Rect& part) {
    const auto [x, y] = GetDrawSettings().second.at;
    return AreaAt({CutToInt(int64_t{part.left} - x), CutToInt(int64_t{part.top} - y)}, SizeOf(part));
}

// ---- mask ----

static void SetMask(const ImageView* mask, Rect /*changed*/) { state.mask = mask; }

// What the mask covers of the area is put back after the draw.
static void DrawBehindMask(Rect area, const auto& draw) {
    ClipRectToRect(area, GetDrawSettings().area);
    const MemoryImage from = BorrowPart(*state.target, area);
    if (!from.data) return;
    MemoryImage covered = TakeWork(state.covered, {from.width, from.height});
    if (!covered.data) return;
    CopyRect(covered, from, from.Bounds(), {});
    draw(*state.target);
    ClipRectToRect(area, state.mask->Bounds());
    for (int y = area.top; y < area.bottom; ++y) {
        const uint8_t* mask = state.mask->Row(y) + area.left;
        const auto* old = reinterpret_cast<const uint32_t*>(covered.At(0, y - area.top));
        auto* row = reinterpret_cast<uint32_t*>(state.target->At(area.left, y));
        for (int x = 0; x < area.Width(); ++x) row[x] = mask[x] ? old[x] : row[x];
    }
}

// ---- draws ----

// Nothing that a draw touches lies outside, when these are its points.
static Rect Around(std::span<const Point> reach) {
    const auto [left, right] = std::ranges::minmax(reach, {}, &Point::x);
    const auto [top, bottom] = std::ranges::minmax(reach, {}, &Point::y);
    return {CutToInt(left.x - int64_t{2}), CutToInt(top.y - int64_t{2}), CutToInt(right.x + int64_t{3}),
            CutToInt(bottom.y + int64_t{3})};
}

template <class Draw>
static void DrawMasked(Ink ink, std::span<const Point> reach, const Draw& draw) {
    if (!state.mask || !(ink.masked || GetDrawSettings().masked)) return draw(*state.target);
    DrawBehindMask(Around(reach), draw);
}

static uint32_t PixelAt(const MemoryImage& image, int x, int y) {  // 0xAARRGGBB
    const uint8_t* pixel = image.At(x, y);
    const PixelKind kind = image.data->pixelKind;
    if (kind == PixelKind::Byte) return 0xFF000000 | pixel[0] << 16;
    if (kind == PixelKind::TwoBytes) return 0xFF000000 | pixel[0] << 16 | pixel[1] << 8;
    return (image.data->hasAlpha ? 0 : 0xFF000000) | *reinterpret_cast<const uint32_t*>(pixel);
}

// A pixel of the drawn picture with the one of the other that lies on it.
class Joining {
public:
    explicit Joining(const Texture& texture) : other(PixelsOf(texture)) {
        const bool isWipe = texture.image->format == TextureFormat::R8;
        strengthShift = isWipe || (how.kind == SecondPicture::Wipe && !texture.image->HasAlpha()) ? 16 : 24;
    }
    // A place where the other picture lies; its outermost pixels go on beyond its sides.
    uint32_t operator()(uint32_t pixel, int x, int y) const {
        const Rect place = PlaceOnSecond({x, y, x, y});
        const uint32_t second =
            PixelAt(other, std::clamp(place.left, 0, other.width - 1), std::clamp(place.top, 0, other.height - 1));
        const auto over255 = [](uint32_t product) { return (product + 127) / 255; };
        if (how.kind == SecondPicture::CrossFade) {
            const uint32_t ratio = how.ratio.value;
            uint32_t mixed = 0;
            for (int shift = 0; shift < 32; shift += 8)
                mixed |= over255((pixel >> shift & 255) * (255 - ratio) + (second >> shift & 255) * ratio) << shift;
            return mixed;
        }
        const uint8_t value = uint8_t(second >> strengthShift);
        const uint32_t strength = how.kind == SecondPicture::Wipe ? GetBorderStrength(value) : value;
        return (pixel & 0xFFFFFF) | over255((pixel >> 24) * strength) << 24;
    }

private:
    const SecondPicture& how = GetDrawSettings().second;
    const MemoryImage other;
    int strengthShift;
};

// The pixels begin at this place of the picture. `draw` gets what to draw on, the pixels, the ink, and the strengths
// over them or null.
template <class Draw>
static void DrawJoined(MemoryImage& target, const MemoryImage& pixels, Point place, Ink ink, Rect reach,
                       const Draw& draw) {
    const Joining join(*FindSecondPicture());
    ink.opaque = false;  // the other picture may leave nothing
    const auto at = [](const MemoryImage& image, int x, int y) -> uint32_t& {
        return *reinterpret_cast<uint32_t*>(image.At(x, y));
    };
    if (!GetDrawSettings().second.onScreen) {
        const MemoryImage joined = TakeWork(state.joined, {pixels.width, pixels.height}, true);
        for (int y = 0; y < joined.height; ++y)
            for (int x = 0; x < joined.width; ++x)
                at(joined, x, y) = join(PixelAt(pixels, x, y), place.x + x, place.y + y);
        return draw(target, joined, ink, nullptr);
    }
    // On the screen it matters where each pixel comes to lie: a draw of their numbers tells it.
    ClipRectToRect(reach, GetDrawSettings().area);
    const Size size = SizeOf(reach);
    const MemoryImage numbers = TakeWork(state.numbers, {pixels.width, pixels.height}),
                      joined = TakeWork(state.joined, size, true);
    MemoryImage seen = TakeWork(state.seen, {target.width, target.height});
    if (!numbers.data || !joined.data || !seen.data) return;
    for (int y = 0; y < numbers.height; ++y)
        for (int x = 0; x < numbers.width; ++x) at(numbers, x, y) = uint32_t(y * numbers.width + x + 1);
    FillPixels(seen, reach, 0);
    draw(seen, numbers, {.blend = Blend::Copy, .opaque = true}, nullptr);
    const bool replaces = ink.blend == Blend::Replace;  // also with what is invisible
    if (replaces) ink.blend = Blend::Copy;
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) {
            const int left = reach.left + x, top = reach.top + y, number = int(at(seen, left, top)) - 1;
            at(joined, x, y) = number < 0
                                   ? 0
                                   : join(PixelAt(pixels, number % pixels.width, number / pixels.width), left, top) |
                                         (replaces ? 0xFF000000 : 0);
        }
    Blit(target, joined, {reach.left, reach.top}, ink);
}

// The same pixels without their alpha, for one draw.
static void TakeAsOpaque(MemoryImage& pixels) {
    state.opaque.rowBytes = pixels.data->rowBytes;
    pixels.data = {std::shared_ptr<void>(), &state.opaque};
}

// `draw` as above.
template <class Draw>
static void DrawPixels(const Texture& texture, Ink ink, const Rect& part, std::span<const Point> reach,
                       const Draw& draw) {
    MemoryImage pixels = BorrowPart(PixelsOf(texture), part);
    if (!pixels.data) return;
    if (ink.opaque && pixels.data->hasAlpha) TakeAsOpaque(pixels);
    const Texture* second = FindSecondPicture();
    if (!second) return DrawMasked(ink, reach, [&](MemoryImage& target) { draw(target, pixels, ink, nullptr); });
    const bool joins = JoinsPictures();
    const MemoryImage over = BorrowPart(joins ? PixelsOf(*second) : StrengthsOf(*second), PlaceOnSecond(part));
    if (!over.data && !GetDrawSettings().second.onScreen) return;  // it has to cover the picture
    DrawMasked(ink, reach, [&](MemoryImage& target) {
        if (joins)
            DrawJoined(target, pixels, {part.left, part.top}, ink, Around(reach), draw);
        else
            draw(target, pixels, ink, &over);
    });
}

static void DrawPlain(Texture& texture, Ink ink, Rect part, PointF at) {
    const Point corner = ToPixel(at);
    const Rect place = AreaAt(corner, SizeOf(part));
    DrawPixels(texture, ink, part, std::array<Point, 2>{{corner, {place.right, place.bottom}}},
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* wipe) {
                   Blit(target, pixels, corner, ink, wipe);
               });
}

static void DrawPicture(Texture& texture, Ink ink, RectF part, RectF place) {
    const std::array ends = {ToPixel({place.left, place.top}), ToPixel({place.right, place.bottom})};
    DrawPixels(texture, ink, {int(part.left), int(part.top), int(part.right), int(part.bottom)}, ends,
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* wipe) {
                   BlitScaled(target, pixels, {ends[0].x, ends[0].y, ends[1].x, ends[1].y}, ink, wipe);
               });
}

static void DrawQuad(Texture& texture, Ink ink, const Corners& corners) {
    std::array<Point, 4> whole;
    std::ranges::transform(corners, whole.begin(), [](PointF corner) { return ToPixel(corner); });
    DrawPixels(texture, ink, WholeOf(texture), whole,
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* wipe) {
                   BlitQuad(target, pixels, whole, ink, wipe);
               });
}

static void DrawTurned(Texture& texture, Ink ink, const Turn& turn) {
    const Rotation rotation = {.centre = ToPixel(turn.at),
                               .angle = float(turn.angle),
                               .scaleX = turn.scale.x,
                               .scaleY = turn.scale.y,
                               .flip = turn.flip};
    const auto [x, y] = rotation.centre;
    const double length = (double(texture.size.width) + texture.size.height) * std::abs(turn.scale.x);
    const int64_t far = int64_t(std::min(1e10, length)) + 5;
    const std::array<Point, 2> reach = {
        {{CutToInt(x - far), CutToInt(y - far)}, {CutToInt(x + far), CutToInt(y + far)}}};
    DrawPixels(texture, ink, WholeOf(texture), reach,
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* wipe) {
                   BlitRotated(target, pixels, rotation, ink, wipe);
               });
}

static Ink Colored(Ink ink, Color color) {
    const int factors[] = {color.red, color.green, color.blue};
    for (size_t i = 0; i < 3; ++i) ink.bright[i] = ink.bright[i] * factors[i] / 255;
    return ink;
}

static void DrawQuads(Texture& texture, Ink ink, std::span<const TextureQuad> quads) {
    for (const TextureQuad& quad : quads) {
        std::array<Point, 4> places;
        std::array<TexturedPoint, 4> p;
        for (size_t i = 0; i < 4; ++i) {
            const Point part = ToPixel(quad.parts[i]);
            places[i] = ToPixel(quad.places[i]);
            p[i] = {places[i].x, places[i].y, part.x, part.y};
        }
        DrawPixels(texture, Colored(ink, quad.color), WholeOf(texture), places,
                   [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* wipe) {
                       BlitTriangle(target, pixels, {p[0], p[1], p[3]}, ink, wipe);
                       BlitTriangle(target, pixels, {p[1], p[3], p[2]}, ink, wipe);
                   });
    }
}

static void FillSeenAreas(std::span<const Rect> areas, Color color, Ink ink) {
    Rect all = areas.front();
    for (const Rect& area : areas)
        all = {std::min(all.left, area.left), std::min(all.top, area.top), std::max(all.right, area.right),
               std::max(all.bottom, area.bottom)};
    DrawMasked(ink, std::array<Point, 2>{{{all.left, all.top}, {all.right, all.bottom}}},
               [&](MemoryImage& target) { FillAreas(target, areas, ToARGB(color), ink); });
}

// ---- texts ----

static void WriteLetters(MemoryImage& image, Rect clip, const Letters& text, Point origin) {
    ClipRectToRect(clip, image.Bounds());
    for (const Letter& letter : text.letters) {
        const Point at = {origin.x + letter.place.x, origin.y + letter.place.y};
        Rect area = AreaAt(at, letter.size);
        ClipRectToRect(area, clip);
        const auto write = [&](const auto* pixels, auto colorOf) {
            for (int y = area.top; y < area.bottom; ++y) {
                const auto* from = pixels + ptrdiff_t(y - at.y) * letter.size.width;
                auto* to = reinterpret_cast<uint32_t*>(image.At(0, y));
                for (int x = area.left; x < area.right; ++x)
                    if (const uint32_t pixel = colorOf(from[x - at.x])) to[x] = pixel;
            }
        };
        if (letter.pixels)
            write(letter.pixels, [](uint32_t pixel) { return pixel >> 24 ? pixel : 0; });
        else
            write(letter.values, [&text](uint8_t value) { return text.colors[value]; });
    }
}

// What the letters cover, from the top left of the text.
static Rect FindInk(const Letters& text) {
    if (text.letters.empty()) return {};
    Rect ink = AreaAt(text.letters[0].place, text.letters[0].size);
    for (const Letter& letter : text.letters) {
        const Rect area = AreaAt(letter.place, letter.size);
        ink = {std::min(ink.left, area.left), std::min(ink.top, area.top), std::max(ink.right, area.right),
               std::max(ink.bottom, area.bottom)};
    }
    return ink;
}

// A part of the wipe image as if its outermost pixels went on beyond its sides: texts may reach over it.
static MemoryImage CopyWipe(const MemoryImage& wipe, Rect part) {
    MemoryImage copy;
    if (!SetupPixels(copy, part.Width(), part.Height(), PixelKind::Byte, false)) return {};
    for (int y = 0; y < copy.height; ++y)
        for (int x = 0; x < copy.width; ++x)
            *copy.At(x, y) =
                *wipe.At(std::clamp(part.left + x, 0, wipe.width - 1), std::clamp(part.top + y, 0, wipe.height - 1));
    return copy;
}

static bool MayBeSeen(const TextAxes& axes, const RectF& ink) {
    const std::array corners = {axes.Place(ink.left, ink.top), axes.Place(ink.right, ink.top),
                                axes.Place(ink.right, ink.bottom), axes.Place(ink.left, ink.bottom)};
    const auto [lowX, highX] = std::ranges::minmax(corners, {}, &PointF::x);
    const auto [lowY, highY] = std::ranges::minmax(corners, {}, &PointF::y);
    constexpr float near = 2;  // pixels that rounding may move it
    const RectF area = GetDrawSettings().area;
    return lowX.x <= area.right + near && highX.x >= area.left - near && lowY.y <= area.bottom + near &&
           highY.y >= area.top - near;
}

// Letters go straight into the target where that gives the same pixels, else into a picture that is then drawn.
static void DrawLetters(const Letters& text, const Turn& turn, Ink ink) {
    const TextAxes axes(turn);
    const Texture* second = FindSecondPicture();
    const Rect& seen = GetDrawSettings().area;
    const bool copies = ink.blend == Blend::Copy || (ink.blend == Blend::Mix && ink.strength == 255);
    const bool hard = std::ranges::all_of(text.colors, [](uint32_t color) { return !color || color >> 24 == 255; }) &&
                      std::ranges::none_of(text.letters, &Letter::pixels);

    const auto drawPart = [&](MemoryImage& target, Rect part) {
        if (!MayBeSeen(axes, part)) return;
        const PointF first = axes.Place(float(part.left), float(part.top));
        const PointF last = axes.Place(float(part.right), float(part.bottom));
        const Rect area = {0, 0, part.Width(), part.Height()};
        FillPixels(state.text, area, 0);
        WriteLetters(state.text, area, text, {-part.left, -part.top});
        const MemoryImage image = BorrowPart(state.text, area);
        const Point from = ToPixel(first), to = ToPixel(last);
        const auto draw = [&](MemoryImage& onto, const MemoryImage& pixels, Ink ink, const MemoryImage* over) {
            if (turn.angle != 0)
                BlitRotated(onto, pixels,
                            {.centre = ToPixel({(first.x + last.x) / 2, (first.y + last.y) / 2}),
                             .angle = float(turn.angle),
                             .scaleX = turn.scale.x,
                             .scaleY = turn.scale.y},
                            ink, over);
            else if (turn.scale != PointF{1, 1})
                BlitScaled(onto, pixels, {from.x, from.y, to.x, to.y}, ink, over);
            else
                Blit(onto, pixels, from, ink, over);
        };
        if (second && JoinsPictures()) return DrawJoined(target, image, {part.left, part.top}, ink, seen, draw);
        const MemoryImage over = second ? CopyWipe(StrengthsOf(*second), PlaceOnSecond(part)) : MemoryImage();
        draw(target, image, ink, over.data ? &over : nullptr);
    };

    DrawMasked(ink, std::array<Point, 2>{{{seen.left, seen.top}, {seen.right, seen.bottom}}}, [&](MemoryImage& target) {
        if (axes.AreWhole() && hard && copies && !second) return WriteLetters(target, seen, text, ToPixel(axes.origin));
        const Size room = GetScreenSize();  // a text may be larger
        if (state.text.width != room.width || state.text.height != room.height)
            if (!MakeEmpty(state.text, room, PixelKind::XRGB32, true)) return;
        const Rect all = FindInk(text);
        for (int top = all.top, bottom; top < all.bottom; top = bottom) {
            bottom = std::min(top + room.height, all.bottom);
            for (int left = all.left; left < all.right; left += room.width)
                drawPart(target, {left, top, std::min(left + room.width, all.right), bottom});
        }
    });
}

}  // namespace software

const BackEnd SoftwareBackEnd = {
    .open = software::Open,
    .close = software::Close,
    .resizeScreen = software::ResizeScreen,
    .showScreen = software::ShowScreen,
    .showAgain = software::ShowAgain,

    .makePixels = software::MakePixels,
    .preparePixels = software::PreparePixels,
    .releasePixels = software::ReleasePixels,
    .writePixels = software::WritePixels,
    .readPixels = software::ReadPixels,
    .readSurface = nullptr,
    .copyPixels = software::CopyPixels,
    .clear = software::Clear,
    .fill = software::Fill,
    .filterTexture = software::FilterTexture,

    .setScreen = software::SetScreen,
    .setArea = software::SetArea,
    .setSecondPicture = software::SetSecondPicture,

    .drawPlain = software::DrawPlain,
    .drawPicture = software::DrawPicture,
    .drawQuad = software::DrawQuad,
    .drawTurned = software::DrawTurned,
    .drawQuads = software::DrawQuads,
    .drawLetters = software::DrawLetters,
    .drawPageLetters = nullptr,
    .drawTriangles = nullptr,
    .fillAreas = software::FillSeenAreas,
    .fillQuad = nullptr,

    .setMask = software::SetMask,
};

}  // namespace library
