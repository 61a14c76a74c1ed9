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
        device->Update({image.get()}, {0, 0, 2, 2}, pixels, 8);
    }
    void TearDown() override {
        image.reset();
        device.reset();
        window.reset();
        screen.reset();
    }

    // Pumps events and presents frames, as a game does, until the condition holds.
    bool Until(const std::function<bool(const WindowState&)>& isTrue) {
        return Eventually([&] {
            window->PumpEvents();
            const Rect& inside = window->State().clientArea;
            device->Present(*image, {0, 0, inside.Width(), inside.Height()}, gpu::Filter::Point, false);
            return isTrue(window->State());
        });
    }
    bool UntilKey(Key key, bool down) {
        return Until([&](const WindowState&) { return KeysDown()[key] == down; });
    }
    bool FindOnScreen(uint32_t upperRight, Rect& inside) {
        for (int y = 0; y < VirtualScreen::Height; y += 40)
            for (int x = 0; x < VirtualScreen::Width; x += 40)
                if (screen->PixelAt(x, y) == upperRight) {
                    inside = {x - 160, y, x + 160, y + 240};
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
    ASSERT_TRUE(Until([](const WindowState& state) { return state.active && SizeOf(state) == std::pair(320, 240); }));
    const bool placed = GetParam() == VirtualScreen::X11;
    Rect inside = window->State().clientArea;
    // Wayland doesn't report window positions, so search the screen for the image's top-right quarter.
    if (!placed) {
        ASSERT_TRUE(Until([&](const WindowState&) { return FindOnScreen(0x00FF00, inside); }));
    }
    screen->Do("mousemove " + std::to_string(inside.left + 100) + " " + std::to_string(inside.top + 50) +
               " mousedown 1");
    ASSERT_TRUE(Until([](const WindowState&) { return GetMouse().buttons == 1; }));
    if (placed) {
        EXPECT_EQ(GetMouse().x, 100);
        EXPECT_EQ(GetMouse().y, 50);
    }
    screen->Do("mouseup 1 click 5 click 5 click 6");  // scrolls down, then sideways
    EXPECT_TRUE(Until([](const WindowState&) { return GetMouse().buttons == 0 && WheelRotation() == -240; }));
    TakeWheelRotation(-240);
    EXPECT_EQ(WheelRotation(), 0);

    screen->Do("keydown Left");
    EXPECT_TRUE(UntilKey(Key::Left, true));
    screen->Do("keyup Left");
    EXPECT_TRUE(UntilKey(Key::Left, false));
    screen->Do("key z");  // pressed and released immediately
    EXPECT_TRUE(UntilKey(Key::Z, true));
    EXPECT_TRUE(TakeTyped().empty()) << "text input is off";
    StartTextInput();
    screen->Do("key a BackSpace");
    std::vector<Typed> typed;
    EXPECT_TRUE(Until([&](const WindowState&) {
        for (Typed& entry : TakeTyped()) typed.push_back(std::move(entry));
        return typed.size() == 2;
    }));
    EXPECT_EQ(typed.at(0).text, "a");
    EXPECT_EQ(typed.at(1).key, EditKey::Backspace);

    if (!placed) return;  // on Wayland, a window can't take the focus before it shows an image
    support::Compose("かな", 0, 2);
    EXPECT_TRUE(Until([](const WindowState&) { return GetComposition().text == "かな"; }));
    const auto other = Window::Open({.title = "other"});  // takes the focus
    EXPECT_TRUE(Until([](const WindowState& state) { return !state.active; }));
    EXPECT_EQ(GetComposition().text, "");
}

TEST_P(OpenWindow, CanOwnASecondWindow) {
    if (GetParam() != VirtualScreen::X11) GTEST_SKIP() << "Wayland doesn't report window positions";
    ASSERT_TRUE(Until([](const WindowState& state) { return state.active; }));
    auto beside =
        Window::Open({.title = "beside", .width = 100, .height = 80, .position = {{900, 300}}, .owner = window.get()});
    ASSERT_TRUE(beside);
    const std::vector<uint32_t> background(100 * 80, 0xFF123456);
    const auto pixel = [&](int x, int y) {
        const Rect& inside = beside->State().clientArea;
        return screen->PixelAt(inside.left + x, inside.top + y);
    };
    EXPECT_TRUE(Until([&](const WindowState& state) {
        beside->ShowImage(background.data(), 100, 80, 400, {0, 0, 100, 80}, false);
        return state.active && pixel(50, 40) == 0x123456;
    }));

    const Rect inside = beside->State().clientArea;
    screen->Do("mousemove " + std::to_string(inside.left + 30) + " " + std::to_string(inside.top + 20) + " click 1");
    EXPECT_TRUE(Until([&](const WindowState&) {
        EXPECT_EQ(GetMouse().buttons, 0u);
        return beside->State().clicks == 1;
    }));
    EXPECT_EQ(beside->State().clickX, 30);
    EXPECT_EQ(beside->State().clickY, 20);
    EXPECT_TRUE(Until([](const WindowState& state) { return state.active; }));
    screen->Do("click 4 click 4");
    EXPECT_TRUE(Until([&](const WindowState&) { return beside->State().wheel == 240; }));
    EXPECT_EQ(WheelRotation(), 0);
    screen->Do("key z");
    EXPECT_TRUE(UntilKey(Key::Z, true));
    beside.reset();
    EXPECT_TRUE(Until([](const WindowState& state) { return state.active && !state.closeRequested; }));
}

TEST_P(OpenWindow, ChangesSizeAndMode) {
    ASSERT_TRUE(Until([](const WindowState& state) { return state.active && SizeOf(state) == std::pair(320, 240); }));
    window->SetSize(640, 480);
    EXPECT_TRUE(Until([](const WindowState& state) { return SizeOf(state) == std::pair(640, 480); }));

    window->SetFullScreen(true);
    EXPECT_TRUE(Until([](const WindowState& state) {
        return state.fullScreen && SizeOf(state) == std::pair(VirtualScreen::Width, VirtualScreen::Height);
    }));
    EXPECT_TRUE(Until([&](const WindowState&) {
        return screen->PixelAt(5, 5) == 0xFF0000 && screen->PixelAt(VirtualScreen::Width - 5, 5) == 0x00FF00 &&
               screen->PixelAt(5, VirtualScreen::Height - 5) == 0x0000FF;
    }));
    window->SetFullScreen(false);
    EXPECT_TRUE(
        Until([](const WindowState& state) { return !state.fullScreen && SizeOf(state) == std::pair(640, 480); }));

    window->Maximize();
    EXPECT_TRUE(Until([](const WindowState& state) { return state.maximized && state.clientArea.Width() > 1000; }));
    window->Restore();
    EXPECT_TRUE(
        Until([](const WindowState& state) { return !state.maximized && SizeOf(state) == std::pair(640, 480); }));

    // A size imposed by the window manager, as when tiling, overrides SetSize.
    window->Maximize();
    ASSERT_TRUE(Until([](const WindowState& state) { return state.maximized && state.clientArea.Width() > 1000; }));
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
    std::optional<std::pair<int, int>> Find(uint32_t color) const {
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
        return window->ShowImage(pixels.data(), 320, 240, 1280, {0, 0, 320, 240}, false) && Find(0x123456);
    }));
    const std::vector<uint32_t> others(320 * 240, 0xFF654321);
    EXPECT_TRUE(Eventually([&] {
        window->PumpEvents();
        return window->ShowImage(others.data(), 320, 240, 1280, {0, 0, 320, 240}, false, Window::Rows{20, 220}) &&
               Find(0x654321);
    }));
    EXPECT_TRUE(Find(0x123456)) << "the rows above and below are unchanged";
}

