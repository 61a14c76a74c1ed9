// Tracks whether the library is running, so that settings that must be made before start-up can be rejected afterwards.
#pragma once

namespace library {

bool IsLibraryStarted();               // true from the end of StartLibrary to the start of EndLibrary
void SetLibraryStarted(bool started);  // called by StartLibrary and EndLibrary

}  // namespace library
