#include "library.h"
#include "platform/system.h"

int main(int, char** arguments) {
    platform::UseLargePages();
    platform::SetProgramPath(arguments[0]);
    return DoRir::LibraryStartUp() == 0 ? 0 : 1;
}
