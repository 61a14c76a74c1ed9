#include "core/state.h"

namespace DoRir {

static bool libraryStarted = false;

bool IsLibraryStarted() { return libraryStarted; }
void SetLibraryStarted(bool started) { libraryStarted = started; }

}  // namespace DoRir
