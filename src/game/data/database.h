// The three databases of a game: tables that authors fill and event commands read. The user database holds what the
// game knows, the changeable one what has happened and is saved, the system database what the program itself needs.
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "game/data/name_index.h"
#include "game/data/serialization.h"
#include "game/data/shared.h"

namespace varn {

// One entry: its own name, and its values by the places of their fields.
struct Entry {
    std::string name;  // files hold it in the table's definition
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
    int place = 0;    // of its values in Entry::numbers or Entry::texts
    int initial = 0;  // number in a new entry; texts start empty
};
std::vector<Field> PlaceFields(std::vector<Field> fields);  // for a new table: values stand in the order of the fields

struct TableDefinition;
struct TableContents;

// One table: its fields, its entries, and where their names come from.
struct DataTable {
    enum Naming : uint8_t { OwnNames, FirstText, AsUserTable, AsChangeableTable, AsSystemTable };

    std::string name;
    std::vector<Field> fields;
    std::vector<Entry> entries;
    Naming naming = OwnNames;
    int namingTable = 0;                  // that lends the names
    std::vector<std::string> firstNames;  // own names by place, as the files have them ...
    bool moved = false;                   // ... until scripts put entries in or take some out
    NameIndex index;                      // of the names

    int Count() const { return int(entries.size()); }
    bool HasField(int field) const { return field >= 0 && size_t(field) < fields.size(); }
    bool IsText(int field) const { return HasField(field) && fields[size_t(field)].isText; }
    bool IsNumber(int field) const { return HasField(field) && !fields[size_t(field)].isText; }
    int FindField(std::string_view name) const;  // the last one of that name, -1 when there is none
    int FirstTextField() const;                  // behind the last field when there is none

    const int* Number(int entry, int field) const;        // null: there is no such number
    const std::string* Text(int entry, int field) const;  // null: there is no such text

    Entry NewEntry() const;  // with the fields' initial values
    void Resize(int count);  // to MaxEntries at most
    // Entries move with their own names. False: there is no such place.
    bool Insert(int at, int count);  // new entries before that one
    bool Extract(int at, int count);

    // Files hold a table in two parts.
    static DataTable Join(TableDefinition definition, TableContents contents);
    std::pair<TableDefinition, TableContents> Split() const;
};

// The definitions of all tables are one file, their contents another one.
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
    std::vector<std::string> entries;  // their names
    std::vector<FieldDefinition> fields;
};
template <class Archive>
void Fields(Archive& a, TableDefinition& table) {
    a(table.name, table.naming, table.namingTable, table.entries, table.fields);
}
struct TableContents {
    static constexpr int NumberField = 1000, TextField = 2000;  // plus the place in `numbers` or `texts`

    std::vector<int> fields;  // a code for each
    std::vector<Entry> entries;
};
template <class Archive>
void Fields(Archive& a, TableContents& table) {
    a(table.fields, table.entries);
}
bool Valid(const std::vector<TableContents>& tables);

struct Database {
    enum Kind : uint8_t { User, Changeable, System };
    static constexpr int MaxTables = 100, MaxEntries = 10000, MaxFields = 100;  // as far as variable ids reach

    Kind kind = User;
    std::vector<Shared<DataTable>> tables;

    bool Has(int table) const { return table >= 0 && size_t(table) < tables.size(); }
    const DataTable& operator[](int table) const;                        // an empty one when there is none
    DataTable& Edit(int table) { return tables[size_t(table)].Edit(); }  // it has to be there
};

// A place in a database.
struct Cell {
    int table = 0, entry = 0, field = 0;
};

// What the system database's tables are for.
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
    Variables = 14,          // the normal ones; 15 to 23 are the spare sets
    SpareSoundEntries = 10,  // at the end of tables 1 to 3: sounds that are played by file name
};

// A field that the program reads: each entry of its table has one. docs/data-files.md says what its values mean.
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

// The fields of Music, AmbientSounds and SoundEffects alike. The third number is where the loop begins, or the key of a
// MIDI file.
enum SoundField { SoundFile, SoundVolume, SoundTempo, SoundThird };
}  // namespace sys

bool Exists(const Database& database, Cell cell);
bool HasField(const Database& database, sys::Column column);     // a game's tables may end earlier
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

// Names; "X NoData" when there is none. Entries may take theirs from a table of another database; those of the
// changeable one are then as a new game has them.
std::string GetTableName(const Database& database, int table);
std::string GetFieldName(const Database& database, int table, int field);
using AllDatabases = std::array<const Database*, 3>;  // by Database::Kind; null: there is none
std::string GetEntryName(const AllDatabases& all, const Database& database, int table, int entry);

// Numbers by name; the last one of that name, -1 when there is none.
int FindTable(const Database& database, std::string_view name);
int FindEntry(const AllDatabases& all, const Database& database, int table, std::string_view name);

// Copies field by field, as far as both sides have entries; fields of another kind are left out.
bool CopyEntries(const Database& from, int fromTable, int fromEntry, Database& to, int toTable, int toEntry, int count);
// Back to what the files hold. -1 means all tables, all entries.
bool ResetEntries(Database& database, const Database& loaded, int table, int entry, int count);

// The changeable database of a save. What is read is fitted to the game as it is now: `database` holds the one that a
// new game begins with. A save holds the names of a table only when its entries were moved: else today's names count.
// False: the save is damaged, and nothing has changed.
bool ReadChangeable(SaveReader& reader, Database& database);
void WriteChangeable(SaveWriter& writer, const Database& database);

}  // namespace varn