TEST_P(Desktop, ShowsAMessageBoxUntilItIsDismissed) {
    constexpr uint32_t background = 0xFAFAFA, button = 0xE1E1E1;
    for (const char* const key : {"Return", "Escape"}) {
        auto player = std::async(std::launch::async, [&] {
            const bool seen = Eventually([&] { return Find(button).has_value(); });
            // Counts the dark pixels of the text at the top of the box, away from the button.
            int ink = 0;
            const auto position = Find(background).value_or(std::pair(0, 0));
            for (int y = position.second; y < position.second + 24; ++y)
                for (int x = position.first; x < position.first + 160; ++x) ink += screen->PixelAt(x, y) < 0x404040;
            screen->Do(std::string("key ") + key);
            return seen ? ink : 0;
        });
        ShowMessageBox("確認", "起動に失敗しました。\nもう一度、試しますか？本当に試しますか？");
        EXPECT_GT(player.get(), 100);
        RecallPresses();
        EXPECT_EQ(std::ranges::count(KeysDown(), true), 0) << "the key that closed it must not reach the game";
    }
}

TEST_P(Desktop, MessageBoxesWrapAtWordBoundaries) {
    std::string text;
    for (size_t i = 0; i < 600; ++i) text += 'H' + std::string(i * i % 101 % 4, 'I') + ' ';  // words of varying length
    auto player = std::async(std::launch::async, [&] {
        Eventually([&] { return Find(0xE1E1E1).has_value(); });
        auto [left, top] = Find(0xFAFAFA).value_or(std::pair(0, 0));
        while (screen->PixelAt(left - 1, top) == 0xFAFAFA) --left;
        while (screen->PixelAt(left, top - 1) == 0xFAFAFA) --top;
        std::vector<int> begins;  // offset of the vertical stroke of each line's first letter
        for (int line = 0; line < 18; ++line) {
            int x = left;
            while (x < left + 100 && screen->PixelAt(x, top + 16 + line * 24 + 8) > 0x808080) ++x;
            begins.push_back(x - left);
        }
        screen->Do("key Return");
        return begins;
    });
    ShowMessageBox("message", text);
    const std::vector<int> begins = player.get();
    EXPECT_LT(begins[0], 30);
    EXPECT_EQ(begins, std::vector<int>(18, begins[0]));
}

TEST(Windows, AllGetACloseRequestWhenTheProgramQuits) {
    UseHiddenDisplay();
    auto game = Window::Open({.title = "game"}), question = Window::Open({.title = "question"});
    ASSERT_TRUE(game && question);
    support::EndProgram();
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
        const char* sign;
    } keys[] = {{21, Key::Circumflex, "^"},   {34, Key::At, "@"}, {35, Key::LeftBracket, "["},  {48, Key::Colon, ":"},
                {51, Key::RightBracket, "]"}, {38, Key::A, "a"},  {49, Key::Kanji, "半角/全角"}};
    for (const auto& key : keys) {
        screen.Do("key " + std::to_string(key.code));
        EXPECT_TRUE(Eventually([&] {
            window->PumpEvents();
            return KeysDown()[key.key];
        })) << key.sign;
    }
}
