// Finds entries by their names. Whoever asks again and again gets a table; for a few questions it would not pay.
#pragma once
#include <algorithm>
#include <bit>
#include <functional>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

namespace varn {

class NameIndex {
public:
    // The last of the first `end` entries that has this name, -1 when none has. `nameOf(i)` gives the name of entry i,
    // for all `count` entries that there are.
    int Find(std::string_view name, int count, int end, auto nameOf) const {
        constexpr int fewEntries = 16, fewQuestions = 4;
        if (table && std::ssize(table->before) != count) Forget();
        if (!table && (count <= fewEntries || ++questions <= fewQuestions)) {
            int at = std::min(count, end) - 1;
            while (at >= 0 && nameOf(at) != name) --at;
            return at;
        }
        if (!table) table = std::make_shared<const Table>(count, nameOf);
        int at = table->Last(name);
        while (at >= 0 && (at >= end || nameOf(at) != name)) at = table->before[size_t(at)];
        return at;
    }
    void Forget() const {  // names have changed
        table.reset();
        questions = 0;
    }

private:
    // Names with the same place in `last` form a chain, from the last one to the first.
    struct Table {
        std::vector<int> last, before;

        Table(int count, auto nameOf) : last(std::bit_ceil(size_t(count)), -1) {
            for (int i = 0; i < count; ++i) before.push_back(std::exchange(last[Place(nameOf(i))], i));
        }
        size_t Place(std::string_view name) const { return std::hash<std::string_view>()(name) & (last.size() - 1); }
        int Last(std::string_view name) const { return last[Place(name)]; }
    };
    mutable std::shared_ptr<const Table> table;  // shared by copies
    mutable int questions = 0;
};

}  // namespace varn
