// Compatibility rules, which make games with older data look and play as their authors saw them. Each rule names the
// first data version to which it no longer applies.
#pragma once
#include "game/data/basic_info.h"

namespace varn {

struct DataRules {
    explicit DataRules(const BasicInfo& basic) : version(basic.dataVersion), editorVersion(basic.editorVersion) {}

    int version, editorVersion;  // the data version, and the version of the editor that wrote the data

    // Text
    bool oldLineHeights = version < 203;           // offsets in a line aren't scaled; empty first lines have no height
    int minFontSize = version < 220 ? 7 : 4;       // pixels
    bool positionKeepsLineHeight = version < 220;  // "\ay" doesn't reset the line height
    bool instantRuby = version < 230;              // ruby text appears at the same time as its base text
    bool unrotatedText = version < 230;            // text doesn't rotate with its picture
    // Choices
    bool oldestChoiceFrame = version < 228;  // the bottom edge of the frame is positioned differently
    bool oldChoiceLayout = version < 230;    // the frame and cursor are at fixed distances from the text
    // Pictures
    bool uniformZoom = version < 230;        // a rotated picture uses the same zoom on both axes
    bool hitByUnrotatedBox = version < 230;  // mouse hit tests use a rotated picture's unrotated rectangle
    bool untonedPictures = version < 306;    // the screen tone doesn't affect pictures between the map's layers
    // Characters and scripts
    bool fleesStraight = version < 220;      // fleeing characters never move diagonally
    bool scriptsFirst = version < 231;       // scripts run before the hero moves
    bool delaysIdlePattern = version < 306;  // a new idle pattern is not shown immediately
    // Sound
    bool oldVolumes = version < 211;  // uses a different volume curve

    // Loading a save resets system variables 49 and 50.
    bool foreignEditor = editorVersion < 22760 || editorVersion > 22839;
};

}  // namespace varn
