#include "app/run_game.h"
#include "icon.h"
#include "platform/system.h"
#include "window/window.h"

int main(int count, char** arguments) {
    platform::UseLargePages();
    platform::SetProgramPath(arguments[0]);
    library::SetWindowIcon({IconSide, IconSide}, DrawIcon());
    return varn::RunGame({arguments, arguments + count});
}
