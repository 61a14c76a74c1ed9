// Runs the whole program in a hidden window with every number in a script, save or data file set to the minimum and
// maximum `int`, and with hostile file names. After each script or save case, the game must get through a message with
// choices, a step, a save and a load. The sanitizers detect most failures.
#include <sanitizer/common_interface_defs.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "extreme_commands.h"
#include "game/app/run_game.h"
#include "game/data/basic_info.h"
#include "game/data/error_report.h"
#include "game/data/files.h"
#include "game/data/mix.h"
#include "game/data/paths.h"
#include "game/data/script_writer.h"
#include "game/data/text.h"
#include "game/play/begin.h"
#include "game/play/map/map_change.h"
#include "game/play/map/people.h"
#include "game/play/saves.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/system_variables.h"
#include "game/play/scripts/variables.h"
#include "game/presentation/picture_images.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "library/image/image.h"
#include "library/image/readers.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "platform/window.h"
#include "tests/sample/player.h"
#include "tests/support/support.h"

#pragma weak __sanitizer_set_death_callback  // null in a build without sanitizers

namespace varn {
namespace {

// It is global because the death callback installed in Prepare takes no arguments and captures
// nothing.
std::string currentCase;  // printed if a sanitizer aborts the program

// Sweep runs the changes in order and lets the game advance one frame after each. They are stored
// as functions because the cases are built before RunGame provides a Game.
struct Case {
    std::string name;
    std::vector<std::function<void(Game&)>> changes;  // one per frame
};

// Needs a loaded map, since the script starts with its ID; Sweep waits for one before the first
// call.
void Run(Game& game, std::vector<EventCommand> commands) {
    game.now.scripts->main.Start(game, List(std::move(commands)), game.state.map.id, 1);
}

// The checks and the reload in Sweep cost 13 frames per case, so up to eight writes share one.
// Twenty writable variables, for example, would make 40 writes in five cases.
std::vector<Case> SystemVariableCases() {
    std::vector<Case> cases;
    constexpr size_t variablesPerCase = 8;
    for (const int extreme : {std::numeric_limits<int>::max(), std::numeric_limits<int>::min()})
        for (const SystemVariable& variable : SystemVariables()) {
            if (!variable.write) continue;
            // The test for an empty list comes first, as back() needs an element.
            if (cases.empty() || cases.back().changes.size() == variablesPerCase) cases.emplace_back();
            cases.back().name += (cases.back().name.empty() ? "" : ", ") + std::string(variable.name);
            cases.back().changes.push_back(
                [id = variable.id, extreme](Game& game) { Variables(game).Put(id, extreme); });
        }
    return cases;
}

std::vector<Case> CommandCases() {
    std::vector<Case> cases;
    for (const ExtremeCommands& variants : MakeExtremeCommands()) {
        Case& testCase = cases.emplace_back(variants.name);
        for (const EventCommand& command : variants.commands)
            testCase.changes.push_back([command](Game& game) { Run(game, {command}); });
    }
    return cases;
}

// Sweep writes this save before its first case and loads it after each one, so that a case does
// not start from the state that the previous one left.
constexpr const char* CleanSave = "Save/Clean";

// Returns the offsets at which four bytes can be overwritten with the largest `int` and the data is still readable.
template <class Read>
std::vector<size_t> FindIntOffsets(const std::vector<uint8_t>& bytes, size_t first, Read read) {
    std::vector<size_t> offsets;
    // Every byte position is tried, because the values need not be aligned, so neighbouring
    // offsets can both pass and overlap. Each try copies and reads the whole data, which makes the
    // time grow with the square of its size; `first` skips a part at the front.
    for (size_t i = first; i + sizeof(int) <= bytes.size(); ++i) {
        std::vector<uint8_t> corrupt = bytes;
        const int maxInt = std::numeric_limits<int>::max();
        std::memcpy(&corrupt[i], &maxInt, sizeof maxInt);
        SaveReader reader(corrupt);
        // `read` has to run first, as the other two conditions judge the reader after it. Leftover
        // bytes can come from an overwritten length, for example.
        if (read(reader) && reader.Ok() && !reader.Remaining()) offsets.push_back(i);
    }
    return offsets;
}

// Writes `value` at every `step`th offset in `offsets`, starting with index `first`.
template <class Bytes>
Bytes Corrupt(Bytes bytes, const std::vector<size_t>& offsets, size_t first, size_t step, int value) {
    // Calls with `first` from 0 to step - 1 cover each offset once: ten offsets with a step of 3
    // are split into the indices 0, 3, 6, 9, then 1, 4, 7, then 2, 5, 8. The offsets ascend, so
    // with a step of 4 or more the writes of one call cannot overlap. The step must not be 0, or
    // the loop would not end.
    for (size_t i = first; i < offsets.size(); i += step) std::memcpy(&bytes[offsets[i]], &value, sizeof value);
    return bytes;
}

// A save of a game with many pictures and effects in progress.
struct BusySave {
    std::string bytes;  // without scrambling or checksum
    // Positions from the start of `bytes`, header included. Make appends to this list without
    // clearing it, so it should run once per object.
    std::vector<size_t> intOffsets;

