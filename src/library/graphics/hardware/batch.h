// Batching. Consecutive quads with the same texture and compatible inks form a `Batch`, which is drawn in one draw
// call. Nearly every draw continues the previous batch, so the code for that case is inline in this header.
#pragma once
#include <functional>

#include "library/graphics/back_end.h"
#include "library/graphics/hardware/command_queue.h"
#include "library/graphics/hardware/device_images.h"

namespace library::hardware {

// The current render target, set by screen.cpp. It may be only part of an image.
const gpu::Surface& GetDrawTarget();
gpu::Texture* GetScreenTexture();  // returns the screen's texture, even if another target is selected
bool IsDrawnOn(const gpu::Texture* texture);
Point GetDrawOrigin();
gpu::Texture* GetMaskTexture();  // returns null if there is no mask
// Returns the depth buffer of `texture`, or of the screen if that is null. Returns null if there is no depth
// buffer or it is multisampled.
gpu::Texture* FindDepth(const Texture* texture);
// Returns the current target's depth buffer, creating it on first use. Returns null if the GPU is out of memory.
gpu::Texture* EnsureDrawDepth();

// A texture to draw, with its ink and the second texture that is combined with it.
struct Layer {
    Texture& texture;
    Ink ink;
    const Texture* second;
    PointF toSecond;            // offset from a pixel of `texture` to the corresponding pixel of `second`
    bool interpolated = false;  // colours are interpolated between vertices
    bool anisotropic = false;   // one axis is minified much more than the other
};
// Returns a layer that uses the current second texture.
inline Layer LayerOf(Texture& texture, Ink ink, PointF toSecond = {}, bool interpolated = false,
                     bool anisotropic = false) {
    const Point at = GetDrawSettings().second.at;
    return {texture,      ink,        FindSecondTexture(), {toSecond.x - float(at.x), toSecond.y - float(at.y)},
            interpolated, anisotropic};
}

// Clips a quad so that its coordinates `x` and `y` are inside `area`, and passes the resulting quads to `add`.
void ClipQuad(const QuadCorners& quad, const RectF& area, float Corner::*x, float Corner::*y,
              const std::function<void(const QuadCorners&)>& add);

class Batch {
public:
    // Continues or starts a batch for this texture and ink. Returns null if there is nothing to draw, or if the image
    // or the second texture is in pieces.
    const DeviceImage* Bind(Texture& texture, Ink ink) {
        const DeviceImage* image = texture.image->onDevice.get();
        const bool continues = source && image->texture.get() == source && !((InkBits(ink) ^ inkBits) & fixedInkBits);
        return continues ? image : BindAnother(texture, ink);
    }
    const DeviceImage* Begin(const Layer& layer);
    // Like Bind, but for a flat colour. Returns the texture coordinates of a white pixel.
    PointF BindFlat(Ink ink);
    PointF BeginInterpolated(Ink ink);  // like BindFlat, but for colours interpolated between vertices
    void End() { source = nullptr; }    // call when the state needed by the next quads may have changed

    // Returns the ink's opacity and tint in the format of Quad::color.
    uint32_t ColorOf(Ink ink) const { return uint32_t(InkBits(ink) >> 8) | forcedOpacity; }

    // Adds a rectangle, clipped to the draw area. Its sides may be reversed.
    void AddRectangle(const RectF& destination, const RectF& part, uint32_t color) const {
        IsInside(destination) ? AddInside(destination, part, color) : AddClipped(destination, part, color);
    }
    void AddInside(const RectF& destination, const RectF& part, uint32_t color) const {
        AddAxisAligned(destination, part, color, quadKind);
    }
    bool IsInside(const RectF& destination) const {  // returns false if any sides are reversed
        return area.left <= destination.left && destination.left <= destination.right &&
               destination.right <= area.right && area.top <= destination.top &&
               destination.top <= destination.bottom && destination.bottom <= area.bottom;
    }
    void AddQuad(const QuadCorners& corners, uint32_t color) const;
    bool IsInside(const Corner& c) const {
        return c.x >= area.left && c.x <= area.right && c.y >= area.top && c.y <= area.bottom;
    }

    RectF area;  // the draw area, to which all draws are clipped

private:
    const DeviceImage* BindAnother(Texture& texture, Ink ink);
    bool TryJoin(const gpu::Texture* wanted, uint64_t ink) {
        if (wanted != source) return false;
        const uint64_t difference = (ink ^ inkBits) & fixedInkBits;
        if (difference && difference == additiveBits) inkBits ^= additiveBits, quadKind ^= Quad::Additive;
        return !difference || difference == additiveBits;
    }
    void Begin(gpu::Texture* wanted, Ink ink, bool interpolated = false, const DeviceImage* image = nullptr,
               const Layer* layer = nullptr);
    [[gnu::cold]] void AddClipped(RectF destination, RectF part, uint32_t color) const;

    const gpu::Texture* source = nullptr;    // null if the next draw must start a new batch
    uint64_t inkBits = 0, fixedInkBits = 0;  // the batch's ink, and a mask of the bits that its draws must share
    uint64_t additiveBits = 0;               // if Mix and Add can share the batch, the bits in which their inks differ
    uint32_t forcedOpacity = 0;              // 255 for Blend::Copy, otherwise 0
    uint32_t quadKind = 0;
};
extern Batch batch;
void ReleasePrograms();  // call before closing the device

// Packs a colour in the format of Quad::color. As in the software renderer, the colour's own alpha is ignored.
constexpr uint32_t PackColor(Color c, uint8_t alpha = 255) {
    return uint32_t(c.blue) << 24 | c.green << 16 | c.red << 8 | alpha;
}
constexpr uint32_t MultiplyColors(uint32_t a, uint32_t b) {
    constexpr uint32_t white = ~uint32_t(0);
    if (a == white || b == white) return a & b;
    uint32_t result = 0;
    for (int shift = 0; shift < 32; shift += 8) result |= (a >> shift & 255) * (b >> shift & 255) / 255 << shift;
    return result;
}

}  // namespace library::hardware
