// The screen mask, which event commands control. Black-and-white images define the areas in which the map and masked
// pictures are visible.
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

    void Fill(Game& game, int value);  // 0 hides nothing; any other value, normally 0xFF, hides everything
    void DrawMaskFile(Game& game, library::Point position, int mode, bool centred, std::string_view name);
    void Clear();
    void EvictChanged(const IsChanged& isChanged);  // evicts changed files, leaving the current mask unchanged

    // Selects whether the mask applies only to the pictures, characters and map that opt in, which is the default, or
    // to everything that is drawn.
    void SetPerObjectMasking(Game& game, bool perObject);

private:
    void EnsureExists(Game& game);

    bool exists = false;
    std::map<std::string, library::OwnedHandle, std::less<>> masks;  // by file name; -1 if missing (already reported)
};

}  // namespace varn
