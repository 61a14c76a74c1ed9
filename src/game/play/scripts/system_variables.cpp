#include "game/play/scripts/system_variables.h"

#include <algorithm>
#include <functional>
#include <type_traits>
#include <utility>

#include "game/data/error_report.h"
#include "game/data/limits.h"
#include "game/data/paths.h"
#include "game/data/tokens.h"
#include "game/play/download.h"
#include "game/play/map/map_change.h"
#include "game/play/map/map_view.h"
#include "game/play/map/people.h"
#include "game/play/scripts/character_fields.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/fonts.h"
#include "game/presentation/images.h"
#include "game/presentation/sound.h"
#include "game/presentation/window_mode.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/clock.h"
#include "library/font/font.h"
#include "library/text_input/text_input.h"
#include "library/window/window.h"
#include "platform/clock.h"
#include "platform/system.h"

namespace varn {
namespace {

using State = SystemState;
using Saved = SavedGame;
using platform::LocalTime;
using enum system_id::Number;
using enum system_id::Text;

// Returns the value at a path of member pointers and array indices.
template <auto step, auto... rest>
auto& GetMember(auto& from) {
    if constexpr (sizeof...(rest) > 0)
        return GetMember<rest...>(GetMember<step>(from));
    else if constexpr (std::is_member_pointer_v<decltype(step)>)
        return from.*step;
    else
        return from[size_t(step)];
}

// Defines a variable backed by a field of the system state.
template <auto... path>
constexpr SystemVariable Plain(VariableId id, std::string_view name, void (*effect)(Game&, int) = nullptr) {
    return {id, name, [](Game&, Saved& saved) { return int(GetMember<path...>(saved.system)); },
            [](Saved& saved, int value) {
                auto& field = GetMember<path...>(saved.system);
                using Number = std::remove_reference_t<decltype(field)>;
                if constexpr (sizeof(Number) == 2)
                    field = Number(
                        std::clamp<int>(value, std::numeric_limits<Number>::min(), std::numeric_limits<Number>::max()));
                else
                    field = Number(value);
            },
            effect};
}
template <auto... path>
constexpr SystemVariable Pixels(VariableId id, std::string_view name) {
    return Plain<path...>(id, name).Within(-limits::Pixels, limits::Pixels);
}
constexpr int MaxFontSize = 999;  // in pixels; the same limit as in formatting codes
template <auto... path>
constexpr SystemVariable ReadOnly(VariableId id, std::string_view name) {
    return {id, name, [](Game&, Saved& saved) { return int(GetMember<path...>(saved.system)); }, nullptr};
}

template <int slot, bool keyboard>
constexpr SystemVariable KeyConfigCode(VariableId id, std::string_view name) {
    return {id, name, [](Game&, Saved& saved) { return GetKeyConfig(saved.system, slot, keyboard); },
            [](Saved& saved, int code) { SetKeyConfig(saved.system, code, slot, keyboard); },
            [](Game& game, int code) { ReportWrongKeyCode(game, code, keyboard); }};
}
template <int LocalTime::*part>
constexpr SystemVariable Clock(VariableId id, std::string_view name) {
    return {id, name, [](Game&, Saved&) { return platform::GetLocalTime().*part; }, nullptr};
}
template <auto value>
constexpr SystemVariable OfStart(VariableId id, std::string_view name) {
    return {id, name, [](Game& game, Saved&) { return int(std::invoke(value, game.run.start)); }, nullptr};
}

template <auto field>
constexpr SystemVariable OfDownload(VariableId id, std::string_view name) {
    return {id, name, [](Game& game, Saved&) { return game.downloads->progress.*field; }, nullptr};
}

// Defines a variable for the volume or tempo, in percent, of the current music or ambient sound.
template <int kind, ListedSound State::*playing, int ListedSound::*value>
constexpr SystemVariable OfMusic(VariableId id, std::string_view name) {
    return {id, name, [](Game&, Saved& saved) { return saved.system.*playing.*value; },
            [](Saved& saved, int percent) { saved.system.*playing.*value = percent; },
            [](Game& game, int) {
                const ListedSound& music = game.state.system.*playing;
                game.sound->Change(game, kind, music.volume, music.tempo, 0);
            }};
}
template <int kind>
constexpr SystemVariable MasterVolume(VariableId id, std::string_view name) {
    return Plain<&State::masterVolume, kind>(id, name,
                                             [](Game& game, int) { game.sound->Change(game, kind, {}, {}, 0); });
}

// The backdrop's image is looked up in the database: immediately or, for a saved game, when it is shown. Writing the
// same number again keeps the drift and follow rate that a script may have set since.
template <BackdropSettings State::*backdrop>
constexpr SystemVariable BackdropNumber(VariableId id, std::string_view name) {
    return {id, name, [](Game&, Saved& saved) { return (saved.system.*backdrop).number; },
            [](Saved& saved, int chosen) {
                BackdropSettings& settings = saved.system.*backdrop;
                if (std::exchange(settings.number, chosen) != chosen && chosen >= 0) settings.image.clear();
            },
            [](Game& game, int chosen) {
                BackdropSettings& settings = game.state.system.*backdrop;
                if (chosen < 0 || settings.image.empty()) SetBackdrop(game, settings, chosen);
            }};
}

// Defines a variable for the map position of the screen's top-left pixel.
template <MapAxis Map::*axis, int (StartValues::*viewPixels)() const>
constexpr SystemVariable MapScroll(VariableId id, std::string_view name) {
    return {id, name, [](Game&, Saved& saved) { return (saved.map.*axis).viewPosition / 4; },
            [](Saved& saved, int pixels) { (saved.map.*axis).viewPosition = Saturate(int64_t{pixels} * 4); },
            [](Game& game, int) {
                MapAxis& view = game.state.map.*axis;
                view.viewPosition =
                    KeepOnMap(view, view.viewPosition, game.run.start.tileSize, (game.run.start.*viewPixels)());
            }};
}

// Writing -1 restores the value that the field has at the start of a game.
template <int16_t State::*member>
void ApplyDefault(Game& game, int chosen) {
    if (chosen == -1) game.state.system.*member = State(game.run.start, game.data.basic).*member;
}

void MoveMouse(Game& game, int x, int y) {
    x = std::clamp(x, 0, game.run.start.ViewWidth());
    y = std::clamp(y, 0, game.run.start.ViewHeight());
    const int scale = game.run.start.screenScale;
    if (library::IsMainWindowActive())  // don't take the mouse from other programs
        library::SetMousePosition(x * scale, y * scale);
    game.input.mouseX = x;
    game.input.mouseY = y;
}

constexpr SystemVariable Table[] = {
    Plain<&State::faceNumber>(FaceNumber, "face number"),
    Pixels<&State::messageX>(MessageX, "message x"),
    Pixels<&State::messageY>(MessageY, "message y"),
    Pixels<&State::choiceX>(ChoicesX, "choices x"),
    Pixels<&State::choiceY>(ChoicesY, "choices y"),
    Plain<&State::waitCursorX>(WaitCursorX, "wait cursor x", ApplyDefault<&State::waitCursorX>),
    Plain<&State::waitCursorY>(WaitCursorY, "wait cursor y", ApplyDefault<&State::waitCursorY>),
    Plain<&State::choiceStart>(FirstChoice, "initial line of the next choices"),
    Plain<&State::messageFontSize>(
        FontSize, "font size", [](Game& game, int) { library::SetDefaultFontSize(game.state.system.messageFontSize); })
        .Within(1, MaxFontSize),
    Plain<&State::messageSpeed>(MessageSpeed, "message speed"),
    Plain<&State::messageDelay>(MessageDelay, "frames before a message opens"),
    Plain<&State::pictureTextSpeed>(PictureTextSpeed, "picture text speed"),
    {MessageOpen, "message open", [](Game& game, Saved&) { return int(!game.now.dialogue.message.text.empty()); },
     nullptr},
    {ScriptRunning, "main script running",
     [](Game& game, Saved& saved) { return int(&saved == &game.state && game.now.scripts->main.Running()); }, nullptr},
    Plain<&State::choiceFrame>(ChoiceFrame, "choice frame visible"),
    Plain<&State::keyRepeatDelay>(KeyRepeatDelay, "key repeat delay"),
    Plain<&State::keyRepeatInterval>(KeyRepeatInterval, "key repeat interval"),
    Plain<&State::choiceSounds, 0>(ConfirmSound, "choice sound: confirm"),
    Plain<&State::choiceSounds, 1>(MoveSound, "choice sound: move"),
    Plain<&State::choiceSounds, 2>(CancelSound, "choice sound: cancel"),
    {ChoiceCursorLine, "choice cursor line", [](Game& game, Saved&) { return game.now.dialogue.choices.line; },
     nullptr},
    Plain<&State::textShadow>(TextShadow, "text shadow").Within(0, MaxFontSize),
    Plain<&State::choiceCursorBlend>(ChoiceCursorBlend, "choice cursor blend mode").Within(0, 3),
    Plain<&State::rubySize>(RubySize, "ruby size").Within(1, MaxFontSize),
    ReadOnly<&State::isSavedGame>(IsSavedGame, "is a saved game"),
    Plain<&State::saveSlot>(SaveSlot, "save slot"),
    Pixels<&State::choiceMargin, 0>(ChoiceMarginX, "choice margin x"),
    Pixels<&State::choiceMargin, 1>(ChoiceMarginY, "choice margin y"),
    ReadOnly<&State::playFrames>(PlayFrames, "frame count"),
    ReadOnly<&State::playSeconds>(PlaySeconds, "play time: seconds"),
    {PlayMilliseconds, "play time: milliseconds",
     [](Game& game, Saved&) {
         const int64_t start = game.now.playSecondStartMs;
         return start ? int(std::clamp<int64_t>(library::GetMillisecondTime() - start, 0, 1999)) : 0;
     },
     nullptr},
    ReadOnly<&State::measuredFps>(UpdatesPerSecond, "updates per second"),
    ReadOnly<&State::drawnFps>(DrawnPerSecond, "drawn frames per second"),
    {FrameSkip, "frame-skip level", [](Game&, Saved& saved) { return saved.system.frameSkipLevel; },
     [](Saved& saved, int value) { saved.system.frameSkipLevel = std::clamp(value, 0, 2); },
     [](Game& game, int value) { game.run.settings.frameSkip = std::clamp(value, 0, 2); }},
    {HeroMoves, "hero moving", [](Game& game, Saved& saved) { return int(saved.people->hero.IsMoving(game)); },
     nullptr},
    Plain<&State::heroShadow>(HeroShadow, "hero's shadow"),
    Plain<&State::followerSpacing>(FollowerSpacing, "follower spacing"),
    ReadOnly<&State::textInputState>(TextInput, "text input state"),
    Plain<&State::textInputX>(TextInputX, "text input x"),
    Plain<&State::textInputY>(TextInputY, "text input y"),
    Plain<&State::textInputSmoothing>(TextInputSmoothing, "text input smoothing"),
    OfDownload<&DownloadProgress::received>(DownloadBytes, "download: bytes received"),
    OfDownload<&DownloadProgress::total>(DownloadSize, "download: total bytes"),
    OfDownload<&DownloadProgress::bytesPerSecond>(DownloadSpeed, "download: bytes per second"),
    OfDownload<&DownloadProgress::elapsed>(DownloadSeconds, "download: seconds elapsed"),
    OfDownload<&DownloadProgress::remaining>(DownloadSecondsLeft, "download: seconds left"),
    {DownloadState, "download: state", [](Game& game, Saved&) { return int(game.downloads->progress.status); },
     [](Saved&, int) {},
     [](Game& game, int state) {
         if (state == -1) AbortDownload(game);
     }},
    Pixels<&State::characterShiftY>(CharacterShiftY, "character y offset"),
    Plain<&State::immediateMoveRoute>(ImmediateRoutes, "forced routes start immediately"),
    KeyConfigCode<0, true>(ConfirmKeyCode, "confirm key"),
    KeyConfigCode<1, true>(CancelKeyCode, "cancel key"),
    KeyConfigCode<2, true>(SubKeyCode, "sub key"),
    KeyConfigCode<0, false>(ConfirmButtonCode, "confirm button"),
    KeyConfigCode<1, false>(CancelButtonCode, "cancel button"),
    KeyConfigCode<2, false>(SubButtonCode, "sub button"),
    Plain<&State::confirmRepeat>(ConfirmRepeats, "WaitInput accepts confirm repeats"),
    Plain<&State::cancelRepeat>(CancelRepeats, "WaitInput accepts cancel repeats"),
    BackdropNumber<&State::fog>(FogNumber, "fog number"),
    Pixels<&State::fog, &BackdropSettings::driftX>(FogDriftX, "fog drift x"),
    Pixels<&State::fog, &BackdropSettings::driftY>(FogDriftY, "fog drift y"),
    Plain<&State::fog, &BackdropSettings::blend>(FogBlend, "fog blend mode"),
    Plain<&State::fog, &BackdropSettings::opacity>(FogOpacity, "fog opacity"),
    BackdropNumber<&State::panorama>(PanoramaNumber, "panorama number"),
    Pixels<&State::panorama, &BackdropSettings::driftX>(PanoramaDriftX, "panorama drift x"),
    Pixels<&State::panorama, &BackdropSettings::driftY>(PanoramaDriftY, "panorama drift y"),
    Pixels<&State::panorama, &BackdropSettings::followRate>(PanoramaFollow, "panorama follow rate"),
    Pixels<&State::fog, &BackdropSettings::followRate>(FogFollow, "fog follow rate"),
    {MouseX, "mouse x", [](Game& game, Saved&) { return game.input.mouseX; }, [](Saved&, int) {},
     [](Game& game, int x) { MoveMouse(game, x, game.input.mouseY); }},
    {MouseY, "mouse y", [](Game& game, Saved&) { return game.input.mouseY; }, [](Saved&, int) {},
     [](Game& game, int y) { MoveMouse(game, game.input.mouseX, y); }},
    Plain<&State::mouseOperatesWindows>(MouseInMessages, "mouse works in messages and choices"),
    Plain<&State::showMouseCursor>(MouseShown, "mouse pointer visible",
                                   [](Game&, int shown) { library::SetMouseCursorVisible(shown != 0); }),
    Clock<&LocalTime::year>(Year, "year"),
    Clock<&LocalTime::month>(Month, "month"),
    Clock<&LocalTime::day>(Day, "day"),
    Clock<&LocalTime::hour>(Hour, "hour"),
    Clock<&LocalTime::minute>(Minute, "minute"),
    Clock<&LocalTime::second>(Second, "second"),
    {BaseSize, "base size",
     [](Game& game, Saved&) {
         constexpr library::Size kinds[] = {{320, 240}, {640, 480}, {800, 600}};
         const int scale = game.run.start.screenScale;
         const library::Size size = {game.run.start.screenWidth / scale, game.run.start.screenHeight / scale};
         const auto kind = std::ranges::find(kinds, size);
         return kind == std::end(kinds) ? -1 : int(kind - kinds);
     },
     nullptr},
    OfStart<&StartValues::softMode>(DrawnInSoftware, "software rendering"),
    Plain<&State::followerShadows, 0>(Follower1Shadow, "shadow of follower 1"),
    Plain<&State::followerShadows, 1>(Follower2Shadow, "shadow of follower 2"),
    Plain<&State::followerShadows, 2>(Follower3Shadow, "shadow of follower 3"),
    Plain<&State::followerShadows, 3>(Follower4Shadow, "shadow of follower 4"),
    Plain<&State::followerShadows, 4>(Follower5Shadow, "shadow of follower 5"),
    OfMusic<SoundManager::Music, &State::music, &ListedSound::volume>(MusicVolume, "BGM volume"),
    OfMusic<SoundManager::Music, &State::music, &ListedSound::tempo>(MusicTempo, "BGM tempo"),
    OfMusic<SoundManager::Ambience, &State::ambience, &ListedSound::volume>(AmbienceVolume, "BGS volume"),
    OfMusic<SoundManager::Ambience, &State::ambience, &ListedSound::tempo>(AmbienceTempo, "BGS tempo"),
    MasterVolume<SoundManager::Music>(MasterMusic, "BGM master volume"),
    MasterVolume<SoundManager::Ambience>(MasterAmbience, "BGS master volume"),
    Plain<&State::masterVolume, 2>(MasterEffects, "sound effect master volume"),
    MapScroll<&Map::x, &StartValues::ViewWidth>(MapScrollX, "map scroll x"),
    MapScroll<&Map::y, &StartValues::ViewHeight>(MapScrollY, "map scroll y"),
    {CommandsRun, "commands run in this frame", [](Game& game, Saved&) { return game.now.commandsRun; }, nullptr},
    {RandomState, "random state", [](Game&, Saved& saved) { return saved.variables.random.state; },
     [](Saved& saved, int state) { saved.variables.random.state = state; }},
    {WindowActive, "window active", [](Game&, Saved&) { return int(library::IsMainWindowActive()); }, nullptr},
    OfStart<&StartValues::testPlay>(TestPlay, "test play"),
    {RuntimeVersion, "runtime version x 100", [](Game&, Saved&) { return BasicInfo::RuntimeVersion; }, nullptr},
    OfStart<[](const StartValues& start) { return start.screenWidth / start.screenScale; }>(ScreenWidth,
                                                                                            "screen width"),
    OfStart<[](const StartValues& start) { return start.screenHeight / start.screenScale; }>(ScreenHeight,
                                                                                             "screen height"),
    OfStart<&StartValues::tileSize>(TileSize, "tile size"),
    Plain<&State::resetHistory>(LastReset, "last reset"),
    Plain<&State::mapFromImages>(MapFromImages, "map drawn from images",
                                 [](Game& game, int) { ++game.images->changes; }),
    Plain<&State::tileSmoothing>(SmoothMap, "smooth map when zoomed"),
    Plain<&State::pictureSharp>(SharpPictures, "new pictures sharp when zoomed"),
    Plain<&State::fontThickness>(FontThickness, "font weight", [](Game& game, int) { ClearFontCache(game); })
        .Within(1, 10),
    Plain<&State::saveWithoutTiles>(SavesWithoutTiles, "omit tiles from saves"),
    Plain<&State::diagonalSpeed, &library::Point::x>(DiagonalSpeedX, "diagonal speed x")
        .Within(-limits::Percent, limits::Percent),
    Plain<&State::diagonalSpeed, &library::Point::y>(DiagonalSpeedY, "diagonal speed y")
        .Within(-limits::Percent, limits::Percent),
    Pixels<&State::cameraOffset, &library::Point::x>(CameraOffsetX, "camera offset x"),
    Pixels<&State::cameraOffset, &library::Point::y>(CameraOffsetY, "camera offset y"),
    Plain<&State::hatDirections>(HatDirections, "D-pad controls direction"),
    Plain<&State::stickDirections>(StickDirections, "left stick controls direction"),
    {FreeMemory, "free memory in MB", [](Game&, Saved&) { return Saturate(platform::FreeMemory() >> 20); }, nullptr},
    {WindowScale, "window scale in percent", [](Game&, Saved&) { return int(GetWindowScale() * 100 + 0.5); },
     [](Saved&, int) {}, [](Game&, int percent) { SetWindowScale(std::max(percent, 1) / 100.0); }},
    {WindowModeNumber, "window mode", [](Game&, Saved&) { return int(GetWindowMode()); }, [](Saved&, int) {},
     [](Game& game, int mode) { SetWindowMode(game, WindowMode(std::clamp(mode, int(Framed), int(FullScreen)))); }},
    Plain<&State::drawsWiderWhenZoomedOut>(DrawsWiderWhenZoomedOut, "draw a wider area when zoomed out"),
    ReadOnly<&State::httpStatus>(HttpStatus, "HTTP status of the last download"),
    {ShownLanguage, "language", [](Game&, Saved& saved) { return saved.system.language; },
     [](Saved& saved, int value) { saved.system.language = value == -1 ? -1 : std::clamp(value, 0, 1); },
     [](Game& game, int language) {  // -1 selects the game's initial language
         SetLanguage(language == -1 ? game.data.basic.InitialLanguage() : LanguageOf(language));
     }},
    OfStart<&StartValues::screenScale>(ScreenScale, "screen scale"),
    {MouseLockable, "mouse lock allowed", [](Game& game, Saved&) { return int(game.run.mouse.allowed); },
     [](Saved&, int) {},
     [](Game& game, int allowed) {
         game.run.mouse.allowed = allowed != 0;
         game.run.titleBar = {};
     }},
};
static_assert(std::ranges::is_sorted(Table, {}, &SystemVariable::id));

// Defines a system string backed by a field of the system state.
template <auto field>
constexpr SystemText PlainText(VariableId id, std::string_view name,
                               void (*effect)(Game&, std::string_view) = nullptr) {
    return {id, name, [](Game&, Saved& saved) { return std::string(saved.system.*field); },
            [](Saved& saved, std::string_view text) { saved.system.*field = text; }, effect};
}
template <int slot, bool keyboard>
constexpr SystemText KeyName(VariableId id, std::string_view name) {
    return {id, name, [](Game&, Saved& saved) { return GetKeyConfigName(saved.system, slot, keyboard); }, nullptr};
}
template <size_t line>
constexpr SystemText ChoiceLine(std::string_view name) {
    return {FirstChoiceText + int(line), name,
            [](Game& game, Saved&) {
                const auto& lines = game.now.dialogue.choices.lines;
                return line < lines.size() ? lines[line] : std::string();
            },
            nullptr};
}

template <int character>
constexpr SystemText CharacterImage(std::string_view name) {
    return {HeroImage + Hero - character, name,
            [](Game&, Saved& saved) { return FindCharacter(saved, character)->graphic; },
            [](Saved& saved, std::string_view image) { FindCharacter(saved, character)->graphic = image; }};
}
template <BackdropSettings State::*backdrop>
constexpr SystemText BackdropImage(VariableId id, std::string_view name) {
    return {id, name, [](Game&, Saved& saved) { return (saved.system.*backdrop).image; },
            [](Saved& saved, std::string_view image) { ParseBackdrop(saved.system.*backdrop, image); }};
}
template <size_t slot>
constexpr SystemText FontFace(VariableId id, std::string_view name) {
    return {id, name, [](Game&, Saved& saved) { return saved.system.fontFaces[slot]; },
            [](Saved& saved, std::string_view face) { saved.system.fontFaces[slot] = face; },
            [](Game& game, std::string_view face) { SetFontSlotFace(game, slot, face); }};
}

std::string NameOfRunningEvent(const Game& game) {
    const Interpreter::Call* call = game.now.scripts->RunningCall();
    if (!call) return {};
    if (const int id = call->script->commonEvent; id >= 0) return game.data.commonEvents[size_t(id)].name;
    const Event* event = game.state.people->FindEvent(RunningEvent(game));
    return event ? event->source->name : std::string();
}

// A save stores only the map's number, so the name is read from the map file.
std::string NameOfMap(Game& game, Saved& saved) {
    Map& map = saved.map;
    if (&saved != &game.state && map.name.empty() && map.id >= 0)
        if (const auto file = ReadMapFile(game, map.id)) map.name = file->name;
    return map.name;
}

std::string FirstLine(std::string_view text) { return std::string(text.substr(0, text.find_first_of("\r\n"))); }

std::string DescribeRunningCalls(const Game& game) {
    std::string text;
    if (!game.now.scripts->running) return text;
    for (const std::string& call : DescribeCalls(*game.now.scripts->running))
        text += (text.empty() ? "" : " -> ") + call;
    return text;
}

// Returns the data folder relative to the game folder, which is how scripts refer to files.
std::string DataFolderName(const Game& game) {
    const std::string gameFolder = GamePath();
    const std::string& folder = game.run.start.dataFolder;
    return folder.starts_with(gameFolder) ? folder.substr(gameFolder.size()) : folder;
}

std::string DateAndTime() {
    const LocalTime now = platform::GetLocalTime();
    return library::FormatText("%04d-%02d-%02d %02d:%02d:%02d", now.year, now.month, now.day, now.hour, now.minute,
                               now.second);
}

// Asks the player for permission the first time that the game reads the clipboard.
std::string ReadClipboard(Game& game) {
    auto& consent = game.run.clipboardConsent;
    if (!game.run.settings.clipboard) return {};
    if (!consent)
        consent = game.run.ask(
            game,
            Localize(
                "The game is requesting clipboard information.\r\nIs it safe to send clipboard information ?\r\nIf you "
                "choose No, the game will not pass clipboard information during this play."));
    return *consent ? library::ReadClipboardText() : std::string();
}

constexpr SystemText Texts[] = {
    KeyName<0, true>(ConfirmKeyName, "name of the confirm key"),
    KeyName<1, true>(CancelKeyName, "name of the cancel key"),
    KeyName<2, true>(SubKeyName, "name of the sub key"),
    KeyName<0, false>(ConfirmButtonName, "name of the confirm button"),
    KeyName<1, false>(CancelButtonName, "name of the cancel button"),
    KeyName<2, false>(SubButtonName, "name of the sub button"),
    CharacterImage<Hero>("image of the hero"),
    CharacterImage<FirstFollower>("image of follower 1"),
    CharacterImage<FirstFollower - 1>("image of follower 2"),
    CharacterImage<FirstFollower - 2>("image of follower 3"),
    CharacterImage<FirstFollower - 3>("image of follower 4"),
    CharacterImage<LastFollower>("image of follower 5"),
    {GameTitle, "game title", [](Game& game, Saved&) { return game.data.basic.strings[BasicInfo::Title]; }, nullptr},
    {MapName, "map name", NameOfMap, nullptr},
    {EventName, "name of the running event", [](Game& game, Saved&) { return NameOfRunningEvent(game); }, nullptr},
    {TypedText, "text typed so far",
     [](Game& game, Saved&) { return library::GetTextInputText(game.now.scripts->lastTextField); }, nullptr},
    {DateText, "date and time", [](Game&, Saved&) { return DateAndTime(); }, nullptr},
    {ProxyAddress, "proxy address", [](Game& game, Saved&) { return game.run.settings.proxy; },
     [](Saved&, std::string_view) {},
     [](Game& game, std::string_view text) { game.run.settings.proxy = FirstLine(text); }},
    {ProxyPort, "proxy port", [](Game& game, Saved&) { return game.run.settings.proxyPort; },
     [](Saved&, std::string_view) {},
     [](Game& game, std::string_view text) { game.run.settings.proxyPort = FirstLine(text); }},
    {LastMessage, "last message", [](Game&, Saved& saved) { return saved.system.lastMessage; }, nullptr},
    PlainText<&State::messagePrefix>(MessagePrefix, "text put before every message"),
    PlainText<&State::messageSuffix>(MessageSuffix, "text put after every message"),
    BackdropImage<&State::panorama>(PanoramaImage, "image of the panorama"),
    BackdropImage<&State::fog>(FogImage, "image of the fog"),
    {MusicFile, "current BGM file", [](Game&, Saved& saved) { return saved.system.music.file; }, nullptr},
    {AmbienceFile, "current BGS file", [](Game&, Saved& saved) { return saved.system.ambience.file; }, nullptr},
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
    {DataFolder, "data folder", [](Game& game, Saved&) { return DataFolderName(game); }, nullptr},
    {LastError, "last error", [](Game&, Saved&) { return GetLastErrorText(); }, nullptr},
    {ScriptChain, "script call stack", [](Game& game, Saved&) { return DescribeRunningCalls(game); }, nullptr},
    {Clipboard, "clipboard", [](Game& game, Saved&) { return ReadClipboard(game); }, [](Saved&, std::string_view) {},
     WriteClipboard},
    PlainText<&State::titleAddition>(TitleAddition, "text appended to the window title",
                                     [](Game& game, std::string_view) { game.run.titleBar = {}; }),
    FontFace<0>(FontFace0, "typeface of font slot 0"),
    FontFace<1>(FontFace1, "typeface of font slot 1"),
    FontFace<2>(FontFace2, "typeface of font slot 2"),
    FontFace<3>(FontFace3, "typeface of font slot 3"),
    FontFace<4>(TextInputFace, "typeface of the text input"),
};
static_assert(std::ranges::is_sorted(Texts, {}, &SystemText::id));

auto* Find(const auto& table, VariableId id) {
    using Entry = std::remove_reference_t<decltype(table[0])>;
    const auto found = std::ranges::lower_bound(table, id, {}, &Entry::id);
    return found != std::end(table) && found->id == id ? &*found : nullptr;
}

}  // namespace

void WriteClipboard(Game& game, std::string_view text) {
    if (game.run.settings.clipboard) library::WriteClipboardText(SpellOutTokens(text));
}

std::span<const SystemVariable> SystemVariables() { return Table; }
std::span<const SystemText> SystemTexts() { return Texts; }
void ClampSystemVariables(Game& game, SavedGame& saved) {
    for (const SystemVariable& variable : Table) {
        if (!variable.write) continue;
        const int value = variable.read(game, saved), clamped = std::clamp(value, variable.lowest, variable.highest);
        if (clamped != value) variable.write(saved, clamped);
    }
}
const SystemVariable* FindSystemVariable(VariableId id) { return Find(Table, id); }
const SystemText* FindSystemText(VariableId id) { return Find(Texts, id); }

}  // namespace varn