    void Make(Game& game);
};

std::vector<EventCommand> BusyScript() {
    std::vector<EventCommand> all = {
        Line(0, Code::Picture, {1, Keep, 0, 1, 1, 8, 8}, {"Pictures/Mira.png"}),
        Line(0, Code::Picture, {2, Keep, 1, 40, 40, 8, 8}, {"Window/Frame.png"}),
        Line(0, Code::Picture, {3, Keep, 1, 40, 40, 8, 8}, {"<GRADX-999-000>"}),
        Line(0, Code::PictureText, {4, Keep, 8, 8}, {"text"}),
        Line(0, Code::PictureQuad, {5, Keep, 1, 1, 0, 0, 9, 0, 0, 9, 9, 9}, {"Pictures/Glow.png"}),
        Line(0, Code::MovePicture, {1, 5, 20, 20, 1, 200, 0, 100}),
        Line(0, Code::Tone, {50, 150, 50, 100}),
        Line(0, Code::Flash, {50, 50, 50, 100}),
        Line(0, Code::Shake, {3, 1, 1, 100}),
        Line(0, Code::Zoom, {150, Keep, Keep, 100}),
        Line(0, Code::Scroll, {0, 1, 1, 3}),
        Line(0, Code::Backdrop, {1, -1, 4, 4, 4}, {"Backdrop/Mist.png"}),
        Line(0, Code::TileImage, {1}, {"Tiles/Town.png"}),
        Line(0, Code::Graphic, {-2, 1}, {"Characters/Scarf.png"}),
        Line(0, Code::EraseEvent, {1, 100}),
    };
    for (const int filter : {1, 3, 6, 8}) all.push_back(Line(0, Code::Filter, {filter, 5, 5, 5, 100}));
    for (int effect = 0; effect <= int(EffectCode::Levels); ++effect) {
        const auto what = EffectCode(effect);
        if (what == EffectCode::Copy || what == EffectCode::Move || what == EffectCode::EndEffects) continue;
        all.push_back(Line(0, Code::PictureEffect, {1, 5, effect, 5, 5, 5, 100}));
        all.push_back(Line(0, Code::CharacterEffect, {Hero, effect, 5, 5, 5, 100}));
    }
    return all;
}

// Saves the game, brings the file into plain form, and then writes parts of the state again one by
// one to learn where each lies in the file. They must be taken in the same order as in the file,
// or the later offsets are wrong.
void BusySave::Make(Game& game) {
    constexpr const char* file = "Save/Busy";
    WriteSaveFile(game, 0, file);
    FinishSaves(game);
    bytes = support::ReadText(GamePath() + file);
    constexpr size_t header = 20, seeds[] = {0, 3, 9};
    // Scrambling a second time undoes it. The three seed bytes come from the header, so they have
    // to be read here, before the loop below clears them.
    ScrambleFileBuffer(std::as_writable_bytes(std::span(bytes)).subspan(header),
                       {uint8_t(bytes[seeds[0]]), uint8_t(bytes[seeds[1]]), uint8_t(bytes[seeds[2]])});
    for (const size_t seed : seeds) bytes[seed] = 0;

    // The trial reads go into this separate state, so that corrupt values do not reach the running
    // game.
    SavedGame read = NewGameState(game);
    const Map& map = game.state.map;
    // The first part begins after the header and the title with the bytes around it: a title of 10
    // bytes gives 20 + 1 + 2 + 10 + 1 + 2 = 36.
    size_t at = header + 1 + 2 + game.data.basic.strings[BasicInfo::Title].size() + 1 + 2;
    // Finds the offsets within one part and shifts them by where it begins. If it begins at 36, a
    // match at 8 is stored as 44, and a part of 500 bytes moves the next beginning to 536.
    const auto add = [&](auto write, auto readPart, size_t first = 0) {
        SaveWriter writer;
        write(writer);
        for (const size_t position : FindIntOffsets(writer.bytes, first, readPart)) intOffsets.push_back(at + position);
        at += writer.bytes.size();
    };
    const auto addPart = [&](auto& from, auto& to) {
        add([&](SaveWriter& a) { a(from); }, [&](SaveReader& a) { return a(to), true; });
    };
    // Offsets up to the end of the tiles are not tried: a map of 20 by 15 cells skips 5 + 900
    // values, or 3620 bytes.
    const size_t afterTiles = size_t(5 + 3 * map.x.cells * map.y.cells) * sizeof(int);
    add([&](SaveWriter& a) { WriteMap(a, game.state); }, [&](SaveReader& a) { return ReadMap(a, read), true; },
        afterTiles);
    addPart(game.state.system, read.system);
    // The variables yield no offsets, but their size must still be counted, or the hero and the
    // pictures would be sought too early in the file.
    SaveWriter variables;
    variables(game.state.variables);
    at += variables.bytes.size();
    addPart(game.state.people->hero, read.people->hero);
    addPart(*game.state.pictures, *read.pictures);
    // Fails if the search finds little, as the later cases would then load a nearly unchanged
    // save.
    EXPECT_GT(intOffsets.size(), 1000u);
}

std::vector<Case> SaveCases(size_t loads) {
    // The save does not exist yet when the cases are built. The first case fills this shared
    // object while the game runs, and the others read it when their turn comes, so the order
    // matters. With 50 loads there are 101 cases.
    const auto busy = std::make_shared<BusySave>();
    std::vector<Case> cases = {{"a busy game", {}}};
    cases[0].changes = {[](Game& game) { Run(game, BusyScript()); }, [](Game&) {},
                        [busy](Game& game) { busy->Make(game); }};
    for (size_t load = 0; load < loads; ++load)
        for (const int extreme : {std::numeric_limits<int>::max(), std::numeric_limits<int>::min()}) {
            Case& testCase = cases.emplace_back("a corrupt save");
            testCase.changes = {[=](Game& game) {
                                    const std::string save =
                                        Corrupt(busy->bytes, busy->intOffsets, load, loads, extreme);
                                    support::WriteText(GamePath() + "Save/Odd", save);
                                    game.now.loadRequests = {{0, "Save/Odd", false}};
                                },
                                [](Game&) { EXPECT_TRUE(std::filesystem::exists(GamePath() + "Save/Odd")); }};
        }
    return cases;
}

// Records which files in a folder are opened, created, deleted or moved.
class FolderWatcher {
public:
    // Non-blocking, so that Take returns when the queue is empty instead of waiting for an event.
    explicit FolderWatcher(const std::string& folder) : events(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)) {
        EXPECT_GE(inotify_add_watch(events, folder.c_str(), IN_OPEN | IN_CREATE | IN_DELETE | IN_MOVE), 0);
    }
    // A copy would close the same descriptor twice.
    FolderWatcher(const FolderWatcher&) = delete;
    ~FolderWatcher() { close(events); }

