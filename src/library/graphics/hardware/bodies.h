// The table that both hardware back ends start from: each adds the device that it opens.
#pragma once
#include "graphics/hardware/operations.h"
#include "graphics/hardware/textures.h"

namespace library::hardware {

constexpr BackEnd SharedBodies = {
    .close = Close,
    .resizeScreen = ResizeScreen,
    .showScreen = ShowScreen,
    .showAgain = ShowAgain,
    .tellsOfLoss = TellsOfLoss,
    .isLost = IsLost,

    .makePixels = MakePixels,
    .releasePixels = ReleasePixels,
    .writePixels = WritePixels,
    .readPixels = ReadPixels,
    .readSurface = ReadSurface,
    .copyPixels = CopyPixels,
    .clear = Clear,
    .fill = Fill,
    .filterGraph = FilterGraph,

    .setScreen = SetScreen,
    .setArea = SetArea,
    .setRule = SetRule,

    .drawPlain = DrawPlain,
    .drawPicture = DrawPicture,
    .drawQuad = DrawQuad,
    .drawTurned = DrawTurned,
    .drawQuads = DrawQuads,
    .drawLetters = nullptr,
    .drawPageLetters = DrawPageLetters,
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

}  // namespace library::hardware
