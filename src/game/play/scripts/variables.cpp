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
    int* Variable() const {
        VariableStore& store = state.variables;
        return address.index < store.SetSize(address.owner)
                   ? &store.numbers[size_t(store.setStart[size_t(address.owner)] + address.index)]
                   : nullptr;
    }
    int* CommonNumber() const {
        VariableStore& store = state.variables;
        return address.owner < store.CommonEvents()
                   ? &store.numbers[store.CommonStart(address.owner) + size_t(address.index)]
                   : nullptr;
    }
    std::string* CommonText() const {
        auto& texts = state.variables.commonTexts;
        return size_t(address.owner) < texts.size()
                   ? &texts[size_t(address.owner)][size_t(address.index - FirstCommonText)]
                   : nullptr;
    }
    Database& Cells() const {
        return address.owner == Database::Changeable ? state.changeable : *FindDatabase(game, address.owner);
    }
    Cell Address() const { return {address.type, address.data, address.index}; }
    bool CellExists() const { return Exists(Cells(), Address()); }
    bool CellIsText() const { return Cells()[address.type].IsText(address.index); }
    void ReportMissing() const { ReportMissingCell(game, Cells(), Address()); }
};

// The accessors for each kind of variable. An accessor that fails is responsible for reporting why. Those that a row of
// `Table` omits default to the ones below, which treat the access as an invalid id or a type mismatch.
int NoNumber(const ResolvedVariable& at) {
    Report(at.game, "Attempted to read a variable with an invalid ID => ID %d", at.id);
    return 0;
}
std::string NoPlace(const ResolvedVariable& at) {
    NoNumber(at);
    return {};
}
std::string NoText(const ResolvedVariable&) { return "<<ERROR>>"; }

bool Refuse(const ResolvedVariable& at, int value) {
    Report(at.game, "Storage loc %d  Substitute  %d  Variable Process error, unable to replace", at.id, value);
    return false;
}
bool RefuseText(const ResolvedVariable& at, std::string_view text) {
    Report(at.game, "Destination %d  Value [%s]  String operation: Attempted to store a string where none is allowed",
           at.id, text);
    return false;
}

struct Access {
    VariableAddress::Kind kind;
    bool isText = false;
    int (*number)(const ResolvedVariable&) = NoNumber;
    std::string (*text)(const ResolvedVariable&) = NoText;
    bool (*put)(const ResolvedVariable&, int) = Refuse;  // returns true if the value was stored
    bool (*putText)(const ResolvedVariable&, std::string_view) = RefuseText;
};

// Rejects a write that players needn't know about, reporting it only in test play.
bool RefuseQuietly(const ResolvedVariable& at, int value) { return at.game.run.start.testPlay && Refuse(at, value); }

std::string Target(const ResolvedVariable& at) { return Localize("Storage loc  %d", at.id); }

template <auto read>
std::string AsText(const ResolvedVariable& at) {
    return std::to_string(read(at));
}

int ReadLiteral(const ResolvedVariable& at) { return at.address.index; }
int ReadRandom(const ResolvedVariable& at) { return at.game.state.variables.random.Next() % (at.address.index + 1); }

template <auto find>
int Read(const ResolvedVariable& at) {
    const int* number = (at.*find)();
    return number ? *number : 0;
}

bool PutVariable(const ResolvedVariable& at, int value) {
    if (int* number = at.Variable()) {
        *number = value;
        return true;
    }
    const int set = at.address.owner, size = at.address.index + 1;
    ReportLines(
        at.game,
        set == 0
            ? Localize(
                  "ERROR: The following variable is out of range. Please increase the number of normal variables to %d",
                  size)
            : Localize(
                  "ERROR: The following variable is out of range. Please increase the size of spare variable set %d to "
                  "%d",
                  set, size),
        Target(at));
    return false;
}

std::string ReadText(const ResolvedVariable& at) {
    const auto& texts = at.state.variables.texts;
    return size_t(at.address.index) < texts.size() ? texts[size_t(at.address.index)] : std::string();
}
bool PutText(const ResolvedVariable& at, std::string_view text) {
    auto& texts = at.state.variables.texts;
    if (size_t(at.address.index) >= texts.size()) texts.resize(size_t(at.address.index) + 1);
    texts[size_t(at.address.index)] = text;
    return true;
}

