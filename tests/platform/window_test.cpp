#include "platform/window.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <future>

#include "platform/gpu/device.h"
#include "platform/input.h"
#include "tests/support/devices.h"
#include "tests/support/screen.h"

using namespace platform;
using support::Eventually;
using support::VirtualScreen;

namespace {

bool HasWeston() { return std::system("command -v weston >/dev/null") == 0; }

// Runs the same tests on X11 and Wayland.
class OpenWindow : public testing::TestWithParam<VirtualScreen::Kind> {
protected:
    void SetUp() override {
        if (GetParam() == VirtualScreen::Wayland && !HasWeston()) GTEST_SKIP() << "weston is not installed";
        screen.emplace(GetParam());
        ASSERT_TRUE(screen->Works());
        std::string error;
        window = Window::Open({.title = "window", .width = 320, .height = 240, .resizable = true}, &error);
        ASSERT_TRUE(window) << error;
        device = gpu::OpenDevice(*window);
        ASSERT_TRUE(device);
        image = device->CreateTexture({.width = 2, .height = 2, .usage = gpu::Sampled | gpu::Target});
        const uint32_t pixels[4] = {0xFFFF0000, 0xFF00FF00, 0xFF0000FF, 0xFFFFFFFF};
        device->Upload({image.get()}, {0, 0, 2, 2}, pixels, 8);
    }
    void TearDown() override {
        image.reset();
        device.reset();
        window.reset();
        screen.reset();
    }

    // Pumps events and presents frames, as a game does, until the condition holds.
    bool PumpUntil(const std::function<bool(const WindowState&)>& condition) {
        return Eventually([&] {
            window->PumpEvents();
            const Rect& clientArea = window->State().clientArea;
            device->Present(*image, {0, 0, clientArea.Width(), clientArea.Height()}, gpu::Filter::Point, false);
            return condition(window->State());
        });
    }
    bool PumpUntilKey(Key key, bool down) {
        return PumpUntil([&](const WindowState&) { return KeysDown()[key] == down; });
    }
    bool FindOnScreen(uint32_t upperRight, Rect& clientArea) {
        for (int y = 0; y < VirtualScreen::Height; y += 40)
            for (int x = 0; x < VirtualScreen::Width; x += 40)
                if (screen->PixelAt(x, y) == upperRight) {
                    clientArea = {x - 160, y, x + 160, y + 240};
                    return true;
                }
        return false;
    }
    static std::pair<int, int> SizeOf(const WindowState& state) {
        return {state.clientArea.Width(), state.clientArea.Height()};
    }

    std::optional<VirtualScreen> screen;
    std::unique_ptr<Window> window;
    std::unique_ptr<gpu::Device> device;
    std::shared_ptr<gpu::Texture> image;
};

INSTANTIATE_TEST_SUITE_P(, OpenWindow, testing::Values(VirtualScreen::X11, VirtualScreen::Wayland),
                         [](const auto& info) { return info.param == VirtualScreen::X11 ? "X11" : "Wayland"; });

}  // namespace

