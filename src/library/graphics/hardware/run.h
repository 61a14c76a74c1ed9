// Quads that follow each other on one texture with one kind of ink are one draw call: a run. Nearly every draw joins
// the one before it, so all that this takes stands here.
#pragma once
#include <functional>

#include "library/graphics/back_end.h"
#include "library/graphics/hardware/device_images.h"
#include "library/graphics/hardware/frame.h"

namespace library::hardware {

// Where draws go: set by screen.cpp. What is drawn on may be a part of a picture.
const gpu::Surface& GetDrawTarget();
gpu::Texture* GetScreenTexture();  // the draw screen's, whatever is drawn on
bool IsDrawnOn(const gpu::Texture* texture);
Point GetDrawCorner();
gpu::Texture* GetMaskTexture();                   // null when there is no mask
gpu::Texture* FindDepth(const Texture* texture);  // of it, or of the draw screen; null: none that can be read
gpu::Texture* TakeDrawDepth();  // of what is drawn on; made at its first use, and null when there is no room

// A texture as it is drawn, and the second picture that lies over it.
struct Layer {
    Texture& texture;
    Ink ink;
    const Texture* second;
    PointF toSecond;        // from a pixel of the texture to the one of the other picture that lies on it
    bool running = false;   // colours run from corner to corner
    bool squeezed = false;  // one side shrinks far more than the other
};
// With the second picture that draws obey now.
inline Layer LayerOf(Texture& texture, Ink ink, PointF toSecond = {}, bool running = false, bool squeezed = false) {
    const Point at = GetDrawSettings().second.at;
    return {texture, ink, FindSecondPicture(), {toSecond.x - float(at.x), toSecond.y - float(at.y)}, running, squeezed};
}

// Gives the parts of a quad whose corners have these two numbers inside the area.
void CutQuadrangle(const QuadCorners& quad, const RectF& area, float Corner::*x, float Corner::*y,
                   const std::function<void(const QuadCorners&)>& add);

class Run {
public:
    // What follows shows the texture with the ink. Null: there is nothing to draw, or one of the pictures lies in
    // pieces.
    const DeviceImage* Take(Texture& texture, Ink ink) {
        const DeviceImage* picture = texture.image->onDevice.get();
        const bool goesOn = source && picture->texture.get() == source && !((InkBits(ink) ^ kind) & fixed);
        return goesOn ? picture : TakeAnother(texture, ink);
    }
    const DeviceImage* Begin(const Layer& layer);
    // The same for one colour; the place in the texture that has it.
    PointF TakeFlat(Ink ink);
    PointF BeginRunning(Ink ink);     // the same for colours that run from corner to corner
    void End() { source = nullptr; }  // what the next quads need may have changed

    // As quads have it.
    uint32_t ColorOf(Ink ink) const { return uint32_t(InkBits(ink) >> 8) | leastColor; }

    // Sides may be reversed. What lies outside the draw area is cut off.
    void AddRectangle(const RectF& place, const RectF& part, uint32_t color) const {
        IsInside(place) ? AddInside(place, part, color) : AddCut(place, part, color);
    }
    void AddInside(const RectF& place, const RectF& part, uint32_t color) const {
        AddUpright(place, part, color, quadKind);
    }
    bool IsInside(const RectF& place) const {  // and has no reversed side
        return area.left <= place.left && place.left <= place.right && place.right <= area.right &&
               area.top <= place.top && place.top <= place.bottom && place.bottom <= area.bottom;
    }
    void AddQuadrangle(const QuadCorners& corners, uint32_t color) const;
    bool IsInside(const Corner& c) const {
        return c.x >= area.left && c.x <= area.right && c.y >= area.top && c.y <= area.bottom;
    }

    RectF area;  // nothing is drawn outside

private:
    const DeviceImage* TakeAnother(Texture& texture, Ink ink);
    bool Takes(const gpu::Texture* wanted, uint64_t ink) {
        if (wanted != source) return false;
        const uint64_t difference = (ink ^ kind) & fixed;
        if (difference && difference == addingToo) kind ^= addingToo, quadKind ^= Quad::Added;
        return !difference || difference == addingToo;
    }
    void Begin(gpu::Texture* wanted, Ink ink, bool running = false, const DeviceImage* picture = nullptr,
               const Layer* layer = nullptr);
    [[gnu::cold]] void AddCut(RectF place, RectF part, uint32_t color) const;

    const gpu::Texture* source = nullptr;  // null: the next draw begins anew
    uint64_t kind = 0, fixed = 0;          // an ink, and those of its bits that all of the run share
    uint64_t addingToo = 0;                // mixed and added draws share the run: what differs in their inks
    uint32_t leastColor = 0;               // full strength where the blend knows no other
    uint32_t quadKind = 0;
};
extern Run run;
void ForgetPrograms();  // before the device ends

// Colours as quads have them. Their own alpha counts only where it is asked for: software drawing knows none.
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
