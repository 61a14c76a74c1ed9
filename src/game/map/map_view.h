// Draws the map: panorama, tiles, characters among them, fog. Between the parts others draw their pictures.
// Belongs to the scene; a save or a new map only needs Reset.
#pragma once
#include <memory>

namespace varn {

struct Game;

class MapView {
public:
    MapView();
    ~MapView();
    void Reset();                   // every image is asked for anew
    void UpdateScroll(Game& game);  // one frame of panorama and fog

    // In this order. Brightness is that of the draw settings.
    void DrawPanorama(Game& game);
    void DrawGround(Game& game);
    void DrawCharacters(Game& game);  // and the tiles before and above them
    void DrawFog(Game& game);

private:
    struct Parts;
    std::unique_ptr<Parts> parts;
};

}  // namespace varn
