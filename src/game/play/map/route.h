// The steps that routes are made of. docs/event-commands.md tells what each of them does.
#pragma once
#include <span>
#include <string_view>

#include "game/play/scripts/command_table.h"

namespace varn {

struct Game;
struct Character;

struct RouteStep {
    enum Takes : uint8_t { NoTime, Turn, Move };  // steps that take time end the run of a frame
    struct Action {
        Takes takes = NoTime;
        void (*run)(Game&, Character&, int a, int b) = nullptr;
        // Or this one: an event that goes by itself may start on the hero.
        void (*step)(Game&, Character&, bool touches) = nullptr;
    };
    RouteCode code;
    std::string_view name;
    std::string_view numbers;  // written and read as those of commands
    Action action;
    Parameters parameters = numbers;
};

std::span<const RouteStep> RouteSteps();  // by code

}  // namespace varn
