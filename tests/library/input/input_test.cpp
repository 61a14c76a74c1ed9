#include "library/input/input.h"

#include <gtest/gtest.h>

#include "library/window/window.h"
#include "platform/report.h"
#include "platform/window.h"
#include "tests/support/devices.h"
#include "tests/support/screen.h"

using namespace library;
using support::Eventually;
using support::VirtualPad;
using support::VirtualScreen;

namespace {

bool PumpUntil(const std::function<bool()>& isTrue) {
    return Eventually([&] { return PumpMessages() && isTrue(); });
}

class ConnectedPads : public testing::Test {
protected:
    void SetUp() override {
        platform::UseHiddenDisplay();
        SetMainWindowTitle("pads");
        ASSERT_TRUE(StartWindow());
        reported.clear();
        platform::SetReportHook([](std::string_view line) { reported += line; });
        StartInput();
    }
    void TearDown() override {
        platform::SetReportHook(nullptr);
        EndWindow();
        platform::UseHiddenDisplay(false);
    }
    static Pad Read(int pad) {
        PumpMessages();
        return GetPad(pad).value_or(Pad());
    }
    static inline std::string reported;  // the diagnostic messages reported so far
};

}  // namespace

TEST_F(ConnectedPads, GamepadsUseAStandardLayout) {
    VirtualPad pad(VirtualPad::Gamepad);
    ASSERT_TRUE(PumpUntil([] { return Read(1).hats[0] == -1 && GetPadButtons(1) == 0; }));
    EXPECT_TRUE(reported.starts_with("Pad 1: ") && reported.ends_with(" (known layout)")) << reported;

    enum Axis { X, Y, RightX, RightY, LeftTrigger, RightTrigger };
    const struct {
        int axis, value;
        int Pad::*read;
        int expected, bits;
    } axes[] = {
        {X, -32768, &Pad::x, -1000, 2},    {X, 32767, &Pad::x, 1000, 4},         {X, 11000, &Pad::x, 0, 0},
        {X, 20000, &Pad::x, 400, 4},       {Y, -32768, &Pad::y, -1000, 8},       {Y, 32767, &Pad::y, 1000, 1},
        {RightX, 20000, &Pad::rx, 400, 0}, {RightY, -32768, &Pad::ry, -1000, 0},
    };
    for (const auto& c : axes) {
        pad.SetAxis(c.axis, c.value);
        EXPECT_EQ(Read(1).*c.read, c.expected) << c.axis << " at " << c.value;
        EXPECT_EQ(GetPadButtons(1), c.bits) << c.axis << " at " << c.value;
        pad.SetAxis(c.axis, 0);
    }
    SetPadDeadZone(1, 0.15);
    pad.SetAxis(X, 11000);
    EXPECT_GT(Read(1).x, 0);
    pad.SetAxis(X, 0);

    pad.SetAxis(LeftTrigger, 32767);
    EXPECT_EQ(Read(1).z, 1000);
    pad.SetAxis(RightTrigger, 32767);
    EXPECT_EQ(Read(1).z, 0);
    const auto raw = GetGamepad(1);
    ASSERT_TRUE(raw);
    EXPECT_EQ(raw->leftTrigger, 255);
    EXPECT_TRUE(IsGamepad(1));
    EXPECT_FALSE(IsGamepad(2));
    EXPECT_EQ(CheckAnyInputDown(2), std::nullopt);

    enum Button { South, East, Up = 11, Down, Left, Right };
    const struct {
        std::vector<int> pressed;
        int hat, bits;
    } buttons[] = {{{Up}, 0, 8},        {{Up, Right}, 4500, 0xC},   {{Up, Down}, 0, 8}, {{Left, Down}, 22500, 3},
                   {{South}, -1, 0x10}, {{East, Right}, 9000, 0x24}};
    for (const auto& c : buttons) {
        for (const int button : c.pressed) pad.Press(button);
        EXPECT_EQ(Read(1).hats[0], c.hat);
        EXPECT_EQ(GetPadButtons(1), c.bits);
        for (const int button : c.pressed) pad.Press(button, false);
    }
}

TEST_F(ConnectedPads, OtherPadsReportRawButtonsAndHats) {
    VirtualPad pad(VirtualPad::Joystick, 2, 12, 1);
    ASSERT_TRUE(PumpUntil([] { return GetPad(1) || GetPad(2); }));
    const int number = GetPad(1) ? 1 : 2;  // a pad keeps its number from an earlier test
    EXPECT_TRUE(reported.starts_with("Pad " + std::to_string(number)) && reported.ends_with(" (unknown layout)"))
        << reported;
    const struct { int hat, angle, bits; } hats[] = {{1, 0, 8}, {3, 4500, 0xC}, {6, 13500, 5}, {8, 27000, 2}};
    for (const auto& c : hats) {
        pad.SetHat(0, c.hat);
        EXPECT_EQ(Read(number).hats[0], c.angle);
        EXPECT_EQ(GetPadButtons(number), c.bits);
    }
    pad.SetHat(0, 0);
    pad.Press(11);
    Read(number);
    EXPECT_EQ(GetPadButtons(number), 0x10 << 11);
    EXPECT_FALSE(GetGamepad(number));
    EXPECT_FALSE(IsGamepad(number));
    EXPECT_EQ(CheckAnyInputDown(2), Key::None);
    EXPECT_FALSE(GetPad(9));
}

