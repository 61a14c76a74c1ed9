// What games of older data ask for: they look and play as their authors saw them. Each rule names the first version of
// the data that is without it.
#pragma once
#include "game/data/basic_info.h"

namespace varn {

struct DataRules {
    explicit DataRules(const BasicInfo& basic) : version(basic.dataVersion), editor(basic.versionWord) {}

    int version, editor;  // of the data, and of the editor that wrote them

    // Texts
    bool oldLines = version < 203;              // heights in a line don't grow with the screen, empty lines are flat
    int leastFontSize = version < 220 ? 7 : 4;  // pixels
    bool placeKeepsLineHeight = version < 220;  // "\ay" does
    bool rubyAtOnce = version < 230;            // small characters and those below them come together
    bool textsUpright = version < 230;          // also in pictures that are turned
    // Choices
    bool oldestChoiceFrame = version < 228;  // its lower side stands elsewhere
    bool oldChoicePlaces = version < 230;    // frame and cursor keep fixed distances from the text
    // Pictures
    bool oneZoom = version < 230;          // for both directions of a turned picture
    bool touchedByBox = version < 230;     // the mouse finds a turned picture by its upright box
    bool untonedPictures = version < 306;  // those among the map's layers
    // People and scripts
    bool fleesStraight = version < 220;  // never diagonally
    bool scriptsFirst = version < 231;   // they run before the hero moves
    bool restsLater = version < 306;     // a resting pattern does not show at once
    // Sound
    bool oldVolumes = version < 211;  // another curve

    bool foreignEditor = editor < 22760 || editor > 22839;  // its saves lack what such a game begins without
};

}  // namespace varn
