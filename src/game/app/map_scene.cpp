#include "app/map_scene.h"

#include <algorithm>

#include "app/debug_window.h"
#include "app/download.h"
#include "app/frame_pacer.h"
#include "app/function_keys.h"
#include "app/save_files.h"
#include "core/clock.h"
#include "game.h"
#include "graphics/drawing.h"
#include "graphics/screens.h"
#include "interpreter/script_state.h"
#include "map/map_view.h"
#include "platform/clock.h"
#include "presentation/choice_window.h"
#include "presentation/graphic_cache.h"
#include "presentation/message_window.h"
#include "presentation/screen_effects.h"
#include "presentation/sound_manager.h"
#include "window/window.h"

namespace varn {
namespace {

constexpr int PlayFrames = 10'000'000;

// A recording plays faster while the player holds decide, and as fast as it can with sub.
int64_t ReplayPeriod(const Game& game) {
    const uint8_t live = game.input.liveBits;
    if (!game.state.replay.playing || !(live & DecideBit)) return 0;
    return (live & SubBit ? 1 : 5) * FramePacer::Millisecond;
}

}  // namespace

Outcome Game_MapScene::RunFrameLoop() {
    Moment& now = game.now;
    FramePacer pacer(platform::NowNanoseconds(), game.run.start.frameStep);
    game.input.hatTrusted = game.run.devices(game).hat == -1;
    bool presentPending = false;
    while (library::PumpMessages() == 0) {
        if (const int pause = std::exchange(now.pauseMs, 0)) {  // the window answers meanwhile
            library::WaitMilliseconds(pause);
            if (library::GetLibraryEndRequest()) return Outcome::Ends;
            pacer.Delay(pause * FramePacer::Millisecond);
        }
        pacer.HurryTo(ReplayPeriod(game));
        const auto frame = pacer.Next(platform::NowNanoseconds(), game.state.system.drawRate);
        platform::SleepUntil(frame.start);
        if (std::exchange(presentPending, false)) library::PresentFrame();

        const int64_t start = library::GetMicrosecondTime();
        now.commandsRun = 0;
        game.input.Poll(game);
        Game_InputReplay& replay = game.state.replay;
        if (replay.playing && (game.input.liveBits & CancelBit)) replay.stopRequested = true;
        if (replay.playing && replay.stopRequested) {
            replay.playing = replay.stopRequested = false;
            return now.outcome = Outcome::ToTitle;
        }
        UpdateFrame();
        std::ranges::rotate(now.frameTimesUs, now.frameTimesUs.end() - 1);
        now.frameTimesUs[0] = library::GetMicrosecondTime() - start;
        if (const bool draws = std::exchange(now.mustDraw, false) || frame.draws;
            draws && now.outcome == Outcome::GoesOn) {
            const int64_t drawStart = library::GetMicrosecondTime();
            Draw();
            presentPending = true;
            now.drawTimeUs = library::GetMicrosecondTime() - drawStart;
        }
        if (now.outcome == Outcome::GoesOn) {
            HandleFunctionKeys(game);
            game.run.debugWindow->Update(game);
        }
        status.CountUpdate(game);
        game.run.settingsFile.Follow(game.run.settings);
        if (now.outcome != Outcome::GoesOn) return now.outcome;
    }
    return Outcome::Ends;
}

void Game_MapScene::UpdateFrame() {
    SavedGame& state = game.state;
    Moment& now = game.now;
    if (state.map.id == -1) EnterMap();
    if (now.outcome != Outcome::GoesOn) return;
    state.system.playFrames = (state.system.playFrames + 1) % PlayFrames;

    const bool scriptsFirst = game.data->rules.scriptsFirst;
    state.map.Update(game);
    if (!scriptsFirst) {
        state.player.UpdateMovement(game);
        game.now.screen.map->UpdateScroll(game);
    }
    if (!RunScripts()) return;
    state.player.UpdateInput(game);
    if (scriptsFirst) state.player.UpdateMovement(game);
    if (now.transfer) EnterMap();
    game.now.dialogue.choiceWindow->Update(game);
    game.now.dialogue.messageWindow->Update(game);
    state.pictures.UpdateAll(game);
    game.sound->UpdateFades(game);
    if (library::IsMainWindowActive()) UpdateMouseLock(game);
    UpdateScreenEffects(game);
    if (scriptsFirst) game.now.screen.map->UpdateScroll(game);
    PollDownload(game);
}

bool Game_MapScene::RunScripts() {
    game.now.scripts->main.RunFrame(game);
    auto& parallel = game.now.scripts->parallel;
    for (size_t i = 0; i < parallel.size() && game.now.outcome == Outcome::GoesOn; ++i) parallel[i].RunFrame(game);
    const auto load = std::exchange(game.now.load, {});
    if (game.now.outcome != Outcome::GoesOn) return false;
    return !load || !LoadSaveFile(game, load->slot, load->name, load->replay ? LoadMode::Replay : LoadMode::Play);
}

void Game_MapScene::EnterMap() {
    const bool transition = game.now.transfer && game.now.transfer->transition;
    if (ChangeMap(game)) {
        ReleaseGraphicCache(game);
        game.sound->UnloadIdleSounds();
        game.now.screen.map = {};
    }
    if (transition) ShowScreen(game);
}

void Game_MapScene::Draw() {
    if (game.state.system.display == Game_SystemState::LastFrame) return;
    if (BeginScreen(game)) {
        DrawMap();
        FinishMap(game);
        game.state.pictures.DrawLayer(game, 0);
        game.now.dialogue.messageWindow->Draw(game);
        game.now.dialogue.choiceWindow->Draw(game);
        game.state.pictures.DrawLayer(game, 1);
        DrawFlash(game);
        DrawTextFields();
        FinishScreen(game);
    }
    status.DrawFrame(game);
}

void Game_MapScene::DrawMap() {
    OwnedHandle& still = game.now.screen.stillMap;
    const library::Ink ink = MapInk(game);
    if (game.state.system.display != Game_SystemState::StillMap) {
        still = {};
        return DrawLivingMap(ink);
    }
    if (still < 0) {
        library::Ink untoned = ink;
        untoned.bright = {255, 255, 255};
        DrawLivingMap(untoned);
        Capture(still);
    }
    library::DrawGraph(still, {0, 0}, {.bright = ink.bright, .opaque = true});
}

void Game_MapScene::DrawLivingMap(library::Ink ink) {
    PictureList& pictures = game.state.pictures;
    MapView& view = *game.now.screen.map;
    view.DrawPanorama(game, ink);
    pictures.DrawLayer(game, -2);
    view.DrawGround(game, ink);
    pictures.DrawLayer(game, -1);
    view.DrawCharacters(game, ink);
    view.DrawFog(game, ink);
}

// Typed text lies over everything, whichever script has asked for it.
void Game_MapScene::DrawTextFields() {
    game.now.scripts->main.UpdateTextInputColors(game);
    for (Game_Event& event : game.state.map.events)
        if (event.parallel) event.parallel->UpdateTextInputColors(game);
    for (ParallelCommonEvent& event : game.now.scripts->parallel)
        if (event.interpreter) event.interpreter->UpdateTextInputColors(game);
}

}  // namespace varn
