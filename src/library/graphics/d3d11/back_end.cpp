// Direct3D 11: all its bodies are the shared ones.
#include "graphics/back_end.h"

#include "core/log.h"
#include "graphics/hardware/frame.h"
#include "graphics/hardware/operations.h"
#include "graphics/hardware/textures.h"
#include "window/window.h"

namespace library {

static int D3D11_TerminateGraphics() {
    hardware::ForgetFrames();
    hardware::CloseScreen();
    hardware::ReleaseFilterTextures();
    hardware::ReleaseSheets();
    hardware::CloseDeviceState();
    return 0;
}

static int D3D11_InitializeGraphics() {
    if (hardware::OpenDeviceState(platform::gpu::OpenDevice(*GetMainWindow()))) return -1;
    if (!hardware::GetFlatTexture(nullptr).texture || hardware::ResizeScreen()) {
        D3D11_TerminateGraphics();
        return -1;
    }
    LogFormat("Graphics Device:%s", hardware::GetDevice()->Name());
    return 0;
}

const BackEnd D3D11BackEnd = {
    .initializeGraphics = D3D11_InitializeGraphics,
    .terminateGraphics = D3D11_TerminateGraphics,
    .resizeScreen = hardware::ResizeScreen,
    .flipScreen = hardware::FlipScreen,
    .refreshWindow = hardware::RefreshWindow,

    .createGraphTextures = hardware::CreateGraphTextures,
    .releaseGraphTextures = hardware::ReleaseGraphTextures,
    .blitImageToGraphTexture = hardware::BlitImageToGraphTexture,
    .readDrawScreenImage = hardware::ReadDrawScreenImage,
    .clearDrawScreen = hardware::ClearDrawScreen,
    .copyGraphRect = hardware::CopyGraphRect,
    .filterGraph = hardware::FilterGraph,

    .setDrawScreen = hardware::SetDrawScreen,
    .applyDrawArea = hardware::ApplyDrawArea,
    .updateVertexColor = hardware::UpdateVertexColor,
    .setDrawMode = hardware::ChangePaint,
    .setBlendGraph = hardware::ChangePaint,

    .renderGraph = hardware::RenderGraph,
    .renderGraphStretched = hardware::RenderGraphStretched,
    .renderGraphQuad = hardware::RenderGraphQuad,
    .renderGraphRotated = hardware::RenderGraphRotated,
    .renderGraphRotatedFast = hardware::RenderGraphRotatedFast,
    .renderTexturedQuadList = hardware::RenderTexturedQuadList,
    .renderFilledBox = hardware::RenderFilledBox,
    .renderBoxFrame = hardware::RenderBoxFrame,
    .renderLine = hardware::RenderLine,
    .renderQuad = hardware::RenderQuad,
    .renderTriangle = hardware::RenderTriangle,
    .renderCircle = hardware::RenderCircle,
    .renderOval = hardware::RenderOval,

    .updateMask = hardware::UpdateMask,
    .beginMaskedDraw = nullptr,
    .endMaskedDraw = nullptr,
};

}  // namespace library
