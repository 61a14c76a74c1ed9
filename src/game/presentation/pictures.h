// All of a game's pictures, by number. The number determines the layer:
//   -100000 and below  layer -2, behind the map
//   -99999 to -1       layer -1, between the ground and the characters
//   0 to 99999         layer 0, above the map
//   100000 and above   layer 1, above the windows
#pragma once
#include <array>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "game/data/serialization.h"
#include "game/presentation/picture.h"

namespace varn {

struct Pictures {
    std::vector<PictureRecord> pictures;  // sorted by number

    PictureRecord* Find(int number);  // returns null if there is no such picture
    std::span<PictureRecord> Range(int first, int last);

    void UpdateAll(Game& game);             // advances by one frame
    void DrawLayer(Game& game, int layer);  // `layer` is -2 to 1, as listed above

    void LoadImages(Game& game);  // call after loading a save
};
void Fields(SaveWriter& a, Pictures& list);
void Fields(SaveReader& a, Pictures& list);

// These apply a command to every picture number from `first` to `last`. `by` is the command's location.
void ShowPictures(Game& game, int first, int last, const PictureShow& show, const ScriptLocation& by = {});
void ApplyToPictures(Game& game, int first, int last, EffectCode effect, std::array<int, 4> values,
                     const ScriptLocation& by = {});

// Returns the text of a text picture, the file name of any other picture, or "<<NotFound>>" if there is no picture.
std::string GetPictureText(Game& game, int number);

// Invalidates everything cached from files that were written, deleted or downloaded, so that they are loaded again.
// Images and sounds of deleted files are kept, except for text icons. The names are relative to the game folder, as in
// scripts. The functions in `game/play/game_files.h` call this themselves.
void InvalidateFiles(Game& game, const std::vector<std::string>& files);

}  // namespace varn