TEST_P(OpenWindow, ReceivesKeyboardAndMouseInput) {
    ASSERT_TRUE(
        PumpUntil([](const WindowState& state) { return state.active && SizeOf(state) == std::pair(320, 240); }));
    const bool reportsPosition = GetParam() == VirtualScreen::X11;
    Rect clientArea = window->State().clientArea;
    // Wayland doesn't report window positions, so search the screen for the image's top-right quarter.
    if (!reportsPosition) {
        ASSERT_TRUE(PumpUntil([&](const WindowState&) { return FindOnScreen(0x00FF00, clientArea); }));
    }
    screen->RunXdotool("mousemove " + std::to_string(clientArea.left + 100) + " " +
                       std::to_string(clientArea.top + 50) + " mousedown 1");
    ASSERT_TRUE(PumpUntil([](const WindowState&) { return GetMouse().buttons == 1; }));
    if (reportsPosition) {
        EXPECT_EQ(GetMouse().x, 100);
        EXPECT_EQ(GetMouse().y, 50);
    }
    screen->RunXdotool("mouseup 1 click 5 click 5 click 6");  // scrolls down, then sideways
    EXPECT_TRUE(PumpUntil([](const WindowState&) { return GetMouse().buttons == 0 && WheelRotation() == -240; }));
    ConsumeWheelRotation(-240);
    EXPECT_EQ(WheelRotation(), 0);

    screen->RunXdotool("keydown Left");
    EXPECT_TRUE(PumpUntilKey(Key::Left, true));
    screen->RunXdotool("keyup Left");
    EXPECT_TRUE(PumpUntilKey(Key::Left, false));
    screen->RunXdotool("key z");  // pressed and released immediately
    EXPECT_TRUE(PumpUntilKey(Key::Z, true));
    EXPECT_TRUE(TakeTypedInput().empty()) << "text input is off";
    StartTextInput();
    screen->RunXdotool("key a BackSpace");
    std::vector<TypedInput> typed;
    EXPECT_TRUE(PumpUntil([&](const WindowState&) {
        for (TypedInput& entry : TakeTypedInput()) typed.push_back(std::move(entry));
        return typed.size() == 2;
    }));
    EXPECT_EQ(typed.at(0).text, "a");
    EXPECT_EQ(typed.at(1).key, EditKey::Backspace);

    if (!reportsPosition) return;  // on Wayland, a window can't take the focus before it shows an image
    support::Compose("かな", 0, 2);
    EXPECT_TRUE(PumpUntil([](const WindowState&) { return GetComposition().text == "かな"; }));
    const auto other = Window::Open({.title = "other"});  // takes the focus
    EXPECT_TRUE(PumpUntil([](const WindowState& state) { return !state.active; }));
    EXPECT_EQ(GetComposition().text, "");
}

TEST_P(OpenWindow, CanOwnASecondWindow) {
    if (GetParam() != VirtualScreen::X11) GTEST_SKIP() << "Wayland doesn't report window positions";
    ASSERT_TRUE(PumpUntil([](const WindowState& state) { return state.active; }));
    auto secondWindow =
        Window::Open({.title = "beside", .width = 100, .height = 80, .position = {{900, 300}}, .owner = window.get()});
    ASSERT_TRUE(secondWindow);
    const std::vector<uint32_t> background(100 * 80, 0xFF123456);
    const auto pixel = [&](int x, int y) {
        const Rect& clientArea = secondWindow->State().clientArea;
        return screen->PixelAt(clientArea.left + x, clientArea.top + y);
    };
    EXPECT_TRUE(PumpUntil([&](const WindowState& state) {
        secondWindow->ShowImage(background.data(), 100, 80, 400, {0, 0, 100, 80}, false);
        return state.active && pixel(50, 40) == 0x123456;
    }));

    const Rect clientArea = secondWindow->State().clientArea;
    screen->RunXdotool("mousemove " + std::to_string(clientArea.left + 30) + " " + std::to_string(clientArea.top + 20) +
                       " click 1");
    EXPECT_TRUE(PumpUntil([&](const WindowState&) {
        EXPECT_EQ(GetMouse().buttons, 0u);
        return secondWindow->State().clicks == 1;
    }));
    EXPECT_EQ(secondWindow->State().clickX, 30);
    EXPECT_EQ(secondWindow->State().clickY, 20);
    EXPECT_TRUE(PumpUntil([](const WindowState& state) { return state.active; }));
    screen->RunXdotool("click 4 click 4");
    EXPECT_TRUE(PumpUntil([&](const WindowState&) { return secondWindow->State().wheel == 240; }));
    EXPECT_EQ(WheelRotation(), 0);
    screen->RunXdotool("key z");
    EXPECT_TRUE(PumpUntilKey(Key::Z, true));
    secondWindow.reset();
    EXPECT_TRUE(PumpUntil([](const WindowState& state) { return state.active && !state.closeRequested; }));
}