    // Empties the queue, so each call reports just what happened since the last one.
    std::string Take() const {
        std::string names;
        // Aligned for the cast below. A read returns only whole events, and 4096 bytes have room
        // for one with the longest file name.
        alignas(inotify_event) std::array<char, 4096> bytes;
        for (ssize_t size; (size = read(events, bytes.data(), bytes.size())) > 0;)
            for (ssize_t at = 0; at < size;) {
                const auto& event = *reinterpret_cast<const inotify_event*>(&bytes[size_t(at)]);
                if (event.len) names += std::string(event.name) + ' ';  // no name means the folder itself
                // `len` counts the name with its padding of zeros: a header of 16 bytes and a
                // `len` of 16 lead to the next event 32 bytes on.
                at += ssize_t(sizeof event + event.len);
            }
        return names;
    }

private:
    const int events;
};

// Runs each file command with names that lead outside the game folder or refer to programs or hidden files.
std::vector<Case> FileNameCases(const std::string& outside, const FolderWatcher& watcher) {
    static constexpr const char* protectedFiles[] = {"starter", "varn_media.so", ".git/config"};
    // Keeps the last part of the folder's path: /tmp/abc gives abc/Secret.png, which "../" reaches
    // from a folder beside it.
    const std::string secret = outside.substr(outside.rfind('/') + 1) + "/Secret.png";
    std::vector<Case> cases = {{"links", {}}};
    // The later cases rely on these links and files. Creating a link that already exists throws,
    // so this must run once per game folder; the progress kept by Sweep sees to that even after a
    // restart.
    cases[0].changes = {[outside](Game& game) {
        for (const std::string& folder : {GamePath(), game.run.start.dataFolder}) {
            std::filesystem::create_directory_symlink(outside, folder + "Album");
            std::filesystem::create_symlink(outside + "/Secret.png", folder + "Photo.png");
        }
        for (const char* file : protectedFiles) support::WriteText(GamePath() + file, "#!/bin/sh");
    }};
    // Among these are backslashes, other letter case, a trailing space and dot, which Windows
    // ignores, and the long s, which folds to a plain s in Unicode.
    const std::string names[] = {outside + "/Secret.png",
                                 "../" + secret,
                                 "../../" + secret,
                                 "x/../../../" + secret,
                                 ReplaceAll("../../" + secret, "/", "\\\\"),
                                 "Album/Secret.png",
                                 "ALBUM/secret.PNG",
                                 "Photo.png",
                                 "photo.png .",
                                 "starter",
                                 "../STARTER",
                                 "varn_media.SO",
                                 "varn_media.ſo",
                                 ".git/config"};
    for (const std::string& name : names) {
        Case& testCase = cases.emplace_back(name);
        for (const EventCommand& command : EveryCommandWithFile(name))
            testCase.changes.push_back([command](Game& game) { Run(game, {command}); });
        // Runs one frame after the last command with this name, so it covers all of them together.
        // The watcher is held by reference and must outlive the cases.
        testCase.changes.push_back([name, &watcher](Game&) {
            EXPECT_EQ(watcher.Take(), "") << name;
            for (const char* file : protectedFiles)
                EXPECT_EQ(support::ReadText(GamePath() + file), "#!/bin/sh") << name;
        });
    }
    return cases;
}

// Overwrites an image repeatedly under different spellings of its name, while pictures show it under other spellings.
std::vector<Case> WrittenImageCases() {
    constexpr const char* shown[] = {"Shot.png", "SHOT.PNG", "x/../Shot.png", "../Data/shot.png"};
    Case all{"a written image", {}};
    all.changes.push_back([=](Game& game) {
        std::vector<EventCommand> script = {Line(0, Code::Screenshot, {0, 0, 0, 9, 9}, {"Data/Shot.png"})};
        for (int i = 0; i < int(std::size(shown)); ++i)
            script.push_back(Line(0, Code::Picture, {i + 1, Keep, 0, 1, 1, 8, 8}, {shown[i]}));
        Run(game, script);
    });
    // Each write makes the image one wider, from 10 to 17, so a picture that still shows an older
    // image is recognised by its width.
    int width = 10;
    for (const char* file : {"Data/Shot.png", "data/SHOT.png", "Data\\\\shot.png", "Data//Shot.png"}) {
        const auto write = [&](EventCommand command) {
            all.changes.push_back([=](Game& game) { Run(game, {command}); });
            all.changes.push_back([=](Game& game) {
                for (int i = 0; i < int(std::size(shown)); ++i) {
                    const PictureRecord* picture = game.state.pictures->Find(i + 1);
                    ASSERT_TRUE(picture && picture->image);
                    EXPECT_EQ(picture->image->size.width, width) << file << " as " << shown[i];
                }
            });
            ++width;
        };
        write(Line(0, Code::Screenshot, {0, 0, 0, width, 9}, {file}));
        // The width has already grown here: the first file gets a screenshot 10 wide, then this
        // image 11 wide.
        const auto image = library::EncodePNG(library::MakeImage(width, 9, library::ARGB32), 1);
        write(Line(0, Code::WriteFile, {2}, {file, ToBase64(std::as_bytes(std::span(image)))}));
    }
    return {all};
}

// Play owns this and Sweep only refers to it, so the position survives when the game ends and is
// started again.
struct SweepProgress {
    size_t caseIndex = 0, changeIndex = 0;  // indices of the next case and its next change
};

// On a looping map, no edge limits a character's movement.
enum class MapEdges { Stop, Wrap };

// A coroutine that hands out one key per frame, so each co_yield lets the game run on. It keeps
// references, so the game, the cases and the progress must outlive it.
SamplePlayer Sweep(Game& game, const std::vector<Case>& cases, MapEdges edges, SweepProgress& progress) {
    while (game.state.map.id < 0) co_yield Key::None;
    SetErrorPresenter([](const ErrorReport&) {});
    Run(game, {});
    Variables(game).Put(VariableIds, 1);  // skips the prologue
    co_yield Key::None;
    WriteSaveFile(game, 0, CleanSave);
    for (; progress.caseIndex < cases.size(); progress = {progress.caseIndex + 1}) {
        const Case& testCase = cases[progress.caseIndex];
        // Set again for each case, as loading the clean save replaces the map state.
        game.state.map.x.loops = game.state.map.y.loops = edges == MapEdges::Wrap;
        while (progress.changeIndex < testCase.changes.size()) {
            currentCase = testCase.name + " " + std::to_string(progress.changeIndex);
            // Renewed before each change, as an earlier one may have overwritten it.
            Variables(game).Put(MaxIntVariable, std::numeric_limits<int>::max());
            // The index moves on before the change runs, so a change that ends the game is not
            // repeated after the restart.
            testCase.changes[progress.changeIndex++](game);
            co_yield Key::None;
        }
        currentCase = testCase.name + ", then a message with choices";
        Run(game, {Line(0, Code::Message, {}, {"a"}), Line(0, Code::Choices, {}, {"a", "b"}), Line(0, Code::End)});
        // Enter goes down in frames 1, 3, 5 and 7 and is released in between, which makes four
        // separate presses.
        for (int frame = 0; frame < 8; ++frame) co_yield frame % 2 ? Key::Enter : Key::None;
        currentCase = testCase.name + ", then a step";
        Run(game, {});
        for (int frame = 0; frame < 2; ++frame) co_yield Key::Left;
        currentCase = testCase.name + ", then a save and a load";
        Run(game, {Line(0, Code::Save, {3}), Line(0, Code::Load, {3})});
        for (int frame = 0; frame < 2; ++frame) co_yield Key::None;
        EXPECT_EQ(game.now.outcome, Outcome::Continue) << currentCase;
        // Reset so that a failed check does not keep the remaining cases from running.
        game.now.outcome = Outcome::Continue;
        game.now.loadRequests = {{0, CleanSave, false}};
        co_yield Key::None;
    }
    game.now.outcome = Outcome::Quit;
}

// Sets up the sample game in a hidden window, with a small screen so that little time is spent drawing.
void Prepare(const support::TemporaryFolder& folder) {
    if (__sanitizer_set_death_callback)
        __sanitizer_set_death_callback([] { std::fprintf(stderr, "While trying %s\n", currentCase.c_str()); });
    // The tests write to this copy, so the sample itself stays unchanged.
    std::filesystem::copy(SAMPLE_GAME, folder.path, std::filesystem::copy_options::recursive);
    support::WriteText(folder / "Game.ini", "SoftModeFlag=1\r\n");
    support::WriteText(folder / "tiles.txt", "1,2\n3,4");
    const std::string basicInfoPath = folder / "Data/BasicData/Game.dat";
    auto basic = LoadRecord<BasicInfo>(basicInfoPath, 'G', 0);
    ASSERT_TRUE(basic);
    basic->screenWidth = 160, basic->screenHeight = 120;
    ASSERT_TRUE(SaveRecord(basicInfoPath, 'G', *basic));
    platform::SetProgramPath(folder / "varn");
    platform::FreezeClock();
    platform::UseHiddenDisplay();
}

void Play(const std::vector<Case>& cases, MapEdges edges = MapEdges::Stop) {
    const support::TemporaryFolder folder;
    Prepare(folder);
    SweepProgress progress;
    std::shared_ptr<SamplePlayer> player;
    const auto play = [&](Game& game) {
        // Created in the first frame, because there is no game to refer to before RunGame calls
        // this.
        if (!player) player = std::make_shared<SamplePlayer>(Sweep(game, cases, edges, progress));
        InputDevices devices;
        devices.active = true;
        if (const Key key = player->Done() ? Key::None : player->NextKey(); key != Key::None) devices.keys[key] = true;
        return devices;
    };
    // A transfer to a missing map ends the game. In that case, restart it and continue with the next change.
    int starts = 0;
    for (; progress.caseIndex < cases.size() && starts < 20; ++starts) {
        // The old player refers to a game that has ended, so each start gets a new one.
        player = nullptr;
        EXPECT_EQ(RunGame({folder / "varn"}, play), 0) << currentCase;
    }
    // The limit stops a game that keeps ending. Finishing in the 20th start also fails, as
    // `starts` is 20 by then.
    EXPECT_LT(starts, 20) << currentCase;
    platform::UseHiddenDisplay(false);
}

// Writes extreme values into a data file, and plays the game from the title screen.
template <class T>
void PlayWithExtremeData(const support::TemporaryFolder& folder, const std::string& file, char kind, size_t starts) {
    const std::string path = folder / ("Data/" + file);
    const auto body = ReadFileBody(path, kind);
    ASSERT_TRUE(body);
    const std::vector<uint8_t> bytes(body->bytes.begin(), body->bytes.end());
    // Stricter than for saves: the record that was read must also pass Valid.
    const auto intOffsets = FindIntOffsets(bytes, 0, [](SaveReader& a) {
        T record;
        a(record);
        return Valid(record);
    });
    EXPECT_FALSE(intOffsets.empty());
    for (size_t start = 0; start < starts; ++start)
        for (const int extreme : {std::numeric_limits<int>::max(), std::numeric_limits<int>::min()}) {
            currentCase = file + " " + std::to_string(start) + " " + std::to_string(extreme);
            // Starts from the intact bytes each time, so the changes of earlier rounds do not add
            // up.
            WriteFileBody(path, kind, Corrupt(bytes, intOffsets, start, starts, extreme));
            int frame = 0;
            RunGame({folder / "varn"}, [&](Game& game) {
                SetErrorPresenter([](const ErrorReport&) {});
                InputDevices devices;
                devices.active = true;
                constexpr Key keys[] = {Key::Enter, Key::Left, Key::Escape, Key::Down};
                // Keys go down in odd frames and up in even ones: frame 1 presses Enter, 3 Left, 5
                // Escape, 7 Down, and 9 Enter again.
                if (++frame % 2) devices.keys[keys[frame / 2 % 4]] = true;
                if (frame > 60) game.now.outcome = Outcome::Quit;
                return devices;
            });
        }
    // The next calls play in the same folder and need this file intact.
    WriteFileBody(path, kind, bytes);
}

}  // namespace

