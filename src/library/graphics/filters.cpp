#include "graphics/filters.h"

#include "graphics/state.h"

namespace DoRir {

// The pixels themselves; with 32 bits each, as if all had alpha.
static ImageView PixelsOf(GraphHandleData& graph) {
    const Size size = graph.GetSize();
    ImageView pixels;
    graphics.backEnd->readDrawScreenImage({0, 0, size.width, size.height}, pixels, &graph);
    if (pixels.format.bytesPerPixel == 4) pixels.format = ARGB32;
    return pixels;
}

int ApplyGraphFilterToGraph(int source, int target, const GraphFilter& filter) {
    GraphHandleData *from = LookupHandle<GraphHandleData>(source), *to = LookupHandle<GraphHandleData>(target);
    if (!from || !to) return -1;
    const YuvToRgb* yuv = std::get_if<YuvToRgb>(&filter);
    if (yuv && !LookupHandle<GraphHandleData>(yuv->chromaGraph)) return -1;
    if (from->image->movie >= 0 && graphics.movies.update) graphics.movies.update(from->image->movie);
    if (graphics.backEnd->filterGraph) return graphics.backEnd->filterGraph(*from, *to, filter);

    ImageView pixels = PixelsOf(*from), result = PixelsOf(*to);
    const ImageView second = yuv ? PixelsOf(*LookupHandle<GraphHandleData>(yuv->chromaGraph)) : ImageView();
    BASEIMAGE opaque;
    if (to->image->HasAlpha() && !from->image->HasAlpha() && !yuv) {
        pixels.format = XRGB32;
        opaque = MakeBaseImage(pixels.width, pixels.height, ARGB32);
        if (!opaque || BltWholeBaseImage(pixels, opaque)) return -1;
        pixels = opaque;
    }
    return FilterBaseImage(pixels, result, filter, yuv ? &second : nullptr);
}

int ApplyGraphFilter(int graph, const GraphFilter& filter) { return ApplyGraphFilterToGraph(graph, graph, filter); }

}  // namespace DoRir