TEST_F(ConnectedPads, InfrequentPollingLosesNoPresses) {
    VirtualPad gamepad(VirtualPad::Gamepad), joystick(VirtualPad::Joystick);
    ASSERT_TRUE(PumpUntil([] { return GetPad(1) && GetPad(2); }));
    const auto tapPad = [](VirtualPad& pad, int button) {
        pad.Press(button);
        PumpMessages();
        pad.Press(button, false);
    };
    const struct {
        std::function<void()> tap;
        std::function<bool()> isDown;
    } devices[] = {
        {[] { support::TapKey('z'); }, [] { return IsKeyDown(Key::Z); }},
        {[&] { tapPad(gamepad, 0); }, [] { return GetPadButtons(1) == 0x10; }},
        {[&] { tapPad(joystick, 3); }, [] { return GetPadButtons(2) == 0x80; }},
    };
    for (const auto& device : devices) {
        SCOPED_TRACE(&device - devices);
        std::string states;
        const auto poll = [&](int pumps) {
            while (pumps-- > 0) PumpMessages();
            RecallPresses();
            states += device.isDown() ? '1' : '0';
        };
        poll(1);
        device.tap();
        poll(3);
        device.tap();  // a second press, which must not look like one long press
        for (const int pumps : {3, 3, 1}) poll(pumps);
        EXPECT_EQ(states, "01010");
        device.tap();
        PumpMessages();
        PumpMessages();
        EXPECT_FALSE(device.isDown()) << "the press is not reported until it is recalled";
        RecallPresses();
    }
}

// A hidden window receives no focus events of its own.
TEST_F(ConnectedPads, AReopenedWindowIgnoresTheEventsOfTheEarlierOne) {
    Read(1);  // pads keep the event queue alive while no window is open
    EndWindow();
    platform::UseHiddenDisplay(false);
    {
        VirtualScreen screen;
        ASSERT_TRUE(StartWindow());
        ASSERT_TRUE(PumpUntil([] { return GetMainWindow()->FrameWidths().top > 0 && IsMainWindowActive(); }));
        screen.RunXdotool("click 1 key z");
        GetMainWindow()->WaitForEvents(1000);  // as while the game is paused; the events stay in the queue
        EndWindow();
    }
    platform::UseHiddenDisplay();
    ASSERT_TRUE(StartWindow());
    PumpMessages();
    EXPECT_TRUE(IsMainWindowActive());
    EXPECT_FALSE(CheckAnyInputDown(5));
}

TEST(Input, MousePositionIsInScreenPixelsInAScaledWindow) {
    VirtualScreen screen;
    ASSERT_TRUE(screen.Works());
    SetMainWindowTitle("input");
    SetWindowScreenSize({320, 240});
    SetWindowScaleRate(2, -1);
    ASSERT_TRUE(StartWindow());
    const auto clientArea = [] { return GetMainWindow()->State().clientArea; };
    // The window's position is not final until it has a frame.
    ASSERT_TRUE(PumpUntil([&] { return GetMainWindow()->FrameWidths().top > 0 && IsMainWindowActive(); }));
    ASSERT_TRUE(PumpUntil([&] { return clientArea().Width() == 640; }));
    screen.RunXdotool("mousemove " + std::to_string(clientArea().left + 201) + " " +
                      std::to_string(clientArea().top + 100) + " click 3 click 5 click 5 click 4");
    EXPECT_TRUE(PumpUntil([] { return GetMouseButtons() == 2; }));
    EXPECT_EQ(GetMousePosition(), (Point{100, 50}));
    ASSERT_TRUE(PumpUntil([] { return GetMouseWheelRotation(false) == 1; })) << "reversing restarts the count";
    EXPECT_EQ(GetMouseWheelRotation(true), 1);
    EXPECT_EQ(GetMouseWheelRotation(true), 0);
    ASSERT_TRUE(PumpUntil([] { return GetMouseButtons() == 0; }));
    RecallPresses();
    EXPECT_EQ(GetMouseButtons(), 2);

    screen.RunXdotool("mousemove_relative 20 0");
    ASSERT_TRUE(PumpUntil([] { return GetMousePosition() == Point{110, 50}; }));
    const Point corner = GetMainWindowPosition();
    MoveMainWindow(corner.x - 40, corner.y - 20);
    EXPECT_TRUE(PumpUntil([] { return GetMousePosition() == Point{130, 60}; })) << "the window moved, not the mouse";

    screen.RunXdotool("keydown Right");
    EXPECT_TRUE(PumpUntil([] { return IsKeyDown(Key::Right); }));
    EXPECT_EQ(GetPadButtons(1 + WithKeyboard), PadRight);
    EXPECT_EQ(CheckAnyInputDown(1), Key::Right);
    EXPECT_FALSE(CheckAnyInputDown(4));
    screen.RunXdotool("keyup Right");
    EXPECT_TRUE(PumpUntil([] { return !CheckAnyInputDown(7); }));
    EndWindow();
}
