#include "game/presentation/screen_effects.h"

#include <algorithm>

#include "game/data/paths.h"
#include "game/data/tokens.h"
#include "game/presentation/picture_images.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "library/graphics/drawing.h"
#include "library/graphics/filters.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/image/color_format.h"
#include "library/window/window.h"

namespace varn {

using library::Rect;
using library::Size;

static uint8_t Clamped(int value) { return uint8_t(std::clamp(value, 0, 255)); }

static void FillScreen(const Game& game, const Rgb16& color, library::Ink ink) {
    library::DrawBox({0, 0, game.run.start.screenWidth, game.run.start.screenHeight},
                     {Clamped(color[0]), Clamped(color[1]), Clamped(color[2])}, ink);
}

void UpdateScreenEffects(Game& game) {
    SystemState& system = game.state.system;
    const int step = game.run.start.frameStep;

    ScreenTone& tone = system.tone;
    if (tone.time.remaining >= 0) {
        for (size_t i = 0; i < 3; ++i) tone.current[i] = Tween<int16_t>{tone.target[i], tone.start[i]}.At(tone.time);
        tone.time.remaining = tone.time.remaining ? std::max(0, tone.time.remaining - step) : -1;
    }
    system.flash.time.Advance(step);
    for (ScreenFilter& filter : system.filters)
        for (Progress* time : {&filter.colorTime, &filter.blurTime}) time->Advance();

    int& transition = game.now.screen.transition.time.remaining;
    transition = std::max(-1, transition - step);
    game.now.screen.captured = false;
}

library::Ink MapInk(const Game& game) {
    const SystemState& system = game.state.system;
    library::Ink ink = {.smooth = system.tileSmoothing != 0,
                        .masked = game.now.screen.masksObjects && system.mapMask == 1};
    for (size_t i = 0; i < 3; ++i) ink.tint[i] = 255 + std::min<int>(system.tone.current[i], 0);
    return ink;
}
library::Ink ScreenInk(const Game& game) { return {.smooth = game.run.start.smooth}; }

void DrawFlash(Game& game) {
    const ScreenFlash& flash = game.state.system.flash;
    if (flash.time.remaining <= 0) return;
    FillScreen(game, flash.color, {.opacity = Tween<int>{0, 255}.At(flash.time)});
}

// Filters.

void SetScreenFilter(Game& game, FilterCode kind, std::array<int, 3> values, int frames) {
    using enum FilterCode;
    SystemState& system = game.state.system;
    system.filtersActive = kind != None;
    if (kind == None) system.filters = {};
    const Progress time = {std::max(frames, 0), std::max(frames, 0)};
    ScreenFilter& filter = system.filters[kind >= TurnScreenHue];
    switch (kind) {
        case None: break;
        case TurnMapHue:
        case SetMapHue:
        case TurnScreenHue:
        case SetScreenHue:
            for (size_t i = 0; i < 3; ++i) filter.color[i] = {values[i], filter.color[i].At(filter.colorTime)};
            filter.colorTime = time;
            filter.setsHue = kind == SetMapHue || kind == SetScreenHue;
            break;
        case BlurMap:
        case BlurScreen:
            filter.blur = {std::clamp(values[0], 0, ScreenFilter::MaxBlur), filter.blur.At(filter.blurTime)};
            filter.blurTime = time;
            break;
    }
}

static void FilterScreen(const ScreenFilter& filter) {
    const auto value = [&filter](size_t i) { return filter.color[i].At(filter.colorTime); };
    if (value(0) || value(1) || value(2))
        (void)library::FilterTexture(library::BackScreen, library::Hsb{filter.setsHue, value(0), value(1), value(2)});
    const bool isChanging = filter.blurTime.remaining > 0;
    const int strength = Tween<int>{filter.blur.target * 100, filter.blur.start * 100}.At(filter.blurTime);
    if (strength > 0)
        (void)library::FilterTexture(
            library::BackScreen,
            library::Gauss{strength <= 800 ? 8 : 16, isChanging ? std::min(strength, 1600) : strength});
}

// Captures.

void EnsureScreenDrawn(Game& game) {
    if (const auto draw = std::exchange(game.now.screen.drawSkippedFrame, nullptr)) draw(game);
}

// Reuses the texture if possible, so that pictures showing parts of it are updated too.
void Capture(library::OwnedHandle& texture) {
    const Size size = library::GetScreenSize();
    if (library::GetTextureSize(texture) != size)
        texture = library::MakeTexture(size, {.format = library::TextureFormat::XRGB8, .dynamic = true}).ValueOr(-1);
    if (const auto copied =
            library::CopyTexture(library::GetDrawSettings().screen, {0, 0, size.width, size.height}, texture);
        !copied)
        texture = {};
}

static void CaptureFor(Game& game, library::OwnedHandle& texture, std::string_view name) {
    Capture(texture);
    for (PictureRecord& picture : game.state.pictures->pictures)
        if (!picture.filters.empty() && picture.fileName == name) picture.RunFilters();
}

void CaptureScreen(Game& game, bool map) {
    EnsureScreenDrawn(game);
    Screen& screen = game.now.screen;
    if (map) {  // FinishMap captures it again in every frame that shows it
        if (screen.mapCapture < 0) Capture(screen.mapCapture);
    } else if (!screen.captured) {
        CaptureFor(game, screen.capture, PictureImages::Screen);
        screen.captured = true;
    }
}

// Drawing a frame.

bool BeginScreen(Game& game) {
    const Transition& transition = game.now.screen.transition;
    game.now.screen.isFiltered = game.state.system.filtersActive && !transition.held;
    library::SetRenderTarget(library::BackScreen);
    library::ClearScreen();
    if (transition.held) library::DrawTexture(transition.oldImage, {0, 0}, {.opaque = true});
    return !transition.held;
}

void FinishMap(Game& game) {
    const Rgb16& tone = game.state.system.tone.current;
    if (std::ranges::any_of(tone, [](int channel) { return channel > 0; }))
        FillScreen(game, tone, {.blend = library::Blend::Add, .masked = MapInk(game).masked});
    if (game.now.screen.isFiltered) FilterScreen(game.state.system.filters[0]);
    if (game.now.screen.images->Shows(PictureImages::Map))
        CaptureFor(game, game.now.screen.mapCapture, PictureImages::Map);
}

static void DrawOldImage(const Transition& transition) {
    const int progress = Tween<int>{255, 0}.At(transition.time);
    const bool wipes = transition.wipe >= 0;
    if (wipes) library::SetSecondTexture({transition.wipe, progress, 64});
    library::DrawTexture(transition.oldImage, {0, 0}, {.opacity = wipes ? 255 : 255 - progress, .opaque = true});
    library::SetSecondTexture();
}

void FinishScreen(Game& game) {
    if (game.now.screen.isFiltered) FilterScreen(game.state.system.filters[1]);
    Transition& transition = game.now.screen.transition;
    if (transition.Running()) DrawOldImage(transition);
    if (!std::exchange(transition.holdRequested, false)) return;
    Capture(transition.oldImage);
    transition.held = true;
    transition.time.remaining = -1;
}

// Transitions.

static void LoadWipe(Game& game) {
    Transition& transition = game.now.screen.transition;
    const int wipe = game.state.system.transitionWipe;
    const std::string file = wipe < 0 ? "" : RestoreEscapeCodes(TextOr(game.now.system, sys::WipeImage.Of(wipe)));
    if (!file.empty() && file == transition.wipeName) return;
    transition.wipeName = file;
    transition.wipe = file.empty() ? -1 : library::LoadWipe(DataPath(game.run.start.dataFolder, file)).ValueOr(-1);
}

// The wipe is loaded early, because the new screen often has a lot to load itself.
void HoldScreen(Game& game) {
    Transition& transition = game.now.screen.transition;
    ++transition.request;
    if (transition.held) return;
    transition.holdRequested = game.now.mustDraw = true;
    if (!transition.Running()) LoadWipe(game);
}

void ShowScreen(Game& game) {
    Transition& transition = game.now.screen.transition;
    transition.holdRequested = false;
    if (!std::exchange(transition.held, false)) return;
    const int frames = std::max(game.state.system.transitionFrames, 0);
    transition.time = {frames ? frames : -1, frames};
    LoadWipe(game);
}

}  // namespace varn
