#include "app/run_game.h"
#include "platform/system.h"

int main(int count, char** arguments) {
    platform::UseLargePages();
    platform::SetProgramPath(arguments[0]);
    return varn::RunGame({arguments, arguments + count});
}
