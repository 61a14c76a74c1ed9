// ShaderWarmUp: a draw of each kind where nobody sees it, so that the graphics card has its programs when they are
// needed.
//
// Who adds a kind of draw that has a program of its own lists it here. Those in space are left out: their programs hang
// on the lights and materials of each scene.
#include <algorithm>
#include <array>
#include <functional>
#include <vector>

#include "library/core/clock.h"
#include "library/core/owned_handle.h"
#include "library/graphics/filters.h"
#include "library/graphics/state.h"

namespace library {
namespace {

constexpr Size Side = {9, 9};
constexpr Rect All = {0, 0, Side.width, Side.height};

ImageView Blank(const ColorFormat& format) {
    static std::array<uint8_t, 4 * Side.width * Side.height> zeros;
    return {format, Side.width, Side.height, Side.width * format.bytesPerPixel, zeros.data()};
}

// What each kind is drawn with, and on.
struct Props {
    static OwnedHandle Make(TextureFormat format, bool target = false) {
        return MakeTexture(Side, {.format = format, .target = target}).Or(-1);
    }
    // Pictures with pixels of their own lie together in one large texture.
    static OwnedHandle MakePicture() { return MakeTexture(Blank(ARGB32)).Or(-1); }

    const OwnedHandle screen = Make(TextureFormat::XRGB8, true), capture = Make(TextureFormat::XRGB8, true),
                      picture = MakePicture(), values = Make(TextureFormat::R8), pairs = Make(TextureFormat::RG8);
};

using Kind = std::function<void(const Props&)>;

// Transitions: the old screen lies over the new one, and gives way to it.
void Capture(const Props& p) { (void)CopyTexture(p.screen, All, p.capture); }
void OldScreen(const Props& p) { DrawTexture(p.capture, {0, 0}, {.opaque = true}); }
void Wipe(const Props& p) {
    SetSecondPicture({.texture = p.values, .border = 100, .range = 64, .kind = SecondPicture::Wipe});
    OldScreen(p);
}

// Pictures, letters and shapes. Those that are added need nothing that mixed ones don't.
Kind Picture(Ink ink) {
    return [ink](const Props& p) { DrawTexture(p.picture, {0, 0}, ink); };
}
Kind DarkPicture(Ink ink) {
    ink.bright = {200, 200, 200};
    return Picture(ink);
}

Kind Filter(const ImageFilter& filter) {
    return [filter](const Props& p) { (void)FilterTexture(p.screen, filter); };
}
void Movie(const Props& p) { (void)FilterTexture(p.values, p.capture, YuvToRgb{}, {.second = p.pairs}); }

// The same under a mask of its own, in place of the one that the screen may have.
Kind Masked(const Kind& kind) {
    return [kind](const Props& p) {
        const ImageView mask = Blank(R8);
        graphics.backEnd->setMask(&mask, mask.Bounds());
        SetMasked(true);
        kind(p);
        SendWholeMask();
    };
}

// The most wanted come first.
std::vector<Kind> ListKinds() {
    std::vector<Kind> kinds = {Capture, OldScreen};
    std::vector<Kind> draws = {Wipe, Picture({}), DarkPicture({}), Picture({.opaque = true}),
                               DarkPicture({.opaque = true})};
    kinds.insert(kinds.end(), draws.begin(), draws.end());
    for (const ImageFilter& filter : std::initializer_list<ImageFilter>{Hsb{.hue = 1}, Gauss{8, 100}, Gauss{16, 100},
                                                                        Gauss{32, 100}, Invert{}, Level{}})
        kinds.push_back(Filter(filter));
    kinds.push_back(Movie);
    for (const Blend blend : {Blend::Subtract, Blend::Fade, Blend::Inverted, Blend::Multiply})
        for (const Kind& draw : {Picture({.blend = blend}), DarkPicture({.blend = blend})}) {
            kinds.push_back(draw);
            draws.push_back(draw);
        }
    for (const Kind& draw : draws) kinds.push_back(Masked(draw));
    return kinds;
}

}  // namespace

bool WarmUpDraw(int milliseconds) {
    static const std::vector<Kind> kinds = ListKinds();
    auto& [count, longest] = graphics.warmedUp;
    if (!graphics.backEnd || !graphics.backEnd->drawApart || count == kinds.size()) return false;
    if (longest > int64_t{milliseconds} * 1000) return false;
    const int64_t start = GetMicrosecondTime();
    graphics.backEnd->drawApart([&kind = kinds[count]] {
        const Props props;
        const DrawOn unseen(props.screen);
        kind(props);
    });
    ++count;
    longest = std::max(longest, GetMicrosecondTime() - start);
    return true;
}

}  // namespace library
