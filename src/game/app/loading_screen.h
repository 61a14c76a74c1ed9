// The loading screen: a background image, a progress gauge, fades from and to black, and a small gauge in the window
// title.
#pragma once
#include <optional>
#include <string>

#include "library/core/owned_handle.h"
#include "library/image/image.h"

namespace varn {

struct BasicInfo;
struct GameData;

// The loading screen's images, which can be loaded on any thread.
struct LoadingImages {
    struct File {
        std::optional<library::Image> image;
        std::string missing;  // the file name, if the file could not be read
    };
    File background, gauge;

    LoadingImages() = default;
    explicit LoadingImages(const GameData& data);
};

class LoadingScreen {
public:
    LoadingScreen(const GameData& data, int scale) : data(data), scale(scale) {}

    void Open(const LoadingImages& images);  // briefly shows the names of any missing images
    void Close();
    // Draws one frame. `progress` fills the gauge, and `darkness` is the opacity of the black over it; both in percent.
    void Show(int progress, int darkness = 0);
    // These show each `darkness` for 16 ms, with an empty or a full gauge. They skip a fade that isn't visible.
    void FadeIn(std::initializer_list<int> darkness);
    void FadeOut(std::initializer_list<int> darkness);

private:
    void Fade(bool enabled, int progress, std::initializer_list<int> darkness);

    const GameData& data;
    const int scale;
    library::OwnedHandle background, gauge;
    int64_t next = 0;  // when the next step of a fade is due, in milliseconds
};

// Sets the window title to the game's (`step` is -1), or to a loading message with `step` of four gauge cells filled.
void ShowStartTitle(const BasicInfo& basic, int step);
std::string GameWindowTitle(const BasicInfo& basic);  // returns the title used while the game runs

}  // namespace varn
