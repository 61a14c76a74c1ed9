#include "graphics/filters.h"

#include "graphics/state.h"

namespace DoRir {

// A copy of the graph's pixels; empty when they can't be had.
static BASEIMAGE ReadGraph(int graph) {
    Size size;
    ImageView pixels;
    if (GetGraphDimensions(graph, size) || LockDrawScreenPixels({0, 0, size.width, size.height}, pixels, graph))
        return {};
    return CopyBaseImage(pixels);
}
static BASEIMAGE ReadGraphAsARGB(int graph) {
    const BASEIMAGE pixels = ReadGraph(graph);
    BASEIMAGE converted = MakeBaseImage(pixels.width, pixels.height, ARGB32);
    if (!pixels || !converted || BltWholeBaseImage(pixels, converted)) return {};
    return converted;
}

int ApplyGraphFilterToGraph(int source, int target, const GraphFilter& filter) {
    GraphHandleData *from = LookupHandle<GraphHandleData>(source), *to = LookupHandle<GraphHandleData>(target);
    if (!from || !to) return -1;
    const YuvToRgb* yuv = std::get_if<YuvToRgb>(&filter);
    if (yuv && !LookupHandle<GraphHandleData>(yuv->chromaGraph)) return -1;
    if (from->image->movie >= 0 && graphics.movies.update) graphics.movies.update(from->image->movie);
    if (graphics.backEnd->filterGraph) return graphics.backEnd->filterGraph(*from, *to, filter);

    const BASEIMAGE pixels = yuv ? ReadGraph(source) : ReadGraphAsARGB(source);
    const BASEIMAGE second = yuv ? ReadGraph(yuv->chromaGraph) : BASEIMAGE();
    BASEIMAGE result = ReadGraphAsARGB(target);
    if (!pixels || !result || FilterBaseImage(pixels, result, filter, yuv ? &second : nullptr)) return -1;
    return TransferBaseImageToGraph(result, result.Bounds(), target, {});
}

int ApplyGraphFilter(int graph, const GraphFilter& filter) { return ApplyGraphFilterToGraph(graph, graph, filter); }

}  // namespace DoRir
