// The functions that a Live2D core library must have.
#pragma once
#include <functional>

namespace library {

// Asks `find` for each of them; the first one that is missing is logged. -1: not all are there.
int CheckLive2DFunctions(const std::function<void*(const char* name)>& find);

}  // namespace library
