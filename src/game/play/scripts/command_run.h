// One command while it runs: who runs it, and its arguments, read when the handler asks for them.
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

// Whether the wait of this interpreter is over. What comes with its end has then happened.
bool WaitIsOver(Game& game, Interpreter& interpreter);
bool IsOver(Game& game, WaitFor thing, int a, int b);

class CommandRun {
public:
    CommandRun(Game& game, Interpreter& interpreter, const EventCommand& command, const CommandInfo& info)
        : game(game), interpreter(interpreter), command(command), info(info) {}

    Game& game;
    Interpreter& interpreter;
    const EventCommand& command;
    const CommandInfo& info;

    Interpreter::Call& Call() const { return interpreter.calls.back(); }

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
        if (to) Variables(game).Put(to, value);
    }

    // What the script waits for before its next command. Without one of these that runs at once.
    void Wait(WaitFor what, int a = 0, int b = 0) const;
    void WaitFrames(int frames) const;                          // below 1: no wait
    void WaitUntil(WaitFor thing, int a = 0, int b = 0) const;  // no wait when it is over already
    void TryAgain() const;                                      // this command runs once more, in the next frame
};

}  // namespace varn
