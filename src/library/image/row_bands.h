// Spreads pixel processing across the CPU's cores.
#pragma once
#include <functional>

namespace library {

// Approximate cost per pixel on one core, in picoseconds. Threads are woken only if there is enough work to justify it.
enum class PixelCost : int { Cheap = 80, Fair = 110, Moderate = 300, Expensive = 3000 };

// Splits the rows into bands and calls work(top, bottom) for them in parallel. Returns when all are done. A small job
// runs as a single band on the calling thread.
void ForRowBands(int rows, int rowPixels, PixelCost cost, const std::function<void(int top, int bottom)>& work);

}  // namespace library
