// The command queue. Draws are queued until the frame is presented or their pixels are needed. This turns a whole map
// layer into one draw call, and lets a frame that is identical to the previous one be skipped without drawing anything.
#pragma once
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "library/graphics/back_end.h"
#include "library/graphics/hardware/device_state.h"

namespace library::hardware {

inline Rect Moved(const Rect& r, int x, int y) { return {r.left + x, r.top + y, r.right + x, r.bottom + y}; }

// Sets the target and paint for the quads and triangles that follow. `overwrites` means that they write every pixel of
// the target that will be read later. `generalProgram` is a more general version of the paint's shader program; it
// replaces that program for the whole command, including quads that are already queued.
void BeginQuads(const gpu::Surface& target, const Paint& paint, bool overwrites = false,
                gpu::Program* generalProgram = nullptr);

// Free space in the quad queue. New quads belong to the last command, so adding a command ends the current batch
// (batch.h).
struct QuadSpace {
    Quad *next = nullptr, *end = nullptr;
    size_t extra = 0;  // number of second entries, which only Arbitrary quads have
};
extern QuadSpace quadSpace;
void GrowQuadSpace();
inline Quad* AllocateQuads(int count) {  // the caller must fill in the entries completely
    if (quadSpace.end - quadSpace.next < count) [[unlikely]]
        GrowQuadSpace();
    return std::exchange(quadSpace.next, quadSpace.next + count);
}
inline void AddAxisAligned(const RectF& destination, const RectF& texture, uint32_t color, uint32_t kind = 0) {
    *AllocateQuads(1) = {{{{destination.left, destination.top, texture.left, texture.top},
                           {destination.right, destination.bottom, texture.right, texture.bottom}}},
                         color,
                         kind};
}
using QuadCorners = std::array<Corner, 4>;
inline void AddArbitrary(const QuadCorners& corners, uint32_t color, uint32_t kind = 0) {
    Quad* quad = AllocateQuads(2);
    quad[0] = {{corners[0], corners[1]}, color, kind | Quad::Arbitrary};
    quad[1] = {{corners[2], corners[3]}, color};
    ++quadSpace.extra;
}
std::vector<Triangle>& QueuedTriangles();  // returns the triangle queue, for appending

void ClearTarget(const gpu::Surface& target, const std::array<float, 4>& rgba, const Rect* area = nullptr);
void CopyArea(gpu::Texture& source, const Rect& from, const gpu::Surface& target, const Rect& to);

void Flush();  // executes the queued commands

// Flushes the queue and returns the device, so that direct draws are ordered correctly with the queued ones.
gpu::Device& BeginDirect();

// Must be called before a texture's pixels change other than through a queued command, and when a texture is created.
// Flushes the queue if any command uses `inUse`, since that command may need the old pixels.
void BeforeTextureChange(const gpu::Texture* inUse = nullptr);

// Marks a texture's mipmaps as out of date, so that they are regenerated before the next smooth draw samples them.
// Queued commands do this automatically for their targets.
void InvalidateMipmaps(const gpu::Texture* texture);
void MarkMipmapsValid(const gpu::Texture* texture);
void UpdateMipmaps(gpu::Texture* texture);
void MarkDrawn(const gpu::Surface& target);  // needed only when drawing directly (BeginDirect)

// Keeps an image alive while queued commands may refer to it. New commands must not use it. If many images accumulate,
// flushes the queue to bound memory use.
void KeepUntilDrawn(std::shared_ptr<const void> image, Size size);

// Runs `draw` without counting its commands as part of any frame.
void DrawOutsideFrame(const std::function<void()>& draw);

// SubmitFrame executes the queued commands, and ShowFrame does the same and then presents the image in the window. Both
// are skipped if the frame is identical to the previous one. To do other work between the two steps, call SubmitFrame
// first; it returns whether the frame has changed.
bool SubmitFrame(const Appearance& appearance);
void ShowFrame(gpu::Texture& image, const Appearance& appearance);
void ShowAgain(gpu::Texture& image, const Appearance& appearance);  // only presents; queued commands stay queued

void ReleaseFrames();  // call before closing the device

}  // namespace library::hardware
