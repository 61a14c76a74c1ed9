#include "game/app/run_game.h"
#include "icon.h"
#include "library/window/window.h"
#include "platform/system.h"

int main(int count, char** arguments) {
    platform::UseHugePages();
    platform::SetProgramPath(arguments[0]);
    library::SetWindowIcon({IconSide, IconSide}, DrawIcon());
    return varn::RunGame({arguments, arguments + count});
}
