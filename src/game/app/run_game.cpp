#include "game/app/run_game.h"

#include <algorithm>
#include <future>
#include <memory>
#include <span>
#include <thread>

#include "game/app/command_line.h"
#include "game/app/data_source.h"
#include "game/app/debug_window.h"
#include "game/app/devices.h"
#include "game/app/loading_screen.h"
#include "game/app/main_loop.h"
#include "game/app/notice.h"
#include "game/app/title.h"
#include "game/data/error_report.h"
#include "game/data/files.h"
#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/play/download.h"
#include "game/play/saves.h"
#include "game/play/scripts/interpreter.h"
#include "game/presentation/window_mode.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/log.h"
#include "library/core/state.h"
#include "library/files/streams.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/library.h"
#include "library/sound/sound.h"
#include "library/window/window.h"
#include "platform/files.h"
#include "platform/font_faces.h"
#include "platform/synth.h"
#include "platform/system.h"
#include "platform/window.h"

namespace varn {
namespace {

void ShowStartError(std::string_view caption, std::string_view text) {
    platform::ShowMessageBox(std::string(caption), ReplaceAll(text, "\r", ""));
}

void ShowAlreadyRunning() {
    ShowStartError(Localize("Error"),
                   Localize("This game is already running. Look for its open window.\r\n\r\nIf it is not "
                            "responding, force the program \"varn\" to quit."));
}

void LogGame(const BasicInfo& basic) {
    library::LogFormat("Game: %s, data version %d, character set %d, %d x %d", basic.strings[BasicInfo::Title],
                       basic.dataVersion, basic.settings[BasicInfo::CharacterSet], basic.screenWidth,
                       basic.screenHeight);
}

// Applies the settings in the game's data.
void ApplyBasicData(Game& game) {
    const BasicInfo& basic = game.data.basic;
    const auto& settings = basic.settings;
    StartValues& start = game.run.start;
    if (const int size = settings[BasicInfo::TileSize]; size == 16 || size == 32 || size == 40 || size == 48)
        start.tileSize = size;
    const bool doubled =
        settings[BasicInfo::DoubleSmallScreen] == 1 && basic.screenWidth == 320 && basic.screenHeight == 240;
    start.screenScale = doubled ? 2 : std::max(settings[BasicInfo::ScreenScale], 1);
    start.screenWidth = basic.screenWidth * start.screenScale;
    start.screenHeight = basic.screenHeight * start.screenScale;
    start.frameStep = 60 / std::clamp(settings[BasicInfo::FramesPerSecond], 1, 60);
    start.midiEnabled = settings[BasicInfo::Midi] == 1;
    library::UseOldVolumes(DataRules(basic).oldVolumes);
    library::SetRunsInBackground(true);
    if (!library::ChangeScreenMode({start.screenWidth, start.screenHeight}))
        start.screenWidth = library::GetScreenSize().width, start.screenHeight = library::GetScreenSize().height;
    library::SetWindowResizable(true, true);
    ApplySmoothing(game);
}

// Applies the player's settings. If the previous start-up didn't finish, uses the safest options instead.
void ApplySettings(Game& game) {
    game.run.settings = ReadSettings();
    const bool safeMode = game.run.settings.starting, windowed = safeMode || game.run.settings.windowMode != FullScreen;
    if (safeMode)
        ShowStartError(Localize("Starting up. Initializing."),
                       Localize("The game did not finish starting last time, so it will now run\r\nin a window without "
                                "using the graphics card.\r\n\r\nIf this keeps happening, set \"SoftModeFlag=1\" in "
                                "\"Game.ini\"\r\nto always run without the graphics card."));
    const bool forceOpenGL = game.run.settings.oldGpu;  // use OpenGL even if there is no GPU
    game.run.start.softMode = safeMode || game.run.settings.softMode || (!forceOpenGL && !platform::HasGpu());
    game.run.start.soundMask = game.run.settings.soundMask;
    if (game.run.start.softMode)
        library::LogFormat("Using the software renderer because %s", safeMode ? "the last start-up did not finish"
                                                                     : game.run.settings.softMode
                                                                         ? "Game.ini selects it"
                                                                         : "there is no GPU");
    library::SelectDisplay(game.run.settings.display > 0 ? game.run.settings.display - 1 : -1);
    library::ChangeWindowMode(windowed);
    using enum library::Renderer;
    library::SelectRenderer(game.run.start.softMode ? Software : forceOpenGL ? OpenGL2 : OpenGL3, !forceOpenGL);
}

// Registers the fonts that the game ships in this folder.
void AddFonts(const std::string& folder) {
    const auto files = library::ListFolder(folder);
    int64_t bytesLeft = platform::File::MaxWholeSize;  // fonts stay in memory, and sparse files can be huge at no cost
    for (const std::u32string_view ending : {U".TTF", U".TTC"})
        for (const auto& file : files) {
            if (file.isFolder || !platform::FoldName(file.name).ends_with(ending)) continue;
            const std::string path = folder + file.name;
            if (library::GetFileSize(path) > bytesLeft) {
                library::LogFormat("%s: Skipped because the fonts in one folder are limited to 1 GiB in total", path);
            } else if (const auto bytes = library::LoadOptionalFile(path)) {
                platform::AddFont(*bytes, path);
                bytesLeft -= std::ssize(*bytes);
            }
        }
}

void LogSoundFonts(const StartValues& start) {
    if (!start.midiEnabled)
        library::LogFormat("MIDI is disabled in the game's settings");
    else if (start.soundFonts.empty())
        library::LogFormat("MIDI is disabled because no sound font was found");
    else
        library::LogFormat("MIDI: sound font %s", start.soundFonts[0]);
}

void WriteStartMarker(Game& game, bool starting) {
    game.run.settings.starting = starting;
    game.run.settingsFile.Write(game.run.settings);
}

// For the lifetime of this object, error reports are shown to the player, in the game's window once it is open.
class ReportsToPlayer {
public:
    explicit ReportsToPlayer(Game& game) : game(game) {
        SetErrorPresenter([this, thread = std::this_thread::get_id()](const ErrorReport& report) {
            if (std::this_thread::get_id() == thread)
                Show(report);
            else
                deferredReports.push_back(report);
        });
    }
    ~ReportsToPlayer() {
        SetErrorPresenter({});
        SetErrorLocator({});
    }

