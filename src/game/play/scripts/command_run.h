// The context that a command handler runs in: the interpreter, the command and its arguments, evaluated on demand.
#pragma once
#include <array>
#include <string>
#include <string_view>

#include "game/play/scripts/command_table.h"
#include "game/play/scripts/interpreter.h"
#include "game/play/scripts/script.h"
#include "game/play/scripts/variables.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {

enum ScreenColorPart { ToneColor = 1, FlashColor = 2 };

// Returns whether the interpreter's wait has ended. If so, also completes it, e.g. by storing the player's choice.
bool WaitIsOver(Game& game, Interpreter& interpreter);
bool IsOver(Game& game, WaitFor condition, int a, int b);

class CommandRun {
public:
    CommandRun(Game& game, Interpreter& interpreter, const EventCommand& command, const CommandInfo& info)
        : game(game), interpreter(interpreter), command(command), info(info) {}

    Game& game;
    Interpreter& interpreter;
    const EventCommand& command;
    const CommandInfo& info;

    Interpreter::Call& Call() const { return interpreter.calls.back(); }

    // Read each argument once, from left to right, so that a replay produces the same random numbers and reports.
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

    void Store(VariableId to, int value) const {  // does nothing if `to` is 0
        if (to) Variables(game).Put(to, value);
    }

    // These make the script wait before its next command, which otherwise runs immediately.
    void Wait(WaitFor condition, int a = 0, int b = 0) const;
    void WaitFrames(int frames) const;                              // doesn't wait if `frames` is less than 1
    void WaitUntil(WaitFor condition, int a = 0, int b = 0) const;  // doesn't wait if `condition` has already finished
    void RunAgain() const;                                          // in the next frame
};

}  // namespace varn
