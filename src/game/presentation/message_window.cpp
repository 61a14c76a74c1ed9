#include "game/presentation/message_window.h"

#include <algorithm>

#include "game/data/limits.h"
#include "game/presentation/screen_effects.h"
#include "game/presentation/window_images.h"
#include "game/state/game.h"
#include "library/graphics/drawing.h"

namespace varn {

void MessageWindow::Open(Game& game) {
    open = true;
    delay = game.state.system.messageDelay;
    text.speed = game.state.system.messageSpeed;
    text.SetText(game.now.dialogue.message.text);
    Place(game);
}

void MessageWindow::Place(const Game& game) {
    const SystemState& system = game.state.system;
    const StartValues& start = game.run.start;
    const auto coordinate = [&start](int requested, int automatic) {
        return float(requested == -1 ? automatic : limits::Clamp(requested, limits::Pixels) * start.screenScale);
    };
    text.position = {coordinate(system.messageX, start.screenWidth / 40),
                     coordinate(system.messageY, start.screenHeight * 19 / 30)};
}

void MessageWindow::Update(Game& game) {
    const Dialogue& dialogue = game.now.dialogue;
    const Input& input = game.input;
    cursorTick = game.windowImages->wait.Next(cursorTick);
    if (!open) {
        if (!dialogue.message.text.empty()) Open(game);
        return;
    }
    game.now.dialogue.capturesKeys = true;
    if (dialogue.message.closeRequested && !dialogue.message.heldOpen) return Reset(game);
    if (delay > 0) {
        if (--delay == 0) Place(game);  // scripts may have moved the text to make room for a frame or a face
        return;
    }
    const SystemState& system = game.state.system;
    const bool textFieldHasFocus = system.textInputState == 1;
    const bool pressed = !textFieldHasFocus && (input.confirm.pressed || input.cancel.pressed ||
                                                (system.mouseOperatesWindows && input.mouseButtons[0].pressed));
    if (text.waitsForKey) {
        text.waitsForKey = !pressed;
    } else if (!text.IsTyped()) {
        text.Type(game);
    } else if (!dialogue.message.heldOpen && (pressed || text.autoCloses)) {
        Reset(game);
    }
}

void MessageWindow::Draw(Game& game) {
    if (!open || delay > 0) return;
    if (text.waitsForKey || (text.IsTyped() && !game.now.dialogue.message.heldOpen)) DrawCursor(game);
    text.DrawText(game, ScreenInk(game));
}

void MessageWindow::DrawCursor(const Game& game) const {
    const WindowImages::Cursor& cursor = game.windowImages->wait;
    if (!cursor.image) return;
    const SystemState& system = game.state.system;
    const int zoom = game.run.start.screenScale, screenHeight = game.run.start.screenHeight;
    const library::Size size = {cursor.image->size.width, cursor.image->size.height / cursor.frames};
    const int left = zoom * (system.waitCursorX - size.width / 2);
    const int y = limits::Clamp(system.messageY, limits::Pixels);
    const int top =
        y == -1 ? screenHeight * 71 / 75 : zoom * std::clamp(y + system.waitCursorY, 0, screenHeight / zoom * 29 / 30);
    library::DrawPartStretched(cursor.image->handle,
                               library::AreaAt({0, cursor.FrameAt(cursorTick) * size.height}, size),
                               {left, top, left + zoom * size.width, top + zoom * size.height}, ScreenInk(game));
}

void MessageWindow::Reset(Game& game) {
    Dialogue& dialogue = game.now.dialogue;
    open = false;
    text.SetText({});
    dialogue.message.text.clear();
    dialogue.message.heldOpen = dialogue.message.closeRequested = false;
    dialogue.message.request.Answer();
}

}  // namespace varn
