// Whole games for the benchmarks: copies of the sample game in a folder of their own, which is gone with them.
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

    // A hall and four rooms. Whoever enters a room sees its 30 pictures of 1280 x 720 at once, and is in the next one
    // after a while.
    void MakeGallery(int framesInRoom);
    void AddMaps(int count);  // copies of the sample's, each with a file of its own

    // Plays until `devices` lets the game end.
    int Play(const std::function<varn::InputDevices(varn::Game&)>& devices) const;

private:
    std::filesystem::path home;
};

}  // namespace bench
