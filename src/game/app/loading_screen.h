// What the player sees while the game loads: a picture, a gauge that fills, fades from and to black, and a small gauge
// in the window's title.
#pragma once
#include <optional>
#include <string>

#include "library/core/owned_handle.h"
#include "library/image/image.h"

namespace varn {

struct BasicInfo;
struct GameData;

// The pictures of the loading screen, read on any thread.
struct LoadingPictures {
    struct Picture {
        std::optional<library::Image> image;
        std::string missing;  // the name of a file that could not be read
    };
    Picture background, gauge;

    LoadingPictures() = default;
    explicit LoadingPictures(const GameData& data);
};

class LoadingScreen {
public:
    LoadingScreen(const GameData& data, int scale) : data(data), scale(scale) {}

    void Open(const LoadingPictures& pictures);  // tells the player for a moment what is missing
    void Close();
    // One frame. -100 to -1 fades in, 0 to 100 fills the gauge, 101 to 199 fades out.
    void Show(int progress);
    void Fade(std::initializer_list<int> steps);  // one after the other, 16 ms each that is seen

private:
    const GameData& data;
    const int scale;
    library::OwnedHandle background, gauge;
    int64_t next = 0;  // when the next step of a fade is due, in milliseconds
};

// The title of the window when the game starts (step -1), and while it loads: four cells, `step` of them filled.
void ShowStartTitle(const BasicInfo& basic, int step);
std::string GameWindowTitle(const BasicInfo& basic);  // while the game runs

}  // namespace varn