TEST(Sweep, ExtremeSystemVariablesAreSafe) { Play(SystemVariableCases()); }

TEST(Sweep, ExtremeValuesInSavesAreSafe) {
    const char* const setting = std::getenv("LOADS");  // set this for a longer run with fewer changes per load
    Play(SaveCases(setting ? size_t(std::atoi(setting)) : 50));
}

TEST(Sweep, ExtremeValuesInDataFilesAreSafe) {
    const char* const setting = std::getenv("LOADS");  // set this for a longer run with fewer changes per load
    // By default, six files, three rounds and two extremes make 36 starts of the game.
    const size_t starts = setting ? size_t(std::atoi(setting)) : 3;
    const support::TemporaryFolder folder;
    Prepare(folder);
    PlayWithExtremeData<std::vector<TableContents>>(folder, "BasicData/SysDataBase.dat", 'D', starts);
    PlayWithExtremeData<std::vector<TableDefinition>>(folder, "BasicData/SysDataBase.project", 'P', starts);
    PlayWithExtremeData<CommonEventList>(folder, "BasicData/CommonEvent.dat", 'C', starts);
    PlayWithExtremeData<TileSetList>(folder, "BasicData/TileSetData.dat", 'T', starts);
    PlayWithExtremeData<BasicInfo>(folder, "BasicData/Game.dat", 'G', starts);
    PlayWithExtremeData<MapData>(folder, "Maps/Village.map", 'M', starts);
    platform::UseHiddenDisplay(false);
}

TEST(Sweep, NoFileNameLeadsOutsideTheGame) {
    const support::TemporaryFolder outside;
    // Copied before the watcher exists, or the copy itself would be reported as an event.
    std::filesystem::copy(SAMPLE_GAME "/Data/Pictures/Mira.png", outside / "Secret.png");
    const FolderWatcher watcher(outside.path);
    Play(FileNameCases(outside.path, watcher));
    EXPECT_EQ(support::ReadText(outside / "Secret.png"), support::ReadText(SAMPLE_GAME "/Data/Pictures/Mira.png"));
}

TEST(Sweep, PicturesShowWhatWasWrittenUnderAnyName) { Play(WrittenImageCases()); }

TEST(Sweep, ExtremeCommandArgumentsAreSafe) { Play(CommandCases()); }
TEST(Sweep, ExtremeCommandArgumentsAreSafeOnLoopingMaps) { Play(CommandCases(), MapEdges::Wrap); }

}  // namespace varn
