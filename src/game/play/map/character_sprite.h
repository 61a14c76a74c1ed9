// Draws one character: the sprite sheet cell for its direction and animation, its shadow and its overlays.
#pragma once
#include <string>
#include <vector>

#include "game/play/map/view_scale.h"
#include "game/presentation/images.h"

namespace varn {

struct Character;

// A sprite sheet with 4 rows: down, left, right, up. In games where characters can face diagonally, its right half has
// the rows down-left, down-right, up-left, up-right. The suffix of the file name determines the columns of each half.
// Overlays use the layout of the base image, regardless of their own names.
struct CharacterSheet {
    enum Layout : unsigned char {
        WalkOnly,      // walking patterns only
        StaticIdle,    // "T": one standing pattern, then the walking patterns
        AnimatedIdle,  // "TX": standing patterns, then walking patterns
        SingleImage    // "$": a single image
    };
    std::string name;
    TexturePtr image;  // null if there is nothing to draw
    Layout layout = WalkOnly;
    int columnsPerHalf = 1, columns = 1, rows = 1;
    library::Size frame;

    static Layout LayoutOf(std::string_view file);
    void Load(Game& game, std::string_view file, Layout newLayout);
    library::Point FindFrame(const Character& character, bool moves) const;
    bool HasFrame(int number) const { return number > 0 && number <= columns * rows; }  // numbered from 1, row by row
    library::Point Frame(int number) const {
        return {(number - 1) % columns * frame.width, (number - 1) / columns * frame.height};
    }
};

library::Size FindFrameSize(Game& game, const Character& character);  // returns 0 x 0 if it has no image

class CharacterSprite {
public:
    // Positions the sprite; call it before Draw in each frame. Returns false if none of it is visible in `area`.
    bool Place(Game& game, Character& character, const library::Rect& area);
    void Draw(Game& game, const Character& character, const ViewScale& scale, library::Ink ink);

private:
    struct Layer {
        TexturePtr image;
        library::Point from;
        library::Size size;
    };

    CharacterSheet sheet;
    std::vector<CharacterSheet> overlays;
    static constexpr int Unknown = -1;
    int shadowNumber = Unknown;  // the database entry that `shadow` was loaded from
    CharacterSheet shadow;
    std::vector<Layer> layers;  // the images currently shown, bottom first
    library::Point feet;        // screen position, before zooming

    void LoadImages(Game& game, Character& character);
    library::Size FindSize(const Game& game, const Character& character) const;  // 0 x 0 if it has no image
    void FindLayers(Game& game, const Character& character, bool moves);
    void DrawShadow(const Character& character, const ViewScale& scale, library::Point ground, bool moves,
                    library::Ink ink) const;
};

}  // namespace varn
