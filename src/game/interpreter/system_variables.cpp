/*
 * Gives scripts numbered access to values of the engine through two tables, one of integers and
 * one of texts. An entry pairs its number and name with a read, a write into a saved game and an
 * effect on the running game; the last two may be absent. Read and write are handed the saved
 * game, so one entry can serve both the running state and a save, while effects act on the running
 * game alone. Several effects read back what the write has just stored or replace it, so the write
 * has to come first. The templates build the common kinds of entry, and lookup is a binary search,
 * which is why both tables must stay sorted by number.
 */
#include "interpreter/system_variables.h"

#include <algorithm>
#include <functional>
#include <type_traits>

#include "app/download.h"
#include "app/window_mode.h"
#include "core/clock.h"
#include "data/error_report.h"
#include "data/limits.h"
#include "data/paths.h"
#include "font/font.h"
#include "game.h"
#include "interpreter/arithmetic.h"
#include "interpreter/character_fields.h"
#include "interpreter/report.h"
#include "interpreter/script_state.h"
#include "map/map_change.h"
#include "map/map_view.h"
#include "map/people.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "platform/window.h"
#include "presentation/game_fonts.h"
#include "presentation/sound_manager.h"
#include "text_input/text_input.h"
#include "window/window.h"

namespace varn {
namespace {

using State = SystemState;
using Saved = SavedGame;
using platform::LocalTime;

// Where a path leads to: a member of the state, then a member or an entry of that.
template <auto step, auto... rest>
auto& Follow(auto& from) {
    // Takes one step of the path and recurses with the others until none is left. A member pointer
    // selects a field, any other constant is an index: <&State::fog, &BackdropSettings::x> ends at
    // system.fog.x, and <&State::choiceSE, 1> at system.choiceSE[1]. The result is a reference at
    // each step, so an assignment through it reaches the original field.
    if constexpr (sizeof...(rest) > 0)
        return Follow<rest...>(Follow<step>(from));
    else if constexpr (std::is_member_pointer_v<decltype(step)>)
        return from.*step;
    else
        return from[size_t(step)];
}

// The variable is a field of the system state.
template <auto... path>
constexpr SystemVariable Plain(int number, std::string_view name, void (*effect)(Game&, int) = nullptr) {
    // The field's own type may be a flag or a narrower number; scripts see an int in each case.
    return {number, name, [](Game&, Saved& saved) { return int(Follow<path...>(saved.system)); },
            [](Saved& saved, int value) {
                // Must be a reference: the assignments below store through it, and the type of the
                // field is taken from it.
                auto& place = Follow<path...>(saved.system);
                using Number = std::remove_reference_t<decltype(place)>;
                // Two-byte fields stop at their limits instead of wrapping: 40000 written to an
                // int16_t is stored as 32767, where a bare conversion would give -25536. Other
                // sizes are simply converted.
                if constexpr (sizeof(Number) == 2)
                    place = Number(
                        std::clamp<int>(value, std::numeric_limits<Number>::min(), std::numeric_limits<Number>::max()));
                else
                    place = Number(value);
            },
            effect};
}
// For coordinates and distances. The bounds are only noted in the entry, and the write that Plain
// builds does not look at them; in this file CutSystemVariables is what applies them.
template <auto... path>
constexpr SystemVariable Pixels(int number, std::string_view name) {
    return Plain<path...>(number, name).Within(-limits::Pixels, limits::Pixels);
}
constexpr int LargestLetters = 999;  // in pixels; what the codes in a text take
// The null write is what marks an entry as read-only. CutSystemVariables tests for it and passes
// over such entries.
template <auto... path>
constexpr SystemVariable ReadOnly(int number, std::string_view name) {
    return {number, name, [](Game&, Saved& saved) { return int(Follow<path...>(saved.system)); }, nullptr};
}

// The write is present but empty: the entry still counts as writable, while the real change is
// made by the effect, because SetKeyConfig needs the whole game and not just a saved state.
// Written into a save that is not running, the value therefore changes nothing.
template <int slot, bool keyboard>
constexpr SystemVariable KeyChoice(int number, std::string_view name) {
    return {number, name, [](Game&, Saved& saved) { return GetKeyConfig(saved.system, slot, keyboard); },
            [](Saved&, int) {},
            [](Game& game, int code) { SetKeyConfig(game, game.state.system, code, slot, keyboard); }};
}
// Each read takes the time anew, so two parts read one after the other can belong to different
// moments: hour at 10:59:59 and minute a second later give 10 and 0. The text from DateAndTime
// takes all its parts from one reading.
template <int LocalTime::*part>
constexpr SystemVariable Clock(int number, std::string_view name) {
    return {number, name, [](Game&, Saved&) { return platform::GetLocalTime().*part; }, nullptr};
}
// std::invoke takes a pointer to a data member as well as a function, so one template serves plain
// fields such as tileSize and the small lambdas that divide the screen's size by its scale.
template <auto value>
constexpr SystemVariable OfStart(int number, std::string_view name) {
    return {number, name, [](Game& game, Saved&) { return int(std::invoke(value, game.run.start)); }, nullptr};
}

// The progress belongs to the running program, not to a saved game, so the answer is the same
// whichever saved game is passed.
template <auto field>
constexpr SystemVariable OfDownload(int number, std::string_view name) {
    return {number, name, [](Game& game, Saved&) { return game.downloads->progress.*field; }, nullptr};
}

// Of what plays now, in percent.
template <int kind, PlayingMusic State::*playing, int PlayingMusic::*value>
constexpr SystemVariable OfMusic(int number, std::string_view name) {
    // Reads and writes the field for volume or tempo, as chosen by the last template argument. The
    // sound itself is left to the effect, so a write into a save makes nothing audible.
    return {number, name, [](Game&, Saved& saved) { return saved.system.*playing.*value; },
            [](Saved& saved, int percent) { saved.system.*playing.*value = percent; },
            [](Game& game, int) {
                // Both values are read back from the state, not taken from the argument, because
                // Change wants volume and tempo together. If the volume is set to 50 while the
                // tempo is 100, it gets 50 and 100. This works only after the write has stored the
                // new value.
                const PlayingMusic& music = game.state.system.*playing;
                game.sound->Change(game, kind, music.volume, music.tempo, 0);
            }};
}
// The same number serves as index into masterVolume and as the kind of sound passed to Change, so
// the kinds of SoundManager and the order of that array have to agree.
template <int kind>
constexpr SystemVariable MasterVolume(int number, std::string_view name) {
    return Plain<&State::masterVolume, kind>(number, name,
                                             [](Game& game, int) { game.sound->Change(game, kind, {}, {}, 0); });
}

// Its image comes from the database: at once, or when a saved game is shown.
template <BackdropSettings State::*backdrop>
constexpr SystemVariable BackdropNumber(int number, std::string_view name) {
    // Only the number is reported. The image that goes with it can be read and set as a text,
    // through BackdropImage.
    return {number, name, [](Game&, Saved& saved) { return (saved.system.*backdrop).number; },
            [](Saved& saved, int chosen) {
                (saved.system.*backdrop).number = chosen;
                // The image of the former choice must not outlive a new number. Choosing 3 empties
                // it, and the effect then runs ChooseBackdrop for the running game; a negative
                // number leaves the image as it is.
                if (chosen >= 0) (saved.system.*backdrop).image.clear();
            },
            [](Game& game, int chosen) { ChooseBackdrop(game, game.state.system.*backdrop, chosen); }};
}

// Where the screen's first pixel lies on the map.
template <MapAxis Map::*axis, int (StartValues::*viewPixels)() const>
constexpr SystemVariable MapScroll(int number, std::string_view name) {
    // The display position is kept in quarters of a pixel, while scripts count whole pixels: 10 is
    // stored as 40, and 43 reads as 10. The write multiplies in 64 bits before Saturate brings the
    // result back to an int, so a huge number does not overflow on the way.
    return {number, name, [](Game&, Saved& saved) { return (saved.map.*axis).display / 4; },
            [](Saved& saved, int pixels) { (saved.map.*axis).display = Saturate(int64_t{pixels} * 4); },
            [](Game& game, int) {
                // The write stores whatever position was asked for; for the running map it then
                // goes through KeepOnMap with the tile size and the extent of the view. The two
                // template arguments must speak of the same axis, x with ViewWidth and y with
                // ViewHeight.
                MapAxis& view = game.state.map.*axis;
                view.display = KeepOnMap(view, view.display, game.run.start.tileSize, (game.run.start.*viewPixels)());
            }};
}

// -1: where it is at the start of a game.
template <int16_t State::*place>
void TakeUsual(Game& game, int chosen) {
    // Builds a fresh system state from the start values and the basic data and copies the one
    // field out of it, so the usual value is defined in a single place. It replaces the -1 that
    // the write has just stored and so must run after it.
    if (chosen == -1) game.state.system.*place = State(game.run.start, game.data.basic).*place;
}

// Takes game pixels. Positions outside the view are pulled to its edge, with the full width and
// height still allowed.
void MoveMouse(Game& game, int x, int y) {
    x = std::clamp(x, 0, game.run.start.ViewWidth());
    y = std::clamp(y, 0, game.run.start.ViewHeight());
    // The window's pixels are larger by the base magnification: at scale 2, x 100 goes to the
    // system as 200. The position kept in game.input stays unscaled.
    const int scale = game.run.start.screenScale;
    library::SetMousePosition(x * scale, y * scale);
    // Stored at once instead of waiting for the next input. The entries for x and y each pass the
    // other coordinate from here, so after x is set to 50, setting y to 60 goes to (50, 60) and
    // not back to the old x.
    game.input.mouseX = x;
    game.input.mouseY = y;
}

// Scripts address entries by number, so a number must keep its meaning. Gaps such as 35 are
// allowed and are simply not found. Entries that ignore the saved game report the running program,
// even when a save is being read.
constexpr SystemVariable Table[] = {
    Plain<&State::faceNumber>(0, "face number"),
    Pixels<&State::messageX>(1, "message x"),
    Pixels<&State::messageY>(2, "message y"),
    Pixels<&State::choiceX>(3, "choices x"),
    Pixels<&State::choiceY>(4, "choices y"),
    Plain<&State::waitCursorX>(5, "wait cursor x", TakeUsual<&State::waitCursorX>),
    Plain<&State::waitCursorY>(6, "wait cursor y", TakeUsual<&State::waitCursorY>),
    Plain<&State::choiceStart>(7, "first line of the next choices"),
    Plain<&State::messageFontSize>(
        8, "font size", [](Game& game, int) { library::SetDefaultFontSize(game.state.system.messageFontSize); })
        .Within(1, LargestLetters),
    Plain<&State::messageSpeed>(9, "message speed"),
    Plain<&State::messageDelay>(10, "frames before a message opens"),
    Plain<&State::pictureTextSpeed>(11, "speed of picture texts"),
    {12, "message open", [](Game& game, Saved&) { return int(!game.now.dialogue.message.text.empty()); }, nullptr},
    {13, "main script running",
     [](Game& game, Saved& saved) { return int(&saved == &game.state && game.now.scripts->main.Running()); }, nullptr},
    Plain<&State::choiceFrame>(14, "frame of the choices"),
    Plain<&State::keyRepeatDelay>(15, "key repeat: first frames"),
    Plain<&State::keyRepeatInterval>(16, "key repeat: next frames"),
    Plain<&State::choiceSE, 0>(17, "sound effect of choices: decide"),
    Plain<&State::choiceSE, 1>(18, "sound effect of choices: move"),
    Plain<&State::choiceSE, 2>(19, "sound effect of choices: cancel"),
    {20, "line of the choice cursor", [](Game& game, Saved&) { return game.now.dialogue.choices.line; }, nullptr},
    Plain<&State::textShadow>(21, "text shadow").Within(0, LargestLetters),
    Plain<&State::choiceCursorBlend>(22, "choice cursor added").Within(0, 1),
    Plain<&State::rubySize>(23, "ruby size").Within(1, LargestLetters),
    ReadOnly<&State::holdsSave>(24, "holds a save"),
    Plain<&State::saveSlot>(25, "save slot"),
    Pixels<&State::choiceMargin, 0>(26, "choice margin x"),
    Pixels<&State::choiceMargin, 1>(27, "choice margin y"),
    ReadOnly<&State::playFrames>(28, "frames"),
    ReadOnly<&State::playSeconds>(29, "play time: seconds"),
    {30, "play time: milliseconds",
     [](Game& game, Saved&) {
         // Time since the current second of play began. A clock that was set back gives 0, and a
         // long stall stops at 1999; values from 1000 on can occur when the next second has not
         // been counted yet.
         return int(std::clamp<int64_t>(library::GetMillisecondTime() - game.now.playSecondStartMs, 0, 1999));
     },
     nullptr},
    ReadOnly<&State::measuredFps>(31, "updates per second"),
    ReadOnly<&State::drawnFps>(32, "drawn frames per second"),
    {33, "frame-skip level", [](Game&, Saved& saved) { return saved.system.frameSkipLevel; },
     [](Saved& saved, int value) {
         // The clamp has to come before the shift below, which is undefined for a negative count.
         saved.system.frameSkipLevel = std::clamp(value, 0, 2);
         // The rate is derived from the level and must change with it: levels 0, 1 and 2 give 1,
         // 0.5 and 0.25. The effect clamps once more because it works from the number handed to
         // it, not from the stored level.
         saved.system.drawRate = 1.0f / float(1 << saved.system.frameSkipLevel);
     },
     [](Game& game, int value) { game.run.settings.frameSkip = std::clamp(value, 0, 2); }},
    {34, "hero between two places", [](Game& game, Saved& saved) { return int(saved.people->hero.IsMoving(game)); },
     nullptr},
    Plain<&State::heroUnderChip>(36, "hero's under-chip"),
    Plain<&State::followerSpacing>(37, "steps between the followers"),
    ReadOnly<&State::textInputState>(38, "text input"),
    Plain<&State::textInputX>(40, "text input x"),
    Plain<&State::textInputY>(41, "text input y"),
    Plain<&State::textInputSmoothing>(42, "text input smoothing"),
    OfDownload<&DownloadProgress::received>(43, "download: bytes"),
    OfDownload<&DownloadProgress::total>(44, "download: bytes in all"),
    OfDownload<&DownloadProgress::bytesPerSecond>(45, "download: bytes per second"),
    OfDownload<&DownloadProgress::elapsed>(46, "download: seconds"),
    OfDownload<&DownloadProgress::remaining>(47, "download: seconds left"),
    {48, "download: state", [](Game& game, Saved&) { return int(game.downloads->progress.status); }, [](Saved&, int) {},
     [](Game& game, int state) {
         // The state reads as a number, but the one value that does something when written is -1;
         // others are ignored.
         if (state == -1) AbortDownload(game);
     }},
    Pixels<&State::characterShiftY>(49, "pixels by which characters are drawn lower"),
    Plain<&State::immediateMoveRoute>(50, "forced routes start at once"),
    KeyChoice<0, true>(52, "decide key"),
    KeyChoice<1, true>(53, "cancel key"),
    KeyChoice<2, true>(54, "sub key"),
    KeyChoice<0, false>(55, "decide button"),
    KeyChoice<1, false>(56, "cancel button"),
    KeyChoice<2, false>(57, "sub button"),
    Plain<&State::decideRepeat>(59, "WaitInput takes repeats of decide"),
    Plain<&State::cancelRepeat>(60, "WaitInput takes repeats of cancel"),
    BackdropNumber<&State::fog>(61, "fog number"),
    Pixels<&State::fog, &BackdropSettings::x>(62, "fog drift x"),
    Pixels<&State::fog, &BackdropSettings::y>(63, "fog drift y"),
    Plain<&State::fog, &BackdropSettings::blend>(64, "fog blend"),
    Plain<&State::fog, &BackdropSettings::opacity>(65, "fog opacity"),
    BackdropNumber<&State::panorama>(66, "panorama number"),
    Pixels<&State::panorama, &BackdropSettings::x>(67, "panorama drift x"),
    Pixels<&State::panorama, &BackdropSettings::y>(68, "panorama drift y"),
    Pixels<&State::panorama, &BackdropSettings::follow>(69, "panorama follow rate"),
    Pixels<&State::fog, &BackdropSettings::follow>(70, "fog follow rate"),
    {71, "mouse x", [](Game& game, Saved&) { return game.input.mouseX; }, [](Saved&, int) {},
     [](Game& game, int x) { MoveMouse(game, x, game.input.mouseY); }},
    {72, "mouse y", [](Game& game, Saved&) { return game.input.mouseY; }, [](Saved&, int) {},
     [](Game& game, int y) { MoveMouse(game, game.input.mouseX, y); }},
    Plain<&State::mouseOperatesWindows>(73, "mouse works in messages and choices"),
    Plain<&State::showMouseCursor>(74, "mouse pointer shown",
                                   [](Game&, int shown) { library::SetMouseCursorVisible(shown != 0); }),
    Clock<&LocalTime::year>(75, "year"),
    Clock<&LocalTime::month>(76, "month"),
    Clock<&LocalTime::day>(77, "day"),
    Clock<&LocalTime::hour>(78, "hour"),
    Clock<&LocalTime::minute>(79, "minute"),
    Clock<&LocalTime::second>(80, "second"),
    {81, "base size",
     [](Game& game, Saved&) {
         // The position in this list is the number scripts receive, so the order must stay, and a
         // further size can only be added at the end.
         constexpr library::Size kinds[] = {{320, 240}, {640, 480}, {800, 600}};
         const int scale = game.run.start.screenScale;
         // Compared without the magnification: a screen of 1280 by 960 at scale 2 counts as 640 by
         // 480 and gives 1. A size not in the list gives -1.
         const library::Size size = {game.run.start.screenWidth / scale, game.run.start.screenHeight / scale};
         const auto kind = std::ranges::find(kinds, size);
         return kind == std::end(kinds) ? -1 : int(kind - kinds);
     },
     nullptr},
    OfStart<&StartValues::softMode>(82, "drawn in software"),
    Plain<&State::followerUnderChips, 0>(83, "under-chip of follower 1"),
    Plain<&State::followerUnderChips, 1>(84, "under-chip of follower 2"),
    Plain<&State::followerUnderChips, 2>(85, "under-chip of follower 3"),
    Plain<&State::followerUnderChips, 3>(86, "under-chip of follower 4"),
    Plain<&State::followerUnderChips, 4>(87, "under-chip of follower 5"),
    OfMusic<SoundManager::Music, &State::bgm, &PlayingMusic::volume>(95, "BGM volume"),
    OfMusic<SoundManager::Music, &State::bgm, &PlayingMusic::tempo>(96, "BGM tempo"),
    OfMusic<SoundManager::Ambience, &State::bgs, &PlayingMusic::volume>(97, "BGS volume"),
    OfMusic<SoundManager::Ambience, &State::bgs, &PlayingMusic::tempo>(98, "BGS tempo"),
    MasterVolume<SoundManager::Music>(100, "master volume of BGM"),
    MasterVolume<SoundManager::Ambience>(101, "master volume of BGS"),
    Plain<&State::masterVolume, 2>(102, "master volume of sound effects"),
    MapScroll<&Map::x, &StartValues::ViewWidth>(103, "map scroll x"),
    MapScroll<&Map::y, &StartValues::ViewHeight>(104, "map scroll y"),
    {105, "commands run in this frame", [](Game& game, Saved&) { return game.now.commandsRun; }, nullptr},
    {106, "random state", [](Game&, Saved& saved) { return saved.variables.random.state; },
     [](Saved& saved, int state) { saved.variables.random.state = state; }},
    {107, "window active", [](Game&, Saved&) { return int(library::IsMainWindowActive()); }, nullptr},
    OfStart<&StartValues::testPlay>(108, "test play"),
    {109, "version of the runtime x 100", [](Game&, Saved&) { return BasicInfoData::RuntimeVersion; }, nullptr},
    OfStart<[](const StartValues& start) { return start.screenWidth / start.screenScale; }>(110, "screen width"),
    OfStart<[](const StartValues& start) { return start.screenHeight / start.screenScale; }>(111, "screen height"),
    OfStart<&StartValues::tileSize>(112, "tile size"),
    Plain<&State::resetHistory>(113, "last reset"),
    Plain<&State::tilesetImageMode>(121, "map drawn from images",
                                    [](Game& game, int) { game.now.screen.reloadTiles = true; }),
    Plain<&State::tileSmoothing>(122, "smooth map when zoomed"),
    Plain<&State::pictureSharp>(123, "next pictures sharp when zoomed"),
    {125, "font thickness", [](Game&, Saved& saved) { return saved.system.fontThickness; },
     [](Saved& saved, int value) { saved.system.fontThickness = std::clamp(value, 1, 10); },
     [](Game& game, int) { ClearFontCache(game); }},
    Plain<&State::saveWithoutTiles>(127, "saves leave the tiles out"),
    Plain<&State::diagonalSpeed, &library::Point::x>(129, "diagonal speed x").Within(-limits::Percent, limits::Percent),
    Plain<&State::diagonalSpeed, &library::Point::y>(130, "diagonal speed y").Within(-limits::Percent, limits::Percent),
    Pixels<&State::cameraOffset, &library::Point::x>(131, "hero off the screen's middle x"),
    Pixels<&State::cameraOffset, &library::Point::y>(132, "hero off the screen's middle y"),
    Plain<&State::povDirections>(134, "hat gives directions"),
    Plain<&State::stickDirections>(135, "left stick gives directions"),
    {136, "free memory in MB", [](Game&, Saved&) { return Saturate(platform::FreeMemory() >> 20); }, nullptr},
    {137, "window scale in percent", [](Game&, Saved&) { return int(library::GetWindowScaleRate() * 100 + 0.5); },
     [](Saved&, int) {}, [](Game&, int percent) { library::SetWindowScaleRate(std::max(percent, 1) / 100.0, 0); }},
    {138, "window mode", [](Game&, Saved&) { return int(GetWindowMode()); }, [](Saved&, int) {},
     [](Game& game, int mode) { SetWindowMode(game, WindowMode(std::clamp(mode, int(Framed), int(FullScreen)))); }},
    Plain<&State::drawTopLimit>(139, "drawn beyond the usual range when zoomed out"),
    ReadOnly<&State::httpStatus>(140, "HTTP status of the last download"),
    {141, "language", [](Game&, Saved& saved) { return saved.system.language; },
     [](Saved& saved, int value) { saved.system.language = value == -1 ? -1 : std::clamp(value, 0, 1); },
     [](Game& game, int language) {  // -1: the one that the game begins with
         // The write keeps -1 apart from the clamp, which would otherwise turn it into 0; 5 is
         // stored as 1 and -7 as 0. Here -1 is resolved anew from the basic data, so the state
         // goes on holding -1 and not the language it led to.
         ChooseLanguage(language == -1 ? game.data.basic.FirstLanguage() : LanguageOf(language));
     }},
    OfStart<&StartValues::screenScale>(142, "base magnification of the screen"),
    {143, "mouse can be locked into the window", [](Game& game, Saved&) { return int(game.run.mouse.allowed); },
     [](Saved&, int) {},
     [](Game& game, int allowed) {
         // The permission lives with the running program and not in the saved state, hence the
         // empty write above.
         game.run.mouse.allowed = allowed != 0;
         // Emptied as in the text for the title addition, so that the title bar's value from
         // before the change does not stay.
         game.run.titleBar = {};
     }},
};
// An entry put in the wrong place stops the build, where the binary search would otherwise miss it
// at run time. Equal numbers pass this test, so uniqueness has to be kept by hand: Find would
// return only the first of two.
static_assert(std::ranges::is_sorted(Table, {}, &SystemVariable::number));

// A text that is a field of the system state.
template <auto field>
constexpr SystemText PlainText(int number, std::string_view name, void (*effect)(Game&, std::string_view) = nullptr) {
    // Unlike Plain, this takes a single member and no longer path. The read hands out a copy,
    // which later writes do not touch.
    return {number, name, [](Game&, Saved& saved) { return std::string(saved.system.*field); },
            [](Saved& saved, std::string_view text) { saved.system.*field = text; }, effect};
}
// Only for reading. The assignment itself is changed through the variables built by KeyChoice,
// with the same slot and the same choice between keyboard and the other device.
template <int slot, bool keyboard>
constexpr SystemText KeyName(int number, std::string_view name) {
    return {number, name, [](Game&, Saved& saved) { return GetKeyConfigName(saved.system, slot, keyboard); }, nullptr};
}
template <size_t line>
constexpr SystemText ChoiceLine(std::string_view name) {
    return {32 + int(line), name,
            [](Game& game, Saved&) {
                // The entries exist whether or not that many choices are open. With three lines
                // open, the fourth entry gives an empty text instead of reaching past the end.
                const auto& lines = game.now.dialogue.choices.lines;
                return line < lines.size() ? lines[line] : std::string();
            },
            nullptr};
}

// Characters count downwards while texts count upwards: the hero gets 6, and a follower whose
// character number is one lower gets the next higher text.
template <int character>
constexpr SystemText CharacterImage(std::string_view name) {
    // The result of FindCharacter is used directly, so the hero and the followers must be present
    // in whatever saved game is passed.
    return {6 + Hero - character, name, [](Game&, Saved& saved) { return FindCharacter(saved, character)->graphic; },
            [](Saved& saved, std::string_view image) { FindCharacter(saved, character)->graphic = image; }};
}
// The write hands the whole settings to DescribeBackdrop and not just the image field. No effect
// follows, so the write has to do all the work.
template <BackdropSettings State::*backdrop>
constexpr SystemText BackdropImage(int number, std::string_view name) {
    return {number, name, [](Game&, Saved& saved) { return (saved.system.*backdrop).image; },
            [](Saved& saved, std::string_view image) { DescribeBackdrop(saved.system.*backdrop, image); }};
}
// Slot and text number are given separately because they do not run in step: slots 0 to 3 are
// texts 47 to 50, but slot 4 is 52. The write records the face in the saved state, and the effect
// passes it to the fonts in use.
template <size_t slot>
constexpr SystemText FontFace(int number, std::string_view name) {
    return {number, name, [](Game&, Saved& saved) { return saved.system.fontFaces[slot]; },
            [](Saved& saved, std::string_view face) { saved.system.fontFaces[slot] = face; },
            [](Game& game, std::string_view face) { SetFontSlotFace(game, slot, face); }};
}

// The name belongs to the last of the running script's calls, so inside a called common event it
// is that event's name and not the caller's.
std::string NameOfRunningEvent(const Game& game) {
    // Has to come first: back() may not be called on an empty list.
    if (!game.now.scripts->running || game.now.scripts->running->calls.empty()) return {};
    const auto& call = game.now.scripts->running->calls.back();
    // A number of 0 or more refers to a common event, which is looked up in the database; a
    // negative one means the script belongs to something else, tried as an event on the map below.
    if (call.commonEventId >= 0) return game.data.commonEvents[size_t(call.commonEventId)].name;
    const Event* event = game.state.people->FindEvent(RunningEvent(game));
    // The event need not be found on the map; the name is then empty.
    return event ? event->source->name : std::string();
}

// A save has only the map's number.
std::string NameOfMap(Game& game, Saved& saved) {
    // A reference, because a name that is found is stored in the saved game and the file need not
    // be read again for it.
    Map& map = saved.map;
    // The address tells the running state from a save. The running map's name is returned as it
    // stands, even if empty. For a save the file is opened only while the name is empty and the
    // map number valid; if it cannot be read, the name stays empty and the next read tries again.
    if (&saved != &game.state && map.name.empty() && map.id >= 0)
        if (const auto file = ReadMapFile(game, map.id)) map.name = file->name;
    return map.name;
}

// Keeps the proxy settings to one line each: "8080\r\n" becomes "8080". Without a line break
// find_first_of returns npos, and substr then takes the whole text; a text that begins with a
// break gives an empty one.
std::string FirstLine(std::string_view text) { return std::string(text.substr(0, text.find_first_of("\r\n"))); }

// Joins the descriptions of the running script's calls, in the order DescribeCalls returns them.
std::string DescribeRunningCalls(const Game& game) {
    std::string text;
    if (!game.now.scripts->running) return text;
    // The arrow is added only once something stands before it, so "A" and "B" become "A -> B" and
    // a single call has none.
    for (const std::string& call : DescribeCalls(*game.now.scripts->running))
        text += (text.empty() ? "" : " -> ") + call;
    return text;
}

// As scripts name files: seen from the program's folder.
std::string DataFolderName(const Game& game) {
    // With the program in C:/Game/ and the data in C:/Game/Data/, the answer is Data/. A folder
    // elsewhere does not begin with the program's and is returned in full. The comparison is
    // exact, letter case included.
    const std::string home = GetExeFolderUtf8();
    const std::string& folder = game.run.start.dataFolder;
    return folder.starts_with(home) ? folder.substr(home.size()) : folder;
}

std::string DateAndTime() {
    // One reading for all six parts, so that they belong to the same second.
    const LocalTime now = platform::GetLocalTime();
    // Leading zeros keep the length fixed, so for years of four digits the texts sort in order of
    // time.
    return library::FormatText("%04d-%02d-%02d %02d:%02d:%02d", now.year, now.month, now.day, now.hour, now.minute,
                               now.second);
}

// The player is asked once before the game may see the clipboard.
std::string ReadClipboard(Game& game) {
    // Has three states: not asked yet, yes and no. The test below asks whether there is an answer,
    // the last line what it was. Both answers are kept with the running program, so a refusal is
    // not asked about again. With the clipboard switched off in the settings, the return comes
    // before the question and no box appears.
    auto& consent = game.run.clipboardConsent;
    if (!game.run.settings.clipboard) return {};
    if (!consent)
        consent =
            platform::AskYesOrNo(Say("確認"), Say("ゲーム側がクリップボード情報を要求しています。\r\n\r\nクリップボード"
                                                  "情報を送信しても問題ありませんか？\r\n"
                                                  "「いいえ」にするとこのプレイ中はクリップボード情報を渡しません。"));
    return *consent ? library::ReadClipboardText() : std::string();
}

// In the entries for the proxy and the clipboard the write is empty, because their values lie
// outside any saved game; the effect alone changes them.
constexpr SystemText Texts[] = {
    KeyName<0, true>(0, "name of the decide key"),
    KeyName<1, true>(1, "name of the cancel key"),
    KeyName<2, true>(2, "name of the sub key"),
    KeyName<0, false>(3, "name of the decide button"),
    KeyName<1, false>(4, "name of the cancel button"),
    KeyName<2, false>(5, "name of the sub button"),
    CharacterImage<Hero>("image of the hero"),
    CharacterImage<FirstFollower>("image of follower 1"),
    CharacterImage<FirstFollower - 1>("image of follower 2"),
    CharacterImage<FirstFollower - 2>("image of follower 3"),
    CharacterImage<FirstFollower - 3>("image of follower 4"),
    CharacterImage<LastFollower>("image of follower 5"),
    {12, "game title", [](Game& game, Saved&) { return game.data.basic.strings[BasicInfoData::Title]; }, nullptr},
    {13, "map name", NameOfMap, nullptr},
    {14, "name of the running event", [](Game& game, Saved&) { return NameOfRunningEvent(game); }, nullptr},
    {15, "text typed so far",
     [](Game& game, Saved&) { return library::ReadTextInputString(game.now.scripts->lastTextField); }, nullptr},
    {16, "date and time", [](Game&, Saved&) { return DateAndTime(); }, nullptr},
    {23, "proxy address", [](Game& game, Saved&) { return game.run.settings.proxy; }, [](Saved&, std::string_view) {},
     [](Game& game, std::string_view text) { game.run.settings.proxy = FirstLine(text); }},
    {24, "proxy port", [](Game& game, Saved&) { return game.run.settings.proxyPort; }, [](Saved&, std::string_view) {},
     [](Game& game, std::string_view text) { game.run.settings.proxyPort = FirstLine(text); }},
    {25, "last message", [](Game&, Saved& saved) { return saved.system.lastMessage; }, nullptr},
    PlainText<&State::messagePrefix>(26, "text put before every message"),
    PlainText<&State::messageSuffix>(27, "text put after every message"),
    BackdropImage<&State::panorama>(28, "image of the panorama"),
    BackdropImage<&State::fog>(29, "image of the fog"),
    {30, "file of the playing BGM", [](Game&, Saved& saved) { return saved.system.bgm.file; }, nullptr},
    {31, "file of the playing BGS", [](Game&, Saved& saved) { return saved.system.bgs.file; }, nullptr},
    ChoiceLine<0>("text of open choice 1"),
    ChoiceLine<1>("text of open choice 2"),
    ChoiceLine<2>("text of open choice 3"),
    ChoiceLine<3>("text of open choice 4"),
    ChoiceLine<4>("text of open choice 5"),
    ChoiceLine<5>("text of open choice 6"),
    ChoiceLine<6>("text of open choice 7"),
    ChoiceLine<7>("text of open choice 8"),
    ChoiceLine<8>("text of open choice 9"),
    ChoiceLine<9>("text of open choice 10"),
    {42, "data folder", [](Game& game, Saved&) { return DataFolderName(game); }, nullptr},
    {43, "last error", [](Game&, Saved&) { return GetLastErrorText(); }, nullptr},
    {44, "chain of the running scripts", [](Game& game, Saved&) { return DescribeRunningCalls(game); }, nullptr},
    {45, "clipboard", [](Game& game, Saved&) { return ReadClipboard(game); }, [](Saved&, std::string_view) {},
     WriteClipboard},
    PlainText<&State::titleAddition>(46, "addition to the window title",
                                     [](Game& game, std::string_view) { game.run.titleBar = {}; }),
    FontFace<0>(47, "face of font slot 0"),
    FontFace<1>(48, "face of font slot 1"),
    FontFace<2>(49, "face of font slot 2"),
    FontFace<3>(50, "face of font slot 3"),
    FontFace<4>(52, "face of the text input"),
};
// Also covers the numbers that CharacterImage and ChoiceLine work out for themselves, which cannot
// be seen in the table.
static_assert(std::ranges::is_sorted(Texts, {}, &SystemText::number));

// Serves both tables, taking the entry's type from the table itself.
auto* Find(const auto& table, int number) {
    using Entry = std::remove_reference_t<decltype(table[0])>;
    // Finds the first entry whose number is not below the wanted one, which may be a different
    // one: 35 leads to entry 36 of the variables. Hence the test for equality below, after the
    // test for the end, which a number above the last one reaches.
    const auto found = std::ranges::lower_bound(table, number, {}, &Entry::number);
    return found != std::end(table) && found->number == number ? &*found : nullptr;
}

}  // namespace

// Does nothing, and says nothing, when the settings switch the clipboard off. The question to the
// player concerns reading only and is not asked here.
void WriteClipboard(Game& game, std::string_view text) {
    if (game.run.settings.clipboard) library::WriteClipboardText(text);
}

// A view of a constant table that lasts as long as the program, so callers may keep it.
std::span<const SystemVariable> SystemVariables() { return Table; }
std::span<const SystemText> SystemTexts() { return Texts; }
// Brings the values of a saved game into the bounds given with Within; a font size of 2000 becomes
// 999. Only the data changes: no effects run, so the running game's devices are not touched.
void CutSystemVariables(Game& game, SavedGame& saved) {
    for (const SystemVariable& variable : Table) {
        // Tested before the read, so a read-only entry is not even read.
        if (!variable.write) continue;
        const int value = variable.read(game, saved), cut = std::clamp(value, variable.lowest, variable.highest);
        // Writes only on a real change, because some writes do more than store a number: the one
        // for a backdrop's number may also empty its image.
        if (cut != value) variable.write(saved, cut);
    }
}
// Gives null for a number without an entry, as does the search for texts below, so callers must
// test the result.
const SystemVariable* FindSystemVariable(int number) { return Find(Table, number); }
const SystemText* FindSystemText(int number) { return Find(Texts, number); }

}  // namespace varn
