// The game state that system variables expose: windows, keys, screen effects and music. It is part of every save. The
// numbers in parentheses are the system variables that read and write each field.
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "game/data/serialization.h"
#include "game/state/tween.h"
#include "library/core/geometry.h"

namespace varn {

struct StartValues;
struct BasicInfo;

// A sound as listed in the system database. For a playing sound, `volume` and `tempo` are the values it started with.
struct ListedSound {
    int entry = -1;       // -1 means none
    bool byFile = false;  // a spare entry, identified by `file`
    std::string file;
    int volume = 0, tempo = 0;  // percent
    int loopStartOrKey = 0;     // loop start in milliseconds, or the key shift of a MIDI file
};

// One tile image, for maps that are drawn from images (`mapFromImages`).
struct TileImage {
    std::string file;
    int frames = 1, period = 1;  // frames side by side in the image; duration of each, in game frames
    int x = 0, y = 0;            // offset from its cell, in pixels
};

struct BackdropSettings {
    int number = -1;               // entry in system database type 13; -1 means none, -2 uses `image`
    int driftX = 0, driftY = 0;    // in eighths of a pixel per frame
    int followRate = 0;            // the image scrolls at the map's speed divided by this; 0 means not at all
    int blend = 0, opacity = 255;  // fog only
    std::string image;             // up to four lines: file, drift x, drift y, follow rate
};

using Rgb16 = std::array<int16_t, 3>;

struct ScreenTone {
    Rgb16 current{}, target{}, start{};  // -255 to 255 each
    Progress time = {-1, -1};            // -1 means not changing
};
struct ScreenFlash {
    Rgb16 color{};  // clamped to 0 to 255 when drawn
    Progress time = {-1, -1};
};

// A screen filter that adjusts hue, saturation and brightness, and applies a blur.
struct ScreenFilter {
    static constexpr int MaxBlur = 1000;
    bool setsHue = false;  // sets the hue instead of rotating it
    std::array<Tween<int>, 3> color;
    Tween<int> blur;
    Progress colorTime, blurTime;
};

struct SystemState {
    SystemState() = default;
    SystemState(const StartValues& start, const BasicInfo& basic);  // computes the defaults that depend on both

    int frameSkipLevel = 0;    // (33) when running late, level 1 draws half of the frames and level 2 a quarter
    int playFrames = 0;        // (28) modulo 10000000
    int playSeconds = 0;       // (29)
    int measuredFps = 0;       // (31)
    int drawnFps = 0;          // (32)
    bool isSavedGame = false;  // (24) true in a save that scripts access, false in the running game; not saved
    int resetHistory = 0;      // (113) 0 none, 1 by F12, 2 by a command; persists across the title screen
    int httpStatus = -1;       // (140)

    int faceNumber = 0;                                      // (0)
    int messageX = -1, messageY = -1;                        // (1, 2) -1 automatic
    int choiceX = -1, choiceY = -1;                          // (3, 4)
    int16_t waitCursorX = 320, waitCursorY = 137;            // (5, 6)
    int choiceStart = 0;                                     // (7) initial line of the next choices only
    int messageFontSize = 22;                                // (8)
    int messageSpeed = 120;                                  // (9) characters per second
    int messageDelay = 1;                                    // (10) frames before a message opens
    int pictureTextSpeed = 1000000;                          // (11) characters per second
    bool choiceFrame = true;                                 // (14)
    int keyRepeatDelay = 16, keyRepeatInterval = 5;          // (15, 16) frames
    std::array<int, 3> choiceSounds = {-1, -1, -1};          // (17 to 19) confirm, move, cancel
    int textShadow = 0;                                      // (21) pixels
    int choiceCursorBlend = 0;                               // (22) 0 normal, 1 add, 2 subtract, 3 multiply
    int rubySize = 10;                                       // (23)
    int saveSlot = -1;                                       // (25)
    std::array<int, 2> choiceMargin = {14, 14};              // (26, 27)
    int16_t heroShadow = 0;                                  // (36)
    int16_t followerSpacing = 2;                             // (37)
    std::vector<int> followerShadows = std::vector(5, -1);   // (83 to 87) -1 means the same as the hero
    int textInputState = 0;                                  // (38) 1 open, 0 confirmed, -1 cancelled
    int16_t textInputX = 150, textInputY = 400;              // (40, 41)
    int textInputSmoothing = 1;                              // (42)
    int characterShiftY = 0;                                 // (49) pixels
    bool immediateMoveRoute = false;                         // (50)
    std::array<int, 3> keyConfigKeyboard = {144, 145, 146};  // (52 to 54) confirm, cancel, sub: key code + 100
    std::array<int, 3> keyConfigPad = {16, 32, 64};          // (55 to 57) the same slots, as button masks
    bool confirmRepeat = false, cancelRepeat = false;        // (59, 60)
    BackdropSettings fog;                                    // (61 to 65, 70)
    BackdropSettings panorama;                               // (66 to 68, 69)
    bool mouseOperatesWindows = false;                       // (73)
    bool showMouseCursor = true;                             // (74)
    std::array<int, 3> masterVolume = {100, 100, 100};       // (100 to 102) percent: music, ambience, effects
    ListedSound music, ambience;                             // (95 to 98)
    bool mapFromImages = false;                              // (121)
    std::vector<TileImage> tileImages;                       // indexed by number
    bool tileSmoothing = false;                              // (122)
    bool pictureSharp = false;                               // (123)
    int fontThickness = 5;                                   // (125) 1 to 10
    bool saveWithoutTiles = false;                           // (127)
    library::Point diagonalSpeed = {100, 100};               // (129, 130) percent
    library::Point cameraOffset;                             // (131, 132) pixels
    bool hatDirections = true, stickDirections = true;       // (134, 135)
    bool drawsWiderWhenZoomedOut = true;                     // (139)
    int language = -1;                                       // (141) -1 uses the game's setting

    std::string messagePrefix, messageSuffix;                          // strings (26, 27) around every message
    std::string lastMessage;                                           // string (25)
    std::string titleAddition;                                         // string (46)
    std::vector<std::string> fontFaces = std::vector<std::string>(5);  // strings (47 to 50, 52)

    bool eventsMove = false;    // events, and the hero's own route, keep moving while the main script runs
    bool scrollLocked = false;  // the view does not follow the hero
    bool followersFollow = true;
    int transitionWipe = -1;  // entry in system database type 11, or -1 for a fade
    int transitionFrames = 20;
    bool transitionWaits = false;
    int mapMask = 0;  // whether the map itself is masked: 1 yes, 0 or -1 no
    enum Display { FrozenMap, LiveMap, LastFrame };
    int display = LiveMap;  // what is drawn; not saved

    // Returns the fraction of frames to draw while the game is running late.
    float DrawRate() const { return 1.0f / float(1 << frameSkipLevel); }

    ScreenTone tone;
    ScreenFlash flash;
    bool filtersActive = false;
    std::array<ScreenFilter, 2> filters;  // [0] applies to the map, [1] to the whole screen
};

void Fields(SaveWriter& a, SystemState& system);
void Fields(SaveReader& a, SystemState& system);

}  // namespace varn
