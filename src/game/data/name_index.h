// Looks up entries by name. The index is built only after repeated lookups, since it doesn't pay off for a few.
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
    // Returns the last of the first `end` entries that has this name, or -1 if there is none. `nameOf(i)` must return
    // the name of entry i, for all `count` entries.
    int Find(std::string_view name, int count, int end, auto nameOf) const {
        constexpr int fewEntries = 16, fewLookups = 4;
        if (table && std::ssize(table->previous) != count) Invalidate();
        if (!table && (count <= fewEntries || ++lookups <= fewLookups)) {
            int at = std::min(count, end) - 1;
            while (at >= 0 && nameOf(at) != name) --at;
            return at;
        }
        if (!table) table = std::make_shared<const Table>(count, nameOf);
        int at = table->Last(name);
        while (at >= 0 && (at >= end || nameOf(at) != name)) at = table->previous[size_t(at)];
        return at;
    }
    void Invalidate() const {  // call when the names have changed
        table.reset();
        lookups = 0;
    }

private:
    // A hash table. Entries that share a bucket in `last` are chained through `previous`, from last to first.
    struct Table {
        std::vector<int> last, previous;

        Table(int count, auto nameOf) : last(std::bit_ceil(size_t(count)), -1) {
            for (int i = 0; i < count; ++i) previous.push_back(std::exchange(last[Bucket(nameOf(i))], i));
        }
        size_t Bucket(std::string_view name) const { return std::hash<std::string_view>()(name) & (last.size() - 1); }
        int Last(std::string_view name) const { return last[Bucket(name)]; }
    };
    mutable std::shared_ptr<const Table> table;  // shared between copies
    mutable int lookups = 0;
};

}  // namespace varn
