// Work on many pixels, spread over the processor's cores.
#pragma once
#include <functional>

namespace library {

// What a pixel costs on one core, in picoseconds, roughly: threads are woken only where that pays.
enum class PixelCost : int { Cheap = 80, Fair = 110, Moderate = 300, Dear = 3000 };

// Calls work(top, bottom) for bands of rows that together are all, several at a time; returns when they are done.
// Little work is one band on the caller's thread.
void ForRowBands(int rows, int rowPixels, PixelCost cost, const std::function<void(int top, int bottom)>& work);

}  // namespace library