    // Shows the reports from the loading thread, which must have finished. They are deferred because a separate message
    // box would be hidden behind the game's window.
    void ShowDeferred() {
        for (const ErrorReport& report : std::exchange(deferredReports, {})) Show(report);
    }

    bool hadFatalError = false;

private:
    Game& game;
    std::vector<ErrorReport> deferredReports;

    void Show(const ErrorReport& report) {
        if (report.isFatal) hadFatalError = true;
        if (!library::IsLibraryStarted()) return ShowStartError(report.caption, report.text);
        game.run.debugText += report.text + '\n';
        game.run.debugWindow->Refresh(game);
        ShowNotice(game, report.caption.empty() ? report.text : report.caption + "\n" + report.text);
        if (report.isFatal) game.now.outcome = Outcome::Quit;
    }
};

bool ReadBasicData(GameData& data, const std::string& keyFile) {
    const ArchiveKey key = ReadArchiveKey(data.folder, keyFile);
    if (const std::string error = FindDataError(data.folder, key); !error.empty()) {
        ShowStartError("Error!", error);
        return false;
    }
    UseArchives(data.folder, key);
    return ReadBasicInfo(data);
}

// Returns false, after telling the player why, if the window can't be opened.
bool OpenWindow() {
    library::SetWindowFrame(library::WindowFrame::Framed);
    library::SetSingleInstance(true);
    if (library::StartLibrary()) return true;
    const library::LibraryError error = library::GetLastLibraryError();
    if (error.code == library::AlreadyRunning)
        ShowAlreadyRunning();
    else
        ShowStartError(Localize("Error"), Localize("Could not open a window.\r\n\r\n%s", error.reason));
    return false;
}

// Starts the library, runs the game and shuts the library down. Returns false if the game can't be played.
bool Play(Game& game, ReportsToPlayer& reports, bool withDebugWindow) {
    GameData& data = game.data;
    // Initialising the graphics driver takes most of the start-up time, so read the files in parallel.
    auto images = std::async(std::launch::async, [&] { return LoadingImages(data); });
    auto read = std::async(std::launch::async, [&] { return ReadDataFiles(data); });
    ShowStartTitle(data.basic, -1);
    if (!OpenWindow()) return false;
    game.run.start.softMode = !library::UsesGpu();  // the GPU may have failed to initialise
    LoadingScreen loading(data, game.run.start.screenScale);
    ShowStartTitle(data.basic, 0);
    loading.Open(images.get());
    library::UseKeyColor(false);                              // the game's images define their own transparency
    loading.FadeIn({90, 80, 70, 60, 50, 40, 30, 20, 10, 0});  // the screen is already black
    PreloadArchives(data.folder);
    loading.Show(7);
    ShowStartTitle(data.basic, 1);
    if (withDebugWindow && GetWindowMode() != FullScreen) game.run.debugWindow->Open(game);
    game.run.settings.starting = false;  // the main loop writes this to the file

    constexpr int maxWarmUpMs = 1000;
    while (read.wait_for(std::chrono::seconds(0)) != std::future_status::ready && library::WarmUpDraw(maxWarmUpMs)) {
    }
    bool playable = read.get();
    reports.ShowDeferred();
    SetErrorLocator([&game] { return DescribeRunningScript(game); });
    StatusDisplay status;
    for (bool first = true; playable && library::PumpMessages(); first = false) {
        playable = StartTitle(game, loading, first);
        library::LogFormat(playable ? "Entering the title screen" : "Could not enter the title screen");
        if (!playable || RunFrames(game, status) != Outcome::ReturnToTitle) break;
    }
    loading.Close();
    game.run.debugWindow->Close();
    AbortDownload(game);
    game.images = {};
    library::EndLibrary();
    return playable;
}

}  // namespace

int RunGame(const std::vector<std::string>& arguments, PlayerHook player) {
    const CommandLine line = ReadCommandLine(std::span(arguments).subspan(std::min<size_t>(arguments.size(), 1)));
    SetLanguage(platform::IsSystemJapanese() ? Language::Japanese : Language::English);
    const std::string home = GamePath();
    const platform::Folder folder = GameFolder();
    if (!folder.Lock()) {  // two instances would write to the same saves
        ShowAlreadyRunning();
        return 1;
    }
    library::SetLogFileOutput(line.testPlay);
    library::SetErrorOutput(false);
    library::LogFormat("varn %s, for games up to version %.2f", VARN_VERSION, BasicInfo::RuntimeVersion / 100.0);
    SetKeepCorruptFiles(line.testPlay);

    const auto game = std::make_unique<Game>();
    GameData& data = game->data;
    data.folder = home + line.dataFolder;
    game->run.start.testPlay = line.testPlay;
    game->run.start.dataFolder = data.folder;
    game->run.start.posErrorSuppressed = line.testPlay && platform::FileExists(home + "Game_PosErrorStop.txt");
    game->run.devices = player ? std::move(player) : [](Game&) { return ReadInputDevices(); };
    game->run.ask = AskInNotice;
    ReportsToPlayer reports(*game);
    (void)folder.Delete("Game_ErrorLog.txt");
    ClearNetDownloadFolder();
    folder.DeleteTemporaryFiles();

    if (!ReadBasicData(data, line.keyFile)) return 1;
    LogGame(data.basic);
    ApplyBasicData(*game);
    ApplySettings(*game);
    AddFonts(home);
    AddFonts(data.folder);
    game->run.start.soundFonts = platform::FindSoundFonts(home);
    LogSoundFonts(game->run.start);
    WriteStartMarker(*game, true);  // if the next run finds this marker, this start-up didn't finish
    const bool played = Play(*game, reports, line.debugWindow);
    FinishSaves(*game);
    WriteStartMarker(*game, false);
    return played && !reports.hadFatalError ? 0 : 1;
}

}  // namespace varn
