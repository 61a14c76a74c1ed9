// Complete games for the benchmarks. Each is a copy of the sample game in a temporary folder that is deleted with it.
#pragma once
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "game/state/game.h"

namespace bench {

class GameCopy {
public:
    explicit GameCopy(const std::string& sample, bool inSoftware = true);
    ~GameCopy();
    GameCopy(const GameCopy&) = delete;

    // Reduces the game to an empty map and this script, which runs repeatedly.
    void ReplaceWithScript(const varn::CommandList& script);
    // Replaces the game with a script that shows picture 1, a white square at the top left, while confirm is held.
    void ReplaceWithKeyTest();
    void AddMovie(const std::string& file);  // generates it by running ffmpeg
    // Replaces the maps with a hall and four rooms. Each room shows 30 pictures of 1280 x 720 as soon as the hero
    // enters, and transfers the hero to the next room after `framesPerRoom` frames.
    void ReplaceWithGallery(int framesPerRoom);
    void AddMaps(int count);  // adds copies of the sample's maps, each in its own file

    // Runs the game until it ends, calling `getInput` for each frame's input. Returns the exit status.
    int Play(const std::function<varn::InputDevices(varn::Game&)>& getInput) const;

private:
    std::filesystem::path gameFolder;
};

}  // namespace bench
