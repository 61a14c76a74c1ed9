// Whether the library runs: settings that must come before its start are refused once it does.
#pragma once

namespace library {

bool IsLibraryStarted();               // between the end of the start and the beginning of the end
void SetLibraryStarted(bool started);  // StartLibrary and EndLibrary tell

}  // namespace library
