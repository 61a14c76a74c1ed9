// The two GPU renderers: OpenGL 3.3, and OpenGL 2.1 for older GPUs. They share all drawing operations except
// `drawRotated`.
#include <cmath>

#include "library/graphics/hardware/command_queue.h"
#include "library/graphics/hardware/device_images.h"
#include "library/graphics/hardware/operations.h"

namespace library {
namespace hardware {

static constexpr BackEnd Shared = {
    .close = Close,
    .resizeScreen = ResizeScreen,
    .submitScreen = SubmitScreen,
    .showScreen = ShowScreen,
    .showAgain = ShowAgain,
    .drawOutsideFrame = DrawOutsideFrame,
    .canDetectLoss = CanDetectLoss,
    .isLost = IsLost,

    .makePixels = MakePixels,
    .releasePixels = ReleasePixels,
    .writePixels = WritePixels,
    .readPixels = ReadPixels,
    .readSurface = ReadSurface,
    .copyPixels = CopyPixels,
    .clear = Clear,
    .fill = Fill,
    .filterTexture = FilterTexture,

    .setRenderTarget = SetRenderTarget,
    .setArea = SetArea,
    .updateDrawSettings = UpdateDrawSettings,

    .drawPlain = DrawPlain,
    .drawImage = DrawImage,
    .drawQuad = DrawQuad,
    .drawRotated = DrawRotated,
    .drawQuads = DrawQuads,
    .drawMemoryGlyphs = nullptr,
    .drawPageGlyphs = DrawPageGlyphs,
    .drawTriangles = DrawTriangles,
    .fillAreas = FillAreas,
    .fillQuad = FillQuad,

    .renderMesh = RenderMesh,
    .clearDepth = ClearDepth,
    .checkShader = CheckShader,
    .countTargets = CountTargets,
    .countMatrices = CountMatrices,

    .setMask = SetMask,
};

// The OpenGL 2 renderer uses a slightly different centre of rotation for some images.
static void DrawRotatedOld(Texture& texture, Ink ink, const Rotation& rotation) {
    const PointF at = rotation.at;
    if (rotation.fast || ink.smooth || rotation.scale.x != 1 || at.x != std::trunc(at.x) || at.y != std::trunc(at.y))
        return DrawRotated(texture, ink, rotation);
    // Align texels with screen pixels. An image with an odd width or height rotates about the centre of a pixel.
    const auto [width, height] = texture.size;
    const bool oddWidth = width % 2, oddHeight = height % 2;
    PixelAlignment alignment = {at, {float(width) * .5f, float(height) * .5f}};
    if (oddWidth || oddHeight) alignment.centre = {at.x + .5f, at.y + .5f};
    if (oddWidth != oddHeight) (oddWidth ? alignment.pivot.y : alignment.pivot.x) -= .5f;
    DrawRotated(texture, ink, rotation, alignment);
}

template <bool old>
static constexpr BackEnd MakeBackEnd() {
    BackEnd table = Shared;
    table.open = [](bool gpuOnly) { return Open(old, gpuOnly); };
    if (old) table.drawRotated = DrawRotatedOld;
    return table;
}

}  // namespace hardware

constinit const BackEnd OpenGL3BackEnd = hardware::MakeBackEnd<false>(), OpenGL2BackEnd = hardware::MakeBackEnd<true>();

}  // namespace library
