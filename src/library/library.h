// The game library as a whole: the start and the end of its modules, in the one order that works.
#pragma once

namespace library {

int LibraryStartUp();    // the window first; -1: the program can't run
void LibraryShutDown();  // in reverse order; the window goes last

}  // namespace library
