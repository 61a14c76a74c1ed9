// The entire game state in one value, grouped by lifetime: the struct you add a field to determines how long it lives.
// Most game headers only forward-declare `struct Game;` and leave including this file to their .cpp files.
//
// A function that needs only one struct is a member of that struct and is defined with it. A function that needs the
// whole Game belongs to the layer it affects: presentation/ for graphics and sound, play/ for game logic. The types
// held in a `Lazy` are defined in those layers, except for DebugWindow, which is in app/.
#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "game/data/game_data.h"
#include "game/state/dialogue.h"
#include "game/state/input.h"
#include "game/state/map.h"
#include "game/state/replay.h"
#include "game/state/screen.h"
#include "game/state/settings.h"
#include "game/state/system_state.h"
#include "game/state/variable_store.h"

namespace varn {

class DebugWindow;
class Preloader;
class SoundManager;
struct Downloads;
struct Fonts;
struct Images;
struct People;
struct Pictures;
struct Scripts;
struct WindowImages;

// Values that are set at start-up and, except for `smooth`, stay constant while the program runs.
struct StartValues {
    bool testPlay = false;
    std::string dataFolder = "Data/";           // ends with "/"
    int screenScale = 1;                        // screen pixels per pixel of the base size
    int screenWidth = 640, screenHeight = 480;  // base size x scale
    int tileSize = 32;                          // 16, 32, 40 or 48
    int frameStep = 1;                          // 60 / frames per second
    bool softMode = false;                      // uses the software renderer
    int soundMask = 3;                          // bit mask: 1 = sound effects, 2 = music
    bool midiEnabled = false;
    std::vector<std::string> soundFonts;  // for MIDI music, best first; if empty, the system's are used
    bool smooth = false;                  // smooth or nearest-neighbour scaling; re-read for each title screen
    bool posErrorSuppressed = false;      // test play doesn't report queries for positions outside the map

    int ViewWidth() const { return screenWidth / screenScale; }  // returns the base (unscaled) width
    int ViewHeight() const { return screenHeight / screenScale; }
};

// Lets the player confine the mouse to the window.
struct MouseLock {
    bool allowed = false;  // set by the game through system variable 143
    bool locked = true;    // the player's choice; applies only when the game covers the display
};

// The window title shows either the game's name or its frame rates.
struct TitleBar {
    bool showsRates = false;
    bool upToDate = false;
};

// The hero's destination in a transfer, which happens after this frame's scripts have run.
struct MapTransfer {
    int map = 0;
    int x = 0, y = 0;         // in half tiles
    int direction = 0;        // numeric keypad direction; 0 keeps the current direction
    bool transition = false;  // plays a screen transition from the old map to the new one
    bool nextFrame = false;   // waits one frame, so that this frame can be captured as the transition's old image
};

// A script's request to load a saved game, carried out after this frame's scripts have run.
struct LoadRequest {
    int slot = 0;
    std::string name;
    bool replay = false;
};

// The running game's request to the main loop: continue, return to the title screen or quit.
enum class Outcome : uint8_t { Continue, ReturnToTitle, Quit };

// Everything stored in a saved game. Owns no handles: pictures only hold shared references to their images.
struct SavedGame {
    Map map;
    SystemState system;
    VariableStore variables;
    Lazy<People> people;
    Lazy<Pictures> pictures;
    Database changeable;
    Replay replay;
};

// Transient state that is never saved. It is reset on returning to the title screen and on loading a game.
struct TransientState {
    TransientState() = default;
    explicit TransientState(const GameData& data);

    Database user, system;  // including changes made by scripts
    Dialogue dialogue;
    Screen screen;
    Lazy<Scripts> scripts;
    Lazy<Preloader> preloader;  // preloads the images, movies and sounds that will be needed soon
    std::optional<MapTransfer> transfer;
    int transfersDone = 0;
    std::vector<LoadRequest> loadRequests;  // tried in this order until one succeeds
    Outcome outcome = Outcome::Continue;
    bool mustDraw = false;    // draw this frame even if it is late, because a script is waiting for it
    bool justLoaded = false;  // don't draw this frame, because the loaded game's scripts have not run yet
    int pauseMs = 0;          // how long to pause the whole game
    // Cache of the saved games that scripts access. Both maps are keyed by library::FileKey.
    std::map<std::string, std::shared_ptr<SavedGame>> saves;  // null if the save is missing or unreadable
    std::map<std::string, std::string> changedSaves;          // names of files to write after this frame's scripts
    std::set<std::string> failedSaves;                        // keys of saves that couldn't be written in this frame

    struct Reports {
        int count = 0;                                     // total number of error reports
        std::unordered_map<std::string, int> occurrences;  // by report
    } reports;

    int64_t playSecondStartMs = 0;          // 0 until the first frame has ended
    int64_t reloadNoticeUntilMs = 0;        // the reload notice is shown to the author until this time
    int commandsRun = 0;                    // in this frame
    std::array<int64_t, 5> frameTimesUs{};  // durations of the most recent frames, excluding drawing
    int64_t drawTimeUs = 0;                 // time spent drawing the last drawn frame
};

// State that lasts until the program exits, except that a new game resets `mouse` and `titleBar`.
struct ProgramState {
    StartValues start;
    Settings settings;          // the player's settings
    SettingsFile settingsFile;  // kept in sync with `settings`
    // Polls the input devices. Called once per frame.
    std::function<InputDevices(Game&)> devices = [](Game&) { return InputDevices(); };
    // Pauses the game and asks the player a question. Returns true for yes, and false for no or if there is no player.
    std::function<bool(Game&, std::string_view question)> ask = [](Game&, std::string_view) { return false; };
    MouseLock mouse;
    TitleBar titleBar;
    bool showsLog = false;                 // overlays the log on the game in test play
    std::string debugText;                 // run-time debug output for the author
    Lazy<DebugWindow> debugWindow;         // shows the end of `debugText`
    std::optional<bool> clipboardConsent;  // the player's answer; empty until asked
    // Script errors already reported in test play. They are not reported again until the command list's errors change.
    std::unordered_map<std::string, std::string> reportedErrors;
};

struct Game {
    GameData data;  // contents of the data files; reloaded on each return to the title screen
    SavedGame state;
    TransientState now;
    ProgramState run;

    // These also persist when returning to the title screen or loading a game.
    Input input;  // held keys remain held
    Lazy<Images> images;
    Lazy<WindowImages> windowImages;
    Lazy<Fonts> fonts;
    Lazy<SoundManager> sound;
    Lazy<Downloads> downloads;
};

// Returns the database of the given kind, including changes made by scripts, or null if `kind` is invalid. The
// changeable database is that of the running game.
Database* FindDatabase(Game& game, int kind);
AllDatabases GetNameDatabases(const Game& game);  // returns the databases that supply entry names

}  // namespace varn
