// Draws one character: the part of its image that shows how it stands and walks, the under-chip below it and the images
// over it.
#pragma once
#include <string>
#include <vector>

#include "play/map/view_scale.h"
#include "presentation/images.h"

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
    GraphicPtr image;  // null: nothing to draw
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

class CharacterSprite {
public:
    void Draw(Game& game, Character& character, const ViewScale& scale, library::Ink ink);

private:
    struct Layer {
        GraphicPtr image;
        library::Point from;
        library::Size size;
    };

    CharacterSheet sheet, underChip;
    int underChipNumber = 0xFF;  // none
    std::vector<CharacterSheet> overlays;
    std::vector<Layer> layers;  // that show now, from the bottom up

    void LoadImages(Game& game, Character& character);
    void FindLayers(Game& game, const Character& character, bool moves);
    void DrawUnderChip(const Character& character, const ViewScale& scale, library::Point ground, bool moves,
                       library::Ink ink) const;
};

}  // namespace varn
