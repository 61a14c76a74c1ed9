// The boxes of window.h, drawn here: those of SDL need fonts of the X server, or another program.
#include <SDL.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <span>
#include <utility>

#include "platform/font_faces.h"
#include "platform/input.h"
#include "platform/system.h"
#include "platform/utf8.h"
#include "platform/window.h"

namespace platform {
namespace {

constexpr uint32_t Paper = 0xFAFAFA, Edge = 0x828282, Button = 0xE1E1E1;
using Key::Escape, Key::Enter, Key::Space, Key::NumEnter;

struct Picture {
    int width, height;
    std::vector<uint32_t> pixels = std::vector<uint32_t>(size_t(width) * size_t(height), Paper);

    void Fill(const Rect& box, uint32_t color) {
        for (int y = std::max(box.top, 0); y < std::min(box.bottom, height); ++y)
            for (int x = std::max(box.left, 0); x < std::min(box.right, width); ++x)
                pixels[size_t(y) * size_t(width) + size_t(x)] = color;
    }
};

// Text of one size in the system's usual face.
class Pen {
public:
    Pen(FontFace& face, int em) : face(face), size{.em = em, .baseLine = em} {}
    int LineHeight() const { return size.em * 3 / 2; }

    // Draws the text, or only measures it; the answer is its end.
    int Write(std::u32string_view text, int x, int top, Picture* picture = nullptr) const {
        GlyphPicture glyph;
        for (const char32_t code : text) {
            if (!face.Render(code, 0, size, glyph)) continue;
            for (int i = 0; picture && i < glyph.width * glyph.height; ++i) {
                const int column = x + glyph.left + i % glyph.width, row = top + glyph.top + i / glyph.width;
                const uint32_t light = uint32_t(Paper & 0xFF) * (255u - glyph.coverage[size_t(i)]) / 255;
                if (glyph.coverage[size_t(i)]) picture->Fill({column, row, column + 1, row + 1}, light * 0x010101);
            }
            x += glyph.advance;
        }
        return x;
    }