TEST_P(OpenWindow, ChangesSizeAndMode) {
    ASSERT_TRUE(
        PumpUntil([](const WindowState& state) { return state.active && SizeOf(state) == std::pair(320, 240); }));
    window->SetSize(640, 480);
    EXPECT_TRUE(PumpUntil([](const WindowState& state) { return SizeOf(state) == std::pair(640, 480); }));

    window->SetFullScreen(true);
    EXPECT_TRUE(PumpUntil([](const WindowState& state) {
        return state.fullScreen && SizeOf(state) == std::pair(VirtualScreen::Width, VirtualScreen::Height);
    }));
    EXPECT_TRUE(PumpUntil([&](const WindowState&) {
        return screen->PixelAt(5, 5) == 0xFF0000 && screen->PixelAt(VirtualScreen::Width - 5, 5) == 0x00FF00 &&
               screen->PixelAt(5, VirtualScreen::Height - 5) == 0x0000FF;
    }));
    window->SetFullScreen(false);
    EXPECT_TRUE(
        PumpUntil([](const WindowState& state) { return !state.fullScreen && SizeOf(state) == std::pair(640, 480); }));

    window->Maximize();
    EXPECT_TRUE(PumpUntil([](const WindowState& state) { return state.maximized && state.clientArea.Width() > 1000; }));
    window->Restore();
    EXPECT_TRUE(
        PumpUntil([](const WindowState& state) { return !state.maximized && SizeOf(state) == std::pair(640, 480); }));

    // A size imposed by the window manager, as when tiling, overrides SetSize.
    window->Maximize();
    ASSERT_TRUE(PumpUntil([](const WindowState& state) { return state.maximized && state.clientArea.Width() > 1000; }));
    window->SetSize(400, 300);
    window->PumpEvents();
    EXPECT_GT(window->State().clientArea.Width(), 1000);
}

namespace {

// For tests that don't need a window to be opened in advance.
class Desktop : public testing::TestWithParam<VirtualScreen::Kind> {
protected:
    void SetUp() override {
        if (GetParam() == VirtualScreen::Wayland && !HasWeston()) GTEST_SKIP() << "weston is not installed";
        screen.emplace(GetParam());
        ASSERT_TRUE(screen->Works());
    }
    // Returns the position of a pixel of this colour, wherever the desktop has placed the window.
    std::optional<std::pair<int, int>> FindPixel(uint32_t color) const {
        for (int y = 8; y < VirtualScreen::Height; y += 16)
            for (int x = 8; x < VirtualScreen::Width; x += 16)
                if (screen->PixelAt(x, y) == color) return std::pair(x, y);
        return {};
    }
    std::optional<VirtualScreen> screen;
};
INSTANTIATE_TEST_SUITE_P(, Desktop, testing::Values(VirtualScreen::X11, VirtualScreen::Wayland),
                         [](const auto& info) { return info.param == VirtualScreen::X11 ? "X11" : "Wayland"; });

}  // namespace

TEST_P(Desktop, ShowsImagesWithoutAGpuDevice) {
    const auto window = Window::Open({.title = "pixels", .width = 320, .height = 240});
    ASSERT_TRUE(window);
    const std::vector<uint32_t> pixels(320 * 240, 0xFF123456);
    EXPECT_TRUE(Eventually([&] {
        window->PumpEvents();
        return window->ShowImage(pixels.data(), 320, 240, 1280, {0, 0, 320, 240}, false) && FindPixel(0x123456);
    }));
    const std::vector<uint32_t> newPixels(320 * 240, 0xFF654321);
    EXPECT_TRUE(Eventually([&] {
        window->PumpEvents();
        return window->ShowImage(newPixels.data(), 320, 240, 1280, {0, 0, 320, 240}, false, Window::Rows{20, 220}) &&
               FindPixel(0x654321);
    }));
    EXPECT_TRUE(FindPixel(0x123456)) << "the rows above and below are unchanged";
}

