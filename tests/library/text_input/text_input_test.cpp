#include "library/text_input/text_input.h"

#include <gtest/gtest.h>

#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/window/window.h"
#include "platform/input.h"
#include "platform/window.h"
#include "tests/support/devices.h"

using namespace library;

namespace {

class TypedText : public testing::Test {
protected:
    void SetUp() override {
        platform::UseHiddenDisplay();
        SetMainWindowTitle("typed text");
        ASSERT_TRUE(StartWindow());
        SelectRenderer(Renderer::Software);
        ASSERT_TRUE(StartGraphics());
        StartFonts();
        StartTextInput();
        SetRenderTarget(BackScreen);
        SetDefaultFont({.size = 20});
    }
    void TearDown() override {
        EndTextInput();
        EndFonts();
        EndGraphics();
        EndWindow();
        platform::UseHiddenDisplay(false);
    }
    static uint32_t Pixel(int x, int y) {
        return *ReadTexture(BackScreen, Rect{x, y, x + 1, y + 1})->Row<uint32_t>(0) & 0xFFFFFF;
    }
    static void Draw(int field) {
        ClearScreen();
        DrawTextInput(100, 50, field);
    }
};

}  // namespace

TEST_F(TypedText, ComesFromTheInputMethod) {
    const int field = MakeTextInput({.maxLength = 30});
    SetTextInputText("勇", field);
    EXPECT_EQ(GetTextInputState(field), TextInputState::Editing);
    support::Commit("x");  // before the field is active
    PumpMessages();
    ActivateTextInput(field);

    // The composition is drawn after the text. Its last character is being converted.
    support::Compose("しゃた", 2, 1);
    PumpMessages();
    EXPECT_EQ(GetTextInputText(field), "勇");
    Draw(field);
    const int width = GetTextWidth("勇", DefaultFont);
    EXPECT_EQ(Pixel(100 + width, 69), 0xFFFF00u);
    EXPECT_EQ(Pixel(100 + 3 * width, 69), 0xFF0000u);
    EXPECT_EQ(Pixel(100 + 3 * width, 50 + 20 + 3), 0xFFFFFFu) << "the underline";
    EXPECT_EQ(Pixel(100 + 4 * width + 1, 69), 0u);

    support::Commit("者𠮷");
    PumpMessages();
    EXPECT_EQ(GetTextInputText(field), "勇者𠮷");
    Draw(field);
    EXPECT_EQ(Pixel(100 + 3 * width + 1, 69), 0xFFFFFFu) << "the cursor";
    EXPECT_EQ(Pixel(100 + 3 * width + 2, 69), 0u);

    PushInputChar(13);
    PumpMessages();
    EXPECT_EQ(GetTextInputState(field), TextInputState::Entered);
    DeleteTextInput(field);
    EXPECT_EQ(GetTextInputState(field), TextInputState::None);
}

TEST_F(TypedText, IsSelectedEvenByABriefShiftPress) {
    constexpr int left = 0x40000050;
    const int field = MakeTextInput({.maxLength = 30});
    SetTextInputText("abc", field);
    ActivateTextInput(field);
    support::TapKey(left, support::Modifier::Shift);
    support::TapKey(left, support::Modifier::Shift);
    support::Commit("x");
    PumpMessages();
    EXPECT_EQ(GetTextInputText(field), "ax");
}

TEST_F(TypedText, IsNotFinishedByAltEnter) {
    const int field = MakeTextInput({.maxLength = 30});
    ActivateTextInput(field);
    support::TapKey('\r', support::Modifier::Alt);
    PumpMessages();
    EXPECT_EQ(GetTextInputState(field), TextInputState::Editing);
    support::TapKey('\r');
    PumpMessages();
    EXPECT_EQ(GetTextInputState(field), TextInputState::Entered);
}

TEST_F(TypedText, ReachesTheProgramWithoutAField) {
    const auto typed = [] {
        support::Commit("é");
        support::TapKey('\b');
        PumpMessages();
        const char32_t first = TakeInputChar();
        return std::pair(first, TakeInputChar());
    };
    EXPECT_EQ(typed(), std::pair(U'\0', U'\0'));
    SetCharInput(true);
    EXPECT_EQ(typed(), std::pair(U'é', U'\b'));
    const int field = MakeTextInput({.maxLength = 30});
    ActivateTextInput(field);
    ActivateTextInput(-1);
    EXPECT_EQ(typed(), std::pair(U'é', U'\b')) << "still enabled after the field is deactivated";
    SetCharInput(false);
    EXPECT_EQ(typed(), std::pair(U'\0', U'\0'));
}

TEST_F(TypedText, CanBeCutAndPasted) {
    const struct {
        bool multiLine;
        const char *clipboard, *text;
    } cases[] = {{false, "a\r\n\x1B\tb", "ab"}, {true, "a\r\nb", "a\n\nb"}};
    constexpr char32_t SelectAll = 1, Cut = 24, Paste = 22;
    for (const auto& c : cases) {
        const int field = MakeTextInput({.maxLength = 30, .cancelAllowed = true, .multiLine = c.multiLine});
        ActivateTextInput(field);
        WriteClipboardText(c.clipboard);
        PushInputChar(Paste);
        UpdateTextInput();
        EXPECT_EQ(GetTextInputText(field), c.text);
        for (const char32_t code : {SelectAll, Cut}) PushInputChar(code);
        UpdateTextInput();
        EXPECT_EQ(GetTextInputText(field), "");
        EXPECT_EQ(ReadClipboardText(), c.text);
        DeleteTextInput(field);
    }
}

TEST_F(TypedText, ScrollsToKeepTheCursorVisible) {
    const int field = MakeTextInput({.maxLength = 99, .multiLine = true});
    ActivateTextInput(field);
    SetTextInputText("1\n2\n3\n4\n5", field);
    SetDrawArea({0, 0, 640, 50 + 3 * 26});  // three lines
    Draw(field);
    const int width = GetTextWidth("5", DefaultFont);
    EXPECT_EQ(Pixel(100 + width, 50 + 2 * 26 + 19), 0xFFFFFFu) << "the cursor on the last line";
    constexpr char32_t Home = 26, Up = 30;
    for (const char32_t code : {Home, Up, Up, Up}) PushInputChar(code);
    UpdateTextInput();
    Draw(field);
    EXPECT_EQ(Pixel(100, 50 + 19), 0xFFFFFFu) << "the cursor on the second line, now at the top";
    DeleteTextInput(field);
}
