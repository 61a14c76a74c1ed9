// A game's three databases: tables that authors fill in and event commands read. The user database holds the game's
// static data, the changeable database holds its progress and is saved, and the system database configures the runtime.
// In event commands and in docs/, a table is called a "type".
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "game/data/copy_on_write.h"
#include "game/data/name_index.h"
#include "game/data/serialization.h"

namespace varn {

// One row of a table: its own name and its values, indexed by `Field::index`.
struct Entry {
    std::string name;  // in files, this is stored in the table's definition
    std::vector<int> numbers;
    std::vector<std::string> texts;
};
template <class Archive>
void Fields(Archive& a, Entry& entry) {
    a(entry.numbers, entry.texts);
}

struct Field {
    std::string name;
    bool isText = false;
    int index = 0;    // index into Entry::numbers or Entry::texts
    int initial = 0;  // the number's value in a new entry; strings start empty
};
std::vector<Field> AssignFieldIndices(std::vector<Field> fields);  // in field order, for a new table

struct TableDefinition;
struct TableContents;

// One table: its fields, its entries and the source of the entries' names.
struct DataTable {
    enum Naming : uint8_t { OwnNames, FirstText, AsUserTable, AsChangeableTable, AsSystemTable };

    std::string name;
    std::vector<Field> fields;
    std::vector<Entry> entries;
    Naming naming = OwnNames;
    int namingTable = 0;                   // the table from which the names are borrowed
    std::vector<std::string> loadedNames;  // the entries' own names in the file; valid until `rearranged` is set
    bool rearranged = false;               // scripts have inserted or removed entries
    NameIndex index;                       // for looking up entries by name

    int Count() const { return int(entries.size()); }
    bool HasField(int field) const { return field >= 0 && size_t(field) < fields.size(); }
    bool IsText(int field) const { return HasField(field) && fields[size_t(field)].isText; }
    bool IsNumber(int field) const { return HasField(field) && !fields[size_t(field)].isText; }
    int FindField(std::string_view name) const;  // returns the last field with this name, or -1
    int FirstTextField() const;                  // returns the number of fields if none is a string

    const int* Number(int entry, int field) const;        // returns null if there is no such number
    const std::string* Text(int entry, int field) const;  // returns null if there is no such string

    Entry NewEntry() const;  // returns an entry with the fields' initial values
    void Resize(int count);  // `count` is clamped to MaxEntries
    // These insert or remove entries, and return false if out of range. Entries that move keep their own names.
    bool Insert(int at, int count);  // inserts before entry `at`
    bool Remove(int at, int count);

    // In files, a table is stored in two parts.
    static DataTable Join(TableDefinition definition, TableContents contents);
    std::pair<TableDefinition, TableContents> Split() const;
};

// One file holds the definitions of all tables, and another holds their contents.
struct FieldDefinition {
    std::string name;
    int initial = 0;
};
template <class Archive>
void Fields(Archive& a, FieldDefinition& field) {
    a(field.name, field.initial);
}
struct TableDefinition {
    std::string name;
    DataTable::Naming naming = DataTable::OwnNames;
    int namingTable = 0;
    std::vector<std::string> entries;  // entry names
    std::vector<FieldDefinition> fields;
};
template <class Archive>
void Fields(Archive& a, TableDefinition& table) {
    a(table.name, table.naming, table.namingTable, table.entries, table.fields);
}
struct TableContents {
    static constexpr int NumberField = 1000, TextField = 2000;  // plus the index into `numbers` or `texts`

    std::vector<int> fields;  // one code per field, as defined above
    std::vector<Entry> entries;
};
template <class Archive>
void Fields(Archive& a, TableContents& table) {
    a(table.fields, table.entries);
}
bool Valid(const std::vector<TableContents>& tables);

struct Database {
    enum Kind : uint8_t { User, Changeable, System };
    static constexpr int MaxTables = 100, MaxEntries = 10000, MaxFields = 100;  // limited by the range of variable ids

    Kind kind = User;
    std::vector<CopyOnWrite<DataTable>> tables;

