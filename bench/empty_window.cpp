// The library's window with nothing in it, for `startup`.
#include "graphics/screens.h"
#include "library.h"

int main() {
    library::ChangeScreenMode(1280, 720, 32, 60);
    return library::LibraryStartUp();
}
