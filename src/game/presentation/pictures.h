// All pictures of a game, by number. The number tells when a picture is drawn: up to -100000 behind the map, up to -1
// between ground and characters, up to 99999 above the map, from 100000 on above the windows.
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
    std::vector<PictureRecord> pictures;  // numbers ascend

    PictureRecord* Find(int number);  // null when there is none
    std::span<PictureRecord> Range(int first, int last);

    void UpdateAll(Game& game);             // one frame
    void DrawLayer(Game& game, int layer);  // -2 behind the map, -1 above its ground, 0 above it, 1 above the windows

    void LoadImages(Game& game);  // after a save was read
};
void Fields(SaveWriter& a, Pictures& list);
void Fields(SaveReader& a, Pictures& list);

// What commands do with every number from first to last. `by`: where the command stands.
void ShowPictures(Game& game, int first, int last, const PictureShow& show, const ScriptLocation& by = {});
void ApplyToPictures(Game& game, int first, int last, EffectCode effect, std::array<int, 4> values,
                     const ScriptLocation& by = {});

std::string GetPictureText(Game& game, int number);  // of others the file name; "<<NotFound>>" without such a picture

// Files below the game's folder, named as scripts name them, were written, deleted or fetched: whoever shows them or
// remembers something of them asks for them anew. `game/play/game_files.h` changes files and tells it by itself.
void FilesHaveChanged(Game& game, const std::vector<std::string>& files);

}  // namespace varn
