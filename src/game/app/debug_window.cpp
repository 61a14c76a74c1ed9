#include "game/app/debug_window.h"

#include <algorithm>
#include <cmath>

#include "game/app/notice.h"
#include "game/data/error_report.h"
#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/owned_handle.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/window/window.h"
#include "platform/system.h"
#include "platform/utf8.h"
#include "platform/window.h"

namespace varn {
namespace {

constexpr int Width = 198, Height = 479, ReservedWidth = 200;  // ReservedWidth is space on the display
constexpr int ButtonWidth = 56, FooterHeight = 29, Margin = 3, LineHeight = 13;
constexpr size_t ShownBytes = 2000;
constexpr int WheelStep = 40;  // a third of a notch scrolls by one line

constexpr library::Color Background = {250, 250, 250}, Edge = {130, 130, 130}, Footer = {225, 225, 225}, Black;

library::Rect ButtonIn(int width, int height) {
    return {width - ButtonWidth, height - FooterHeight + 1, width - 1, height - 1};
}

// The contents are laid out in the desktop's logical units, so that they scale on a HiDPI display.
int ToUnits(const platform::WindowState& state, int pixels) { return int(std::lround(pixels / state.scale)); }

std::string_view EndOf(std::string_view text) {
    if (text.ends_with('\n')) text.remove_suffix(1);
    if (text.size() > ShownBytes) text.remove_prefix(text.size() - ShownBytes);
    while (!text.empty() && (text[0] & 0xC0) == 0x80) text.remove_prefix(1);  // skip a partial character
    return text;
}

void DrawContents(std::string_view text, int& linesBack, int width, int height) {
    const library::OwnedHandle font =
        library::MakeFont({.face = Localize("MS Gothic"), .size = 11, .smoothing = library::Smoothing::Plain})
            .ValueOr(-1);
    const int footerTop = height - FooterHeight;
    library::DrawBox({0, 0, width, footerTop}, Background);
    const auto lines = platform::BreakLines(EndOf(text), width - 2 * Margin,
                                            [&](std::string_view line) { return library::GetTextWidth(line, font); });
    const size_t rows = size_t(std::max(footerTop / LineHeight, 1));
    const size_t above = lines.size() - std::min(lines.size(), rows);
    linesBack = std::clamp(linesBack, 0, int(above));
    int y = 0;
    const size_t first = above - size_t(linesBack);
    for (size_t i = first; i < std::min(first + rows, lines.size()); ++i, y += LineHeight)
        library::DrawText(lines[i], {Margin, y}, {.font = font, .color = Black});

    const library::Rect button = ButtonIn(width, height);
    const auto centre = [&](const library::Rect& area, std::string_view label) {
        const int x = (area.left + area.right - library::GetTextWidth(label, font)) / 2;
        library::DrawText(label, {x, (area.top + area.bottom - LineHeight) / 2}, {.font = font, .color = Black});
    };
    library::DrawBox({0, footerTop, width, height}, Footer);
    library::DrawBox(button, Background);
    library::DrawBoxOutline(button, Edge);
    centre({0, button.top, button.left, button.bottom}, Localize(" F3:Debug Window On/Off"));
    centre(button, Localize("Save Log"));
}

}  // namespace

void DebugWindow::Open(Game& game) {
    platform::Window* const owner = library::GetMainWindow();
    if (!owner) return;
    const platform::Rect inside = owner->State().clientArea, frame = owner->FrameWidths();
    const auto displays = platform::ListDisplays();
    const size_t display = size_t(owner->State().display);
    const auto pixels = [scale = owner->State().scale](int units) { return int(std::lround(units * scale)); };
    const int right = display < displays.size() ? displays[display].area.right : inside.right + pixels(ReservedWidth);
    const int left = std::min(inside.right + frame.right + 2, right - pixels(ReservedWidth)),
              top = inside.top - frame.top;
    window = platform::Window::Open({.title = Localize("Debug Window"),
                                     .width = pixels(Width),
                                     .height = pixels(Height),
                                     .position = {{left, top}},
                                     .resizable = true,
                                     .owner = owner});
    game.run.debugText.clear();
    changed = true;
    clicks = 0;
    wheel = linesBack = 0;
}

void DebugWindow::Refresh(const Game& game) {
    if (!window) return;
    const platform::WindowState& state = window->State();
    if (state.closeRequested) return Close();
    if (const int lines = (state.wheel - wheel) / WheelStep) {
        wheel += lines * WheelStep;
        linesBack += lines;
        changed = true;
    }
    if (std::exchange(bytes, game.run.debugText.size()) != bytes) {
        changed = true;
        linesBack = 0;
    }
    if (!changed && exposeCount == state.exposeCount) return;
    changed = false;
    exposeCount = state.exposeCount;

    const int width = ToUnits(state, state.clientArea.Width()), height = ToUnits(state, state.clientArea.Height());
    const library::OwnedHandle contents =
        library::MakeTexture({width, height}, {.format = library::TextureFormat::XRGB8, .renderTarget = true})
            .ValueOr(-1);
    const library::DrawOn onContents(contents);
    DrawContents(game.run.debugText, linesBack, width, height);
    if (const auto image = library::ReadTexture(contents))
        window->ShowImage(reinterpret_cast<const uint32_t*>(image->pixels), width, height, image->pitch,
                          {0, 0, state.clientArea.Width(), state.clientArea.Height()}, false);
}

void DebugWindow::Update(Game& game) {
    Refresh(game);
    if (!window) return;
    const platform::WindowState state = window->State();
    if (clicks == state.clicks) return;
    clicks = state.clicks;
    const library::Rect button =
        ButtonIn(ToUnits(state, state.clientArea.Width()), ToUnits(state, state.clientArea.Height()));
    if (ToUnits(state, state.clickX) >= button.left && ToUnits(state, state.clickY) >= button.top) SaveLog(game);
}

void DebugWindow::SaveLog(Game& game) {
    constexpr std::string_view name = "DebugLog.txt";
    if (const auto written = WriteTextFile(name, ReplaceAll(game.run.debugText, "\r\n", "\n")); !written)
        return ReportFile(Localize("Write Error"), written.GetError().text);
    platform::OpenWithDesktop(GamePath() + std::string(name));
    ShowNotice(game, Localize("Saved the contents of the debug window to DebugLog.txt"));
}

void ToggleDebugWindow(Game& game) {
    DebugWindow& window = *game.run.debugWindow;
    window.IsOpen() ? window.Close() : window.Open(game);
}

}  // namespace varn