    // Lines no wider than this, but for a space at the end. Latin words stay whole.
    std::vector<std::u32string> Break(const std::u32string& text, int width) const {
        std::vector<std::u32string> lines(1);
        for (const char32_t code : text) {
            std::u32string& line = lines.back();
            if (code == '\n') {
                lines.emplace_back();
            } else if (code >= ' ') {
                line += code;
                if (code == ' ' || Write(line, 0, 0) <= width) continue;
                const size_t word = code > ' ' && code < 0x7F ? line.rfind(U' ') + 1 : 0;
                std::u32string rest = line.substr(word ? word : line.size() - 1);
                line.resize(line.size() - rest.size());
                lines.push_back(std::move(rest));
            }
        }
        return lines;
    }

private:
    FontFace& face;
    const GlyphSize size;
};

std::u32string ToCodes(const std::string& text) {
    std::u32string codes;
    for (size_t at = 0; const char32_t code = ReadCharCode(text, at);) codes += code;
    return codes;
}

// The number of the button that was pressed; the last one also stands for Escape and for closing the box. None: there
// is no font or no window.
std::optional<int> Ask(const std::string& title, const std::string& text, std::span<const std::string> labels) {
    const auto displays = ListDisplays();
    const auto face = OpenFontFace("Meiryo");  // its letters are as wide as they look, in both languages
    if (displays.empty() || !face) return {};
    const double scale = displays[0].scale;
    const int em = int(16 * scale), margin = em, widest = std::min(40 * em, displays[0].workArea.Width() - 4 * margin);
    const Pen pen(*face, em);

    const auto lines = pen.Break(ToCodes(text), widest);
    int width = 16 * em, left = 0;
    for (const auto& line : lines) width = std::max(width, pen.Write(line, 0, 0));
    const int buttonTop = 2 * margin + int(lines.size()) * pen.LineHeight(), buttonHeight = 2 * em;
    Picture picture{width + 2 * margin, buttonTop + buttonHeight + margin};
    for (size_t i = 0; i < lines.size(); ++i) pen.Write(lines[i], margin, margin + int(i) * pen.LineHeight(), &picture);
    std::vector<Rect> buttons;
    for (const std::string& label : labels) {
        const std::u32string codes = ToCodes(label);
        const int textWidth = pen.Write(codes, 0, 0), buttonWidth = std::max(textWidth + 2 * em, 6 * em);
        const Rect box = {left, buttonTop, left + buttonWidth, buttonTop + buttonHeight};
        buttons.push_back(box);
        left = box.right + margin;
    }
    const int shift = (picture.width - left + margin) / 2;
    for (size_t i = 0; i < buttons.size(); ++i) {
        Rect& box = buttons[i];
        box.left += shift, box.right += shift;
        picture.Fill(box, Edge);
        picture.Fill({box.left + 1, box.top + 1, box.right - 1, box.bottom - 1}, Button);
        const std::u32string codes = ToCodes(labels[i]);
        pen.Write(codes, (box.left + box.right - pen.Write(codes, 0, 0)) / 2, box.top + em * 2 / 5, &picture);
    }

    SDL_Window* const game = SDL_GetKeyboardFocus();
    const auto window = Window::Open({.title = title, .width = picture.width, .height = picture.height});
    if (!window) return {};
    if (game) SDL_SetWindowModalFor(static_cast<SDL_Window*>(window->Handle()), game);
    window->Raise();
    std::optional<int> answer;
    unsigned clicks = 0;
    bool released = false;  // keys that were down before mean nothing
    // What has answered is let go before the game sees it.
    for (bool held = true; !answer || held;) {
        window->PumpEvents();
        const WindowState& state = window->State();
        const Rect inside = {0, 0, state.inside.Width(), state.inside.Height()};
        window->ShowPicture(picture.pixels.data(), picture.width, picture.height, picture.width * 4, inside, true);
        const auto& keys = KeysDown();
        const bool decides = keys[Enter] || keys[NumEnter] || keys[Space];
        held = decides || keys[Escape] || GetMouse().buttons;
        if (released && !answer && decides) answer = 0;
        if (state.closeRequested || (released && keys[Escape])) answer = int(labels.size()) - 1;
        if (std::exchange(clicks, state.clicks) != state.clicks)
            for (size_t i = 0; i < buttons.size(); ++i)
                if (state.clickX >= buttons[i].left && state.clickX < buttons[i].right &&
                    state.clickY >= buttons[i].top && state.clickY < buttons[i].bottom)
                    answer = int(i);
        released |= !held;
        if (state.closeRequested) break;
        window->WaitForEvents(30);
    }
    return answer;
}

bool CanShowBoxes() {
    const bool hasDisplay = !(EnvironmentValue("DISPLAY").empty() && EnvironmentValue("WAYLAND_DISPLAY").empty());
    return hasDisplay && !IsDisplayHidden();
}

}  // namespace

void ShowMessageBox(const std::string& title, const std::string& text) {
    const std::string labels[] = {"OK"};
    if (!CanShowBoxes() ||
        (!Ask(title, text, labels) &&
         SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_INFORMATION, title.c_str(), text.c_str(), nullptr) != 0))
        std::fprintf(stderr, "%s: %s\n", title.c_str(), text.c_str());
}

bool AskYesOrNo(const std::string& title, const std::string& text) {
    if (!CanShowBoxes()) return false;
    const std::string labels[] = {"はい / Yes", "いいえ / No"};
    if (const auto answer = Ask(title, text, labels)) return *answer == 0;
    const SDL_MessageBoxButtonData buttons[] = {
        {SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT, 1, labels[0].c_str()},
        {SDL_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, 0, labels[1].c_str()},
    };
    const SDL_MessageBoxData box = {SDL_MESSAGEBOX_INFORMATION, nullptr, title.c_str(), text.c_str(),
                                    int(std::size(buttons)),    buttons, nullptr};
    int answer = 0;
    return SDL_ShowMessageBox(&box, &answer) == 0 && answer == 1;
}

}  // namespace platform
