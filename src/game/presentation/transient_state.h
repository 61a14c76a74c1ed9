// The running game's state that no save holds: what the next frame must do, the texts of open windows, the transition
// of the screen, counters. Here scripts and windows leave each other word.
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "interpreter/event_interpreter.h"

namespace varn {

// Where the hero goes after the scripts of this frame.
struct TransferTarget {
    int map = 0;
    int x = 0, y = 0;         // half tiles
    int direction = 0;        // keypad, 0 keeps
    bool transition = false;  // the screen changes from the old map to the new one
};

// A change of the screen: the old picture gives way to what is drawn now.
struct ScreenTransition {
    bool running = false;
    bool capturePending = false;     // the next drawn screen is taken as the old picture, then it starts
    bool fade = true;                // else by the rule image
    int remaining = -1, total = -1;  // frames
    int rule = -1;                   // graph that the running transition uses, -1 none
    int currentRule = -1;            // graph that the next ones use
    std::string ruleName;            // its file
    bool frozen = false;             // the old picture stands until the script shows the new one
};

struct Game_TransientState {
    int sceneMode = 0;  // 1 map, 0 title, -1 leave
    bool transferPending = false;
    TransferTarget transferTarget;
    bool saveRestorePending = false;  // a save was laid over the game: scripts stop, the scene is made anew
    int extraWaitMs = 0;              // the whole game stands still so long
    int infoDisplayMode = -10;        // what the window title tells; -10: write it anew
    int playSecondStartMs = 0;
    int64_t drawTimeUs = 0;                    // of the last drawn frame
    std::array<int64_t, 5> frameStartTimes{};  // microseconds
    int eventCommandCounter = 0;               // commands run in this frame

    std::string messageText;  // prepared text of the message window
    WindowRequest message;
    bool messageHeld = false;              // stays open for the choices that follow
    std::vector<std::string> choiceTexts;  // 1 to 10 prepared lines
    WindowRequest choice;
    int choiceCancel = -1;                           // the case of the cancel key, -1 not allowed
    int choiceOptions = 0;                           // 1 left key, 2 right key, 4 forced end
    int choiceLine = -1;                             // under the cursor, -1 none open
    bool closeMessage = false, closeChoice = false;  // scripts ask the open window to go

    ScreenTransition transition;
    std::array<int, 2> screenBuffers = {-1, -1};  // graphs of the screen's size; the first: a transition's old picture
    int filterScreen = -1;                        // where filtered frames are drawn
    std::array<int, 2> captures = {-1, -1};       // graphs of "<MAP_SCREENSHOT>" and "<SCREENSHOT>"

    std::array<int, 3> soundFileSlotStart{};  // listed sounds of each kind; the spare entries come behind them
    std::array<int, 3> soundFileSlotsUsed{};  // the next spare one, 0 to 9

    bool layersNotSaved = false;
    bool reloadTiles = false;          // the tiles' graphics and flags changed
    bool reloadEventGraphics = false;  // the characters' images changed
    bool mouseLockAllowed = false;     // (143) the mouse may be kept inside the window
};

}  // namespace varn
