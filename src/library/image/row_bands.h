// Work on many pixels, spread over the processor's cores.
#pragma once
#include <functional>

namespace library {

// Calls work(top, bottom) for bands of rows that together are all, several at a time; returns when they are done. Small
// images are one band on the caller's thread.
void ForRowBands(int rows, int rowPixels, const std::function<void(int top, int bottom)>& work);

}  // namespace library
