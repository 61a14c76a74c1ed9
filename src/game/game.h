// All that plays, in one value. Module headers only declare `struct Game;`, their .cpp files include this.
#pragma once
#include <functional>
#include <string>

#include "app/debug_window.h"
#include "app/download.h"
#include "app/game_ini.h"
#include "app/input_replay.h"
#include "app/input_state.h"
#include "app/save_files.h"
#include "data/game_data.h"
#include "interpreter/script_state.h"
#include "interpreter/variable_store.h"
#include "map/current_map.h"
#include "map/player.h"
#include "presentation/game_fonts.h"
#include "presentation/graphic_cache.h"
#include "presentation/picture_list.h"
#include "presentation/sound_manager.h"
#include "presentation/system_state.h"
#include "presentation/transient_state.h"
#include "presentation/window_images.h"

namespace varn {

// What is settled at the start and stays so while the program runs.
struct StartValues {
    bool testPlay = false;
    std::string dataFolder = "Data/";           // with "/" at its end
    int screenScale = 1;                        // window pixels for one pixel of the base size
    int screenWidth = 640, screenHeight = 480;  // base size x scale
    int tileSize = 32;                          // 16, 32, 40 or 48
    int frameStep = 1;                          // 60 / frames per second
    bool softMode = false;                      // drawn in software
    int windowMode = 0;                         // 0 window, 1 full screen
    int soundMask = 3;                          // 1 sound effects, 2 music
    bool midiEnabled = false;
    std::vector<std::string> soundFonts = platform::MidiSynth::SystemFonts();  // the instruments of MIDI music
    int drawSampling = 0;                                                      // 0 nearest pixel, 1 smooth
    bool posErrorSuppressed = false;

    int ViewWidth() const { return screenWidth / screenScale; }  // of the base size
    int ViewHeight() const { return screenHeight / screenScale; }
};

// All that a save holds: plain values. Pictures share their images, no handle is owned here.
struct Game_SaveSnapshot {
    Game_CurrentMap map;
    Game_SystemState system;
    Game_VariableStore variables;
    Game_Player player;
    PictureList pictures;
    Database varDB;
    Game_InputReplay replay;
};

struct Game {
    GameData* data = nullptr;  // what the files hold: basic info, databases, common events, tilesets
    StartValues start;
    GameIni ini;                    // the player's settings
    GameIniFile iniFile;            // follows them
    Game_SaveSnapshot state;        // a snapshot is a copy of it
    Game_TransientState transient;  // also owns captures, filter screen, transition buffers
    Game_InputState input;
    std::function<InputDevices(Game&)> player = [](Game&) { return ReadInputDevices(); };  // asked once a frame
    GraphicCache graphics;
    GameFonts fonts;
    WindowImages windowImages;
    SoundManager sound;
    Downloads downloads;
    Game_SaveFileCache saves;  // that scripts have asked for
    DebugWindow debugWindow;
    ScriptState scripts;                             // compiled lists and what else all scripts share
    const Game_EventInterpreter* running = nullptr;  // set and restored by RunFrame
};

}  // namespace varn
