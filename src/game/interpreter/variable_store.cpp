#include "interpreter/variable_store.h"

#include <algorithm>
#include <utility>

#include "game.h"
#include "interpreter/arithmetic.h"
#include "interpreter/character_fields.h"
#include "interpreter/event_interpreter.h"
#include "interpreter/places.h"
#include "interpreter/report.h"
#include "interpreter/system_variables.h"
#include "interpreter/text_room.h"

namespace varn {
namespace {

constexpr std::string_view NoText = "<<ERROR>>";

// The state that an id is looked up in: of the running game, or of a saved one.
struct Look {
    Game& game;
    Game_SaveSnapshot& state;
    VariableId id;
    Place place;

    Look(Game& game, Game_SaveSnapshot& state, VariableId id) : game(game), state(state), id(id), place(FindPlace(id)) {
        const Game_EventInterpreter* running = game.running;
        if (!running || running->calls.empty() || !IsLive()) return;
        const auto& call = running->calls.back();
        switch (place.kind) {  // "this event" and "this common event" become the ones that run
            case Place::OwnEventSelf:
                if (call.eventId < 0) return;
                map = call.mapId;
                place.kind = Place::EventSelf;
                place.owner = call.eventId;
                return;
            case Place::Field:
                if (place.owner == ThisEvent) place.owner = RunningEvent(game);
                return;
            case Place::OwnCommonSelf:
                if (call.commonEventId < 0) return;
                place.kind = Place::CommonSelf;
                place.owner = call.commonEventId;
                return;
            default: return;
        }
    }

