// Shader warm-up: performs one off-screen draw of each kind, so that the GPU driver compiles the shader programs before
// they are needed.
//
// If you add a kind of draw that has its own shader program, list it here. 3D draws are omitted because their programs
// depend on each scene's lights and materials.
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

constexpr Size TextureSize = {9, 9};
constexpr Rect All = {0, 0, TextureSize.width, TextureSize.height};

ImageView Blank(const ColorFormat& format) {
    static std::array<uint8_t, 4 * TextureSize.width * TextureSize.height> zeros;
    return {format, TextureSize.width, TextureSize.height, TextureSize.width * format.bytesPerPixel, zeros.data()};
}

// The textures and render targets that the warm-up draws use.
struct WarmUpTextures {
    static OwnedHandle Make(TextureFormat format, bool target = false) {
        return MakeTexture(TextureSize, {.format = format, .renderTarget = target}).ValueOr(-1);
    }
    // A texture created from an image is stored in an atlas.
    static OwnedHandle MakeFromImage() { return MakeTexture(Blank(ARGB32)).ValueOr(-1); }

    const OwnedHandle screen = Make(TextureFormat::XRGB8, true), capture = Make(TextureFormat::XRGB8, true),
                      image = MakeFromImage(), oneChannel = Make(TextureFormat::R8),
                      twoChannels = Make(TextureFormat::RG8);
};

using Kind = std::function<void(const WarmUpTextures&)>;

// Transitions: the old screen is drawn over the new one and gradually reveals it.
void Capture(const WarmUpTextures& p) { (void)CopyTexture(p.screen, All, p.capture); }
void OldScreen(const WarmUpTextures& p) { DrawTexture(p.capture, {0, 0}, {.opaque = true}); }
void Wipe(const WarmUpTextures& p) {
    SetSecondTexture({.texture = p.oneChannel, .threshold = 100, .softness = 64, .kind = SecondTexture::Wipe});
    OldScreen(p);
}

// Images, text and shapes. Blend::Add needs no shader programs beyond those of Blend::Mix.
Kind PlainImage(Ink ink) {
    return [ink](const WarmUpTextures& p) { DrawTexture(p.image, {0, 0}, ink); };
}
Kind TintedImage(Ink ink) {
    ink.tint = {200, 200, 200};
    return PlainImage(ink);
}

Kind Filter(const ImageFilter& filter) {
    return [filter](const WarmUpTextures& p) { (void)FilterTexture(p.screen, filter); };
}
void Movie(const WarmUpTextures& p) {
    (void)FilterTexture(p.oneChannel, p.capture, YuvToRgb{}, {.second = p.twoChannels});
}

// Repeats a kind of draw with a temporary mask in place of the full-screen mask.
Kind Masked(const Kind& kind) {
    return [kind](const WarmUpTextures& p) {
        const ImageView mask = Blank(R8);
        graphics.backEnd->setMask(&mask, mask.Bounds());
        SetMasked(true);
        kind(p);
        SendWholeMask();
    };
}

// Returns the kinds of draw, most common first.
std::vector<Kind> ListKinds() {
    std::vector<Kind> kinds = {Capture, OldScreen};
    std::vector<Kind> draws = {Wipe, PlainImage({}), TintedImage({}), PlainImage({.opaque = true}),
                               TintedImage({.opaque = true})};
    kinds.insert(kinds.end(), draws.begin(), draws.end());
    for (const ImageFilter& filter : std::initializer_list<ImageFilter>{Hsb{.hue = 1}, Gauss{8, 100}, Gauss{16, 100},
                                                                        Gauss{32, 100}, Invert{}, Level{}})
        kinds.push_back(Filter(filter));
    kinds.push_back(Movie);
    for (const Blend blend : {Blend::Subtract, Blend::Fade, Blend::Inverted, Blend::Multiply})
        for (const Kind& draw : {PlainImage({.blend = blend}), TintedImage({.blend = blend})}) {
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
    if (!graphics.backEnd || !graphics.backEnd->drawOutsideFrame || count == kinds.size()) return false;
    if (longest > int64_t{milliseconds} * 1000) return false;
    const int64_t start = GetMicrosecondTime();
    graphics.backEnd->drawOutsideFrame([&kind = kinds[count]] {
        const WarmUpTextures textures;
        const DrawOn offScreen(textures.screen);
        kind(textures);
    });
    ++count;
    longest = std::max(longest, GetMicrosecondTime() - start);
    return true;
}

}  // namespace library
