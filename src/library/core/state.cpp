#include "library/core/state.h"

namespace library {

static bool libraryStarted = false;

bool IsLibraryStarted() { return libraryStarted; }
void SetLibraryStarted(bool started) { libraryStarted = started; }

}  // namespace library
