// Opens an empty window with the library, for the `startup` benchmark.
#include <cstdlib>

#include "library/graphics/screens.h"
#include "library/library.h"

int main() {
    if (!library::ChangeScreenMode({1280, 720})) std::abort();
    return library::StartLibrary() ? 0 : 1;
}
