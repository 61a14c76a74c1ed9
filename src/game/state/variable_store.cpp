#include "game/state/variable_store.h"

#include <algorithm>
#include <utility>

#include "game/data/game_data.h"
#include "game/data/variable_ids.h"

namespace varn {

int VariableStore::FindSelf(int map, int event, int n) const {
    const auto ofMap = events.find(map);
    if (ofMap == events.end()) return 0;
    const auto ofEvent = ofMap->second.find(event);
    return ofEvent == ofMap->second.end() ? 0 : ofEvent->second[size_t(n)];
}

void VariableStore::Fit(const GameData& data, const Database& system) {
    VariableStore fitted;
    std::array<int, Sets> sizes;
    int start = 0;
    for (int set = 0; set < Sets; ++set) {
        sizes[size_t(set)] = std::min(system[sys::Variables + set].Count(), IdsPerSet);
        fitted.setStart[size_t(set)] = start;
        start += sizes[size_t(set)];
    }
    fitted.setStart[Sets] = start;
    fitted.numbers.resize(size_t(start) + data.commonEvents.size() * CommonSelfNumbers);
    const auto copy = [&](size_t from, size_t to, size_t count) {
        std::copy_n(numbers.begin() + ptrdiff_t(from), count, fitted.numbers.begin() + ptrdiff_t(to));
    };
    for (int set = 0; set < Sets; ++set)
        copy(size_t(setStart[size_t(set)]), size_t(fitted.setStart[size_t(set)]),
             size_t(std::min(SetSize(set), sizes[size_t(set)])));
    const size_t commonEvents = data.commonEvents.size(), savedEvents = commonEvents - data.commonEventFiles.size();
    // If the author has added or removed events, the variables of the ".common" events after them are discarded.
    const size_t savedEventsBefore = size_t(savedCommonEvents);
    const size_t kept = savedEventsBefore == savedEvents ? std::min(commonTexts.size(), commonEvents)
                                                         : std::min(savedEventsBefore, savedEvents);
    copy(CommonStart(0), fitted.CommonStart(0), kept * CommonSelfNumbers);
    setStart = fitted.setStart;
    numbers = std::move(fitted.numbers);
    commonTexts.resize(kept);
    commonTexts.resize(commonEvents);
    savedCommonEvents = int(savedEvents);
}

// Common events and map events are saved only if they have a non-zero or non-empty self variable.
void Fields(SaveWriter& a, VariableStore& store) {
    using Store = VariableStore;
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
        for (int n = 0; n < CommonSelfNumbers; ++n)
            if (const int value = store.numbers[store.CommonStart(id) + size_t(n)])
                common.numbers.emplace_back(n, value);
        for (int n = 0; n < CommonTexts; ++n)
            if (const std::string& text = store.commonTexts[size_t(id)][size_t(n)]; !text.empty())
                common.texts.emplace_back(n + FirstCommonText, &text);
        if (!common.numbers.empty() || !common.texts.empty()) commons.push_back(std::move(common));
    }
    a(int(commons.size()));
    for (const Common& common : commons) {
        a(common.id, uint8_t(common.numbers.size()));
        for (const auto& [n, value] : common.numbers) a(n, value);
        a(uint8_t(common.texts.size()));
        for (const auto& [n, text] : common.texts) a(n, *text);
    }

    const auto hasValues = [](const auto& event) { return event.second != Store::EventSelf{}; };
    const auto anyHasValues = [&](const auto& map) { return std::ranges::any_of(map.second, hasValues); };
    a(int(std::ranges::count_if(store.events, anyHasValues)));
    for (const auto& map : store.events) {
        if (!anyHasValues(map)) continue;
        a(map.first, int(std::ranges::count_if(map.second, hasValues)));
        for (const auto& event : map.second)
            if (hasValues(event)) a(event.first, event.second);
    }
}

void Fields(SaveReader& a, VariableStore& store) {
    using Store = VariableStore;
    store = {};
    int sets = 0;
    a(store.random.state, sets);
    for (int set = 0; set < sets && a.Ok(); ++set) {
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
    for (; commons > 0 && a.Ok(); --commons) {
        int id = 0;
        uint8_t count = 0, n = 0;
        a(id, count);
        if (id < 0 || id > CommonEvent::MaxId) return a.Fail();
        if (id >= store.CountCommonEvents()) {
            store.commonTexts.resize(size_t(id) + 1);
            store.numbers.resize(store.CommonStart(id + 1));
        }
        for (; count > 0 && a.Ok(); --count) {
            int value = 0;
            a(n, value);
            if (n < CommonSelfNumbers) store.numbers[store.CommonStart(id) + n] = value;
        }
        a(count);
        for (; count > 0 && a.Ok(); --count) {
            std::string text;
            a(n, text);
            if (IsCommonText(n)) store.commonTexts[size_t(id)][size_t(n - FirstCommonText)] = std::move(text);
        }
    }
    store.savedCommonEvents = store.CountCommonEvents();

    int maps = 0;
    a(maps);
    for (; maps > 0 && a.Ok(); --maps) {
        int map = 0, events = 0;
        a(map, events);
        for (; events > 0 && a.Ok(); --events) {
            int event = 0;
            a(event);
            a(store.events[map][event]);
        }
    }
}

}  // namespace varn
