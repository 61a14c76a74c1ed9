#include <algorithm>
#include <optional>

#include "game/data/error_report.h"
#include "game/data/limits.h"
#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/data/tokens.h"
#include "game/play/commands/files.h"
#include "game/play/commands/values.h"
#include "game/play/game_files.h"
#include "game/play/map/people.h"
#include "game/play/scripts/command_run.h"
#include "game/play/scripts/text_budget.h"

namespace varn {
namespace {

// Returns the type with this name, or `number` if the name is empty. Reports an unknown name and returns -1.
int FindType(Game& game, const Database& database, int number, const std::string& name) {
    if (name.empty()) return number;
    const int found = FindTable(database, name);
    if (found < 0) ReportLines(game, Localize("[DB] The following type name does not exist"), name);
    return found;
}

bool IsNegative(Game& game, int number, Text report) {
    if (number < 0) Report(game, report, number);
    return number < 0;
}
constexpr Text NegativeType = "DB operation: The type number is negative!",
               NegativeEntry = "DB operation: The entry number is negative! => Entry %d",
               NegativeField = "DB operation: The field number is negative!";

// Like FindType, but also reports an error and returns -1 if the type number doesn't exist.
int FindExistingType(Game& game, const Database& database, int number, const std::string& name) {
    const int type = FindType(game, database, number, name);
    if ((type < 0 && !name.empty()) || IsNegative(game, type, NegativeType)) return -1;
    if (type < int(database.tables.size())) return type;
    ReportMissingCell(game, database, {type, 0, 0});
    return -1;
}

void ReportMissingEntry(Game& game, const Database& database, int type, int64_t entry) {
    if (entry >= database[type].Count()) ReportMissingCell(game, database, {type, Saturate(entry), 0});
}

struct FoundCell : Cell {
    Database& database;
    int kind;  // the kind of database

