// What is drawn waits here until the frame is shown or somebody needs the pixels. So a whole map layer becomes one draw
// call, and a frame that equals the last one is known before anything is drawn: then nothing is.
#pragma once
#include <memory>

#include "graphics/back_end.h"
#include "graphics/hardware/device_state.h"

namespace library::hardware {

inline gpu::Box ToBox(const Rect& r, int x = 0, int y = 0) {
    return {r.left + x, r.top + y, r.right + x, r.bottom + y};
}

// Following quads are drawn on the target with the paint. `overwrites`: they write all that anybody will read of it.
// `instead`: does the same as the paint's program and more, so that all draws with this paint are left to it.
void BeginQuads(gpu::Texture& target, const Paint& paint, bool overwrites = false, gpu::Program* instead = nullptr);

struct QuadSpace {
    Quad *next = nullptr, *end = nullptr;
    const gpu::Texture* texture = nullptr;  // that quads are drawn with now; null asks for BeginQuads
};
extern QuadSpace quadSpace;
void GrowQuadSpace();
inline Quad& AddQuad() {  // to be written whole
    if (quadSpace.next == quadSpace.end) [[unlikely]]
        GrowQuadSpace();
    return *quadSpace.next++;
}

void ClearTarget(gpu::Texture& target, const std::array<float, 4>& rgba, const gpu::Box* area = nullptr);
void CopyArea(gpu::Texture& source, const gpu::Box& from, gpu::Texture& target, const gpu::Box& to);

void Flush();  // draws what waits

// Pixels of a texture are about to change without a command of this file, or a texture was made. `inUse`: commands that
// wait may need the old ones, so they are drawn first.
void BeforeTextureChange(const gpu::Texture* inUse = nullptr);

// Holds on to a picture that waiting commands may name; none does from now on. When many have come together, what waits
// is drawn, so that they don't fill the memory.
void KeepUntilDrawn(std::shared_ptr<const void> picture, Size size);

// Draws what waits and shows the picture in the window; does neither when the last frame looked the same.
void ShowFrame(gpu::Texture& picture, const Appearance& appearance);
void ShowAgain(gpu::Texture& picture, const Appearance& appearance);  // only the second; what waits goes on waiting

void ForgetFrames();  // before the device ends

}  // namespace library::hardware
