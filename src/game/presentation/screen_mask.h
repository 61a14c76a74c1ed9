// The mask that event commands lay over the screen: black and white images say where the map and masked pictures show.
#pragma once
#include <map>
#include <string>
#include <string_view>

#include "game/data/paths.h"
#include "library/core/geometry.h"
#include "library/core/owned_handle.h"

namespace varn {

struct Game;

struct ScreenMaskLayer {
    ScreenMaskLayer() = default;
    ScreenMaskLayer(const ScreenMaskLayer&) = delete;
    ~ScreenMaskLayer();

    void Fill(Game& game, int value);  // 0 or 0xFF: nothing or everything is covered
    void DrawMaskFile(Game& game, library::Point position, int mode, bool centred, std::string_view name);
    void Clear();
    void Forget(const IsChanged& isChanged);  // what is drawn stays

    // Whether the mask covers only pictures, characters and the map that ask for it, as it does at first, or all that
    // is drawn.
    void MaskObjects(Game& game, bool byObject);

private:
    void Make(Game& game);

    bool exists = false;
    std::map<std::string, library::OwnedHandle, std::less<>> masks;  // by file; -1: missing, which has been reported
};

}  // namespace varn
