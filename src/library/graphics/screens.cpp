#include "graphics/screens.h"

#include "core/clock.h"
#include "core/log.h"
#include "core/state.h"
#include "graphics/masks.h"
#include "graphics/state.h"
#include "image/image_file.h"
#include "platform/window.h"
#include "window/window.h"

namespace library {

GraphicsState graphics;

static struct {
    bool softwareWanted = false;
    int presentFilter = 0;
    void (*restore)() = nullptr;
    int64_t shownAt = 0;   // milliseconds
    unsigned exposed = 0;  // of the window, when it was shown last
} service;

const DrawSettings& CurrentDrawSettings() { return graphics.settings; }
Appearance GetAppearance() {
    const Rect place = GetLetterboxRect();
    const Size size = graphics.screen;
    // At whole scales every pixel becomes a square of equal ones, so there is nothing to smooth. A smaller picture
    // would lose rows and columns.
    const bool whole = place.Width() % size.width == 0 && place.Height() % size.height == 0;
    const platform::WindowState& window = GetMainWindow()->State();
    const bool smooth = place.Width() < size.width || (!whole && service.presentFilter != 1);
    return {place, smooth, window.exposed, window.minimized};
}

int SelectGraphicsApi(int choice) {
    if (IsLibraryStarted() || choice < 0 || choice > 3) return -1;
    service.softwareWanted = choice == 0;
    return 0;
}

void SetMovieHooks(const MovieHooks& hooks) { graphics.movies = hooks; }
void SetModelHooks(const ModelHooks& hooks) { graphics.models = hooks; }

// Pump step. Drawing on the front screen is seen without presenting, and a window keeps its picture when it was covered
// or got another size.
static void ServeWindow() {
    if (!graphics.backEnd) return;
    if (graphics.settings.screen == FrontScreen && GetMillisecondTime() - service.shownAt >= 32)
        PresentFrame();
    else if (GetMainWindow()->State().exposed != service.exposed)
        RefreshWindowScreen();
}

int InitGraphics() {
    if (graphics.backEnd) return 0;
    InitHandleType<Graph>(HandleType::Graph, 262144, "Graph");
    InitSoftImages();
    InitMasks();

    const BackEnd* backEnd = service.softwareWanted ? &SoftwareBackEnd : &D3D11BackEnd;
    if (backEnd->initializeGraphics()) {
        if (backEnd == &SoftwareBackEnd || SoftwareBackEnd.initializeGraphics()) {
            TerminateGraphics();
            return -1;
        }
        backEnd = &SoftwareBackEnd;
    }
    graphics.backEnd = backEnd;
    graphics.api = backEnd == &SoftwareBackEnd ? GraphicsApiType::Software : GraphicsApiType::Direct3D11;

    AddPumpStep(ServeWindow);
    graphics.settings = {};
    SelectDrawScreen(FrontScreen);
    ClearWholeDrawScreen();
    PresentFrame();
    return 0;
}

int TerminateGraphics() {
    if (graphics.models.deleteAll) graphics.models.deleteAll();
    TerminateMasks();
    TerminateHandleType(HandleType::SoftImage);
    if (graphics.backEnd) SelectDrawScreen(BackScreen);
    TerminateHandleType(HandleType::Graph);
    if (graphics.backEnd) Do(graphics.backEnd->terminateGraphics);
    graphics.backEnd = nullptr;
    graphics.settings = {};
    return 0;
}

GraphicsApiType GetGraphicsApiType() { return graphics.api; }
bool IsGpuRenderingActive() {
    return graphics.backEnd ? graphics.api != GraphicsApiType::Software : !service.softwareWanted;
}

Size QueryScreenSize() { return graphics.screen; }
void SetPresentFilter(int filter) { service.presentFilter = filter; }
void SetGraphicsRestoreCallback(void (*restore)()) { service.restore = restore; }

int ChangeScreenMode(int width, int height, int depth, int /*refreshRate*/) {
    if (width <= 0 || height <= 0 || (depth != 0 && depth != 8 && depth != 16 && depth != 32)) return -1;
    const Size old = graphics.screen, wanted = {width, height};
    if (wanted == old) return 0;
    graphics.screen = wanted;
    if (graphics.backEnd) {
        if (Do(graphics.backEnd->resizeScreen)) {
            LogWrite("画面モードの変更に失敗しました\n");
            graphics.screen = old;
            return -1;
        }
        if (!graphics.screenGraph) SelectDrawScreen(graphics.settings.screen);
    }
    SetWindowScreenSize(wanted);
    if (graphics.backEnd && service.restore) service.restore();
    return 0;
}

int PresentFrame() {
    if (!graphics.backEnd || GetLibraryEndRequest()) return -1;
    if (graphics.models.drawPending) graphics.models.drawPending();
    service.shownAt = GetMillisecondTime();
    service.exposed = GetMainWindow()->State().exposed;
    return Do(graphics.backEnd->flipScreen);
}
int RefreshWindowScreen() {
    if (!graphics.backEnd || GetLibraryEndRequest()) return -1;
    service.exposed = GetMainWindow()->State().exposed;
    return Do(graphics.backEnd->refreshWindow);
}

// The pixels of the draw screen, or of a graph, in their own format. The view serves until the next call.
static int ViewPixels(Rect area, ImageView& view, int graph = -1) {
    Graph* data = graph < 0 ? graphics.screenGraph : LookupHandle<Graph>(graph);
    if (!graphics.backEnd || (graph >= 0 && !data)) return -1;
    if (!Contains(data ? data->size : graphics.screen, area)) return -1;
    return Do(graphics.backEnd->readDrawScreenImage, area, view, data);
}

int ReadDrawScreenToBaseImage(Rect area, ImageView& image) {
    ImageView pixels;
    const Size size = SizeOf(area);
    if (size.width > image.width || size.height > image.height || ViewPixels(area, pixels)) return -1;
    return BltWholeBaseImage(pixels, image);
}

int SaveDrawScreenRegionAsPng(Rect area, std::string_view path, int level) {
    return SaveGraphRegionAsPng(-1, area, path, level);
}
int SaveGraphRegionAsPng(int graph, Rect area, std::string_view path, int level) {
    ImageView pixels;
    return ViewPixels(area, pixels, graph) ? -1 : WriteBaseImageAsPNG(path, pixels, level);
}
int SaveDrawScreenRegionAsJpeg(Rect area, std::string_view path, int quality) {
    ImageView pixels;
    return ViewPixels(area, pixels) ? -1 : WriteBaseImageAsJPEG(path, pixels, quality);
}

}  // namespace library
