// Filters over whole graphs: on the graphics device where there is one, else on the processor, with the same result.
#pragma once
#include "image/filter.h"

namespace library {

// The second form writes the filtered source into the top left of the target. -1 for a stale graph or one
// without colours. YuvToRgb wants a chroma graph of the source's size, a half or a quarter a side.
int ApplyGraphFilter(int graph, const GraphFilter& filter);
int ApplyGraphFilterToGraph(int source, int target, const GraphFilter& filter);

}  // namespace library
