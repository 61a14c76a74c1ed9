#include "game/play/commands/values.h"

#include "game/data/text.h"
#include "game/play/scripts/arithmetic.h"
#include "game/play/scripts/script_text.h"
#include "game/play/scripts/variables.h"
#include "game/state/report.h"

namespace varn {

int ApplyOperator(Game& game, int assign, int old, int value, bool wrap) {
    const auto op = Operator(std::clamp(assign, 0, int(Operator::Count) - 1));
    if (DividesByZero(op, value)) WriteDebugLine(game, "/ 0");
    return Calculate(op, old, value, game.state.variables.random, wrap);
}

void AssignNumber(Game& game, VariableId to, int assign, int value, bool wrap) {
    const Variables variables(game);
    const int old = assign ? variables.Number(to) : 0;
    variables.Put(to, ApplyOperator(game, assign, old, value, wrap));
}

void AssignText(Game& game, VariableId to, int assign, std::string_view text) {
    std::string whole = assign ? Variables(game).Text(to) : std::string();
    PutText(whole, TextPlacement(assign), text);
    Variables(game).Put(to, whole);
}

void StoreText(Game& game, VariableId to, std::string_view text) {
    const Variables variables(game);
    if (variables.HoldsText(to))
        variables.Put(to, text);
    else
        variables.Put(to, ReadNumber(text));
}

std::string ReadAsText(Game& game, VariableId id) {
    const Variables variables(game);
    return variables.HoldsText(id) ? variables.Text(id) : std::to_string(variables.Number(id));
}

}  // namespace varn
