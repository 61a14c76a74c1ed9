#include "interpreter/system_variables.h"

#include <algorithm>

#include "game.h"

namespace varn {
namespace {

using Read = int (*)(Game&, Game_SaveSnapshot&);
using Write = void (*)(Game_SaveSnapshot&, int);

// A variable that is a field of the system state: `field` gives it.
template <auto field>
constexpr Read ReadField = [](Game&, Game_SaveSnapshot& state) { return int(field(state.system)); };
template <auto field>
constexpr Write WriteField = [](Game_SaveSnapshot& state, int value) {
    auto& place = field(state.system);
    place = std::remove_reference_t<decltype(place)>(value);
};

#define FIELD(name) \
    [](Game_SystemState & system) -> auto& { return system.name; }

template <auto field>
constexpr SystemVariable Plain(int number, std::string_view name, void (*effect)(Game&, int) = nullptr) {
    return {number, name, ReadField<field>, WriteField<field>, effect};
}

constexpr SystemVariable Table[] = {
    Plain<FIELD(faceNumber)>(0, "face number"),
    {109, "version of the runtime x 100", [](Game&, Game_SaveSnapshot&) { return BasicInfoData::RuntimeVersion; },
     nullptr},
};

}  // namespace

std::span<const SystemVariable> SystemVariables() { return Table; }
std::span<const SystemText> SystemTexts() { return {}; }

const SystemVariable* FindSystemVariable(int number) {
    const auto found = std::ranges::lower_bound(Table, number, {}, &SystemVariable::number);
    return found != std::end(Table) && found->number == number ? found : nullptr;
}
const SystemText* FindSystemText(int) { return nullptr; }

}  // namespace varn
