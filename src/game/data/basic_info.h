// "Game.dat": the game's title, its screen, its fonts, and the switches that an author sets once for the whole game.
#pragma once
#include <array>
#include <string>

#include "game/data/serialization.h"
#include "game/messages/messages.h"

namespace varn {

struct BasicInfo {
    static constexpr int RuntimeVersion = 306;  // of the game data that this program knows: version x 100

    static constexpr int NoVersion = 10000;  // the file names none: it counts as the newest

    int versionWord = 22800;  // of the editor
    int screenWidth = 640, screenHeight = 480;
    int gaugeX = 0, gaugeY = 0;                               // where the loading gauge stands, pixels
    int dataVersion = NoVersion;                              // version x 100
    std::array<int, 7> partyStep = {1, 2, 4, 8, 16, 32, 64};  // quarter pixels a frame, by speed 0 to 6
    std::array<int, 7> eventStep = {1, 2, 4, 8, 16, 32, 64};  // the same
    bool customTitle = false;                                 // `LoadingTemplate` is used

    enum Setting {
        TileSize = 0,         // 16, 32, 40 or 48 pixels
        Facings = 1,          // 8: characters may face diagonally; else 4
        MoveDirections = 2,   // 8 or 4; others: no random step and none of the hero
        Midi = 3,             // 1: the game wants it
        FramesPerSecond = 4,  // 1 to 60
        Shadows = 5,          // 1: drawn
        MidiDevice = 6,
        Patterns = 7,        // of a walking character: 3 or 5
        WholeTileSteps = 8,  // 1: a step is a whole tile
        TallCollision = 9,   // 1: yes
        CharacterSet = 10,   // 1 Japanese, 2 Korean, 3 and 4 Chinese, 5 English, 6 Western
        Language = 11,       // of system texts: 0 Japanese, 1 English
        TextSmoothing = 12,  // 0 smooth, 1 plain, 2 pixel font
        LetterSpacing = 13,
        MessageLineSpacing = 14,
        ChoiceLineSpacing = 17,
        Smoothing = 18,  // 1: pictures and the window are drawn smoothly
        RunInBackground = 19,
        DoubleSmallScreen = 21,  // 1: 320 x 240 is drawn doubled
        AllowF4 = 22,            // these six: 0 = the key does nothing
        AllowF5 = 23,
        AllowF8 = 24,
        AllowF11 = 25,
        AllowF12 = 26,
        AllowScreenshot = 27,
        ScreenScale = 32,
        LoadingFades = 33,  // bit 0 in, bit 1 out
        LoopPatterns = 34,  // 1: walking patterns go round instead of back
        SettingCount = 35
    };
    std::array<int, SettingCount> settings;

    enum String {
        Title = 0,  // also names the owner of saves
        TitleSuffix = 1,
        HeroGraphic = 2,
        FontFaces = 3,  // to 6: one for each font slot; "" is the default face of the character set
        LoadingImage = 7,
        LoadingGauge = 8,      // "<LIGHT>" in the name: drawn additively
        TitleTemplate = 9,     // of the window
        LoadingTemplate = 10,  // the same while loading
        StringCount = 11
    };
    std::array<std::string, StringCount> strings;

    BasicInfo();

    varn::Language FirstLanguage() const { return LanguageOf(settings[CharacterSet] >= 2 ? 1 : settings[Language]); }
};
void Fields(SaveReader& a, BasicInfo& basic);
void Fields(SaveWriter& a, BasicInfo& basic);

}  // namespace varn
