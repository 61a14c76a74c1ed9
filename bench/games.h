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

    // Nothing but an empty room and this script, which runs over and over.
    void MakeScript(const varn::CommandList& script);
    void MakeAnswering();  // such a script: picture 1 is a white square in the upper left corner while decide is held
    void AddMovie(const std::string& file);  // by the program ffmpeg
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
