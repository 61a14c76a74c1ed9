// The software renderer, in which textures and the screen are images in CPU memory.
#include <algorithm>
#include <cstring>

#include "library/graphics/software/state.h"
#include "library/window/window.h"
#include "platform/window.h"

namespace library {
namespace software {

State state;

static bool ResizeScreen() {
    state.shown.clear();
    const PixelKind kind = GetScreenColorDepth() == 32 ? PixelKind::XRGB32 : PixelKind::R5G6B5;
    return MakeEmpty(state.screen, GetScreenSize(), kind, false);
}

static bool Open(bool /*gpuOnly*/) {
    state.target = &state.screen;
    return ResizeScreen();
}
static void Close() { state = {}; }

static void Show(std::optional<platform::Window::Rows> changed) {
    state.appearance = GetAppearance();
    if (state.appearance.hidden || state.shown.empty()) return;
    ImageView frame = ViewOf(state.screen);
    frame.pixels = state.shown.data();
    Image converted;
    if (frame.format.bytesPerPixel != 4) frame = converted = ConvertedCopy(frame, ARGB32);
    if (!frame.pixels) return;  // out of memory
    const auto& [left, top, right, bottom] = state.appearance.area;
    GetMainWindow()->ShowImage(reinterpret_cast<const uint32_t*>(frame.pixels), frame.width, frame.height, frame.pitch,
                               {left, top, right, bottom}, state.appearance.smooth, changed);
}
static void ShowAgain() { Show({}); }

static void ShowScreen() {
    const size_t rowBytes = size_t(state.screen.data->rowBytes), bytes = rowBytes * size_t(state.screen.height);
    if (state.shown.size() != bytes || state.appearance != GetAppearance()) {
        state.shown.assign(state.screen.pixels, state.screen.pixels + bytes);
        return ShowAgain();
    }
    const auto isSame = [&](int y) {
        return !std::memcmp(&state.shown[size_t(y) * rowBytes], state.screen.At(0, y), rowBytes);
    };
    platform::Window::Rows changed = {0, state.screen.height};
    while (changed.begin < changed.end && isSame(changed.begin)) ++changed.begin;
    while (changed.begin < changed.end && isSame(changed.end - 1)) --changed.end;
    if (changed.begin == changed.end) return;
    std::copy_n(state.screen.At(0, changed.begin), size_t(changed.end - changed.begin) * rowBytes,
                &state.shown[size_t(changed.begin) * rowBytes]);
    Show(changed);
}

static void SetArea() { SetPixelClip(GetDrawSettings().area); }

static void SetRenderTarget(Texture* texture, int /*face*/, int /*level*/) {
    state.texture = texture ? PartOf(texture->image->memory, texture->AreaInImage()) : MemoryImage();
    state.target = texture ? &state.texture : &state.screen;
}

}  // namespace software

const BackEnd SoftwareBackEnd = {
    .open = software::Open,
    .close = software::Close,
    .resizeScreen = software::ResizeScreen,
    .showScreen = software::ShowScreen,
    .showAgain = software::ShowAgain,

    .makePixels = software::MakePixels,
    .preparePixels = software::PreparePixels,
    .releasePixels = software::ReleasePixels,
    .writePixels = software::WritePixels,
    .readPixels = software::ReadPixels,
    .readSurface = nullptr,
    .copyPixels = software::CopyPixels,
    .clear = software::Clear,
    .fill = software::Fill,
    .filterTexture = software::FilterTexture,

    .setRenderTarget = software::SetRenderTarget,
    .setArea = software::SetArea,
    .updateDrawSettings = software::UpdateDrawSettings,

    .drawPlain = software::DrawPlain,
    .drawImage = software::DrawImage,
    .drawQuad = software::DrawQuad,
    .drawRotated = software::DrawRotated,
    .drawQuads = software::DrawQuads,
    .drawMemoryGlyphs = software::DrawMemoryGlyphs,
    .drawPageGlyphs = nullptr,
    .drawTriangles = nullptr,
    .fillAreas = software::FillVisibleAreas,
    .fillQuad = nullptr,

    .setMask = software::SetMask,
};

}  // namespace library
