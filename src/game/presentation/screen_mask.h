// The mask that event commands lay over the screen: black and white images say where the map and masked pictures show.
#pragma once
#include <map>
#include <string>
#include <string_view>

#include "core/geometry.h"
#include "presentation/owned_handle.h"

namespace varn {

struct Game;

struct ScreenMaskLayer {
    bool exists = false;  // masked draws obey the library's full-screen mask

    void Fill(int value);  // 0 or 0xFF
    void DrawMaskFile(Game& game, DoRir::Point position, int mode, bool centred, std::string_view name);
    void Clear();

private:
    std::map<std::string, OwnedHandle, std::less<>> masks;  // by file; -1: missing, which has been reported
};

}  // namespace varn