int NoOldSelf(const ResolvedVariable& at) {
    Report(at.game, "Cannot read from an ID between 1500000 and 1600000 (obsolete Common Self variables).");
    return 0;
}
std::string NoOldText(const ResolvedVariable& at) {
    NoOldSelf(at);
    return {};
}
bool RefuseOldSelf(const ResolvedVariable& at, int) {
    Report(at.game, "Cannot write to an ID between 1500000 and 1600000 (obsolete Common Self variables).");
    return false;
}

int ReadEventSelf(const ResolvedVariable& at) {
    return at.state.variables.FindSelf(at.address.map, at.address.owner, at.address.index);
}
bool PutEventSelf(const ResolvedVariable& at, int value) {
    at.state.variables.OfEvent(at.address.map, at.address.owner)[size_t(at.address.index)] = value;
    return true;
}
bool RefuseWithoutEvent(const ResolvedVariable& at, int) {
    Report(at.game, "Attempted to use a map event's Self variable, but there is no calling map event => %d", at.id);
    return false;
}

bool PutCommonNumber(const ResolvedVariable& at, int value) {
    int* number = at.CommonNumber();
    if (!number) return Refuse(at, value);
    *number = value;
    return true;
}
bool RefuseCommonText(const ResolvedVariable& at, std::string_view) {
    ReportLines(at.game, Localize("Attempted to store a string in a Common Self variable that holds numbers"),
                Target(at));
    return false;
}
std::string ReadCommonText(const ResolvedVariable& at) {
    const std::string* text = at.CommonText();
    return text ? *text : std::string();
}
bool PutCommonText(const ResolvedVariable& at, std::string_view text) {
    std::string* place = at.CommonText();
    if (!place) return Refuse(at, 0);
    *place = text;
    return true;
}
bool RefuseCommonNumber(const ResolvedVariable& at, int) {
    ReportLines(at.game, Localize("Attempted to store a number in a Common Self variable that holds strings"),
                Target(at));
    return false;
}

int ReadSystem(const ResolvedVariable& at) {
    const SystemVariable* variable = FindSystemVariable(at.id);
    return variable ? variable->read(at.game, at.state) : 0;
}
std::string ReadSystemAsText(const ResolvedVariable& at) {  // read-only variables are often used in strings
    const SystemVariable* variable = FindSystemVariable(at.id);
    return variable && variable->write ? NoText(at) : std::to_string(ReadSystem(at));
}
bool PutSystem(const ResolvedVariable& at, int value) {
    const SystemVariable* variable = FindSystemVariable(at.id);
    if (!variable || !variable->write) return RefuseQuietly(at, value);
    value = std::clamp(value, variable->lowest, variable->highest);
    variable->write(at.state, value);
    if (at.IsLive() && variable->effect) variable->effect(at.game, value);
    return true;
}
std::string ReadSystemText(const ResolvedVariable& at) {
    const SystemText* text = FindSystemText(at.id);
    return text ? text->read(at.game, at.state) : std::string();
}
bool PutSystemText(const ResolvedVariable& at, std::string_view text) {
    const SystemText* system = FindSystemText(at.id);
    if (!system || !system->write) return RefuseQuietly(at, 0);
    system->write(at.state, text);
    if (at.IsLive() && system->effect) system->effect(at.game, text);
    return true;
}

int ReadField(const ResolvedVariable& at) {
    const auto value = ReadCharacterField(at.game, at.state, at.address.owner, at.address.index);
    if (!value) ReportMissingCharacter(at.game, at.address.owner);
    return value.value_or(0);
}
bool PutField(const ResolvedVariable& at, int value) {
    const bool done = WriteCharacterField(at.game, at.state, at.address.owner, at.address.index, value);
    if (!done) ReportMissingCharacter(at.game, at.address.owner);
    return done;
}
std::string ReadImage(const ResolvedVariable& at) {
    const auto image = ReadCharacterImage(at.state, at.address.owner);
    if (!image) ReportMissingCharacter(at.game, at.address.owner);
    return image.value_or(std::string());
}
bool PutImage(const ResolvedVariable& at, std::string_view image) {
    const bool done = WriteCharacterImage(at.state, at.address.owner, image);
    if (!done) ReportMissingCharacter(at.game, at.address.owner);
    return done;
}

