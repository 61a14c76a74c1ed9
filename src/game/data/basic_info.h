// The contents of "Game.dat": the game's title, screen size, fonts and the author's other game-wide settings.
#pragma once
#include <array>
#include <string>

#include "game/data/serialization.h"
#include "game/messages/messages.h"

namespace varn {

struct BasicInfo {
    static constexpr int RuntimeVersion = 306;  // the newest data version that this program supports, x 100

    static constexpr int NoVersion = 10000;  // the file specifies no version; treated as the newest

    int editorVersion = 22800;
    int screenWidth = 640, screenHeight = 480;
    int gaugeX = 0, gaugeY = 0;                               // position of the loading gauge, in pixels
    int dataVersion = NoVersion;                              // version x 100
    std::array<int, 7> partyStep = {1, 2, 4, 8, 16, 32, 64};  // quarter pixels per frame, for speeds 0 to 6
    std::array<int, 7> eventStep = {1, 2, 4, 8, 16, 32, 64};  // likewise
    bool customTitle = false;                                 // use `LoadingTemplate`

    enum Setting {
        TileSize = 0,         // 16, 32, 40 or 48 pixels
        Facings = 1,          // 8 lets characters face diagonally; otherwise 4
        MoveDirections = 2,   // 8 or 4; other values disable random steps and the hero's steps
        Midi = 3,             // 1 enables MIDI
        FramesPerSecond = 4,  // 1 to 60
        Shadows = 5,          // 1 draws shadows
        MidiDevice = 6,
        Patterns = 7,        // frames in a character's walk cycle: 3 or 5
        WholeTileSteps = 8,  // 1 makes each step a whole tile
        TallCollision = 9,   // 1 makes the hero and followers block a whole tile
        CharacterSet = 10,   // 1 Japanese, 2 Korean, 3 and 4 Chinese, 5 English, 6 Western
        Language = 11,       // for system messages: 0 Japanese, 1 English
        TextSmoothing = 12,  // 0 anti-aliased, 1 not anti-aliased, 2 pixel font
        LetterSpacing = 13,  // positive values move characters closer together
        MessageLineSpacing = 14,
        ChoiceLineSpacing = 17,
        Smoothing = 18,  // 1 scales pictures and the window smoothly
        RunInBackground = 19,
        DoubleSmallScreen = 21,  // 1 draws a 320 x 240 screen at double size
        AllowF4 = 22,            // for this and the next five, 0 disables the key
        AllowF5 = 23,
        AllowF8 = 24,
        AllowF11 = 25,
        AllowF12 = 26,
        AllowScreenshot = 27,
        ScreenScale = 32,
        LoadingFades = 33,  // bit 0 fades in, bit 1 fades out
        LoopPatterns = 34,  // 1 loops the walk cycle instead of playing it back and forth
        SettingCount = 35
    };
    std::array<int, SettingCount> settings;

    enum String {
        Title = 0,  // also identifies the game that a save belongs to
        TitleSuffix = 1,
        HeroGraphic = 2,
        FontFaces = 3,  // 3 to 6, one per font slot; "" selects the character set's default typeface
        LoadingImage = 7,
        LoadingGauge = 8,      // drawn additively if the name contains "<LIGHT>"
        TitleTemplate = 9,     // window title
        LoadingTemplate = 10,  // window title while loading
        StringCount = 11
    };
    std::array<std::string, StringCount> strings;

    BasicInfo();

    varn::Language InitialLanguage() const { return LanguageOf(settings[CharacterSet] >= 2 ? 1 : settings[Language]); }
};
void Fields(SaveReader& a, BasicInfo& basic);
void Fields(SaveWriter& a, BasicInfo& basic);

}  // namespace varn
