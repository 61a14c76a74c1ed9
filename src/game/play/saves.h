// Saved games. A save stores the whole game state in one file, e.g. "NAME03.sav" for slot 3. Slot 0 uses the name
// unchanged, and negative slots are invalid.
//
// A save is read and validated completely before anything in the running game changes. It is written in the background
// (library/files/write_behind.h): this module and scripts see the new save immediately, while the old file remains on
// disk until the new one is safely written. A save whose variables a script accesses is cached until its file is
// replaced, or the game returns to the title screen or loads a save.
//
// File layout: a 20-byte header (seeds at offsets 0, 3 and 9, the checksum of the unscrambled body at 2, 'U' at 6),
// then the scrambled body: the byte 25, the game's title, the version, the structs of SavedGame, and the byte 25 again.
#pragma once
#include <functional>
#include <string>
#include <string_view>

namespace varn {

struct Game;
struct SavedGame;

// Saves the running game. Returns false if the slot is invalid, or if writing failed, which is reported to the player.
// UpdateSaves reports disk errors that occur later. Nothing is written while a replay is playing.
bool WriteSaveFile(Game& game, int slot, std::string_view name);

enum class LoadMode {
    Play,    // resumes the game from the save; must not be used from inside a script
    Replay,  // plays the save's replay, starting from the title screen
};
bool LoadSaveFile(Game& game, int slot, std::string_view name, LoadMode mode);

// Access to a save for scripts, which read and write it through `Variables`.
SavedGame* FindSave(Game& game, int slot, std::string_view name);  // returns null if it is missing or unusable
// Creates the save if it is missing. UpdateSaves writes the file; during a replay, the change stays in memory.
void ChangeSave(Game& game, int slot, std::string_view name, const std::function<void(SavedGame&)>& change);

// Writes each save that scripts have changed, once, and reports any writes that have failed since the last frame. Call
// it after each frame's scripts have run. Changes to the save whose library::FileKey is `except` stay pending.
void UpdateSaves(Game& game, const std::string& except = {});
// Like UpdateSaves, but waits until the saves are on disk. Returns false if a write to a save other than `except` has
// failed in this frame, unless WriteSaveFile has replaced that save since, or it has been deleted.
bool FinishSaves(Game& game, const std::string& except = {});

}  // namespace varn
