#include "graphics/filters.h"

#include <algorithm>

#include "graphics/state.h"
#include "image/filter_rules.h"

namespace library {

// The pixels themselves; with 32 bits each, as if all had alpha.
static ImageView PixelsOf(Graph& graph) {
    const auto pixels = graphics.backEnd->readPixels(&graph, AreaAt({}, graph.size));
    ImageView view = pixels ? *pixels : ImageView();
    if (view.format.bytesPerPixel == 4) view.format = ARGB32;
    return view;
}

static int FilterOnProcessor(Graph& from, Graph& to, const GraphFilter& filter, Graph* chroma) {
    // In software drawing the pixels are worked on where they lie, unless the target's lie among them.
    const bool inMemory = graphics.api == GraphicsApiType::Software;
    const auto read = [&](Graph& graph, BaseImage& copy) -> ImageView {
        const ImageView pixels = PixelsOf(graph);
        if (inMemory && (graph.image != to.image || graph.Pixels() == to.Pixels())) return pixels;
        return copy = CopyBaseImage(pixels);
    };
    BaseImage copy, chromaCopy, opaque;
    ImageView source = read(from, copy);
    const ImageView second = chroma ? read(*chroma, chromaCopy) : ImageView();
    if (!source.pixels || (chroma && !second.pixels)) return -1;
    if (!chroma) source = source.Part({0, 0, to.size.width, to.size.height});  // a blur goes on beyond its edges
    if (to.image->HasAlpha() && !from.image->HasAlpha() && !chroma) {
        source.format = XRGB32;
        opaque = MakeBaseImage(source.width, source.height, ARGB32);
        if (!opaque || BltWholeBaseImage(source, opaque)) return -1;
        source = opaque;
    }
    if (inMemory && to.size.width >= source.width && to.size.height >= source.height) {
        ImageView result = PixelsOf(to);
        return FilterBaseImage(source, result, filter, chroma ? &second : nullptr);
    }
    BaseImage result = MakeBaseImage(source.width, source.height, ARGB32);
    if (!result || FilterBaseImage(source, result, filter, chroma ? &second : nullptr)) return -1;
    const YuvToRgb* yuv = std::get_if<YuvToRgb>(&filter);
    const Rect area = {0, 0, std::min(yuv && yuv->rightAlpha ? source.width / 2 : source.width, to.size.width),
                       std::min(source.height, to.size.height)};
    return graphics.backEnd->writePixels(to, {}, result, area) ? 0 : -1;
}

int ApplyGraphFilterToGraph(int source, int target, const GraphFilter& filter) {
    Graph *from = LookupHandle<Graph>(source), *to = LookupHandle<Graph>(target);
    if (!from || !to) return -1;
    const auto hasColors = [](const Graph& graph) { return graph.image->format <= GraphFormat::XRGB8; };
    const YuvToRgb* yuv = std::get_if<YuvToRgb>(&filter);
    Graph* chroma = yuv ? LookupHandle<Graph>(yuv->chromaGraph) : nullptr;
    if (!hasColors(*to) || (yuv ? !chroma : !hasColors(*from))) return -1;
    if (chroma && (chroma->image->format == GraphFormat::R8 ||  // it needs two values for a pixel
                   CountHalvings(from->size.width, chroma->size.width) < 0 ||
                   CountHalvings(from->size.height, chroma->size.height) < 0))
        return -1;
    if (from->image->movie >= 0 && graphics.movies.update) graphics.movies.update(from->image->movie);
    if (graphics.backEnd->filter && graphics.backEnd->filter(*from, *to, filter, chroma)) return 0;
    return FilterOnProcessor(*from, *to, filter, chroma);
}

int ApplyGraphFilter(int graph, const GraphFilter& filter) { return ApplyGraphFilterToGraph(graph, graph, filter); }

}  // namespace library
