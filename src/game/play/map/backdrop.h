// A panorama behind the map or a fog over it: one image without end, which drifts and may follow the map's scrolling.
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
    void UpdateScroll(Game& game);  // one frame of its drift
    void Draw(Game& game, library::Ink ink);
    void Reload(Game& game);  // a file has changed; what has drifted stays

private:
    bool fog;
    std::string name;
    std::string missing;    // the image that was wanted and is not there
    int missingNumber = 0;  // of its entry
    TexturePtr image;       // null: nothing shows
    library::Point drift;   // 1/8 pixel

    BackdropSettings& Settings(Game& game) const;
    void LoadImage(Game& game);
};

}  // namespace varn
