#include "game/data/database.h"

#include "game/data/error_report.h"
#include "game/messages/messages.h"
#include "library/core/text.h"

namespace varn {

template <class T>
static auto At(std::vector<T>& list, int index) {
    return index >= 0 && size_t(index) < list.size() ? &list[size_t(index)] : nullptr;
}
template <class T>
static auto At(const std::vector<T>& list, int index) {
    return index >= 0 && size_t(index) < list.size() ? &list[size_t(index)] : nullptr;
}

static const DataTable* TypeAt(const Database& database, int type) {
    const auto* found = At(database.types, type);
    return found ? &**found : nullptr;
}
static const TableDefinition* DefAt(const Database& database, int type) {
    const auto* found = At(database.defs, type);
    return found ? &**found : nullptr;
}
static DataTable& EditType(Database& database, int type) { return database.types[size_t(type)].Edit(); }

// The number or text behind a field's code, null when the field is of the other kind or does not exist.
template <class Type>
static auto NumberAt(Type* type, int data, int field) {
    const int* code = type ? At(type->fields, field) : nullptr;
    auto* entry = code && *code < DataTable::TextField ? At(type->entries, data) : nullptr;
    return entry ? At(entry->numbers, *code - DataTable::NumberField) : nullptr;
}
template <class Type>
static auto TextAt(Type* type, int data, int field) {
    const int* code = type ? At(type->fields, field) : nullptr;
    auto* entry = code && *code >= DataTable::TextField ? At(type->entries, data) : nullptr;
    return entry ? At(entry->texts, *code - DataTable::TextField) : nullptr;
}

const int* NumberAt(const Database& database, Cell cell) {
    return NumberAt(TypeAt(database, cell.type), cell.entry, cell.field);
}
const std::string* TextAt(const Database& database, Cell cell) {
    return TextAt(TypeAt(database, cell.type), cell.entry, cell.field);
}

bool Exists(const Database& database, Cell cell) {
    const DataTable* type = TypeAt(database, cell.type);
    return type && At(type->entries, cell.entry) && At(type->fields, cell.field);
}

std::array<std::string, 2> DescribeMissingCell(const Database& database, Cell cell) {
    static constexpr Text names[] = {"User DB", "Variant DB", "System DB"};
    const std::string name = Say(names[database.kind]);
    const DataTable* type = TypeAt(database, cell.type);
    if (!type)
        return {Say("[%s] ERROR: Attempted to read type %d, which does not exist", name, cell.type),
                Say("This DB has no type %d. Please check whether it is the right DB", cell.type)};
    if (!At(type->entries, cell.entry))
        return {
            Say("[%s] ERROR: Type %d: Attempted to read data %d, which does not exist", name, cell.type, cell.entry)};
    return {Say("ERROR: Attempted to read a field number that does not exist"),
            Say("[%s] Type %d Data %d Field %d(Max %d)", name, cell.type, cell.entry, cell.field, type->fields.size())};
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

int NumberOr(const Database& database, Cell cell, int otherwise) {
    const int* number = NumberAt(database, cell);
    return number ? *number : otherwise;
}

std::string_view TextOr(const Database& database, Cell cell, std::string_view otherwise) {
    const std::string* text = TextAt(database, cell);
    return text ? *text : otherwise;
}

// Where the names of entries stand that are named by their first text.
static int FirstTextField(const Database& database, int type) {
    int field = 0;
    while (IsNumberField(database, type, field)) ++field;
    return field;
}

bool Put(Database& database, Cell cell, int value) {
    if (!NumberAt(database, cell)) return false;
    *NumberAt(&EditType(database, cell.type), cell.entry, cell.field) = value;
    return true;
}

bool Put(Database& database, Cell cell, std::string_view text) {
    const std::string* before = TextAt(database, cell);
    if (!before) return false;
    if (*before == text) return true;
    DataTable& edited = EditType(database, cell.type);
    *TextAt(&edited, cell.entry, cell.field) = text;
    const TableDefinition* def = DefAt(database, cell.type);
    if (def && def->naming == TableDefinition::FirstText && cell.field == FirstTextField(database, cell.type))
        edited.names.Forget();
    return true;
}

int CountEntries(const Database& database, int type) {
    const DataTable* found = TypeAt(database, type);
    return found ? int(found->entries.size()) : 0;
}

int CountFields(const Database& database, int type) {
    const DataTable* found = TypeAt(database, type);
    return found ? int(found->fields.size()) : 0;
}

bool IsTextField(const Database& database, int type, int field) {
    const DataTable* found = TypeAt(database, type);
    const int* code = found ? At(found->fields, field) : nullptr;
    return code && *code >= DataTable::TextField;
}

bool IsNumberField(const Database& database, int type, int field) {
    return field >= 0 && field < CountFields(database, type) && !IsTextField(database, type, field);
}

static void CompleteEntry(const Database& database, int type, Entry& entry) {
    const TableDefinition* def = DefAt(database, type);
    const auto& fields = database.types[size_t(type)]->fields;
    const size_t givenNumbers = entry.numbers.size();
    for (size_t field = 0; field < fields.size(); ++field) {
        const bool isText = fields[field] >= DataTable::TextField;
        const size_t place = size_t(fields[field] - (isText ? DataTable::TextField : DataTable::NumberField));
        if (isText) {
            if (place >= entry.texts.size()) entry.texts.resize(place + 1);
        } else if (place >= givenNumbers) {
            if (place >= entry.numbers.size()) entry.numbers.resize(place + 1);
            if (def && field < def->fields.size()) entry.numbers[place] = def->fields[field].initial;
        }
    }
}

static Entry NewEntry(const Database& database, int type) {
    Entry entry;
    CompleteEntry(database, type, entry);
    return entry;
}

// The name that the files give to the entry at this place.
static std::string FirstName(const Database& database, int type, size_t data) {
    const TableDefinition* def = DefAt(database, type);
    return def && data < def->entries.size() ? def->entries[data] : std::string();
}

void CompleteEntries(Database& database) {
    for (int type = 0; type < int(database.types.size()); ++type) {
        auto& entries = EditType(database, type).entries;
        for (size_t data = 0; data < entries.size(); ++data) {
            CompleteEntry(database, type, entries[data]);
            entries[data].name = FirstName(database, type, data);
        }
    }
}

void ResizeEntries(Database& database, int type, int count) {
    if (!TypeAt(database, type)) return;
    DataTable& edited = EditType(database, type);
    const size_t present = edited.entries.size();
    edited.entries.resize(size_t(std::clamp(count, 0, Database::MaxData)), NewEntry(database, type));
    for (size_t data = present; data < edited.entries.size() && !edited.moved; ++data)
        edited.entries[data].name = FirstName(database, type, data);
    edited.names.Forget();
}

// The entries of a type, for somebody who moves them.
static std::vector<Entry>& MoveEntries(Database& database, int type) {
    DataTable& edited = EditType(database, type);
    edited.moved = true;
    edited.names.Forget();
    return edited.entries;
}

bool InsertEntries(Database& database, int type, int data, int count) {
    const int present = CountEntries(database, type);
    if (!TypeAt(database, type) || data < 0 || data > present || count < 0) return false;
    auto& entries = MoveEntries(database, type);
    entries.insert(entries.begin() + data, size_t(std::min(count, Database::MaxData - present)),
                   NewEntry(database, type));
    return true;
}

bool ExtractEntries(Database& database, int type, int data, int count) {
    const int present = CountEntries(database, type);
    if (data < 0 || data >= present || count < 0) return false;
    auto& entries = MoveEntries(database, type);
    entries.erase(entries.begin() + data, entries.begin() + data + std::min(count, present - data));
    return true;
}

bool CopyEntries(const Database& from, int fromType, int fromData, Database& to, int toType, int toData, int count) {
    if (!TypeAt(from, fromType) || !TypeAt(to, toType) || fromData < 0 || toData < 0) return false;
    const Shared<DataTable> source = from.types[size_t(fromType)];  // stays as it is, should it be the target too
    const int64_t end = std::min<int64_t>(int64_t(fromData) + count, std::ssize(source->entries));
    for (int data = fromData; data < end && toData < Database::MaxData; ++data, ++toData)
        for (int field = 0; field < int(source->fields.size()); ++field) {
            if (const int* number = NumberAt(&*source, data, field)) Put(to, {toType, toData, field}, *number);
            if (const auto* text = TextAt(&*source, data, field)) Put(to, {toType, toData, field}, *text);
        }
    return true;
}

bool ResetEntries(Database& database, const Database& loaded, int type, int data, int count) {
    if (type == -1) {
        database = loaded;
        return true;
    }
    const DataTable* start = TypeAt(loaded, type);
    if (!TypeAt(database, type) || !start || data < -1) return false;
    if (data == -1) {
        database.types[size_t(type)] = loaded.types[size_t(type)];
        return true;
    }
    const int64_t end = std::min<int64_t>(int64_t(data) + count, CountEntries(database, type));
    DataTable& edited = EditType(database, type);
    edited.names.Forget();
    for (; data < end; ++data) {
        const Entry* entry = At(start->entries, data);
        edited.entries[size_t(data)] = entry ? *entry : NewEntry(database, type);
    }
    return true;
}

static std::string NameOr(const std::string* name) { return name ? *name : Say("X NoData"); }

std::string GetTypeName(const Database& database, int type) {
    const TableDefinition* def = DefAt(database, type);
    return NameOr(def ? &def->name : nullptr);
}

std::string GetFieldName(const Database& database, int type, int field) {
    const TableDefinition* def = DefAt(database, type);
    const FieldDefinition* found = def ? At(def->fields, field) : nullptr;
    return NameOr(found ? &found->name : nullptr);
}

// Where the names of a type's entries stand, behind all types that borrow theirs from another one.
struct NameSource {
    const Database* database;
    int type;
    int textField;  // -1: the own names of the type
};
static std::optional<NameSource> FindNames(const AllDatabases& all, const Database& database, int type) {
    const Database* from = &database;
    for (int steps = 0; steps <= 8; ++steps) {
        const TableDefinition* def = DefAt(*from, type);
        if (!def || def->naming == TableDefinition::OwnNames) return NameSource{from, type, -1};
        if (def->naming == TableDefinition::FirstText) return NameSource{from, type, FirstTextField(*from, type)};
        const int kind = def->naming - TableDefinition::AsUserType;
        type = def->namingType;
        from = kind == database.kind ? &database : kind >= 0 && kind < int(all.size()) ? all[size_t(kind)] : nullptr;
        if (!from) break;
    }
    return {};
}

static const std::string* NameAt(const NameSource& names, int data) {
    if (names.textField >= 0) return TextAt(TypeAt(*names.database, names.type), data, names.textField);
    const DataTable* type = TypeAt(*names.database, names.type);
    const Entry* entry = type ? At(type->entries, data) : nullptr;
    return entry ? &entry->name : nullptr;
}

std::string GetEntryName(const AllDatabases& all, const Database& database, int type, int data) {
    const auto names = FindNames(all, database, type);
    if (!names) return Say("X LoopError");
    return NameOr(data < CountEntries(database, type) ? NameAt(*names, data) : nullptr);
}

int FindType(const Database& database, std::string_view name) {
    int type = int(database.defs.size()) - 1;
    while (type >= 0 && database.defs[size_t(type)]->name != name) --type;
    return type;
}

int FindField(const Database& database, int type, std::string_view name) {
    const TableDefinition* def = DefAt(database, type);
    int field = def ? int(def->fields.size()) - 1 : -1;
    while (field >= 0 && def->fields[size_t(field)].name != name) --field;
    return field;
}

int FindEntry(const AllDatabases& all, const Database& database, int type, std::string_view name) {
    const auto names = FindNames(all, database, type);
    const DataTable* source = names ? TypeAt(*names->database, names->type) : nullptr;
    if (!source) return -1;
    const auto nameOf = [&](int data) -> std::string_view {
        const std::string* found = NameAt(*names, data);
        return found ? *found : std::string_view();
    };
    return source->names.Find(name, int(source->entries.size()), CountEntries(database, type), nameOf);
}

// The entry as the type has it now: fields that kept their kind keep their values, the others start anew.
static Entry Convert(const Database& database, int type, const DataTable& saved, int data) {
    Entry entry = NewEntry(database, type);
    const auto& fields = database.types[size_t(type)]->fields;
    for (int field = 0; field < int(fields.size()); ++field) {
        const int code = fields[size_t(field)];
        if (const int* number = NumberAt(&saved, data, field); number && code < DataTable::TextField)
            entry.numbers[size_t(code - DataTable::NumberField)] = *number;
        if (const auto* text = TextAt(&saved, data, field); text && code >= DataTable::TextField)
            entry.texts[size_t(code - DataTable::TextField)] = *text;
    }
    return entry;
}

using MovedNames = std::vector<std::optional<std::vector<std::string>>>;  // by type

bool ReadChangeable(SaveReader& reader, Database& database) {
    uint8_t marker = 0;
    std::vector<Shared<DataTable>> saved;
    MovedNames names;
    reader(marker, saved);
    reader.Since(138, names);
    if (!reader.Ok() || !Valid(saved)) return false;
    names.resize(saved.size());
    for (size_t type = 0; type < saved.size(); ++type) {
        const bool isKnown = type < database.types.size();
        if (!isKnown) {  // the game no longer has it; its values stay for a game that does
            database.types.push_back(saved[type]);
            database.defs.emplace_back();
        }
        DataTable& fitted = database.types[type].Edit();
        std::vector<Entry> data;
        for (size_t i = 0; i < saved[type]->entries.size(); ++i) {
            data.push_back(isKnown ? Convert(database, int(type), *saved[type], int(i)) : saved[type]->entries[i]);
            data[i].name = !names[type]              ? FirstName(database, int(type), i)
                           : i < names[type]->size() ? (*names[type])[i]
                                                     : std::string();
        }
        fitted.entries = std::move(data);
        fitted.moved = names[type].has_value();
        fitted.names.Forget();
    }
    return true;
}

void WriteChangeable(SaveWriter& writer, const Database& database) {
    MovedNames names;
    for (const auto& type : database.types) {
        names.emplace_back();
        if (!type->moved) continue;
        names.back().emplace();
        for (const Entry& entry : type->entries) names.back()->push_back(entry.name);
    }
    writer(uint8_t(111), database.types, names);
}

bool Valid(const std::vector<Shared<DataTable>>& types) {
    const auto isCode = [](int code) {
        return (code >= DataTable::NumberField && code < DataTable::NumberField + Database::MaxFields) ||
               (code >= DataTable::TextField && code < DataTable::TextField + Database::MaxFields);
    };
    return types.size() <= Database::MaxTypes && std::ranges::all_of(types, [&](const Shared<DataTable>& type) {
               return type->entries.size() <= Database::MaxData && type->fields.size() <= Database::MaxFields &&
                      std::ranges::all_of(type->fields, isCode);
           });
}

}  // namespace varn
