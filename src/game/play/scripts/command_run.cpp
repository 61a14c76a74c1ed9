#include "game/play/scripts/command_run.h"

#include "game/data/tokens.h"
#include "game/play/scripts/script_text.h"

namespace varn {

int CommandRun::Int(size_t i) const {
    const auto parameter = info.intParameters[i];
    const int value = i < IntCount() ? command.args[i + 1] : parameter.fallback;
    return parameter.kind == 'v' ? Variables(game).Number(value) : value;
}

std::string CommandRun::Text(size_t i) const {
    const char kind = info.textParameters[i].kind;
    const std::string_view text = command.Text(i);
    if (kind == 'C') return std::string(text);
    const std::string expanded = ExpandText(game, Call(), text, kind == 'P');
    return kind == 'O' ? SpellOutTokens(expanded) : expanded;
}

void CommandRun::Wait(WaitFor condition, int a, int b) const {
    interpreter.wait = {.condition = condition, .a = a, .b = b};
}

void CommandRun::WaitFrames(int frames) const {
    if (frames > 0) interpreter.wait = {.condition = WaitFor::Frames, .frames = frames};
}

void CommandRun::WaitUntil(WaitFor condition, int a, int b) const {
    if (!IsOver(game, condition, a, b)) Wait(condition, a, b);
}

void CommandRun::RunAgain() const {
    --Call().next;
    Wait(WaitFor::Frames);
}

}  // namespace varn
