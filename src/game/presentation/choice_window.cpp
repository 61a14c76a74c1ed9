#include "game/presentation/choice_window.h"

#include <algorithm>
#include <cstdlib>

#include "game/data/limits.h"
#include "game/presentation/message_window.h"
#include "game/presentation/nine_slice.h"
#include "game/presentation/screen_effects.h"
#include "game/presentation/sound.h"
#include "game/presentation/window_images.h"
#include "game/state/game.h"
#include "library/graphics/drawing.h"

namespace varn {
namespace {

constexpr int OpenDelay = 4;
constexpr int FadeIn = 64, Opaque = 255;

// The results other than a line number, and the option flags that enable them.
constexpr int LeftResult = 98, RightResult = 99, ClosedResult = 100;
constexpr int LeftOption = 1, RightOption = 2, ClosedOption = 4;

enum Sound { Confirm, Move, Cancel };  // indices into SystemState::choiceSounds

// Before data version 230, the frame and cursor were at fixed distances from the text, whose area had extra padding.
constexpr int OldPadding = 26;
struct OldLayout {
    int tileSize;
    library::Rect frame;    // offsets of the frame's edges from those of the choices
    library::Rect cursor;   // the same for the cursor, which is also moved down by OldMargin
    int oldestFrameBottom;  // before version 228
};
constexpr OldLayout OldLayouts[] = {{16, {-1, 0, -8, -10}, {6, 1, -15, 3}, -10},
                                    {32, {0, 0, 3, 2}, {10, 0, -9, 3}, 2},
                                    {40, {0, 0, 13, 8}, {16, 0, -3, 3}, 2},
                                    {48, {0, 0, 16, 12}, {15, 0, 2, 3}, 12}};
const OldLayout& FindOldLayout(const Game& game) {
    return *std::ranges::find_if(OldLayouts,
                                 [&](const OldLayout& old) { return old.tileSize >= game.run.start.tileSize; });
}
library::Rect OffsetEdges(const library::Rect& area, const library::Rect& offsets) {
    return {area.left + offsets.left, area.top + offsets.top, area.right + offsets.right, area.bottom + offsets.bottom};
}
int OldMargin(const Game& game) { return game.run.start.tileSize * 4 / 10; }

library::Point Margin(const Game& game) {
    const auto [x, y] = game.state.system.choiceMargin;
    return {limits::Clamp(x, limits::Pixels), limits::Clamp(y, limits::Pixels)};
}

bool UsesOldLayout(const Game& game) { return game.data.rules.oldChoiceLayout; }

// Draws one nine-slice image from a vertical strip of `count` equally sized ones.
void DrawFrame(const Texture& sheet, int count, int index, const library::Rect& area, int zoom, library::Ink ink) {
    const library::Size sliceSize = {sheet.size.width / 3, sheet.size.height / 3 / count};
    ForEachSlice(area, sliceSize, zoom, [&](const library::Rect& destination, int column, int row) {
        const library::Point from = {column * sliceSize.width, (index * 3 + row) * sliceSize.height};
        library::DrawPartStretched(sheet.handle, library::AreaAt(from, sliceSize), destination, ink);
    });
}

}  // namespace

void ChoiceWindow::Open(Game& game) {
    SystemState& system = game.state.system;
    const std::vector<std::string>& choices = game.now.dialogue.choices.lines;
    std::string all;
    for (const std::string& choice : choices) (all += choice) += '\n';
    all.pop_back();
    text.choices = true;
    text.SetText(all, true);
    lines = text.GetLayout(game).lines;
    line = std::clamp(std::exchange(system.choiceStart, 0), 0, int(lines.size()) - 1);
    if (std::ranges::none_of(lines, &TextLine::height)) {  // nothing to choose; a held message now waits for a key
        game.now.dialogue.message.heldOpen = false;
        line = game.now.dialogue.choices.cancel;
        return Close(game);
    }
    if (lines[size_t(line)].height == 0) MoveCursor(1);

    const int padding = UsesOldLayout(game) ? OldPadding : 0, zoom = game.run.start.screenScale;
    const library::Size size = text.MeasureText(game);
    const int width = size.width + padding, height = size.height + padding;
    const int x = limits::Clamp(system.choiceX, limits::Pixels), y = limits::Clamp(system.choiceY, limits::Pixels);
    area.left = (x == -1 ? 10 * game.run.start.tileSize : x) - width / 2;
    area.top = y == -1 ? std::max(170 / zoom - height / 2, 0) : y;
    area.right = area.left + width;
    area.bottom = area.top + height;
    const library::Point position =
        UsesOldLayout(game) ? library::Point{area.left + OldMargin(game) + 2, area.top + OldMargin(game) + 2}
                            : library::Point{area.left, area.top + Margin(game).y};
    text.position = {float(position.x * zoom), float(position.y * zoom)};

    open = true;
    frameOpacity = 0;
    delay = game.now.dialogue.message.heldOpen ? system.messageDelay : OpenDelay;
}

// Moves to the next non-empty line in the direction of `step`.
void ChoiceWindow::MoveCursor(int step) {
    const int count = int(lines.size());
    for (int tries = 0; tries < count; ++tries) {
        line = (line + step + count) % count;
        if (lines[size_t(line)].height) return;
    }
}

void ChoiceWindow::Update(Game& game) {
    Dialogue& dialogue = game.now.dialogue;
    pulse = (pulse + 3) % 140;
    cursorTick = game.windowImages->choice.Next(cursorTick);
    dialogue.choices.line = -1;
    // Choices under a held message wait until it is fully shown. Others wait while a fully shown message is open.
    if (dialogue.message.heldOpen != game.now.dialogue.messageWindow->IsFullyShown()) return;
    if (!open) {
        if (!dialogue.choices.lines.empty()) Open(game);
        return;
    }
    dialogue.capturesKeys = true;
    if (delay > 0) {
        --delay;
        return;
    }
    frameOpacity = std::min(Opaque, frameOpacity + FadeIn);
    text.Type(game);
    if (text.IsTyped()) Choose(game);
    if (open) dialogue.choices.line = line;
}

void ChoiceWindow::Choose(Game& game) {
    const Dialogue& dialogue = game.now.dialogue;
    const Input& input = game.input;
    const int cancel = dialogue.choices.cancel, options = dialogue.choices.options;
    if (dialogue.choices.closeRequested) {
        if (options & ClosedOption) line = ClosedResult;
        return Close(game);
    }
    if (const int direction = input.dirVerticalRepeat) {
        MoveCursor(direction == 8 ? -1 : 1);
        game.sound->PlaySystemSound(game, game.state.system.choiceSounds[Move]);
    }
    if (input.confirm.pressed) return CloseWith(game, line, Confirm);
    if (input.cancel.pressed && cancel != -1) return CloseWith(game, cancel, Cancel);
    if (options & LeftOption && input.directionButtons[input.Left].pressed) return CloseWith(game, LeftResult, Cancel);
    if (options & RightOption && input.directionButtons[input.Right].pressed)
        return CloseWith(game, RightResult, Cancel);

    if (!game.state.system.mouseOperatesWindows) return;
    // While the mouse is idle, the keys control the cursor.
    const bool mouseIsActive = input.mouseMoveX || input.mouseMoveY || input.mouseButtons[0].pressed;
    for (int i = 0; i < int(lines.size()); ++i) {
        const library::Rect choiceArea = CursorArea(game, i);
        if (mouseIsActive && lines[size_t(i)].height && input.mouseX >= choiceArea.left &&
            input.mouseX < choiceArea.right && input.mouseY >= choiceArea.top && input.mouseY < choiceArea.bottom) {
            line = i;
            break;
        }
    }
    if (input.mouseButtons[0].pressed) return CloseWith(game, line, Confirm);
    if (input.mouseButtons[1].pressed && cancel != -1) return CloseWith(game, cancel, Cancel);
}

void ChoiceWindow::CloseWith(Game& game, int result, int sound) {
    line = result;
    Close(game);
    game.sound->PlaySystemSound(game, game.state.system.choiceSounds[size_t(sound)]);
}

void ChoiceWindow::Close(Game& game) {
    game.now.dialogue.choices.request.Answer(line);
    if (game.now.dialogue.message.heldOpen) {  // the message above the choices closes with them
        game.now.dialogue.message.heldOpen = false;
        game.now.dialogue.message.closeRequested = true;
    }
    Reset(game);
}

void ChoiceWindow::Reset(Game& game) {
    Dialogue& dialogue = game.now.dialogue;
    open = false;
    dialogue.choices.lines.clear();
    dialogue.choices.request.open = dialogue.choices.closeRequested = false;
    dialogue.choices.line = -1;
}

library::Rect ChoiceWindow::FrameArea(const Game& game) const {
    if (UsesOldLayout(game)) {
        const OldLayout& old = FindOldLayout(game);
        library::Rect frame = old.frame;
        if (game.data.rules.oldestChoiceFrame) frame.bottom = old.oldestFrameBottom;
        return OffsetEdges(area, frame);
    }
    const auto [x, y] = Margin(game);
    return {area.left - x, area.top, area.right + x, area.bottom + 2 * y};
}

library::Rect ChoiceWindow::CursorArea(const Game& game, int choice) const {
    const TextLine& textLine = lines[size_t(choice)];
    const int top = area.top + textLine.top, bottom = top + textLine.height;
    if (UsesOldLayout(game)) {
        const int margin = OldMargin(game);
        return OffsetEdges({area.left, top + margin, area.right, bottom + margin}, FindOldLayout(game).cursor);
    }
    const auto [x, y] = Margin(game);
    const int zoom = game.run.start.screenScale, paddingX = std::min(x, 4) / zoom, paddingY = 3 / zoom;
    return {area.left - paddingX, top + y - paddingY, area.right + paddingX, bottom + y + paddingY};
}

void ChoiceWindow::Draw(Game& game) {
    if (!open) return;
    const SystemState& system = game.state.system;
    const int zoom = game.run.start.screenScale;
    const auto& [wait, frame, cursor] = *game.windowImages;
    const library::Ink ink = ScreenInk(game);
    if (frame && system.choiceFrame && frameOpacity) {
        library::Ink fading = ink;
        fading.opacity = frameOpacity;
        DrawFrame(*frame, 1, 0, FrameArea(game), zoom, fading);
    }
    if (cursor.image && (!system.choiceFrame || frameOpacity == Opaque)) {
        library::Ink pulsing = ink;
        pulsing.opacity = std::abs(pulse - 70) + 185;
        constexpr library::Blend blends[] = {library::Blend::Mix, library::Blend::Add, library::Blend::Subtract,
                                             library::Blend::Multiply};
        pulsing.blend = blends[std::clamp(system.choiceCursorBlend, 0, 3)];
        DrawFrame(*cursor.image, cursor.frames, cursor.FrameAt(cursorTick), CursorArea(game, line), zoom, pulsing);
    }
    if (delay <= 0) text.DrawText(game, ink);
}

}  // namespace varn