TEST_P(Desktop, ShowsAMessageBoxUntilItIsDismissed) {
    constexpr uint32_t background = 0xFAFAFA, button = 0xE1E1E1;
    for (const char* const key : {"Return", "Escape"}) {
        auto userInput = std::async(std::launch::async, [&] {
            const bool isVisible = Eventually([&] { return FindPixel(button).has_value(); });
            // Counts the dark pixels of the text at the top of the box, away from the button.
            int darkPixels = 0;
            const auto position = FindPixel(background).value_or(std::pair(0, 0));
            for (int y = position.second; y < position.second + 24; ++y)
                for (int x = position.first; x < position.first + 160; ++x)
                    darkPixels += screen->PixelAt(x, y) < 0x404040;
            screen->RunXdotool(std::string("key ") + key);
            return isVisible ? darkPixels : 0;
        });
        ShowMessageBox("確認", "起動に失敗しました。\nもう一度、試しますか？本当に試しますか？");
        EXPECT_GT(userInput.get(), 100);
        RecallPresses();
        EXPECT_EQ(std::ranges::count(KeysDown(), true), 0) << "the key that closed it must not reach the game";
    }
}

TEST_P(Desktop, MessageBoxesWrapAtWordBoundaries) {
    std::string text;
    for (size_t i = 0; i < 600; ++i) text += 'H' + std::string(i * i % 101 % 4, 'I') + ' ';  // words of varying length
    auto userInput = std::async(std::launch::async, [&] {
        Eventually([&] { return FindPixel(0xE1E1E1).has_value(); });
        auto [left, top] = FindPixel(0xFAFAFA).value_or(std::pair(0, 0));
        while (screen->PixelAt(left - 1, top) == 0xFAFAFA) --left;
        while (screen->PixelAt(left, top - 1) == 0xFAFAFA) --top;
        std::vector<int> lineOffsets;  // offset of the vertical stroke of each line's first letter
        for (int line = 0; line < 18; ++line) {
            int x = left;
            while (x < left + 100 && screen->PixelAt(x, top + 16 + line * 24 + 8) > 0x808080) ++x;
            lineOffsets.push_back(x - left);
        }
        screen->RunXdotool("key Return");
        return lineOffsets;
    });
    ShowMessageBox("message", text);
    const std::vector<int> lineOffsets = userInput.get();
    EXPECT_LT(lineOffsets[0], 30);
    EXPECT_EQ(lineOffsets, std::vector<int>(18, lineOffsets[0]));
}

TEST(Windows, AllGetACloseRequestWhenTheProgramQuits) {
    UseHiddenDisplay();
    auto game = Window::Open({.title = "game"}), question = Window::Open({.title = "question"});
    ASSERT_TRUE(game && question);
    support::SendQuitEvent();
    question->PumpEvents();
    EXPECT_TRUE(question->State().closeRequested);
    question.reset();
    game->PumpEvents();
    EXPECT_TRUE(game->State().closeRequested);
    game.reset();
    UseHiddenDisplay(false);
}

TEST(Windows, RejectDroppedFilesAndText) {
    UseHiddenDisplay();
    auto window = Window::Open({});
    ASSERT_TRUE(window);
    EXPECT_FALSE(support::AcceptsDrops());
    window.reset();
    UseHiddenDisplay(false);
}

TEST(Keyboard, MapsJapaneseLayoutKeys) {
    VirtualScreen screen;
    ASSERT_TRUE(screen.Works());
    ASSERT_EQ(std::system("setxkbmap -layout jp -model jp106"), 0);
    const auto window = Window::Open({.title = "keys"});
    ASSERT_TRUE(window);
    ASSERT_TRUE(Eventually([&] {
        window->PumpEvents();
        return window->State().active;
    }));
    const struct {
        int code;  // X11 key code
        Key key;
        const char* label;
    } keys[] = {{21, Key::Circumflex, "^"},   {34, Key::At, "@"}, {35, Key::LeftBracket, "["},  {48, Key::Colon, ":"},
                {51, Key::RightBracket, "]"}, {38, Key::A, "a"},  {49, Key::Kanji, "半角/全角"}};
    for (const auto& key : keys) {
        screen.RunXdotool("key " + std::to_string(key.code));
        EXPECT_TRUE(Eventually([&] {
            window->PumpEvents();
            return KeysDown()[key.key];
        })) << key.label;
    }
}
