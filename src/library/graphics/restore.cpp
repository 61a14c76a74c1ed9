#include "graphics/restore.h"

#include <unordered_map>
#include <utility>

#include "core/log.h"
#include "graphics/state.h"
#include "window/window.h"

namespace library {

static bool keepsSources = true;
void SetSourcesKept(bool kept) {
    keepsSources = kept;
    if (kept) return;
    ForEachHandle<Graph>([](int, Graph& graph) {
        if (graph.image) graph.image->source = nullptr;
    });
}
bool AreSourcesKept() { return keepsSources && graphics.backEnd->tellsOfLoss && graphics.backEnd->tellsOfLoss(); }
void KeepSource(int graph, std::function<BaseImage()> read, Point corner) {
    LookupHandle<Graph>(graph)->image->source =
        std::make_shared<const PixelSource>(PixelSource{std::move(read), corner});
}

static bool Refill(const std::shared_ptr<GraphImage>& image) {
    if (!image->source) return false;
    BaseImage pixels = image->source->read();
    if (pixels && image->rule) pixels = TakeChannel(pixels, 2);
    const Point corner = image->source->corner;
    return pixels && Contains({pixels.width, pixels.height}, AreaAt(corner, image->size)) &&
           WriteWhole(image, pixels, corner);
}

void RestoreGraphics() {
    LogWrite("グラフィックを復帰します\n");
    ForEachHandle<Graph>([](int, Graph& graph) {
        if (graph.image) graphics.backEnd->releasePixels(*graph.image);
    });
    graphics.backEnd->close();
    const DrawSettings before = std::exchange(graphics.settings, {});
    if (!OpenBackEnd()) return RequestLibraryEnd();

    std::unordered_map<const GraphImage*, bool> restored;
    ForEachHandle<Graph>([&](int, Graph& graph) {
        if (!graph.image) return;
        const auto [image, isFirst] = restored.try_emplace(graph.image.get());
        if (isFirst) image->second = graphics.backEnd->makePixels(*graph.image) && Refill(graph.image);
        if (!image->second && graph.lost) *graph.lost = 1;
    });
    SendWholeMask();
    SetDrawSurface(before.screen, before.face, before.level);  // the new device knows of none
    ReturnTo(before);
    LogWrite("グラフィックの復帰が完了しました\n");
}

}  // namespace library
