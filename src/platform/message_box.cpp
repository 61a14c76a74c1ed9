// Implements ShowMessageBox (window.h). We draw the box ourselves, as SDL's requires X server fonts or another program.
#include <SDL.h>

#include <algorithm>
#include <cstdio>
#include <utility>

#include "platform/font_faces.h"
#include "platform/input.h"
#include "platform/system.h"
#include "platform/utf8.h"
#include "platform/window.h"

namespace platform {
namespace {

constexpr uint32_t BackgroundColor = 0xFAFAFA, BorderColor = 0x828282, ButtonColor = 0xE1E1E1;
using Key::Escape, Key::Enter, Key::Space, Key::NumEnter;

struct Canvas {
    int width, height;
    std::vector<uint32_t> pixels = std::vector<uint32_t>(size_t(width) * size_t(height), BackgroundColor);

    void Fill(const Rect& box, uint32_t color) {
        for (int y = std::max(box.top, 0); y < std::min(box.bottom, height); ++y)
            for (int x = std::max(box.left, 0); x < std::min(box.right, width); ++x)
                pixels[size_t(y) * size_t(width) + size_t(x)] = color;
    }
};

// Draws text in one face and size.
class Pen {
public:
    Pen(FontFace& face, int em) : face(face), size{.em = em, .baseline = em} {}
    int LineHeight() const { return size.em * 3 / 2; }

    // Draws the text, or only measures it if `image` is null. Returns the x coordinate of its end.
    int Write(std::u32string_view text, int x, int top, Canvas* image = nullptr) const {
        GlyphBitmap glyph;
        for (const char32_t code : text) {
            if (!face.Render(code, 0, size, glyph)) continue;
            for (int i = 0; image && i < glyph.width * glyph.height; ++i) {
                const int column = x + glyph.left + i % glyph.width, row = top + glyph.top + i / glyph.width;
                const uint32_t gray = uint32_t(BackgroundColor & 0xFF) * (255u - glyph.coverage[size_t(i)]) / 255;
                if (glyph.coverage[size_t(i)]) image->Fill({column, row, column + 1, row + 1}, gray * 0x010101);
            }
            x += glyph.advance;
        }
        return x;
    }

private:
    FontFace& face;
    const GlyphSize size;
};

std::u32string ToCodes(std::string_view text) {
    std::u32string codes;
    for (size_t at = 0; const char32_t code = ReadCharCode(text, at);)
        if (code >= ' ') codes += code;
    return codes;
}

// Blocks until the player closes the box, by any means. Returns false if no font or window is available.
bool ShowBox(const std::string& title, const std::string& text) {
    const auto displays = ListDisplays();
    const auto face = OpenFontFace("Meiryo");  // proportional in both Japanese and English
    if (displays.empty() || !face) return false;
    const double scale = displays[0].scale;
    const int em = int(16 * scale), margin = em,
              maxWidth = std::min(40 * em, displays[0].workArea.Width() - 4 * margin);
    const Pen pen(*face, em);

    const auto widthOf = [&](std::string_view line) { return pen.Write(ToCodes(line), 0, 0); };
    const auto lines = BreakLines(text, maxWidth, widthOf);
    int width = 16 * em;
    for (const std::string& line : lines) width = std::max(width, widthOf(line));
    const int buttonTop = 2 * margin + int(lines.size()) * pen.LineHeight(), buttonHeight = 2 * em;
    Canvas image{width + 2 * margin, buttonTop + buttonHeight + margin};
    for (size_t i = 0; i < lines.size(); ++i)
        pen.Write(ToCodes(lines[i]), margin, margin + int(i) * pen.LineHeight(), &image);
    const int middle = image.width / 2;
    const Rect button = {middle - 3 * em, buttonTop, middle + 3 * em, buttonTop + buttonHeight};
    image.Fill(button, BorderColor);
    image.Fill({button.left + 1, button.top + 1, button.right - 1, button.bottom - 1}, ButtonColor);
    pen.Write(U"OK", middle - widthOf("OK") / 2, button.top + em * 2 / 5, &image);

    const auto window = Window::Open({.title = title, .width = image.width, .height = image.height});
    if (!window) return false;
    window->Raise();
    unsigned clicks = 0;
    // Ignore keys that were already down. Wait for the closing key or click to be released, so the game won't see it.
    for (bool released = false, closed = false, held = true; !closed || held;) {
        window->PumpEvents();
        RecallPresses();
        const WindowState& state = window->State();
        if (state.closeRequested) break;
        const Rect clientArea = {0, 0, state.clientArea.Width(), state.clientArea.Height()};
        window->ShowImage(image.pixels.data(), image.width, image.height, image.width * 4, clientArea, true);
        const auto& keys = KeysDown();
        const bool keyDown = keys[Enter] || keys[NumEnter] || keys[Space] || keys[Escape];
        held = keyDown || GetMouse().buttons;
        closed |= released && keyDown;
        if (std::exchange(clicks, state.clicks) != state.clicks)
            closed |= state.clickX >= button.left && state.clickX < button.right && state.clickY >= button.top &&
                      state.clickY < button.bottom;
        released |= !held;
        window->WaitForEvents(30);
    }
    return true;
}

bool CanShowBoxes() {
    const bool hasDisplay = !(EnvironmentValue("DISPLAY").empty() && EnvironmentValue("WAYLAND_DISPLAY").empty());
    return hasDisplay && !IsDisplayHidden();
}

}  // namespace

void ShowMessageBox(const std::string& title, const std::string& text) {
    if (!CanShowBoxes() || (!ShowBox(title, text) && SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_INFORMATION, title.c_str(),
                                                                              text.c_str(), nullptr) != 0))
        std::fprintf(stderr, "%s: %s\n", title.c_str(), text.c_str());
}

}  // namespace platform
