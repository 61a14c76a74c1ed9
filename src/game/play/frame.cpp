#include "game/play/frame.h"

#include "game/play/download.h"
#include "game/play/map/map_change.h"
#include "game/play/map/map_view.h"
#include "game/play/map/people.h"
#include "game/play/preloader.h"
#include "game/play/saves.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/choice_window.h"
#include "game/presentation/images.h"
#include "game/presentation/message_window.h"
#include "game/presentation/pictures.h"
#include "game/presentation/screen_effects.h"
#include "game/presentation/sound.h"
#include "game/presentation/window_mode.h"
#include "library/graphics/drawing.h"
#include "library/window/window.h"

namespace varn {
namespace {

constexpr int PlayFramesModulo = 10'000'000;

// Writes the saves that scripts have changed, then tries the loads that they requested. Returns false if the frame ends
// here.
bool ProcessSavesAndLoads(Game& game) {
    UpdateSaves(game);
    game.now.failedSaves.clear();
    const std::vector<LoadRequest> loads = std::exchange(game.now.loadRequests, {});
    for (const auto& [slot, name, replay] : loads) {
        if (game.now.outcome != Outcome::Continue) break;
        EnsureScreenDrawn(game);  // the save's pictures may show a screenshot
        if (!LoadSaveFile(game, slot, name, replay ? LoadMode::Replay : LoadMode::Play)) continue;
        game.now.justLoaded = true;
        return false;
    }
    return game.now.outcome == Outcome::Continue;
}

bool EnterMap(Game& game) {
    // The transition starts first, so that the map's parallel events can wait for it.
    if (game.now.transfer && game.now.transfer->transition) ShowScreen(game);
    if (ChangeMap(game)) {
        ReleaseImages(game);
        game.sound->UnloadIdleSounds();
        game.now.screen.map = {};
        game.now.preloader->Continue(game);
    }
    return ProcessSavesAndLoads(game);  // the map's parallel events have run
}

bool RunScripts(Game& game) {
    game.now.scripts->main.RunFrame(game);
    auto& parallel = game.now.scripts->parallel;
    for (size_t i = 0; i < parallel.size() && game.now.outcome == Outcome::Continue; ++i) parallel[i].RunFrame(game);
    return ProcessSavesAndLoads(game);
}

void DrawLiveMap(Game& game, library::Ink ink) {
    Pictures& pictures = *game.state.pictures;
    MapView& view = *game.now.screen.map;
    view.DrawPanorama(game, ink);
    pictures.DrawLayer(game, -2);
    view.DrawGround(game, ink);
    pictures.DrawLayer(game, -1);
    view.DrawCharacters(game, ink);
    view.DrawFog(game, ink);
}

void DrawMap(Game& game) {
    library::OwnedHandle& frozenMap = game.now.screen.frozenMap;
    const library::Ink ink = MapInk(game);
    if (game.state.system.display != SystemState::FrozenMap) {
        frozenMap = {};
        return DrawLiveMap(game, ink);
    }
    if (frozenMap < 0) {
        library::Ink untoned = ink;
        untoned.tint = {255, 255, 255};
        DrawLiveMap(game, untoned);
        Capture(frozenMap);
    }
    library::DrawTexture(frozenMap, {0, 0}, {.tint = ink.tint, .opaque = true});
}

// Text fields are drawn on top of everything, regardless of which script opened them.
void DrawTextFields(Game& game) {
    game.now.scripts->main.DrawTextField(game);
    for (Event& event : game.state.people->events)
        if (event.parallel) event.parallel->DrawTextField(game);
    for (ParallelCommonEvent& event : game.now.scripts->parallel)
        if (event.interpreter) event.interpreter->DrawTextField(game);
}

}  // namespace

Outcome PlayFrame(Game& game) {
    SavedGame& state = game.state;
    TransientState& now = game.now;
    if (state.map.id == -1 && !EnterMap(game)) return now.outcome;
    if (now.outcome != Outcome::Continue) return now.outcome;
    state.system.playFrames = (state.system.playFrames + 1) % PlayFramesModulo;

    const bool scriptsFirst = game.data.rules.scriptsFirst;
    state.people->Update(game);
    if (!scriptsFirst) {
        state.people->hero.UpdateMovement(game);
        now.screen.map->UpdateScroll(game);
    }
    const bool scriptUsesConfirm = now.scripts->main.Running();  // even if the key press ends that script
    if (!RunScripts(game)) return now.outcome;
    state.people->hero.UpdateInput(game, scriptUsesConfirm);
    if (now.transfer && !std::exchange(now.transfer->nextFrame, false) && !EnterMap(game)) return now.outcome;
    now.dialogue.choiceWindow->Update(game);
    now.dialogue.messageWindow->Update(game);
    state.pictures->UpdateAll(game);
    game.sound->UpdateFades(game);
    if (library::IsMainWindowActive()) UpdateMouseLock(game);
    UpdateScreenEffects(game);
    if (scriptsFirst) game.now.screen.map->UpdateScroll(game);
    PollDownload(game);
    now.preloader->Continue(game);
    return now.outcome;
}

bool DrawFrame(Game& game) {
    if (game.state.system.display == SystemState::LastFrame) return false;
    game.now.screen.drawSkippedFrame = nullptr;
    if (BeginScreen(game)) {
        DrawMap(game);
        FinishMap(game);
        game.state.pictures->DrawLayer(game, 0);
        game.now.dialogue.messageWindow->Draw(game);
        game.now.dialogue.choiceWindow->Draw(game);
        game.state.pictures->DrawLayer(game, 1);
        DrawFlash(game);
        DrawTextFields(game);
        FinishScreen(game);
    }
    return true;
}

void SkipFrame(Game& game) {
    if (game.state.system.display == SystemState::LastFrame || game.now.screen.transition.held) return;
    for (PictureRecord& picture : game.state.pictures->pictures) picture.UpdateDrawnPosition(game);
    game.now.screen.drawSkippedFrame = [](Game& game) { DrawFrame(game); };
}

}  // namespace varn