    int map = -1;  // of an event's self variable, -1: the store's
    bool IsLive() const { return &state == &game.state; }
    Game_VariableStore& Store() const { return state.variables; }
    int Map() const { return map < 0 ? Store().selfVariableMapId : map; }
    bool IsCommonText() const {
        return (place.kind == Place::CommonSelf || place.kind == Place::OwnCommonSelf) &&
               varn::IsCommonText(place.index);
    }
    // The number in the store's own block, null beyond the sizes.
    int* Number() const {
        Game_VariableStore& store = Store();
        if (place.kind == Place::Variable)
            return place.index < store.SetSize(place.owner)
                       ? &store.numbers[size_t(store.setStart[size_t(place.owner)] + place.index)]
                       : nullptr;
        return place.owner < store.CommonEvents() ? &store.numbers[store.CommonStart(place.owner) + size_t(place.index)]
                                                  : nullptr;
    }
    std::string* CommonText() const {
        auto& texts = Store().commonTexts;
        if (size_t(place.owner) >= texts.size()) return nullptr;
        return &texts[size_t(place.owner)][size_t(place.index - Game_VariableStore::FirstText)];
    }
    Database& Cells() const {
        return place.owner == 0 ? game.data->userDB : place.owner == 1 ? state.varDB : game.data->sysDB;
    }
    bool CellIsText() const { return IsDBTextField(Cells(), place.type, place.index); }
    bool CellExists() const { return DBCellExists(Cells(), place.type, place.data, place.index); }
};

int BadRead(const Look& look) {
    if (look.place.kind == Place::Field)
        ReportMissingCharacter(look.game, look.place.owner);
    else if (look.place.kind == Place::Old)
        Report(look.game, "読込先IDが1500000～1600000[旧ｺﾓﾝｲﾍﾞﾝﾄｾﾙﾌ変数]です、読み込めません");
    else
        Report(look.game, "「変数」呼び出し時の呼び出しIDが不適切です => ID %d", look.id);
    return 0;
}

std::string Place1(const Look& look) { return Say("格納先 %d", look.id); }

void BadWrite(const Look& look, int value) {
    switch (look.place.kind) {
        case Place::Old:
            return Report(look.game, "格納先IDが1500000～1600000[旧ｺﾓﾝｲﾍﾞﾝﾄｾﾙﾌ変数指定]です､格納できません");
        case Place::OwnEventSelf:
            return Report(look.game,
                          "マップEvのセルフ変数に格納しようとしましたが、呼出元マップEvがありませんでした => %d",
                          look.id);
        case Place::Variable: {
            const int size = look.place.index + 1;
            return ReportLines(
                look.game,
                look.place.owner == 0
                    ? Say("エラー：以下の変数の保存領域が確保されていません、通常変数のサイズを%d個に増やしてください",
                          size)
                    : Say("エラー：以下の変数の保存領域が確保されていません、予備変数%dのサイズを%"
                          "d個に増やしてください",
                          look.place.owner, size),
                Place1(look));
        }
        case Place::Field: return ReportMissingCharacter(look.game, look.place.owner);
        default: break;
    }
    Report(look.game, "格納先 %d 代入値 %d  変数処理:エラー、代入できません", look.id, value);
}

void ReadOnly(const Look& look, int value) {
    if (look.game.start.testPlay)
        Report(look.game, "格納先 %d 代入値 %d  変数処理:エラー、代入できません", look.id, value);
}

void CellIsOfTheOtherKind(const Look& look, bool isText) {
    static constexpr Text intoText[] = {
        "ユーザDBの「変数」を格納すべき場所に「文字列変数」を代入しようとしました",
        "可変DBの「変数」を格納すべき場所に「文字列変数」を代入しようとしました",
        "システムDBの「変数」を格納すべき場所に「文字列変数」を代入しようとしました",
    };
    static constexpr Text intoNumber[] = {
        "ユーザDBの「変数」を格納すべき場所に「文字列」を代入しようとしました",
        "可変DBの「変数」を格納すべき場所に「文字列」を代入しようとしました",
        "システムDBの「変数」を格納すべき場所に「文字列」を代入しようとしました",
    };
    const size_t database = size_t(look.place.owner);
    constexpr Text ofSave = "DBの「変数」を格納すべき場所に「文字列変数」を代入しようとしました";
    ReportLines(look.game,
                Say(!isText         ? intoNumber[database]
                    : look.IsLive() ? intoText[database]
                                    : ofSave),
                Place1(look));
}

// Every write that worked: pages and parallel events look at their conditions again, and test play may watch the place.
void Written(const Look& look) {
    if (!look.IsLive()) return;
    look.game.state.map.refreshRequested = true;
    const auto& watched = look.game.scripts.watchedVariables;
    if (watched.empty()) return;
    for (const VariableId id : watched)
        if (Look(look.game, look.state, id).place == look.place) {
            const std::string text = HoldsText(look.game, id)
                                         ? Game_VariableStore::GetString(look.game, id)
                                         : std::to_string(Game_VariableStore::GetInt(look.game, id));
            WriteDebugLine(look.game, Say("# ValWatch=>  %d = %s", id, text));
        }
}

int ReadInt(const Look& look) {
    const Place& place = look.place;
    switch (place.kind) {
        case Place::Literal: return place.index;
        case Place::Variable: {
            const int* number = look.Number();
            return number ? *number : 0;
        }
        case Place::CommonSelf: {
            if (look.IsCommonText()) return BadRead(look);
            const int* number = look.Number();
            return number ? *number : 0;
        }
        case Place::EventSelf: return look.Store().FindSelf(look.Map(), place.owner, place.index);
        case Place::Random: return look.game.state.variables.random.Next() % (place.index + 1);
        case Place::SystemVariable: {
            const SystemVariable* variable = FindSystemVariable(place.index);
            return variable ? variable->read(look.game, look.state) : 0;
        }
        case Place::Field: {
            const auto value = ReadCharacterField(look.game, look.state, place.owner, place.index);
            return value ? *value : BadRead(look);
        }
        case Place::Cell: {
            const bool reported = std::exchange(look.game.scripts.reportedCell, 0) == look.id;
            if (!reported && !look.CellExists())
                ReportMissingCell(look.game, look.Cells(), place.type, place.data, place.index);
            return NumberOr(look.Cells(), place.type, place.data, place.index, 0);
        }
        default: return BadRead(look);
    }
}

std::string ReadString(const Look& look) {
    const Place& place = look.place;
    switch (place.kind) {
        case Place::Literal:
        case Place::Random: return std::to_string(ReadInt(look));
        case Place::Text: {
            const auto& texts = look.Store().texts;
            return size_t(place.index) < texts.size() ? texts[size_t(place.index)] : std::string();
        }
        case Place::CommonSelf: {
            if (!look.IsCommonText()) break;
            const std::string* text = look.CommonText();
            return text ? *text : std::string();
        }
        case Place::SystemVariable: {
            const SystemVariable* variable = FindSystemVariable(place.index);
            return variable && variable->write ? std::string(NoText) : std::to_string(ReadInt(look));
        }
        case Place::SystemText: {
            const SystemText* text = FindSystemText(place.index);
            return text ? text->read(look.game, look.state) : std::string();
        }
        case Place::Field:
            if (place.index == CharacterImageField) {
                if (const auto image = ReadCharacterImage(look.state, place.owner)) return *image;
                BadRead(look);
                return {};
            }
            break;
        case Place::Cell:
            if (!look.CellExists()) {
                look.game.scripts.reportedCell = look.id;
                ReportMissingCell(look.game, look.Cells(), place.type, place.data, place.index);
            }
            return std::string(TextOr(look.Cells(), place.type, place.data, place.index, NoText));
        case Place::Variable:
        case Place::EventSelf: break;
        default: BadRead(look); return {};
    }
    return std::string(NoText);
}

void WriteInt(const Look& look, int value) {
    const Place& place = look.place;
    switch (place.kind) {
        case Place::CommonSelf:
            if (look.IsCommonText())
                return ReportLines(look.game, Say("整数をコモンセルフの文字列域に代入しようとしました"), Place1(look));
            [[fallthrough]];
        case Place::Variable: {
            int* number = look.Number();
            if (!number) return BadWrite(look, value);
            *number = value;
            break;
        }
        case Place::EventSelf: look.Store().OfEvent(look.Map(), place.owner)[size_t(place.index)] = value; break;
        case Place::SystemVariable: {
            const SystemVariable* variable = FindSystemVariable(place.index);
            if (!variable || !variable->write) return ReadOnly(look, value);
            value = std::clamp(value, variable->lowest, variable->highest);
            variable->write(look.state, value);
            if (look.IsLive() && variable->effect) variable->effect(look.game, value);
            break;
        }
        case Place::Field:
            if (!WriteCharacterField(look.game, look.state, place.owner, place.index, value))
                return BadWrite(look, value);
            break;
        case Place::Cell:
            if (look.CellExists() && look.CellIsText()) return CellIsOfTheOtherKind(look, true);
            if (!SetDBInt(look.Cells(), place.type, place.data, place.index, value)) return BadWrite(look, value);
            break;
        case Place::Literal:
        case Place::Random: return ReadOnly(look, value);
        default: return BadWrite(look, value);
    }
    Written(look);
}

void WriteString(const Look& look, std::string_view text) {
    if (!FindRoomForText(look.game, text.size())) return;
    const Place& place = look.place;
    switch (place.kind) {
        case Place::Text: {
            auto& texts = look.Store().texts;
            if (size_t(place.index) >= texts.size()) texts.resize(size_t(place.index) + 1);
            texts[size_t(place.index)] = text;
            break;
        }
        case Place::CommonSelf: {
            if (!look.IsCommonText())
                return ReportLines(look.game, Say("文字列をコモンセルフの整数域に代入しようとしました"), Place1(look));
            std::string* place1 = look.CommonText();
            if (!place1) return BadWrite(look, 0);
            *place1 = text;
            break;
        }
        case Place::SystemText: {
            const SystemText* system = FindSystemText(place.index);
            if (!system || !system->write) return ReadOnly(look, 0);
            system->write(look.state, text);
            if (look.IsLive() && system->effect) system->effect(look.game, text);
            break;
        }
        case Place::Cell:
            if (look.CellExists() && !look.CellIsText()) return CellIsOfTheOtherKind(look, false);
            if (!SetDBString(look.Cells(), place.type, place.data, place.index, text)) return BadWrite(look, 0);
            break;
        case Place::Field:
            if (place.index == CharacterImageField) {
                if (!WriteCharacterImage(look.state, place.owner, text)) return BadWrite(look, 0);
                break;
            }
            [[fallthrough]];
        default:
            return Report(
                look.game,
                "格納先 %d 代入値「%s」  文字列操作：「文字列」を格納すべき場所に「変数」を代入しようとしました",
                look.id, text);
    }
    Written(look);
}

}  // namespace

int Game_VariableStore::GetInt(Game& game, VariableId id) {
    return id < FirstId ? id : ReadInt(Look(game, game.state, id));
}
std::string Game_VariableStore::GetString(Game& game, VariableId id) { return ReadString(Look(game, game.state, id)); }
void Game_VariableStore::SetInt(Game& game, VariableId id, int value) { WriteInt(Look(game, game.state, id), value); }
void Game_VariableStore::SetString(Game& game, VariableId id, std::string_view text) {
    WriteString(Look(game, game.state, id), text);
}
int Game_VariableStore::GetSelf(Game& game, int map, int event, int n) {
    if (event < 0) return GetInt(game, OwnEventSelfIds);
    int& shown = game.state.variables.selfVariableMapId;
    const int before = std::exchange(shown, map);
    const int value = GetInt(game, Saturate(EventSelfIds + int64_t{event} * EventNumbers + n));
    shown = before;
    return value;
}
int Game_VariableStore::GetInt(Game& game, Game_SaveSnapshot& saved, VariableId id) {
    return ReadInt(Look(game, saved, id));
}
std::string Game_VariableStore::GetString(Game& game, Game_SaveSnapshot& saved, VariableId id) {
    return ReadString(Look(game, saved, id));
}
void Game_VariableStore::SetInt(Game& game, Game_SaveSnapshot& saved, VariableId id, int value) {
    WriteInt(Look(game, saved, id), value);
}
void Game_VariableStore::SetString(Game& game, Game_SaveSnapshot& saved, VariableId id, std::string_view text) {
    WriteString(Look(game, saved, id), text);
}
void Game_VariableStore::WriteSystemVariable(Game& game, int n, int value) {
    SetInt(game, SystemVariableIds + n, value);
}

bool HoldsText(Game& game, VariableId id) {
    const Look look(game, game.state, id);
    switch (look.place.kind) {
        case Place::Text:
        case Place::SystemText: return true;
        case Place::CommonSelf:
        case Place::OwnCommonSelf: return look.IsCommonText();
        case Place::Field: return look.place.index == CharacterImageField;
        case Place::Cell: return look.CellIsText();
        default: return false;
    }
}

int Game_VariableStore::FindSelf(int map, int event, int n) const {
    const auto ofMap = events.find(map);
    if (ofMap == events.end()) return 0;
    const auto ofEvent = ofMap->second.find(event);
    return ofEvent == ofMap->second.end() ? 0 : ofEvent->second[size_t(n)];
}

void Game_VariableStore::Fit(const GameData& data) {
    Game_VariableStore fitted;
    std::array<int, Sets> sizes;
    int start = 0;
    for (int set = 0; set < Sets; ++set) {
        sizes[size_t(set)] = std::min(GetDBDataCount(data.sysDB, sys::Variables + set), 100000);
        fitted.setStart[size_t(set)] = start;
        start += sizes[size_t(set)];
    }
    fitted.setStart[Sets] = start;
    fitted.numbers.resize(size_t(start) + data.commonEvents.size() * CommonNumbers);
    const auto copy = [&](size_t from, size_t to, size_t count) {
        std::copy_n(numbers.begin() + ptrdiff_t(from), count, fitted.numbers.begin() + ptrdiff_t(to));
    };
    for (int set = 0; set < Sets; ++set)
        copy(size_t(setStart[size_t(set)]), size_t(fitted.setStart[size_t(set)]),
             size_t(std::min(SetSize(set), sizes[size_t(set)])));
    const size_t events = data.commonEvents.size(), own = events - data.commonEventFiles.size();
    const size_t kept = size_t(savedCommonEvents) > own ? own : std::min(commonTexts.size(), events);
    copy(CommonStart(0), fitted.CommonStart(0), kept * CommonNumbers);
    setStart = fitted.setStart;
    numbers = std::move(fitted.numbers);
    commonTexts.resize(kept);
    commonTexts.resize(events);
    savedCommonEvents = int(own);
}

// Of the common events and map events only those are saved that hold something.
void Fields(SaveWriter& a, Game_VariableStore& store) {
    using Store = Game_VariableStore;
    a(store.random.state, Store::Sets);
    for (int set = 0; set < Store::Sets; ++set) {
        const auto begin = store.numbers.begin();
        a(std::vector<int>(begin + store.setStart[size_t(set)], begin + store.setStart[size_t(set) + 1]));
    }
    a(store.texts);

    struct Common {
        int id;
        std::vector<std::pair<uint8_t, int>> numbers;
        std::vector<std::pair<uint8_t, const std::string*>> texts;
    };
    std::vector<Common> commons;
    for (int id = 0; id < store.savedCommonEvents; ++id) {
        Common common{id, {}, {}};
        for (int n = 0; n < Store::CommonNumbers; ++n)
            if (const int value = store.numbers[store.CommonStart(id) + size_t(n)])
                common.numbers.emplace_back(n, value);
        for (int n = 0; n < Store::Texts; ++n)
            if (const std::string& text = store.commonTexts[size_t(id)][size_t(n)]; !text.empty())
                common.texts.emplace_back(n + Store::FirstText, &text);
        if (!common.numbers.empty() || !common.texts.empty()) commons.push_back(std::move(common));
    }
    a(int(commons.size()));
    for (const Common& common : commons) {
        a(common.id, uint8_t(common.numbers.size()));
        for (const auto& [n, value] : common.numbers) a(n, value);
        a(uint8_t(common.texts.size()));
        for (const auto& [n, text] : common.texts) a(n, *text);
    }

    const auto holds = [](const auto& event) { return event.second != Store::EventSelf{}; };
    const auto holdsAny = [&](const auto& map) { return std::ranges::any_of(map.second, holds); };
    a(int(std::ranges::count_if(store.events, holdsAny)));
    for (const auto& map : store.events) {
        if (!holdsAny(map)) continue;
        a(map.first, int(std::ranges::count_if(map.second, holds)));
        for (const auto& event : map.second)
            if (holds(event)) a(event.first, event.second);
    }
}

void Fields(SaveReader& a, Game_VariableStore& store) {
    using Store = Game_VariableStore;
    store = {};
    int sets = 0;
    a(store.random.state, sets);
    for (int set = 0; set < sets && a.good; ++set) {
        std::vector<int> numbers;
        a(numbers);
        if (set >= Store::Sets) continue;
        store.numbers.insert(store.numbers.end(), numbers.begin(), numbers.end());
        store.setStart[size_t(set) + 1] = int(store.numbers.size());
    }
    for (int set = std::max(sets, 0); set < Store::Sets; ++set)
        store.setStart[size_t(set) + 1] = int(store.numbers.size());
    a(store.texts);

    int commons = 0;
    a(commons);
    for (; commons > 0 && a.good; --commons) {
        int id = 0;
        uint8_t count = 0, n = 0;
        a(id, count);
        if (id < 0 || id > CommonEvent::MaxId) return a.Fail();
        if (id >= store.CommonEvents()) {
            store.commonTexts.resize(size_t(id) + 1);
            store.numbers.resize(store.CommonStart(id + 1));
        }
        for (; count > 0 && a.good; --count) {
            int value = 0;
            a(n, value);
            if (n < Store::CommonNumbers) store.numbers[store.CommonStart(id) + n] = value;
        }
        a(count);
        for (; count > 0 && a.good; --count) {
            std::string text;
            a(n, text);
            if (IsCommonText(n)) store.commonTexts[size_t(id)][size_t(n - Store::FirstText)] = std::move(text);
        }
    }
    store.savedCommonEvents = store.CommonEvents();

    int maps = 0;
    a(maps);
    for (; maps > 0 && a.good; --maps) {
        int map = 0, events = 0;
        a(map, events);
        for (; events > 0 && a.good; --events) {
            int event = 0;
            a(event);
            a(store.events[map][event]);
        }
    }
}

}  // namespace varn
