#include "game/play/scripts/variables.h"

#include <algorithm>
#include <iterator>

#include "game/data/tokens.h"
#include "game/play/map/people.h"
#include "game/play/scripts/character_fields.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/system_variables.h"
#include "game/play/scripts/text_budget.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {
namespace {

// A resolved variable id, in the running game or in a saved one.
struct ResolvedVariable {
    Game& game;
    SavedGame& state;
    VariableId id;
    VariableAddress address;

    ResolvedVariable(Game& game, SavedGame* saved, int map, VariableId id)
        : game(game), state(saved ? *saved : game.state), id(id), address(DecodeVariableId(id)) {
        if (address.kind == VariableAddress::EventSelf) address.map = map < 0 ? state.map.id : map;
        if (!IsLive()) return;
        if (const Interpreter::Call* call = game.now.scripts->RunningCall()) FindOwner(*call);
    }

    // Resolves "this event" and "this common event" to the ones that are running.
    void FindOwner(const Interpreter::Call& call) {
        switch (address.kind) {
            case VariableAddress::OwnEventSelf:
                if (call.eventId < 0) return;
                address.kind = VariableAddress::EventSelf;
                address.owner = call.eventId;
                address.map = call.mapId;
                return;
            case VariableAddress::OwnCommonSelf:
            case VariableAddress::OwnCommonText:
                if (call.script->commonEvent < 0) return;
                address.kind = address.kind == VariableAddress::OwnCommonSelf ? VariableAddress::CommonSelf
                                                                              : VariableAddress::CommonText;
                address.owner = call.script->commonEvent;
                return;
            case VariableAddress::Field:
            case VariableAddress::Image:
                if (address.owner == ThisEvent) address.owner = RunningEvent(game);
                return;
            default: return;
        }
    }

