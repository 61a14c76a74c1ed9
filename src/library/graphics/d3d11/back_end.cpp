// Direct3D 11: all its bodies are the shared ones.
#include "graphics/back_end.h"

#include "core/log.h"
#include "graphics/hardware/frame.h"
#include "graphics/hardware/operations.h"
#include "graphics/hardware/run.h"
#include "graphics/hardware/textures.h"
#include "window/window.h"

namespace library {

static void Close() {
    hardware::ForgetFrames();
    hardware::ForgetPrograms();
    hardware::CloseScreen();
    hardware::ReleaseFilterTextures();
    hardware::ReleaseSheets();
    hardware::CloseDeviceState();
}

static bool Open() {
    if (!hardware::OpenDeviceState(platform::gpu::OpenDevice(*GetMainWindow()))) return false;
    if (!hardware::GetFlatTexture(nullptr).texture || !hardware::ResizeScreen()) {
        Close();
        return false;
    }
    LogFormat("Graphics Device:%s", hardware::GetDevice()->Name());
    return true;
}

const BackEnd D3D11BackEnd = {
    .open = Open,
    .close = Close,
    .resizeScreen = hardware::ResizeScreen,
    .showScreen = hardware::ShowScreen,
    .showAgain = hardware::ShowAgain,

    .makePixels = hardware::MakePixels,
    .releasePixels = hardware::ReleasePixels,
    .writePixels = hardware::WritePixels,
    .readPixels = hardware::ReadPixels,
    .copyPixels = hardware::CopyPixels,
    .clear = hardware::Clear,
    .filter = hardware::Filter,

    .setScreen = hardware::SetScreen,
    .setArea = hardware::SetArea,
    .setRule = hardware::SetRule,

    .drawPlain = hardware::DrawPlain,
    .drawPicture = hardware::DrawPicture,
    .drawQuad = hardware::DrawQuad,
    .drawTurned = hardware::DrawTurned,
    .drawQuads = hardware::DrawQuads,
    .drawLetters = nullptr,  // letters are quads
    .fillAreas = hardware::FillAreas,
    .fillQuad = hardware::FillQuad,

    .setMask = hardware::SetMask,
};

}  // namespace library