    VariableId Id() const { return CellId(kind, table, entry, field); }
    bool IsText() const { return database[table].IsText(field); }
};

// Returns the cell specified by the first four integer and three string arguments. Returns nothing if they are invalid,
// and reports why unless the database itself is invalid.
std::optional<FoundCell> FindCell(const CommandRun& run) {
    Game& game = run.game;
    auto [number, type, entry, field] = run.Ints<4>();
    const std::string typeName = run.Text(0), entryName = run.Text(1), fieldName = run.Text(2);
    Database* database = FindDatabase(game, number);
    if (!database) return {};
    type = FindType(game, *database, type, typeName);
    if (type < 0 && !typeName.empty()) return {};
    if (!entryName.empty()) entry = FindEntry(GetNameDatabases(game), *database, type, entryName);
    if (!entryName.empty() && entry < 0) {
        ReportLines(game, Localize("[DB] Type %d has no entry with the following name", type), entryName);
        return {};
    }
    if (!fieldName.empty()) field = (*database)[type].FindField(fieldName);
    if (!fieldName.empty() && field < 0) {
        ReportLines(game, Localize("[DB] Type %d, Entry %d has no field with the following name", type, entry),
                    fieldName);
        return {};
    }
    if (IsNegative(game, type, NegativeType) || IsNegative(game, entry, NegativeEntry) ||
        IsNegative(game, field, NegativeField))
        return {};
    if (type >= Database::MaxTables || entry >= Database::MaxEntries || field >= Database::MaxFields) {
        ReportMissingCell(game, *database, {type, entry, field});
        return {};
    }
    return FoundCell{{type, entry, field}, *database, number};
}

// Returns the number of the named type, entry or field, or -1 if there is none. Doesn't report an error.
int FindNumberByName(const CommandRun& run, int level) {
    enum Level { Type, Entry, Field };
    const auto [number, type, entry, field] = run.Ints<4>();
    const std::string typeName = run.Text(0), entryName = run.Text(1), fieldName = run.Text(2);
    const Database* database = FindDatabase(run.game, number);
    if (!database) return -1;
    const int resolvedType = typeName.empty() ? std::max(type, -1) : FindTable(*database, typeName);
    if (level == Type || resolvedType < 0) return resolvedType;
    if (level == Entry)
        return entryName.empty() ? std::max(entry, -1)
                                 : FindEntry(GetNameDatabases(run.game), *database, resolvedType, entryName);
    return fieldName.empty() ? std::max(field, -1) : (*database)[resolvedType].FindField(fieldName);
}

void ReportKindMismatch(Game& game, const FoundCell& cell, Text report) {
    constexpr TextWith<int> types[] = {"User DB type%d", "Variant DB type%d", "System DB type%d"};
    ReportLines(game, Localize(report), Localize(types[cell.kind], cell.table));
}

// Returns the type for a command that inserts, removes or resizes entries, which only the changeable database allows.
// Reports an error and returns -1 on failure.
int FindChangeableType(const CommandRun& run) {
    Game& game = run.game;
    const auto [number, type] = run.Ints<2>();
    if (number != Database::Changeable) {
        Report(game, "DB operation: Only the Variant DB supports inserting and removing entries");
        return -1;
    }
    return FindExistingType(game, game.state.changeable, type, run.Text(0));
}

}  // namespace

static void DbGet(CommandRun& run) {
    const auto cell = FindCell(run);
    const auto [to, assign] = run.Ints<2>(4);
    Game& game = run.game;
    if (!cell || !to) return;
    const bool text = Variables(game).HoldsText(to);
    if (cell->IsText() && !text)
        Report(game, "DB read ERROR7: Attempted to store string in variable storage (%d to %d)", cell->Id(), to);
    else if (!cell->IsText() && text && cell->database[cell->table].IsNumber(cell->field))
        ReportLines(game, Localize("DB read ERROR6: Attempted to store variable in string storage"),
                    Localize("To %d From %d", to, cell->Id()));
    else if (text)
        AssignText(game, to, assign, Variables(game).Text(cell->Id()));
    else
        AssignNumber(game, to, assign, Variables(game).Number(cell->Id()));
}

static void DbSet(CommandRun& run) {
    const auto cell = FindCell(run);
    const auto [value, assign] = run.Ints<2>(4);
    if (!cell) return;
    if (cell->IsText())
        ReportKindMismatch(run.game, *cell, "DB write ERROR2: Attempted to store variable in string storage");
    else
        AssignNumber(run.game, cell->Id(), assign, value);
}

static void DbSetText(CommandRun& run) {
    const auto cell = FindCell(run);
    const int assign = run.Int(4);
    const std::string text = run.Text(3);
    if (!cell) return;
    if (cell->database[cell->table].IsNumber(cell->field))
        ReportKindMismatch(run.game, *cell, "DB write ERROR1: Attempted to store string in variable storage");
    else
        AssignText(run.game, cell->Id(), assign, text);
}

static void DbInfo(CommandRun& run) {
    enum What {
        TypeName,
        EntryName,
        FieldName,
        TypeNumber,
        EntryNumber,
        FieldNumber,
        TypeCount,
        EntryCount,
        FieldCount,
        IsText
    };
    const auto [what, to] = run.Ints<2>(4);
    if (what >= TypeNumber && what <= FieldNumber) {
        run.Store(to, FindNumberByName(run, what - TypeNumber));
        return;
    }
    const auto cell = FindCell(run);
    Game& game = run.game;
    if (!cell) return;
    const Database& database = cell->database;
    if (what >= TypeName && what <= FieldName) {
        constexpr TextWith<int> wrong[] = {
            "DB read ERROR7: Attempted to store string in variable storage (type name to %d)",
            "DB read ERROR7: Attempted to store string in variable storage (data name to %d)",
            "DB read ERROR7: Attempted to store string in variable storage (field name to %d)",
        };
        if (to && !Variables(game).HoldsText(to))
            Report(game, wrong[what], to);
        else if (to)
            Variables(game).Put(to, what == TypeName ? GetTableName(database, cell->table)
                                    : what == EntryName
                                        ? GetEntryName(GetNameDatabases(game), database, cell->table, cell->entry)
                                        : GetFieldName(database, cell->table, cell->field));
        return;
    }
    const auto answer = [&] {
        switch (what) {
            case TypeCount: return int(database.tables.size());
            case EntryCount: return database[cell->table].Count();
            case FieldCount: return int(database[cell->table].fields.size());
            case IsText: return int(cell->IsText());
            default: return 0;
        }
    };
    run.Store(to, answer());
}

static void DbResize(CommandRun& run) {
    const int type = FindChangeableType(run), count = run.Int(2);
    if (type >= 0) run.game.state.changeable.Edit(type).Resize(count);
    run.game.state.people->refreshRequested = true;
}

static void MoveEntries(CommandRun& run, bool (DataTable::*move)(int at, int count)) {
    const int type = FindChangeableType(run);
    const auto [at, count] = run.Ints<2>(2);
    Database& database = run.game.state.changeable;
    if (type >= 0 && !IsNegative(run.game, at, NegativeEntry) && !(database.Edit(type).*move)(at, count))
        ReportMissingEntry(run.game, database, type, at);
    run.game.state.people->refreshRequested = true;
}
static void DbInsert(CommandRun& run) { MoveEntries(run, &DataTable::Insert); }
static void DbExtract(CommandRun& run) { MoveEntries(run, &DataTable::Remove); }

static void DbCopy(CommandRun& run) {
    Game& game = run.game;
    const auto [from, fromType, fromEntry, to, toType, toEntry, count] = run.Ints<7>();
    const Database* source = FindDatabase(game, from);
    Database* target = FindDatabase(game, to);
    if (!source || !target) return;
    const int sourceType = FindExistingType(game, *source, fromType, run.Text(0));
    const int targetType = FindExistingType(game, *target, toType, run.Text(1));
    if (sourceType < 0 || targetType < 0 || IsNegative(game, fromEntry, NegativeEntry) ||
        IsNegative(game, toEntry, NegativeEntry))
        return;
    if (count > 0) {
        const int left = (*source)[sourceType].Count() - fromEntry;
        ReportMissingEntry(game, *source, sourceType, fromEntry);
        ReportMissingEntry(game, *target, targetType, int64_t{toEntry} + std::clamp(left, 1, count) - 1);
    }
    size_t bytes = 0;
    const auto& entries = (*source)[sourceType].entries;
    for (size_t i = size_t(fromEntry); i < entries.size() && int64_t(i) < int64_t{fromEntry} + count; ++i)
        for (const std::string& text : entries[i].texts) bytes += text.size();
    if (!ReserveTextBytes(game, bytes)) return;
    CopyEntries(*source, sourceType, fromEntry, *target, targetType, toEntry, count);
    game.state.people->refreshRequested = true;
}

static void DbReset(CommandRun& run) {
    Game& game = run.game;
    const auto [number, typeNumber, entry, count] = run.Ints<4>();
    Database* database = FindDatabase(game, number);
    if (!database) return;
    const std::string name = run.Text(0);
    const int type = FindType(game, *database, typeNumber, name);
    if (type < 0 && !name.empty()) return;
    if (type < -1 || type >= int(database->tables.size())) {
        Report(game, "DB reset: Type %d does not exist", type);
        return;
    }
    if (entry < -1) {
        Report(game, "DB reset: The entry number %d is negative", entry);
        return;
    }
    const auto& loaded = game.data.databases[size_t(database->kind)];
    if (loaded) ResetEntries(*database, *loaded, type, entry, count);
    game.state.people->refreshRequested = true;
}

// Parses one line per entry and one value per field. A quoted value can contain commas, line breaks and doubled quotes.
static std::vector<std::vector<std::string>> ReadCsv(std::string_view text) {
    std::vector<std::vector<std::string>> lines;
    std::string value;
    bool quoted = false, lineStarted = false;
    const auto endValue = [&] { lines.back().push_back(std::exchange(value, {})); };
    for (size_t i = 0; i < text.size(); ++i) {
        const char letter = text[i];
        if (!lineStarted) lines.emplace_back();
        lineStarted = true;
        if (quoted) {
            if (letter != '"')
                value += letter;
            else if (i + 1 < text.size() && text[i + 1] == '"')
                value += text[++i];
            else
                quoted = false;
        } else if (letter == '"') {
            quoted = true;
        } else if (letter == ',') {
            endValue();
        } else if (letter == '\n') {
            endValue();
            lineStarted = false;
        } else if (letter != '\r') {
            value += letter;
        }
    }
    if (lineStarted) endValue();
    return lines;
}

static std::string QuoteCsv(const std::string& value) {
    if (value.find_first_of(",\"\r\n") == value.npos) return value;
    return '"' + ReplaceAll(value, "\"", "\"\"") + '"';
}

static void DbCsv(CommandRun& run) {
    Game& game = run.game;
    const auto [write, number, typeNumber, first, count] = run.Ints<5>();
    const std::string file = run.Text(0);
    Database* database = FindDatabase(game, number);
    if (!database) {
        Report(game, "DB operation: CSV read/write: The specified database is invalid");
        return;
    }
    const int type = FindExistingType(game, *database, typeNumber, run.Text(1));
    if (type < 0 || IsNegative(game, first, NegativeEntry) || !MayUseFile(game, file, write)) return;
    const int fields = int((*database)[type].fields.size());
    if (write) {
        std::string text;
        const int entryCount = (*database)[type].Count();
        const int end = count < 0 ? entryCount : int(std::min<int64_t>(entryCount, int64_t{first} + count));
        for (int entry = first; entry < end; ++entry)
            for (int field = 0; field < fields; ++field) {
                text += (*database)[type].IsText(field) ? QuoteCsv(GetText(*database, {type, entry, field}))
                                                        : std::to_string(GetNumber(*database, {type, entry, field}));
                text += field + 1 < fields ? ',' : '\n';
            }
        if (const auto written = WriteGameText(game, file, text); !written)
            ReportLines(game, Localize("Write Error"), written.GetError().text);
        return;
    }
    const auto text = ReadTextFile(file);
    if (!ReadOrReport(game, text)) return;
    // The arguments of formatting tokens can be any bytes.
    if (!CheckUtf8(game, SpellOutTokens(*text)) || !ReserveTextBytes(game, text->size())) return;
    const auto lines = ReadCsv(*text);
    const int wanted = count < 0 ? int(lines.size()) : std::min(count, int(lines.size()));
    if (number == Database::Changeable && first + int64_t{wanted} > (*database)[type].Count())
        database->Edit(type).Resize(int(std::min<int64_t>(first + int64_t{wanted}, Database::MaxEntries)));
    const int end = std::min(wanted, (*database)[type].Count() - first);
    for (int i = 0; i < end; ++i)
        for (int field = 0; field < std::min(fields, int(lines[size_t(i)].size())); ++field) {
            const std::string& value = lines[size_t(i)][size_t(field)];
            if ((*database)[type].IsText(field))
                Put(*database, {type, first + i, field}, value);
            else
                Put(*database, {type, first + i, field}, ReadNumber(value));
        }
    game.state.people->refreshRequested = true;
}

constinit const CommandInfo DatabaseRows[] = {
    {Code::DbGet, "DbGet", "cell, d to, n assign=0", "P type name, P data name, P field name", '-', DbGet},
    {Code::DbSet, "DbSet", "cell, v value, n assign=0", "P type name, P data name, P field name", '-', DbSet},
    {Code::DbSetText, "DbSetText", "cell, n assign=0", "P type name, P data name, P field name, T text", '-',
     DbSetText},
    {Code::DbInfo, "DbInfo", "cell, n what, d to", "P type name, P data name, P field name", '-', DbInfo},
    {Code::DbResize, "DbResize", "n database=1, v type, v count", "P type name", '-', DbResize},
    {Code::DbInsert, "DbInsert", "n database=1, v type, v at, v count=1", "P type name", '-', DbInsert},
    {Code::DbExtract, "DbExtract", "n database=1, v type, v at, v count=1", "P type name", '-', DbExtract},
    {Code::DbCopy, "DbCopy", "n database, v type, v data, n to database, v to type, v to data, v count=1",
     "P type name, P to type name", '-', DbCopy},
    {Code::DbReset, "DbReset", "n database=1, v type=-1, v data=-1, v count=1", "P type name", '-', DbReset},
    {Code::DbCsv, "DbCsv", "n write=0, n database, v type, v first=0, v count=-1", "P file, P type name", '-', DbCsv},
};
constinit const std::span<const CommandInfo> DatabaseCommands = DatabaseRows;

}  // namespace varn
