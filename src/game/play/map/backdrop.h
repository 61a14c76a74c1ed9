// A panorama behind the map or fog over it: one endlessly tiled image that drifts and can scroll with the map.
#pragma once
#include <string>

#include "game/play/map/view_scale.h"
#include "game/presentation/images.h"

namespace varn {

struct BackdropSettings;

class Backdrop {
public:
    explicit Backdrop(bool fog) : fog(fog) {}
    void Reset() { *this = Backdrop(fog); }
    void UpdateScroll(Game& game);  // advances the drift by one frame
    void Draw(Game& game, library::Ink ink);
    void Reload(Game& game);  // reloads the image after a file has changed, keeping the drift offset

private:
    bool fog;
    std::string name;
    std::string missing;   // name of the requested image, if it failed to load
    int number = -1;       // the `BackdropSettings::number` that requested the image
    TexturePtr image;      // null if there is nothing to draw
    library::Point drift;  // in 1/8 pixels

    BackdropSettings& Settings(Game& game) const;
    void LoadImage(Game& game);
};

}  // namespace varn