    bool Has(int table) const { return table >= 0 && size_t(table) < tables.size(); }
    const DataTable& operator[](int table) const;                        // returns an empty table if there is none
    DataTable& Edit(int table) { return tables[size_t(table)].Edit(); }  // the table must exist
};

// The address of one value in a database.
struct Cell {
    int table = 0, entry = 0, field = 0;
};

// The tables of the system database.
namespace sys {
enum Table {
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
    Variables = 14,          // the normal variables; 15 to 23 are the spare sets
    SpareSoundEntries = 10,  // number of entries appended to tables 1 to 3 for sounds played by file name
};

// A field that the runtime reads from the entries of a table. Its values are documented in docs/data-files.md.
struct Column {
    int table, field;
    constexpr Cell Of(int entry) const { return {table, entry, field}; }
};
constexpr Column MapFile = {Maps, 0}, MapMusic = {Maps, 1}, MapAmbience = {Maps, 2}, MapLoops = {Maps, 3},
                 MapPanorama = {Maps, 4}, MapMusicFile = {Maps, 5}, MapAmbienceFile = {Maps, 6},
                 MapPanoramaDescription = {Maps, 7};
constexpr Column StartMap = {Start, 0}, StartX = {Start, 1}, StartY = {Start, 2};
constexpr Column CharacterImage = {CharacterImages, 0}, ShadowImage = {Shadows, 0}, WipeImage = {TransitionWipes, 0};
constexpr Column WindowImage = {WindowImages, 0}, WindowImageFrames = {WindowImages, 1};
constexpr Column TextRed = {TextColors, 0}, TextGreen = {TextColors, 1}, TextBlue = {TextColors, 2};
constexpr Column BackdropImage = {Backdrops, 0}, BackdropX = {Backdrops, 1}, BackdropY = {Backdrops, 2},
                 BackdropFollow = {Backdrops, 3};

// The fields common to Music, AmbientSounds and SoundEffects. The third number is the loop start, or the key shift of a
// MIDI file.
enum SoundField { SoundFile, SoundVolume, SoundTempo, SoundLoopStartOrKey };
}  // namespace sys

bool Exists(const Database& database, Cell cell);
bool HasField(const Database& database, sys::Column column);     // a game's tables may have fewer fields
const int* NumberAt(const Database& database, Cell cell);        // returns null if there is no such number
const std::string* TextAt(const Database& database, Cell cell);  // returns null if there is no such string
bool Put(Database& database, Cell cell, int value);              // returns false if there is no such number
bool Put(Database& database, Cell cell, std::string_view text);  // returns false if there is no such string

// These return the value of an optional cell, or `fallback` if it is missing or has the wrong type.
int NumberOr(const Database& database, Cell cell, int fallback);
std::string_view TextOr(const Database& database, Cell cell, std::string_view fallback = {});

// These return the value of a required cell, and report an error to the player if it is missing. The result is 0 or
// "<<ERROR>>" if the cell is missing or has the wrong type.
int GetNumber(const Database& database, Cell cell);
std::string GetText(const Database& database, Cell cell);
std::array<std::string, 2> DescribeMissingCell(const Database& database, Cell cell);  // the second line may be empty

// These return a name, or "X NoData" if there is none. Entries can borrow their names from a table in another database.
// Names borrowed from the changeable database are those at the start of a new game. If tables borrow from each other in
// a circle, GetEntryName returns "X LoopError".
std::string GetTableName(const Database& database, int table);
std::string GetFieldName(const Database& database, int table, int field);
using AllDatabases = std::array<const Database*, 3>;  // indexed by Database::Kind; may be null
std::string GetEntryName(const AllDatabases& all, const Database& database, int table, int entry);

// These return the index of the last table or entry with this name, or -1 if there is none.
int FindTable(const Database& database, std::string_view name);
int FindEntry(const AllDatabases& all, const Database& database, int table, std::string_view name);

// Copies entries field by field. Skips entries that either table lacks, and fields whose types differ.
bool CopyEntries(const Database& from, int fromTable, int fromEntry, Database& to, int toTable, int toEntry, int count);
// Restores entries to their values in `loaded`. A `table` or `entry` of -1 means all.
bool ResetEntries(Database& database, const Database& loaded, int table, int entry, int count);

// These read and write the changeable database in a save. Before reading, `database` must hold the database of a new
// game; the saved values are adapted to its current layout. A save contains a table's entry names only if entries were
// inserted or removed; otherwise the game's current names are used. If the save is corrupt, ReadChangeable returns
// false and changes nothing.
bool ReadChangeable(SaveReader& reader, Database& database);
void WriteChangeable(SaveWriter& writer, const Database& database);

}  // namespace varn
