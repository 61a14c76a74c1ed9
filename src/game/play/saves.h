// Saves: the whole state of a game as one file, "NAME03.sav" for slot 3. Slot 0 takes the name as it stands; below 0
// there is none.
//
// A save is read and proven whole before anything of the running game changes. It is written while the game goes on
// (library/files/write_behind.h): here and for scripts it is the new one at once, on the disk the old one stands until
// the new one is safe. Every save that scripts ask for single variables stays in memory until the next title or load.
//
// Layout: a header of 20 bytes (seeds at 0, 3 and 9, the check sum of the clear body at 2, 'U' at 6), then the body,
// scrambled: a byte 25, the game's title, the version, the records of SavedGame, a byte 25.
#pragma once
#include <functional>
#include <string>
#include <string_view>

namespace varn {

struct Game;
struct SavedGame;

// Saves the running game. False: there is no such slot, or the player has been told why it could not be written. What
// the disk refuses later is told by UpdateSaves. While a recording plays, nothing is written.
bool WriteSaveFile(Game& game, int slot, std::string_view name);

enum class LoadMode {
    Play,    // the game goes on from there; not from inside of a script
    Replay,  // its recording plays, from the title on
};
bool LoadSaveFile(Game& game, int slot, std::string_view name, LoadMode mode);

// For scripts that look into a save or change it; `Variables` reads and writes there.
SavedGame* FindSave(Game& game, int slot, std::string_view name);  // null: there is none
// Makes a save that is missing. UpdateSaves writes the file; while a recording plays, the change stays in memory.
void ChangeSave(Game& game, int slot, std::string_view name, const std::function<void(SavedGame&)>& change);

// Behind the scripts of each frame: writes each save that they have changed, once, and tells what the disk has refused
// since the last frame.
void UpdateSaves(Game& game);
void FinishSaves(Game& game);  // the same, and all saves are on the disk when it returns

}  // namespace varn
