#include "library/graphics/drawing.h"
#include "library/graphics/frames.h"
#include "library/graphics/screens.h"
#include "library/library.h"

int main() {
    if (!library::StartLibrary()) return 1;
    for (int x = 0; library::NextFrame(); ++x) {
        library::ClearScreen();
        library::DrawBox({x % 640, 200, x % 640 + 80, 280}, {255, 200, 80});
    }
}
