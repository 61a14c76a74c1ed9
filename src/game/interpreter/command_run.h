// One command while it runs: who runs it, and its arguments, read when the handler asks for them.
#pragma once
#include <array>
#include <string>
#include <string_view>

#include "game.h"
#include "interpreter/command_table.h"
#include "interpreter/report.h"
#include "interpreter/script.h"

namespace varn {

// What a waiting script waits for. `a` and `b` of its Wait belong to it.
enum class WaitFor : int { Nothing, Frames, Message, Choice };

class CommandRun {
public:
    CommandRun(Game& game, Game_EventInterpreter& interpreter, const EventCommand& command, const CommandInfo& info)
        : game(game), interpreter(interpreter), command(command), info(info) {}

    Game& game;
    Game_EventInterpreter& interpreter;
    const EventCommand& command;
    const CommandInfo& info;

    Game_EventInterpreter::Call& Call() const { return interpreter.calls.back(); }

    // Each argument is read once and from left to right: random numbers and reports must repeat in a replay.
    int Int(size_t i) const;
    template <size_t N>
    std::array<int, N> Ints(size_t first = 0) const {
        std::array<int, N> values;
        for (size_t i = 0; i < N; ++i) values[i] = Int(first + i);
        return values;
    }
    size_t IntCount() const { return command.args.empty() ? 0 : command.args.size() - 1; }
    std::string Text(size_t i) const;
    size_t TextCount() const { return command.texts.size(); }

    void Store(VariableId to, int value) const {  // 0: no result wanted
        if (to) Game_VariableStore::SetInt(game, to, value);
    }

    Next WaitFrames(int frames) const;  // below 1: no wait
    Next Wait(WaitFor what, int a = 0, int b = 0) const;
};

}  // namespace varn
