#include "presentation/message_window.h"

#include <algorithm>

#include "graphics/drawing.h"
#include "presentation/screen_effects.h"
#include "presentation/window_images.h"
#include "state/game.h"

namespace varn {

constexpr int TicksPerFrame = 5;  // of the cursor

// Scripts may write any place: what lies far outside stays there.
static int Near(int place) { return std::clamp(place, -100'000, 100'000); }

void MessageWindow::Open(Game& game) {
    const SystemState& system = game.state.system;
    const StartValues& start = game.run.start;
    open = true;
    delay = system.messageDelay;
    text.speed = system.messageSpeed;
    text.position = {
        float(system.messageX == -1 ? start.screenWidth / 40 : Near(system.messageX) * start.screenScale),
        float(system.messageY == -1 ? start.screenHeight * 19 / 30 : Near(system.messageY) * start.screenScale)};
    text.SetText(game.now.dialogue.message.text);
}

void MessageWindow::Update(Game& game) {
    const Dialogue& dialogue = game.now.dialogue;
    const Input& input = game.input;
    cursorTick = (cursorTick + 1) % (game.windowImages->wait.frames * TicksPerFrame);
    if (!open) {
        if (!dialogue.message.text.empty()) Open(game);
        return;
    }
    game.now.dialogue.hasKeys = true;
    if (dialogue.message.closes && !dialogue.message.held) return Reset(game);
    if (delay > 0) {
        --delay;
        return;
    }
    const SystemState& system = game.state.system;
    const bool typing = system.textInputState == 1;  // the keys belong to the text field
    const bool pressed = !typing && (input.decide.pressed || input.cancel.pressed ||
                                     (system.mouseOperatesWindows && input.mouseButtons[0].pressed));
    if (text.waitsForKey) {
        text.waitsForKey = !pressed;
    } else if (!text.IsTyped()) {
        text.Type(game);
    } else if (!dialogue.message.held && (pressed || text.closes)) {
        Reset(game);
    }
}

void MessageWindow::Draw(Game& game) {
    if (!open || delay > 0) return;
    if (text.waitsForKey || (text.IsTyped() && !game.now.dialogue.message.held)) DrawCursor(game);
    text.DrawText(game, ScreenInk(game));
}

void MessageWindow::DrawCursor(const Game& game) const {
    const auto& [skin, frames] = game.windowImages->wait;
    if (!skin) return;
    const SystemState& system = game.state.system;
    const int zoom = game.run.start.screenScale, screenHeight = game.run.start.screenHeight;
    const library::Size size = {skin->size.width, skin->size.height / frames};
    const int left = zoom * (system.waitCursorX - size.width / 2);
    const int top = system.messageY == -1 ? screenHeight * 71 / 75
                                          : zoom * std::clamp(Near(system.messageY) + system.waitCursorY, 0,
                                                              screenHeight / zoom * 29 / 30);
    library::DrawPartStretched(skin->handle, library::AreaAt({0, cursorTick / TicksPerFrame * size.height}, size),
                               {left, top, left + zoom * size.width, top + zoom * size.height}, ScreenInk(game));
}

void MessageWindow::Reset(Game& game) {
    Dialogue& dialogue = game.now.dialogue;
    open = false;
    text.SetText({});
    dialogue.message.text.clear();
    dialogue.message.held = dialogue.message.closes = false;
    dialogue.message.request.Answer();
}

}  // namespace varn
