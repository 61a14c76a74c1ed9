// The three databases of a game: tables that authors fill and event commands read. The user database holds what the
// game knows, the changeable one what has happened and is saved, the system database what the program itself needs.
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "game/data/archive.h"
#include "game/data/name_index.h"
#include "game/data/shared.h"

namespace varn {

struct GameData;

// One entry: its own name, and its values by their places in the type's field codes.
struct Entry {
    std::string name;  // files hold it in the type's definition
    std::vector<int> numbers;
    std::vector<std::string> texts;
};
template <class Archive>
void Fields(Archive& a, Entry& entry) {
    a(entry.numbers, entry.texts);
}

// The contents of one type.
struct DataTable {
    static constexpr int NumberField = 1000, TextField = 2000;  // plus the place in `numbers` or `texts`

    std::vector<int> fields;  // a code for each field
    std::vector<Entry> entries;
    bool moved = false;  // scripts have put entries in or taken some out: names no longer stand where the files say
    NameIndex names;     // of the entries
};
template <class Archive>
void Fields(Archive& a, DataTable& type) {
    a(type.fields, type.entries);
}

bool Valid(const std::vector<Shared<DataTable>>& types);

struct FieldDefinition {
    std::string name;
    int initial = 0;  // number in a new entry; texts start empty
};
template <class Archive>
void Fields(Archive& a, FieldDefinition& field) {
    a(field.name, field.initial);
}

// The names of one type.
struct TableDefinition {
    enum Naming : uint8_t { OwnNames, FirstText, AsUserType, AsChangeableType, AsSystemType };

    std::string name;
    uint8_t naming = OwnNames;         // where the names of the entries come from
    int namingType = 0;                // the type that lends them
    std::vector<std::string> entries;  // own names that entries begin with
    std::vector<FieldDefinition> fields;
};
template <class Archive>
void Fields(Archive& a, TableDefinition& def) {
    a(def.name, def.naming, def.namingType, def.entries, def.fields);
}

struct Database {
    enum Kind : uint8_t { User, Changeable, System };
    static constexpr int MaxTypes = 100, MaxData = 10000, MaxFields = 100;  // as far as variable ids reach

    Kind kind = User;
    std::vector<Shared<DataTable>> types;
    std::vector<Shared<TableDefinition>> defs;  // as long as `types`
};

// What the system database's types are for.
namespace sys {
enum Type {
    Maps = 0,
    Music = 1,
    AmbientSounds = 2,
    SoundEffects = 3,
    StringNames = 4,
    SystemStringNames = 5,
    SystemVariableNames = 6,
    Start = 7,
    CharacterImages = 8,
    Shadows = 9,
    WindowImages = 10,
    TransitionWipes = 11,
    TextColors = 12,
    Backdrops = 13,
    Variables = 14,          // the normal ones; 15 to 23 are the spare sets
    SpareSoundEntries = 10,  // at the end of types 1 to 3: sounds that are played by file name
};
}

// A place in a database.
struct Cell {
    int type = 0, entry = 0, field = 0;
};
bool Exists(const Database& database, Cell cell);
const int* NumberAt(const Database& database, Cell cell);        // null: there is no such number
const std::string* TextAt(const Database& database, Cell cell);  // null: there is no such text
bool Put(Database& database, Cell cell, int value);              // false: there is no such number
bool Put(Database& database, Cell cell, std::string_view text);  // false: there is no such text

// The value of a cell that a game may leave out.
int NumberOr(const Database& database, Cell cell, int otherwise);
std::string_view TextOr(const Database& database, Cell cell, std::string_view otherwise = {});

// The value of a cell that must exist: one that does not is shown to the player. One of the other kind gives 0 or
// "<<ERROR>>".
int GetNumber(const Database& database, Cell cell);
std::string GetText(const Database& database, Cell cell);
std::array<std::string, 2> DescribeMissingCell(const Database& database, Cell cell);  // the second line may be empty

int CountEntries(const Database& database, int type);  // 0 for a missing type
int CountFields(const Database& database, int type);
bool IsTextField(const Database& database, int type, int field);
bool IsNumberField(const Database& database, int type, int field);
void ResizeEntries(Database& database, int type, int count);  // new entries start with the fields' initial values

void CompleteEntries(Database& database);  // gives all entries their names and the values that they lack

// Names; "X NoData" when there is none. Entries may take theirs from a type of another database;
// those of the changeable one are then as a new game has them.
std::string GetTypeName(const Database& database, int type);
std::string GetFieldName(const Database& database, int type, int field);
using AllDatabases = std::array<const Database*, 3>;  // by Database::Kind; null: there is none
std::string GetEntryName(const AllDatabases& all, const Database& database, int type, int data);

// Numbers by name; the last one of that name, -1 when there is none.
int FindType(const Database& database, std::string_view name);
int FindField(const Database& database, int type, std::string_view name);
int FindEntry(const AllDatabases& all, const Database& database, int type, std::string_view name);

// Entries move with their own names. False: no such type, or a place outside of it.
bool InsertEntries(Database& database, int type, int data, int count);   // new entries before `data`
bool ExtractEntries(Database& database, int type, int data, int count);  // takes entries out
// Copies field by field, as far as both sides have entries; fields of another kind are left out.
bool CopyEntries(const Database& from, int fromType, int fromData, Database& to, int toType, int toData, int count);
// Back to what the files hold. -1 means all types, all entries.
bool ResetEntries(Database& database, const Database& loaded, int type, int data, int count);

// The changeable database of a save. What is read is fitted to the game as it is now: `database` holds the one that a
// new game begins with. A save holds the names of a type only when its entries were moved: else today's names count.
// False: the save is damaged, and nothing has changed.
bool ReadChangeable(SaveReader& reader, Database& database);
void WriteChangeable(SaveWriter& writer, const Database& database);

}  // namespace varn
