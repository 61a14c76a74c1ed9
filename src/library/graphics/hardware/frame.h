// What is drawn waits here until the frame is shown or somebody needs the pixels. So a whole map layer becomes one draw
// call, and a frame that equals the last one is known before anything is drawn: then nothing is.
#pragma once
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "library/graphics/back_end.h"
#include "library/graphics/hardware/device_state.h"

namespace library::hardware {

inline Rect Moved(const Rect& r, int x, int y) { return {r.left + x, r.top + y, r.right + x, r.bottom + y}; }

// Following quads and triangles are drawn on the target with the paint. `overwrites`: they write all that anybody will
// read of it. `instead`: does the same as the paint's program and more, so that all draws with this paint are left to
// it.
void BeginQuads(const gpu::Surface& target, const Paint& paint, bool overwrites = false,
                gpu::Program* instead = nullptr);

// Room for quads. Whoever ends a command ends the run, too (run.h).
struct QuadSpace {
    Quad *next = nullptr, *end = nullptr;
    size_t further = 0;  // places that quads took beside their first
};
extern QuadSpace quadSpace;
void GrowQuadSpace();
inline Quad* TakePlaces(int count) {  // to be written whole
    if (quadSpace.end - quadSpace.next < count) [[unlikely]]
        GrowQuadSpace();
    return std::exchange(quadSpace.next, quadSpace.next + count);
}
inline void AddUpright(const RectF& place, const RectF& texture, uint32_t color, uint32_t kind = 0) {
    *TakePlaces(1) = {{{{place.left, place.top, texture.left, texture.top},
                        {place.right, place.bottom, texture.right, texture.bottom}}},
                      color,
                      kind};
}
using QuadCorners = std::array<Corner, 4>;
inline void AddFree(const QuadCorners& corners, uint32_t color, uint32_t kind = 0) {
    Quad* quad = TakePlaces(2);
    quad[0] = {{corners[0], corners[1]}, color, kind | Quad::Free};
    quad[1] = {{corners[2], corners[3]}, color};
    ++quadSpace.further;
}
std::vector<Triangle>& WaitingTriangles();  // to add to them

void ClearTarget(const gpu::Surface& target, const std::array<float, 4>& rgba, const Rect* area = nullptr);
void CopyArea(gpu::Texture& source, const Rect& from, const gpu::Surface& target, const Rect& to);

void Flush();  // draws what waits

// Draws what waits and lends the device: what somebody draws himself lies between the quads before and behind it.
gpu::Device& BeginDirect();

// Pixels of a texture are about to change without a command of this file, or a texture was made. `inUse`: commands that
// wait may need the old ones, so they are drawn first.
void BeforeTextureChange(const gpu::Texture* inUse = nullptr);

// The smaller copies behind a texture's picture: they are made anew from it before the next smooth draw takes them.
// What is drawn here outdates them by itself.
void OutdateLevels(const gpu::Texture* texture);
void KeepLevels(const gpu::Texture* texture);  // they are right as they are
void UpdateLevels(gpu::Texture* texture);
void MarkDrawn(const gpu::Surface& target);  // by who borrows the device; others needn't

// Holds on to a picture that waiting commands may name; none does from now on. When many have come together, what waits
// is drawn, so that they don't fill the memory.
void KeepUntilDrawn(std::shared_ptr<const void> picture, Size size);

// What `draw` draws is no part of any frame.
void DrawApart(const std::function<void()>& draw);

// Draws what waits, and then shows the picture in the window; neither happens when the last frame looked the same. Who
// has time between both calls the first one by itself, which says whether anything is new.
bool SendFrame(const Appearance& appearance);
void ShowFrame(gpu::Texture& picture, const Appearance& appearance);
void ShowAgain(gpu::Texture& picture, const Appearance& appearance);  // only the second; what waits goes on waiting

void ForgetFrames();  // before the device ends

}  // namespace library::hardware
