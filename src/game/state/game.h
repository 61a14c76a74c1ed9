// All that plays, in one value, sorted by how long it lives: whoever adds a field decides that by its place. Headers of
// the game only declare `struct Game;`, their .cpp files include this.
//
// A function that needs only its record is a member and stands beside it. One that needs the game stands on the floor
// where it acts: what shows or sounds in presentation/, what happens in play/. Those floors declare the types of
// `Part`.
#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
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
class LookAhead;
class SoundManager;
struct Downloads;
struct Fonts;
struct Images;
struct People;
struct Pictures;
struct Scripts;
struct WindowImages;

// What is settled at the start and stays so while the program runs.
struct StartValues {
    bool testPlay = false;
    std::string dataFolder = "Data/";           // with "/" at its end
    int screenScale = 1;                        // window pixels for one pixel of the base size
    int screenWidth = 640, screenHeight = 480;  // base size x scale
    int tileSize = 32;                          // 16, 32, 40 or 48
    int frameStep = 1;                          // 60 / frames per second
    bool softMode = false;                      // drawn in software
    int soundMask = 3;                          // 1 sound effects, 2 music
    bool midiEnabled = false;
    std::vector<std::string> soundFonts;  // the instruments of MIDI music, the best first; none: the system's
    bool smooth = false;                  // else enlarged pictures have hard pixels; taken again for each title
    bool posErrorSuppressed = false;

    int ViewWidth() const { return screenWidth / screenScale; }  // of the base size
    int ViewHeight() const { return screenHeight / screenScale; }
};

// The player may keep the mouse inside the window.
struct MouseLock {
    bool allowed = false;  // (143) by the game
    bool locked = true;    // he has it so; acts where the game covers the display
};

// What the window's title tells: the game's name, or how fast it runs.
struct TitleBar {
    bool showsRates = false;
    bool written = false;  // else its text is out of date
};

// Where the hero goes after the scripts of this frame.
struct GoToMap {
    int map = 0;
    int x = 0, y = 0;         // half tiles
    int direction = 0;        // keypad, 0 keeps
    bool transition = false;  // the screen changes from the old map to the new one
    bool nextFrame = false;   // not yet: this frame becomes the old picture
};

// A saved game that a script wants to go on with: loaded after the scripts of this frame.
struct LoadGame {
    int slot = 0;
    std::string name;
    bool replay = false;
};

// What the running game wants of the program.
enum class Outcome : uint8_t { GoesOn, ToTitle, Ends };

// All that a save holds. Pictures share their images, no handle is owned here.
struct SavedGame {
    Map map;
    SystemState system;
    VariableStore variables;
    Part<People> people;
    Part<Pictures> pictures;
    Database changeable;
    Replay replay;
};

// What no save holds: gone with a title and with a load.
struct Moment {
    Moment() = default;
    explicit Moment(const GameData& data);

    Database user, system;  // as scripts have changed them
    Dialogue dialogue;
    Screen screen;
    Part<Scripts> scripts;
    Part<LookAhead> lookAhead;  // for the images that come next
    std::optional<GoToMap> transfer;
    int transfersDone = 0;
    std::vector<LoadGame> loads;  // tried in this order until one succeeds
    Outcome outcome = Outcome::GoesOn;
    bool mustDraw = false;    // this frame, however late it is: a script waits for its picture
    bool justLoaded = false;  // this frame is not drawn: the scripts of the loaded game have not run yet
    int pauseMs = 0;          // the whole game stands still so long
    // Those that scripts look into, by library::FileKey.
    std::map<std::string, std::shared_ptr<SavedGame>> saves;  // null: none
    std::map<std::string, std::string> changedSaves;          // the files' names; written behind the frame's scripts

    struct Reports {
        int count = 0;                               // in all
        std::unordered_map<std::string, int> times;  // how often each one was made
    } reports;

    int64_t playSecondStartMs = 0;          // 0 until the first frame has ended
    int64_t reloadToldUntilMs = 0;          // an author reads meanwhile what was loaded again
    int commandsRun = 0;                    // in this frame
    std::array<int64_t, 5> frameTimesUs{};  // that the last frames took, without their drawing
    int64_t drawTimeUs = 0;                 // of the last drawn frame
};

// As long as the program runs.
struct Run {
    StartValues start;
    Settings settings;          // the player's
    SettingsFile settingsFile;  // follows them
    // Asked once a frame.
    std::function<InputDevices(Game&)> devices = [](Game&) { return InputDevices(); };
    // Asks the player, over the frozen game: true for yes. Where nobody can answer: no.
    std::function<bool(Game&, std::string_view question)> ask = [](Game&, std::string_view) { return false; };
    MouseLock mouse;
    TitleBar titleBar;
    bool showsLog = false;                                      // over the picture, in test play
    std::string debugText;                                      // told to the author while the game runs
    Part<DebugWindow> debugWindow;                              // shows its end
    std::optional<bool> clipboardConsent;                       // the player's answer, once it was asked
    std::unordered_map<std::string, std::string> toldMistakes;  // of scripts in test play, until their lists change
};

struct Game {
    GameData data;  // what the files hold: read again for each title
    SavedGame state;
    Moment now;
    Run run;

    // These last over titles and loads, too.
    Input input;  // keys stay held
    Part<Images> images;
    Part<WindowImages> windowImages;
    Part<Fonts> fonts;
    Part<SoundManager> sound;
    Part<Downloads> downloads;
};

// The database of a kind, as scripts have changed it; the changeable one is that of the running game. Null: there is no
// such kind.
Database* FindDatabase(Game& game, int kind);
AllDatabases NameDatabases(const Game& game);  // that names of entries come from

}  // namespace varn
