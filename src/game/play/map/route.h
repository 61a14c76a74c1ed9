// The steps that make up a move route. Each step is documented in docs/event-commands.md.
#pragma once
#include <span>
#include <string_view>

#include "game/play/scripts/command_table.h"

namespace varn {

struct Game;
struct Character;

struct RouteStep {
    enum ActionKind : uint8_t { Instant, Turn, Move };  // a Turn or Move is the last step run in that frame
    struct Action {
        ActionKind kind = Instant;
        void (*run)(Game&, Character&, int a, int b) = nullptr;
        // Alternative to `run`, for steps in which an event moving by itself can start by touching the hero.
        void (*runWithTouch)(Game&, Character&, bool touches) = nullptr;
    };
    RouteCode code;
    std::string_view name;
    std::string_view numbers;  // same notation and handling as the arguments of commands
    Action action;
    Parameters parameters = numbers;
};

std::span<const RouteStep> RouteSteps();  // sorted by code

}  // namespace varn
