#include "game/data/database.h"

#include "game/data/error_report.h"
#include "game/messages/messages.h"
#include "library/core/text.h"

namespace varn {

template <class T>
static const T* At(const std::vector<T>& list, int index) {
    return index >= 0 && size_t(index) < list.size() ? &list[size_t(index)] : nullptr;
}

std::vector<Field> AssignFieldIndices(std::vector<Field> fields) {
    int numbers = 0, texts = 0;
    for (Field& field : fields) field.index = field.isText ? texts++ : numbers++;
    return fields;
}

int DataTable::FindField(std::string_view name) const {
    int field = int(fields.size()) - 1;
    while (field >= 0 && fields[size_t(field)].name != name) --field;
    return field;
}
int DataTable::FirstTextField() const { return int(std::ranges::find(fields, true, &Field::isText) - fields.begin()); }

const int* DataTable::Number(int entry, int field) const {
    const Entry* found = IsNumber(field) ? At(entries, entry) : nullptr;
    return found ? At(found->numbers, fields[size_t(field)].index) : nullptr;
}
const std::string* DataTable::Text(int entry, int field) const {
    const Entry* found = IsText(field) ? At(entries, entry) : nullptr;
    return found ? At(found->texts, fields[size_t(field)].index) : nullptr;
}

// Adds any missing values to an entry.
static void Complete(Entry& entry, const std::vector<Field>& fields) {
    const size_t givenNumbers = entry.numbers.size();
    for (const Field& field : fields) {
        const size_t index = size_t(field.index);
        if (field.isText) {
            if (index >= entry.texts.size()) entry.texts.resize(index + 1);
        } else if (index >= givenNumbers) {
            if (index >= entry.numbers.size()) entry.numbers.resize(index + 1);
            entry.numbers[index] = field.initial;
        }
    }
}
Entry DataTable::NewEntry() const {
    Entry entry;
    Complete(entry, fields);
    return entry;
}
static std::string NameAt(const std::vector<std::string>& names, int entry) {
    const std::string* name = At(names, entry);
    return name ? *name : std::string();
}

void DataTable::Resize(int count) {
    const int oldCount = Count();
    entries.resize(size_t(std::clamp(count, 0, Database::MaxEntries)), NewEntry());
    for (int entry = oldCount; entry < Count() && !rearranged; ++entry)
        entries[size_t(entry)].name = NameAt(loadedNames, entry);
    index.Invalidate();
}
bool DataTable::Insert(int at, int count) {
    if (at < 0 || at > Count() || count < 0) return false;
    entries.insert(entries.begin() + at, size_t(std::min(count, Database::MaxEntries - Count())), NewEntry());
    rearranged = true;
    index.Invalidate();
    return true;
}
bool DataTable::Remove(int at, int count) {
    if (at < 0 || at >= Count() || count < 0) return false;
    entries.erase(entries.begin() + at, entries.begin() + at + std::min(count, Count() - at));
    rearranged = true;
    index.Invalidate();
    return true;
}

static std::vector<Field> FieldsOf(const std::vector<int>& codes) {
    std::vector<Field> fields;
    for (const int code : codes) {
        const bool isText = code >= TableContents::TextField;
        fields.push_back({{}, isText, code - (isText ? TableContents::TextField : TableContents::NumberField)});
    }
    return fields;
}
static std::vector<int> CodesOf(const std::vector<Field>& fields) {
    std::vector<int> codes;
    for (const Field& field : fields)
        codes.push_back(field.index + (field.isText ? TableContents::TextField : TableContents::NumberField));
    return codes;
}

DataTable DataTable::Join(TableDefinition definition, TableContents contents) {
    DataTable table = {.name = std::move(definition.name),
                       .fields = FieldsOf(contents.fields),
                       .entries = std::move(contents.entries),
                       .naming = definition.naming,
                       .namingTable = definition.namingTable,
                       .loadedNames = std::move(definition.entries)};
    for (size_t i = 0; i < std::min(table.fields.size(), definition.fields.size()); ++i) {
        table.fields[i].name = std::move(definition.fields[i].name);
        table.fields[i].initial = definition.fields[i].initial;
    }
    for (int i = 0; i < table.Count(); ++i) {
        Entry& entry = table.entries[size_t(i)];
        Complete(entry, table.fields);
        entry.name = NameAt(table.loadedNames, i);
    }
    return table;
}
std::pair<TableDefinition, TableContents> DataTable::Split() const {
    TableDefinition definition = {.name = name, .naming = naming, .namingTable = namingTable};
    for (const Entry& entry : entries) definition.entries.push_back(entry.name);
    for (const Field& field : fields) definition.fields.push_back({field.name, field.initial});
    return {std::move(definition), {CodesOf(fields), entries}};
}

const DataTable& Database::operator[](int table) const {
    static const DataTable none;
    return Has(table) ? *tables[size_t(table)] : none;
}

const int* NumberAt(const Database& database, Cell cell) { return database[cell.table].Number(cell.entry, cell.field); }
const std::string* TextAt(const Database& database, Cell cell) {
    return database[cell.table].Text(cell.entry, cell.field);
}
bool Exists(const Database& database, Cell cell) {
    const DataTable& table = database[cell.table];
    return At(table.entries, cell.entry) && table.HasField(cell.field);
}

bool HasField(const Database& database, sys::Column column) { return database[column.table].HasField(column.field); }

std::array<std::string, 2> DescribeMissingCell(const Database& database, Cell cell) {
    static constexpr Text names[] = {"User DB", "Variant DB", "System DB"};
    const std::string name = Localize(names[database.kind]);
    const DataTable& table = database[cell.table];
    if (!database.Has(cell.table))
        return {Localize("[%s] ERROR: Attempted to read type %d, which does not exist", name, cell.table),
                Localize("This DB has no type %d. Please check that you selected the right DB", cell.table)};
    if (!At(table.entries, cell.entry))
        return {Localize("[%s] ERROR: Type %d: Attempted to read entry %d, which does not exist", name, cell.table,
                         cell.entry)};
    return {Localize("ERROR: Attempted to read a field number that does not exist"),
            Localize("[%s] Type %d Entry %d Field %d (max %d)", name, cell.table, cell.entry, cell.field,
                     table.fields.size())};
}

static void Check(const Database& database, Cell cell) {
    if (Exists(database, cell)) return;
    const auto [line1, line2] = DescribeMissingCell(database, cell);
    ShowErrorBox(line1, line2, GetErrorLocationText());
}

int GetNumber(const Database& database, Cell cell) {
    Check(database, cell);
    return NumberOr(database, cell, 0);
}

std::string GetText(const Database& database, Cell cell) {
    Check(database, cell);
    return std::string(TextOr(database, cell, "<<ERROR>>"));
}

int NumberOr(const Database& database, Cell cell, int fallback) {
    const int* number = NumberAt(database, cell);
    return number ? *number : fallback;
}

std::string_view TextOr(const Database& database, Cell cell, std::string_view fallback) {
    const std::string* text = TextAt(database, cell);
    return text ? *text : fallback;
}

// Writing to a missing cell, or writing the string that a cell already holds, doesn't copy a shared table.
bool Put(Database& database, Cell cell, int value) {
    if (!NumberAt(database, cell)) return false;
    DataTable& table = database.Edit(cell.table);
    table.entries[size_t(cell.entry)].numbers[size_t(table.fields[size_t(cell.field)].index)] = value;
    return true;
}
bool Put(Database& database, Cell cell, std::string_view text) {
    const std::string* before = TextAt(database, cell);
    if (!before) return false;
    if (*before == text) return true;
    DataTable& table = database.Edit(cell.table);
    table.entries[size_t(cell.entry)].texts[size_t(table.fields[size_t(cell.field)].index)] = text;
    if (table.naming == DataTable::FirstText && cell.field == table.FirstTextField()) table.index.Invalidate();
    return true;
}

bool CopyEntries(const Database& from, int fromTable, int fromEntry, Database& to, int toTable, int toEntry,
                 int count) {
    if (!from.Has(fromTable) || !to.Has(toTable) || fromEntry < 0 || toEntry < 0) return false;
    const CopyOnWrite<DataTable> source = from.tables[size_t(fromTable)];  // a snapshot, in case it is also the target
    const int64_t end = std::min<int64_t>(int64_t(fromEntry) + count, source->Count());
    for (int entry = fromEntry; entry < end && toEntry < Database::MaxEntries; ++entry, ++toEntry)
        for (int field = 0; field < int(source->fields.size()); ++field) {
            if (const int* number = source->Number(entry, field)) Put(to, {toTable, toEntry, field}, *number);
            if (const auto* text = source->Text(entry, field)) Put(to, {toTable, toEntry, field}, *text);
        }
    return true;
}

bool ResetEntries(Database& database, const Database& loaded, int table, int entry, int count) {
    if (table == -1 && entry == -1) {
        database = loaded;
        return true;
    }
    if (table == -1) {
        for (int each = 0; each < std::ssize(loaded.tables); ++each) ResetEntries(database, loaded, each, entry, count);
        return true;
    }
    if (!database.Has(table) || !loaded.Has(table) || entry < -1) return false;
    if (entry == -1) {
        database.tables[size_t(table)] = loaded.tables[size_t(table)];
        return true;
    }
    DataTable& edited = database.Edit(table);
    const int64_t end = std::min<int64_t>(int64_t(entry) + count, edited.Count());
    edited.index.Invalidate();
    for (; entry < end; ++entry) {
        const Entry* start = At(loaded[table].entries, entry);
        edited.entries[size_t(entry)] = start ? *start : edited.NewEntry();
    }
    return true;
}

static std::string NameOr(const std::string* name) { return name ? *name : Localize("X NoData"); }

std::string GetTableName(const Database& database, int table) {
    return NameOr(database.Has(table) ? &database[table].name : nullptr);
}
std::string GetFieldName(const Database& database, int table, int field) {
    const Field* found = At(database[table].fields, field);
    return NameOr(found ? &found->name : nullptr);
}

// The table that actually stores the entry names, found by following the chain of tables that borrow them.
struct NameSource {
    const DataTable* table;
    int textField;  // -1 means the entries' own names
    const std::string* Find(int entry) const {
        if (textField >= 0) return table->Text(entry, textField);
        const Entry* found = At(table->entries, entry);
        return found ? &found->name : nullptr;
    }
};
static std::optional<NameSource> FindNames(const AllDatabases& all, const Database& database, int number) {
    const Database* from = &database;
    for (int steps = 0; steps <= 8 && from; ++steps) {
        const DataTable& table = (*from)[number];
        if (table.naming == DataTable::OwnNames) return NameSource{&table, -1};
        if (table.naming == DataTable::FirstText) return NameSource{&table, table.FirstTextField()};
        const int kind = table.naming - DataTable::AsUserTable;
        number = table.namingTable;
        from = kind == database.kind ? &database : kind >= 0 && kind < int(all.size()) ? all[size_t(kind)] : nullptr;
    }
    return {};
}

std::string GetEntryName(const AllDatabases& all, const Database& database, int table, int entry) {
    const auto names = FindNames(all, database, table);
    if (!names) return Localize("X LoopError");
    return NameOr(entry < database[table].Count() ? names->Find(entry) : nullptr);
}

int FindTable(const Database& database, std::string_view name) {
    int table = int(database.tables.size()) - 1;
    while (table >= 0 && database[table].name != name) --table;
    return table;
}

int FindEntry(const AllDatabases& all, const Database& database, int table, std::string_view name) {
    const auto names = FindNames(all, database, table);
    if (!names) return -1;
    const auto nameOf = [&](int entry) -> std::string_view {
        const std::string* found = names->Find(entry);
        return found ? *found : std::string_view();
    };
    return names->table->index.Find(name, names->table->Count(), database[table].Count(), nameOf);
}

// Converts a saved entry to the table's current layout. Fields that are new or changed type get their initial values.
static Entry Convert(const DataTable& table, const DataTable& saved, int from) {
    Entry entry = table.NewEntry();
    for (int i = 0; i < int(table.fields.size()); ++i) {
        const Field& field = table.fields[size_t(i)];
        if (const int* number = saved.Number(from, i); number && !field.isText)
            entry.numbers[size_t(field.index)] = *number;
        if (const auto* text = saved.Text(from, i); text && field.isText) entry.texts[size_t(field.index)] = *text;
    }
    return entry;
}

using RearrangedNames = std::vector<std::optional<std::vector<std::string>>>;  // indexed by table

bool ReadChangeable(SaveReader& reader, Database& database) {
    uint8_t marker = 0;
    std::vector<TableContents> contents;
    RearrangedNames names;
    reader(marker, contents);
    reader.Since(138, names);
    if (!reader.Ok() || !Valid(contents)) return false;
    names.resize(contents.size());
    for (int i = 0; i < std::ssize(contents); ++i) {
        DataTable saved = {.fields = FieldsOf(contents[size_t(i)].fields),
                           .entries = std::move(contents[size_t(i)].entries)};
        if (database.Has(i)) {
            for (int entry = 0; entry < saved.Count(); ++entry)
                saved.entries[size_t(entry)] = Convert(database[i], saved, entry);
            database.Edit(i).entries = std::move(saved.entries);
        } else {  // the game no longer has this table; keep its values for a version that does
            database.tables.push_back(std::move(saved));
        }
        DataTable& table = database.Edit(i);
        table.rearranged = names[size_t(i)].has_value();
        table.index.Invalidate();
        const auto& ownNames = table.rearranged ? *names[size_t(i)] : table.loadedNames;
        for (int entry = 0; entry < table.Count(); ++entry) table.entries[size_t(entry)].name = NameAt(ownNames, entry);
    }
    return true;
}

// Writes the same format as `TableContents`, without copying the entries.
void WriteChangeable(SaveWriter& writer, const Database& database) {
    RearrangedNames names;
    writer(uint8_t(111), uint32_t(database.tables.size()));
    for (const auto& table : database.tables) {
        writer(CodesOf(table->fields), table->entries);
        names.emplace_back();
        if (!table->rearranged) continue;
        names.back().emplace();
        for (const Entry& entry : table->entries) names.back()->push_back(entry.name);
    }
    writer(names);
}

bool Valid(const std::vector<TableContents>& tables) {
    const auto isCode = [](int code) {
        return (code >= TableContents::NumberField && code < TableContents::NumberField + Database::MaxFields) ||
               (code >= TableContents::TextField && code < TableContents::TextField + Database::MaxFields);
    };
    return tables.size() <= Database::MaxTables && std::ranges::all_of(tables, [&](const TableContents& table) {
               return table.entries.size() <= Database::MaxEntries && table.fields.size() <= Database::MaxFields &&
                      std::ranges::all_of(table.fields, isCode);
           });
}

}  // namespace varn
