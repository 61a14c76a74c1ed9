// Draws one character: the part of its image that shows how it stands and walks, the shadow below it and the images
// over it.
#pragma once
#include <string>
#include <vector>

#include "game/play/map/view_scale.h"
#include "game/presentation/images.h"

namespace varn {

struct Character;

// An image of 4 rows: down, left, right, up. Where characters may face diagonally, its right half shows them going down
// left, down right, up left, up right. The end of the file's name tells what a half holds; images over another one are
// laid out like it, whatever their names are.
struct CharacterSheet {
    enum Layout : unsigned char {
        Walks,         // the patterns of walking
        StandsOnce,    // "T": one picture for standing, then the patterns
        StandsMoving,  // "TX": patterns for standing, then those for walking
        Whole          // "$": one picture in all
    };
    std::string name;
    TexturePtr image;  // null: nothing to draw
    Layout layout = Walks;
    int half = 1, columns = 1, rows = 1;
    library::Size frame;

    static Layout LayoutOf(std::string_view file);
    void Load(Game& game, std::string_view file, Layout form);
    library::Point FindFrame(const Character& character, bool moves) const;
    bool HasFrame(int number) const { return number > 0 && number <= columns * rows; }  // counted from 1, row by row
    library::Point Frame(int number) const {
        return {(number - 1) % columns * frame.width, (number - 1) / columns * frame.height};
    }
};

library::Size FindFrameSize(Game& game, const Character& character);  // of its image; 0 x 0: it has none

class CharacterSprite {
public:
    // In each frame first; false: none of it shows in this area.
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
    int shadowNumber = Unknown;  // that `shadow` was loaded for
    CharacterSheet shadow;
    std::vector<Layer> layers;  // that show now, from the bottom up
    library::Point feet;        // on the screen, before zooms

    void LoadImages(Game& game, Character& character);
    library::Size FindSize(const Game& game, const Character& character) const;  // 0 x 0: there is nothing to draw
    void FindLayers(Game& game, const Character& character, bool moves);
    void DrawShadow(const Character& character, const ViewScale& scale, library::Point ground, bool moves,
                    library::Ink ink) const;
};

}  // namespace varn
