#include "library/graphics/screens.h"

#include <array>
#include <utility>

#include "library/core/clock.h"
#include "library/core/log.h"
#include "library/core/state.h"
#include "library/graphics/state.h"
#include "library/window/window.h"
#include "platform/window.h"

namespace library {

GraphicsState graphics;

static struct {
    Renderer wanted = Renderer::OpenGL3;  // the preferred renderer; less capable ones are the fallbacks
    bool gpuOnly = false;
    bool smoothWindow = true;
    bool waitsForVSync = true;
    void (*restore)() = nullptr;
    int64_t shownAt = 0;       // time of the last presentation, in milliseconds
    unsigned exposeCount = 0;  // the window's exposure count at the last presentation
} screenState;

Appearance GetAppearance() {
    const Rect destination = GetLetterboxRect();
    const Size size = graphics.screen;
    // At integer scales every pixel becomes a uniform block, so smoothing is unnecessary. Downscaling always needs it,
    // or rows and columns would be dropped.
    const bool integerScale = destination.Width() % size.width == 0 && destination.Height() % size.height == 0;
    const platform::WindowState& window = GetMainWindow()->State();
    const bool smooth = destination.Width() < size.width || (!integerScale && screenState.smoothWindow);
    return {destination, smooth, window.exposeCount, window.minimized};
}

void SelectRenderer(Renderer wanted, bool gpuOnly) {
    if (IsLibraryStarted()) return;
    screenState.wanted = wanted;
    screenState.gpuOnly = gpuOnly;
}

void SetMovieHooks(const MovieHooks& hooks) { graphics.movies = hooks; }
void SetModelHooks(const ModelHooks& hooks) { graphics.models = hooks; }

// Runs as part of the message pump. Presents the front screen automatically, and repaints the window after it has been
// covered or resized.
static void UpdateWindow() {
    if (!graphics.backEnd) return;
    if (graphics.settings.screen == FrontScreen && GetMillisecondTime() - screenState.shownAt >= 32)
        PresentFrame();
    else if (GetMainWindow()->State().exposeCount != screenState.exposeCount)
        RefreshWindowScreen();
}

bool OpenBackEnd() {
    constexpr std::pair<Renderer, const BackEnd*> candidates[] = {{Renderer::OpenGL3, &OpenGL3BackEnd},
                                                                  {Renderer::OpenGL2, &OpenGL2BackEnd},
                                                                  {Renderer::Software, &SoftwareBackEnd}};
    for (const auto& [renderer, backEnd] : candidates) {
        if (renderer > screenState.wanted || !backEnd->open(screenState.gpuOnly)) continue;
        graphics.backEnd = backEnd;
        graphics.renderer = renderer;
        return true;
    }
    return false;
}

Result<void> StartGraphics() {
    if (graphics.backEnd) return {};
    StartHandles<Texture>(262144, "Texture");
    StartImages();
    StartMasks();
    Start3D();
    StartShaders();

    if (!OpenBackEnd()) {
        EndGraphics();
        return Report({"No renderer could be started"});
    }
    if (graphics.renderer == Renderer::Software)
        LogFormat("Using the software renderer: %s",
                  screenState.wanted == Renderer::Software ? "it was requested" : "no usable GPU was found");

    AddPumpStep(UpdateWindow);
    graphics.settings = {};
    graphics.warmedUp = {};
    SetRenderTarget(FrontScreen);
    ClearScreen();
    PresentFrame();
    return {};
}

void EndGraphics() {
    if (graphics.models.deleteAll) graphics.models.deleteAll();
    EndMasks();
    EndShaders();
    End3D();
    EndHandles(HandleType::Image);
    if (graphics.backEnd) SetRenderTarget(BackScreen);
    EndHandles(HandleType::Texture);
    if (graphics.backEnd) graphics.backEnd->close();
    graphics.backEnd = nullptr;
    graphics.settings = {};
}

Renderer GetRenderer() { return graphics.renderer; }
bool UsesGpu() {
    return graphics.backEnd ? graphics.renderer != Renderer::Software : screenState.wanted != Renderer::Software;
}

Size GetScreenSize() { return graphics.screen; }
int GetScreenColorDepth() { return graphics.colorDepth; }
void SetSmoothWindow(bool smooth) { screenState.smoothWindow = smooth; }
void SetFullScreenSize(FullScreen size) { SetFullScreenScaled(size == FullScreen::Fitted); }
void SetWaitForVSync(bool waits) { screenState.waitsForVSync = waits; }
bool GetWaitForVSync() { return screenState.waitsForVSync; }
void SetGraphicsRestoreCallback(void (*restore)()) { screenState.restore = restore; }

// Resets the draw area and the camera after the screen size has changed, unless a texture is the render target.
static void FitToScreen() {
    if (!graphics.target) SetDrawSurface(graphics.settings.screen, 0, 0);
}

Result<void> ChangeScreenMode(Size size, int colorDepth) {
    if (size.width <= 0 || size.height <= 0) return Report({"The screen's width and height must be positive"});
    if (colorDepth != 16 && colorDepth != 32) return Report({"The screen's colour depth must be 16 or 32 bits"});
    const Size old = graphics.screen;
    const int oldDepth = graphics.colorDepth;
    if (size == old && colorDepth == oldDepth) return {};
    graphics.screen = size;
    graphics.colorDepth = colorDepth;
    if (graphics.backEnd) {
        if (!graphics.backEnd->resizeScreen()) {
            graphics.screen = old;
            graphics.colorDepth = oldDepth;
            return Report({"The renderer can't create a screen of this size"});
        }
        FitToScreen();
    }
    SetWindowScreenSize(size);
    if (graphics.backEnd && screenState.restore) screenState.restore();
    return {};
}

void PresentFrame() {
    if (!graphics.backEnd || IsQuitRequested()) return;
    screenState.shownAt = GetMillisecondTime();
    screenState.exposeCount = GetMainWindow()->State().exposeCount;
    if (!graphics.backEnd->isLost || !graphics.backEnd->isLost()) return graphics.backEnd->showScreen();
    // The GPU context was lost, along with everything drawn so far, so this frame is dropped.
    RestoreGraphics();
    if (screenState.restore) screenState.restore();
}
bool SubmitFrame() {
    return graphics.backEnd && graphics.backEnd->submitScreen && !IsQuitRequested() && graphics.backEnd->submitScreen();
}
void RefreshWindowScreen() {
    if (!graphics.backEnd || IsQuitRequested()) return;
    screenState.exposeCount = GetMainWindow()->State().exposeCount;
    graphics.backEnd->showAgain();
}

bool IsScreenVisible() { return !GetMainWindow() || !GetMainWindow()->State().minimized; }

// ---- Draw settings ----

const DrawSettings& GetDrawSettings() { return graphics.settings; }

static Rect WholeTarget() { return AreaAt({}, graphics.targetSize); }

void SetRenderTarget(int screen) {
    SetDrawSurface(screen, 0, 0);
    ClearShadowMap(screen);
}
void SetDrawSurface(int screen, int face, int level) {
    if (!graphics.backEnd) return;
    WaitWhileInactive();
    // Present before looking up the texture, because the restore callback may delete textures.
    if (graphics.settings.screen == FrontScreen) PresentFrame();
    Texture* texture = LookupHandle<Texture>(screen);
    texture = texture && texture->image && texture->image->renderTarget ? LookupForWriting(screen) : nullptr;
    const bool isScreen = screen == BackScreen || screen == FrontScreen;
    graphics.settings.screen = screen, graphics.settings.face = face, graphics.settings.level = level;
    ResetCamera();
    graphics.target = texture;
    graphics.targetSize = isScreen   ? graphics.screen
                          : !texture ? Size{}
                          : level    ? texture->image->SizeOfLevel(level)
                                     : texture->size;
    graphics.backEnd->setRenderTarget(texture, face, level);
    FitMaskToTarget();
    SetDrawArea(WholeTarget());
}

void SetDrawArea(Rect area) {
    if (!graphics.backEnd) return;
    if (area.left > area.right) std::swap(area.left, area.right);
    if (area.top > area.bottom) std::swap(area.top, area.bottom);
    ClipRectToRect(area, WholeTarget());
    graphics.settings.area = area;
    graphics.backEnd->setArea();
}

void SetSecondTexture(const SecondTexture& second) {
    const bool exists = second.texture > 0 && LookupHandle<Texture>(second.texture);
    if (!exists && !graphics.settings.second.texture) return;
    graphics.settings.second = exists ? second : SecondTexture{};
    if (graphics.backEnd) graphics.backEnd->updateDrawSettings();
}

void SetMasked(bool masked) {
    if (std::exchange(graphics.settings.masked, masked) != masked && graphics.backEnd)
        graphics.backEnd->updateDrawSettings();
}

void SetDepth(std::optional<float> depth) {
    if (std::exchange(graphics.settings.depth, depth) != depth && graphics.backEnd)
        graphics.backEnd->updateDrawSettings();
}

void SetAddedColor(const std::array<int16_t, 3>& added) {
    if (std::exchange(graphics.settings.added, added) != added && graphics.backEnd)
        graphics.backEnd->updateDrawSettings();
}
void SetAlphaTest(Comparison test, Byte reference) {
    DrawSettings& settings = graphics.settings;
    if (settings.alphaTest == test && settings.alphaReference == reference) return;
    settings.alphaTest = test;
    settings.alphaReference = reference;
    if (graphics.backEnd) graphics.backEnd->updateDrawSettings();
}

void RestoreDrawSettings(const DrawSettings& wanted) {
    const DrawSettings& now = graphics.settings;
    if (now.screen != wanted.screen || now.face != wanted.face || now.level != wanted.level)
        SetDrawSurface(wanted.screen, wanted.face, wanted.level);
    SetDrawArea(wanted.area);
    SetSecondTexture(wanted.second);
    SetMasked(wanted.masked);
    SetAddedColor(wanted.added);
    SetAlphaTest(wanted.alphaTest, wanted.alphaReference);
    SetDepth(wanted.depth);
    graphics.settings.scene = wanted.scene;
}

void ClearScreen() { ClearArea(WholeTarget()); }
void ClearArea(Rect area) {
    if (!graphics.backEnd) return;
    ClipRectToRect(area, WholeTarget());
    if (area.IsEmpty()) return;
    graphics.backEnd->clear(area);
    if (graphics.backEnd->clearDepth) graphics.backEnd->clearDepth(area);
}

DrawOn::DrawOn(int screen) : screen(screen), before(graphics.settings), screenBefore(graphics.screen) {
    // Leaving the front screen would present a half-drawn frame.
    if (before.screen == FrontScreen) graphics.settings.screen = BackScreen;
    SetRenderTarget(screen);
    SetSecondTexture();
    SetMasked(false);
    SetAddedColor();
    SetAlphaTest();
    SetDepth();
}
DrawOn::~DrawOn() {
    // If the texture was deleted, the front screen is selected, and leaving it would present a half-drawn frame.
    const bool isDeleted = screen > 0 && graphics.settings.screen == FrontScreen && !LookupHandle<Texture>(screen);
    if (isDeleted) graphics.settings.screen = BackScreen;
    RestoreDrawSettings(before);
    if (graphics.screen != screenBefore) FitToScreen();
}

}  // namespace library
