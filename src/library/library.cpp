#include "library.h"

#include "core/state.h"

namespace DoRir {

int LibraryStartUp() {
    SetLibraryStarted(true);
    return 0;
}

void LibraryShutDown() { SetLibraryStarted(false); }

}  // namespace DoRir