int ReadCell(const ResolvedVariable& at) {
    const bool reported = std::exchange(at.game.now.scripts->reportedCell, 0) == at.id;
    if (!reported && !at.CellExists()) at.ReportMissing();
    return NumberOr(at.Cells(), at.Address(), 0);
}
std::string ReadCellText(const ResolvedVariable& at) {
    if (!at.CellExists()) {
        at.game.now.scripts->reportedCell = at.id;
        at.ReportMissing();
    }
    return std::string(TextOr(at.Cells(), at.Address(), "<<ERROR>>"));
}
bool PutCell(const ResolvedVariable& at, int value) {
    if (Put(at.Cells(), at.Address(), value)) return true;
    if (!at.CellExists()) return Refuse(at, value);
    ReportLines(at.game, Localize("Attempted to store a number in a string field of a DB"), Target(at));
    return false;
}
bool PutCellText(const ResolvedVariable& at, std::string_view text) {
    if (Put(at.Cells(), at.Address(), text)) return true;
    if (!at.CellExists()) return Refuse(at, 0);
    static constexpr Text ofDatabase[] = {
        "Attempted to store a string in a numeric field of the User DB",
        "Attempted to store a string in a numeric field of the Variant DB",
        "Attempted to store a string in a numeric field of the System DB",
    };
    ReportLines(at.game, Localize(ofDatabase[at.address.owner]), Target(at));
    return false;
}

constexpr Access Table[] = {
    {.kind = VariableAddress::Nothing, .text = NoPlace},
    {.kind = VariableAddress::Literal, .number = ReadLiteral, .text = AsText<ReadLiteral>, .put = RefuseQuietly},
    {.kind = VariableAddress::Old, .number = NoOldSelf, .text = NoOldText, .put = RefuseOldSelf},
    {.kind = VariableAddress::Random, .number = ReadRandom, .text = AsText<ReadRandom>, .put = RefuseQuietly},
    {.kind = VariableAddress::Variable, .number = Read<&ResolvedVariable::Variable>, .put = PutVariable},
    {.kind = VariableAddress::Text, .isText = true, .text = ReadText, .putText = PutText},
    {.kind = VariableAddress::EventSelf, .number = ReadEventSelf, .put = PutEventSelf},
    {.kind = VariableAddress::OwnEventSelf, .text = NoPlace, .put = RefuseWithoutEvent},
    {.kind = VariableAddress::CommonSelf,
     .number = Read<&ResolvedVariable::CommonNumber>,
     .put = PutCommonNumber,
     .putText = RefuseCommonText},
    {.kind = VariableAddress::CommonText,
     .isText = true,
     .text = ReadCommonText,
     .put = RefuseCommonNumber,
     .putText = PutCommonText},
    {.kind = VariableAddress::OwnCommonSelf, .text = NoPlace},
    {.kind = VariableAddress::OwnCommonText, .isText = true, .text = NoPlace},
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
static_assert(std::size(Table) == VariableAddress::Kinds && std::ranges::is_sorted(Table, {}, &Access::kind));

const Access& AccessOf(const ResolvedVariable& at) { return Table[at.address.kind]; }

// After a write, makes pages and parallel events recheck their conditions, and logs the value if it is being watched.
void Written(const ResolvedVariable& at) {
    if (!at.IsLive()) return;
    at.game.state.people->refreshRequested = true;
    for (const VariableId id : at.game.now.scripts->watchedVariables) {
        const ResolvedVariable watched(at.game, nullptr, -1, id);
        if (watched.address != at.address) continue;
        const Variables variables(at.game);
        const std::string text = variables.HoldsText(id) ? variables.Text(id) : std::to_string(variables.Number(id));
        WriteDebugLine(at.game, Localize("# ValWatch=> %d=%s", id, SpellOutTokens(text)));
    }
}

}  // namespace

int Variables::ReadNumber(VariableId id) const {
    const ResolvedVariable at(game, saved, map, id);
    return AccessOf(at).number(at);
}

std::string Variables::Text(VariableId id) const {
    const ResolvedVariable at(game, saved, map, id);
    return AccessOf(at).text(at);
}

void Variables::Put(VariableId id, int value) const {
    const ResolvedVariable at(game, saved, map, id);
    if (AccessOf(at).put(at, value)) Written(at);
}

void Variables::Put(VariableId id, std::string_view text) const {
    if (!ReserveTextBytes(game, text.size())) return;
    const ResolvedVariable at(game, saved, map, id);
    if (AccessOf(at).putText(at, text)) Written(at);
}

bool Variables::HoldsText(VariableId id) const {
    const ResolvedVariable at(game, saved, map, id);
    return at.address.kind == VariableAddress::Cell ? at.CellIsText() : AccessOf(at).isText;
}

}  // namespace varn