    bool IsLive() const { return &state == &game.state; }
    // Returns a pointer to the variable in the store, or null if its index is out of range.
    int* StoredNumber() const {
        VariableStore& store = state.variables;
        return address.index < store.SetSize(address.owner)
                   ? &store.numbers[size_t(store.setStart[size_t(address.owner)] + address.index)]
                   : nullptr;
    }
    int* CommonNumber() const {
        VariableStore& store = state.variables;
        return address.owner < store.CountCommonEvents()
                   ? &store.numbers[store.CommonStart(address.owner) + size_t(address.index)]
                   : nullptr;
    }
    std::string* CommonText() const {
        auto& texts = state.variables.commonTexts;
        return size_t(address.owner) < texts.size()
                   ? &texts[size_t(address.owner)][size_t(address.index - FirstCommonText)]
                   : nullptr;
    }
    Database& CellDatabase() const {
        return address.owner == Database::Changeable ? state.changeable : *FindDatabase(game, address.owner);
    }
    Cell CellAddress() const { return {address.type, address.data, address.index}; }
    bool CellExists() const { return Exists(CellDatabase(), CellAddress()); }
    bool CellIsText() const { return CellDatabase()[address.type].IsText(address.index); }
    void ReportMissing() const { ReportMissingCell(game, CellDatabase(), CellAddress()); }
};

// The accessors for each kind of variable. An accessor that fails is responsible for reporting why. Those that a row of
// `Table` omits default to the ones below, which treat the access as an invalid id or a type mismatch.
int ReadInvalidNumber(const ResolvedVariable& variable) {
    Report(variable.game, "Attempted to read a variable with an invalid ID => ID %d", variable.id);
    return 0;
}
std::string ReadInvalidText(const ResolvedVariable& variable) {
    ReadInvalidNumber(variable);
    return {};
}
std::string ReadTypeMismatch(const ResolvedVariable&) { return "<<ERROR>>"; }

bool RejectNumber(const ResolvedVariable& variable, int value) {
    Report(variable.game, "Storage loc %d  Substitute  %d  Variable Process error, unable to replace", variable.id,
           value);
    return false;
}
bool RejectText(const ResolvedVariable& variable, std::string_view text) {
    Report(variable.game,
           "Destination %d  Value [%s]  String operation: Attempted to store a string where none is allowed",
           variable.id, text);
    return false;
}

struct Access {
    VariableAddress::Kind kind;
    bool isText = false;
    int (*number)(const ResolvedVariable&) = ReadInvalidNumber;
    std::string (*text)(const ResolvedVariable&) = ReadTypeMismatch;
    bool (*put)(const ResolvedVariable&, int) = RejectNumber;  // returns true if the value was stored
    bool (*putText)(const ResolvedVariable&, std::string_view) = RejectText;
};

// Rejects a write that players needn't know about, reporting it only in test play.
bool RejectQuietly(const ResolvedVariable& variable, int value) {
    return variable.game.run.start.testPlay && RejectNumber(variable, value);
}

std::string DescribeTarget(const ResolvedVariable& variable) { return Localize("Storage loc  %d", variable.id); }

template <auto read>
std::string AsText(const ResolvedVariable& variable) {
    return std::to_string(read(variable));
}

int ReadLiteral(const ResolvedVariable& variable) { return variable.address.index; }
int ReadRandom(const ResolvedVariable& variable) {
    return variable.game.state.variables.random.Next() % (variable.address.index + 1);
}

template <auto find>
int Read(const ResolvedVariable& variable) {
    const int* number = (variable.*find)();
    return number ? *number : 0;
}

bool PutVariable(const ResolvedVariable& variable, int value) {
    if (int* number = variable.StoredNumber()) {
        *number = value;
        return true;
    }
    const int set = variable.address.owner, size = variable.address.index + 1;
    ReportLines(
        variable.game,
        set == 0
            ? Localize(
                  "ERROR: The following variable is out of range. Please increase the number of normal variables to %d",
                  size)
            : Localize(
                  "ERROR: The following variable is out of range. Please increase the size of spare variable set %d to "
                  "%d",
                  set, size),
        DescribeTarget(variable));
    return false;
}

std::string ReadText(const ResolvedVariable& variable) {
    const auto& texts = variable.state.variables.texts;
    return size_t(variable.address.index) < texts.size() ? texts[size_t(variable.address.index)] : std::string();
}
bool PutText(const ResolvedVariable& variable, std::string_view text) {
    auto& texts = variable.state.variables.texts;
    if (size_t(variable.address.index) >= texts.size()) texts.resize(size_t(variable.address.index) + 1);
    texts[size_t(variable.address.index)] = text;
    return true;
}

int ReadObsoleteNumber(const ResolvedVariable& variable) {
    Report(variable.game, "Cannot read from an ID between 1500000 and 1600000 (obsolete Common Self variables).");
    return 0;
}
std::string ReadObsoleteText(const ResolvedVariable& variable) {
    ReadObsoleteNumber(variable);
    return {};
}
bool RejectObsoleteNumber(const ResolvedVariable& variable, int) {
    Report(variable.game, "Cannot write to an ID between 1500000 and 1600000 (obsolete Common Self variables).");
    return false;
}

int ReadEventSelf(const ResolvedVariable& variable) {
    return variable.state.variables.FindSelf(variable.address.map, variable.address.owner, variable.address.index);
}
bool PutEventSelf(const ResolvedVariable& variable, int value) {
    variable.state.variables.GetEventSelf(variable.address.map,
                                          variable.address.owner)[size_t(variable.address.index)] = value;
    return true;
}
bool RejectWithoutEvent(const ResolvedVariable& variable, int) {
    Report(variable.game, "Attempted to use a map event's Self variable, but there is no calling map event => %d",
           variable.id);
    return false;
}

bool PutCommonNumber(const ResolvedVariable& variable, int value) {
    int* number = variable.CommonNumber();
    if (!number) return RejectNumber(variable, value);
    *number = value;
    return true;
}
bool RejectCommonText(const ResolvedVariable& variable, std::string_view) {
    ReportLines(variable.game, Localize("Attempted to store a string in a Common Self variable that holds numbers"),
                DescribeTarget(variable));
    return false;
}
std::string ReadCommonText(const ResolvedVariable& variable) {
    const std::string* text = variable.CommonText();
    return text ? *text : std::string();
}
bool PutCommonText(const ResolvedVariable& variable, std::string_view text) {
    std::string* destination = variable.CommonText();
    if (!destination) return RejectNumber(variable, 0);
    *destination = text;
    return true;
}
bool RejectCommonNumber(const ResolvedVariable& variable, int) {
    ReportLines(variable.game, Localize("Attempted to store a number in a Common Self variable that holds strings"),
                DescribeTarget(variable));
    return false;
}

int ReadSystem(const ResolvedVariable& variable) {
    const SystemVariable* definition = FindSystemVariable(variable.id);
    return definition ? definition->read(variable.game, variable.state) : 0;
}
std::string ReadSystemAsText(const ResolvedVariable& variable) {  // read-only variables are often used in strings
    const SystemVariable* definition = FindSystemVariable(variable.id);
    return definition && definition->write ? ReadTypeMismatch(variable) : std::to_string(ReadSystem(variable));
}
bool PutSystem(const ResolvedVariable& variable, int value) {
    const SystemVariable* definition = FindSystemVariable(variable.id);
    if (!definition || !definition->write) return RejectQuietly(variable, value);
    value = std::clamp(value, definition->lowest, definition->highest);
    definition->write(variable.state, value);
    if (variable.IsLive() && definition->effect) definition->effect(variable.game, value);
    return true;
}
std::string ReadSystemText(const ResolvedVariable& variable) {
    const SystemText* text = FindSystemText(variable.id);
    return text ? text->read(variable.game, variable.state) : std::string();
}
bool PutSystemText(const ResolvedVariable& variable, std::string_view text) {
    const SystemText* system = FindSystemText(variable.id);
    if (!system || !system->write) return RejectQuietly(variable, 0);
    system->write(variable.state, text);
    if (variable.IsLive() && system->effect) system->effect(variable.game, text);
    return true;
}

int ReadField(const ResolvedVariable& variable) {
    const auto value =
        ReadCharacterField(variable.game, variable.state, variable.address.owner, variable.address.index);
    if (!value) ReportMissingCharacter(variable.game, variable.address.owner);
    return value.value_or(0);
}
bool PutField(const ResolvedVariable& variable, int value) {
    const bool done =
        WriteCharacterField(variable.game, variable.state, variable.address.owner, variable.address.index, value);
    if (!done) ReportMissingCharacter(variable.game, variable.address.owner);
    return done;
}
std::string ReadImage(const ResolvedVariable& variable) {
    const auto image = ReadCharacterImage(variable.state, variable.address.owner);
    if (!image) ReportMissingCharacter(variable.game, variable.address.owner);
    return image.value_or(std::string());
}
bool PutImage(const ResolvedVariable& variable, std::string_view image) {
    const bool done = WriteCharacterImage(variable.state, variable.address.owner, image);
    if (!done) ReportMissingCharacter(variable.game, variable.address.owner);
    return done;
}

int ReadCell(const ResolvedVariable& variable) {
    const bool reported = std::exchange(variable.game.now.scripts->reportedCell, 0) == variable.id;
    if (!reported && !variable.CellExists()) variable.ReportMissing();
    return NumberOr(variable.CellDatabase(), variable.CellAddress(), 0);
}
std::string ReadCellText(const ResolvedVariable& variable) {
    if (!variable.CellExists()) {
        variable.game.now.scripts->reportedCell = variable.id;
        variable.ReportMissing();
    }
    return std::string(TextOr(variable.CellDatabase(), variable.CellAddress(), "<<ERROR>>"));
}
bool PutCell(const ResolvedVariable& variable, int value) {
    if (Put(variable.CellDatabase(), variable.CellAddress(), value)) return true;
    if (!variable.CellExists()) return RejectNumber(variable, value);
    ReportLines(variable.game, Localize("Attempted to store a number in a string field of a DB"),
                DescribeTarget(variable));
    return false;
}
bool PutCellText(const ResolvedVariable& variable, std::string_view text) {
    if (Put(variable.CellDatabase(), variable.CellAddress(), text)) return true;
    if (!variable.CellExists()) return RejectNumber(variable, 0);
    static constexpr Text messages[] = {
        "Attempted to store a string in a numeric field of the User DB",
        "Attempted to store a string in a numeric field of the Variant DB",
        "Attempted to store a string in a numeric field of the System DB",
    };
    ReportLines(variable.game, Localize(messages[variable.address.owner]), DescribeTarget(variable));
    return false;
}

constexpr Access Table[] = {
    {.kind = VariableAddress::Nothing, .text = ReadInvalidText},
    {.kind = VariableAddress::Literal, .number = ReadLiteral, .text = AsText<ReadLiteral>, .put = RejectQuietly},
    {.kind = VariableAddress::Obsolete,
     .number = ReadObsoleteNumber,
     .text = ReadObsoleteText,
     .put = RejectObsoleteNumber},
    {.kind = VariableAddress::Random, .number = ReadRandom, .text = AsText<ReadRandom>, .put = RejectQuietly},
    {.kind = VariableAddress::Variable, .number = Read<&ResolvedVariable::StoredNumber>, .put = PutVariable},
    {.kind = VariableAddress::Text, .isText = true, .text = ReadText, .putText = PutText},
    {.kind = VariableAddress::EventSelf, .number = ReadEventSelf, .put = PutEventSelf},
    {.kind = VariableAddress::OwnEventSelf, .text = ReadInvalidText, .put = RejectWithoutEvent},
    {.kind = VariableAddress::CommonSelf,
     .number = Read<&ResolvedVariable::CommonNumber>,
     .put = PutCommonNumber,
     .putText = RejectCommonText},
    {.kind = VariableAddress::CommonText,
     .isText = true,
     .text = ReadCommonText,
     .put = RejectCommonNumber,
     .putText = PutCommonText},
    {.kind = VariableAddress::OwnCommonSelf, .text = ReadInvalidText},
    {.kind = VariableAddress::OwnCommonText, .isText = true, .text = ReadInvalidText},
    {.kind = VariableAddress::SystemVariable, .number = ReadSystem, .text = ReadSystemAsText, .put = PutSystem},
    {.kind = VariableAddress::SystemText, .isText = true, .text = ReadSystemText, .putText = PutSystemText},
    {.kind = VariableAddress::Field, .number = ReadField, .put = PutField},
    {.kind = VariableAddress::Image,
     .isText = true,
     .number = ReadField,
     .text = ReadImage,
     .put = PutField,
     .putText = PutImage},
    {.kind = VariableAddress::Cell, .number = ReadCell, .text = ReadCellText, .put = PutCell, .putText = PutCellText},
};
static_assert(std::size(Table) == VariableAddress::KindCount && std::ranges::is_sorted(Table, {}, &Access::kind));

const Access& AccessOf(const ResolvedVariable& variable) { return Table[variable.address.kind]; }

// After a write, makes pages and parallel events recheck their conditions, and logs the value if it is being watched.
void NotifyWrite(const ResolvedVariable& variable) {
    if (!variable.IsLive()) return;
    variable.game.state.people->refreshRequested = true;
    for (const VariableId id : variable.game.now.scripts->watchedVariables) {
        const ResolvedVariable watched(variable.game, nullptr, -1, id);
        if (watched.address != variable.address) continue;
        const Variables variables(variable.game);
        const std::string text = variables.HoldsText(id) ? variables.Text(id) : std::to_string(variables.Number(id));
        WriteDebugLine(variable.game, Localize("# ValWatch=> %d=%s", id, SpellOutTokens(text)));
    }
}

}  // namespace

int Variables::ReadNumber(VariableId id) const {
    const ResolvedVariable variable(game, saved, map, id);
    return AccessOf(variable).number(variable);
}

std::string Variables::Text(VariableId id) const {
    const ResolvedVariable variable(game, saved, map, id);
    return AccessOf(variable).text(variable);
}

void Variables::Put(VariableId id, int value) const {
    const ResolvedVariable variable(game, saved, map, id);
    if (AccessOf(variable).put(variable, value)) NotifyWrite(variable);
}

void Variables::Put(VariableId id, std::string_view text) const {
    if (!ReserveTextBytes(game, text.size())) return;
    const ResolvedVariable variable(game, saved, map, id);
    if (AccessOf(variable).putText(variable, text)) NotifyWrite(variable);
}

bool Variables::HoldsText(VariableId id) const {
    const ResolvedVariable variable(game, saved, map, id);
    return variable.address.kind == VariableAddress::Cell ? variable.CellIsText() : AccessOf(variable).isText;
}

}  // namespace varn
