#include <limits>

#include "game/presentation/choice_window.h"
#include "game/presentation/message_window.h"
#include "game/presentation/pictures.h"
#include "game/presentation/window_images.h"
#include "tests/game/presentation/text_world.h"

namespace varn {
namespace {

class Windows : public TextWorld {
protected:
    // Runs `count` frames. The current input applies only to the first one.
    void RunFrames(int count) {
        for (; count > 0; --count) {
            game.now.dialogue.choiceWindow->Update(game);
            game.now.dialogue.messageWindow->Update(game);
            game.state.pictures->UpdateAll(game);
            game.input = {};
        }
    }
    void Press(InputButton& button) {
        button.pressed = true;
        RunFrames(1);
    }
    void Ask(std::vector<std::string> choices) {
        game.now.dialogue.choices.lines = std::move(choices);
        game.now.dialogue.choices.request.Ask();
    }
    void Say(std::string_view text) {
        game.now.dialogue.message.text = CodesToTokens(text);
        game.now.dialogue.message.request.Ask();
    }
    bool MessageOpen() const { return game.now.dialogue.message.request.open; }
    bool ChoiceOpen() const { return game.now.dialogue.choices.request.open; }
    int Result() const { return game.now.dialogue.choices.request.result; }
};

TEST_F(Windows, ShowMessagesUntilAKeyIsPressed) {
    Say("Hello\\!world");
    RunFrames(60);
    EXPECT_TRUE(MessageOpen());
    Press(game.input.confirm);  // continues past the key wait
    EXPECT_TRUE(MessageOpen());
    RunFrames(60);
    Press(game.input.cancel);
    EXPECT_FALSE(MessageOpen());
    EXPECT_EQ(game.now.dialogue.message.text, "");

    Say("Bye\\^");
    RunFrames(60);
    EXPECT_FALSE(MessageOpen());

    Say("Your name?");
    game.state.system.textInputState = 1;  // during text input, the key belongs to the text field
    RunFrames(60);
    Press(game.input.confirm);
    EXPECT_TRUE(MessageOpen());
    game.state.system.textInputState = 0;
    Press(game.input.confirm);
    EXPECT_FALSE(MessageOpen());

    game.state.system.messageSpeed = 0;
    Say("!");
    RunFrames(60);
    Press(game.input.confirm);
    EXPECT_FALSE(MessageOpen());

    Say("Closed by a script");
    RunFrames(2);
    game.now.dialogue.message.closeRequested = true;
    RunFrames(1);
    EXPECT_FALSE(MessageOpen());
}

// For example, a parallel event may move the message to make room for the speaker's portrait.
TEST_F(Windows, LetScriptsMoveAMessageUntilItAppears) {
    SystemState& system = game.state.system;
    const struct {
        int delay, movedAfter;  // frames
        bool moves;
    } cases[] = {{0, 0, true}, {0, 1, false}, {1, 1, true}, {5, 5, true}, {5, 6, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        system.messageDelay = c.delay;
        system.messageY = 10;
        Say("\\i[12]");
        RunFrames(c.movedAfter);
        system.messageY = 100;
        RunFrames(30);
        library::ClearScreen();
        game.now.dialogue.messageWindow->Draw(game);
        const library::Image screen = *library::ReadTexture(library::BackScreen);
        EXPECT_EQ(screen.Row<uint32_t>((c.moves ? 100 : 10) + 8)[16] & 0xFFFFFF, 0xFFD040u);
        Press(game.input.confirm);
    }
}

TEST_F(Windows, DoNotPassTheirKeysToTextPictures) {
    ShowPictures(game, 1, 1, {.kind = PictureKind::Text, .source = CodesToTokens("a\\!b")});
    const auto isTyped = [&] { return game.state.pictures->Find(1)->GetProperty(game, PropertyCode::Typed); };
    Say("Hello");
    RunFrames(60);
    Press(game.input.confirm);
    EXPECT_FALSE(MessageOpen());
    RunFrames(60);
    EXPECT_FALSE(isTyped());
    Ask({"Yes", "No"});
    RunFrames(60);
    Press(game.input.confirm);
    EXPECT_FALSE(ChoiceOpen());
    RunFrames(60);
    EXPECT_FALSE(isTyped());
    Press(game.input.confirm);
    RunFrames(60);
    EXPECT_TRUE(isTyped());
}

// Scripts can set any value, and none may cause an overflow.
TEST_F(Windows, ExtremePositionsDoNotOverflow) {
    for (const int position : {std::numeric_limits<int>::min(), std::numeric_limits<int>::max()}) {
        SystemState& system = game.state.system;
        system.messageX = system.messageY = system.choiceX = system.choiceY = system.choiceCursorBlend = position;
        system.choiceMargin = {position, position};
        Say("Hello");
        Ask({"Yes", "No"});
        game.now.dialogue.message.heldOpen = true;
        for (int i = 0; i < 60; ++i) {
            RunFrames(1);
            game.now.dialogue.messageWindow->Draw(game);
            game.now.dialogue.choiceWindow->Draw(game);
        }
        Press(game.input.confirm);
        EXPECT_FALSE(ChoiceOpen());
    }
}

TEST_F(Windows, LetThePlayerSelectAChoice) {
    const int down = 2, up = 8;
    const struct {
        std::vector<std::string> lines;
        int start;
        std::vector<int> moves;
        int result;
    } cases[] = {
        {{"a", "b", "c"}, 0, {}, 0}, {{"a", "b", "c"}, 5, {}, 2},       {{"a", "", "c"}, 0, {down}, 2},
        {{"a", "", "c"}, 1, {}, 2},  {{"a", "b", "c"}, 0, {up, up}, 1},
    };
    for (const auto& c : cases) {
        game.state.system.choiceStart = c.start;
        Ask(c.lines);
        RunFrames(10);
        EXPECT_EQ(game.state.system.choiceStart, 0);
        for (const int move : c.moves) {
            game.input.dirVerticalRepeat = move;
            RunFrames(1);
        }
        EXPECT_EQ(game.now.dialogue.choices.line, c.result);
        Press(game.input.confirm);
        EXPECT_FALSE(ChoiceOpen());
        EXPECT_EQ(Result(), c.result);
        EXPECT_EQ(game.now.dialogue.choices.line, -1);
    }
}

TEST_F(Windows, CloseChoicesOnlyInWaysTheScriptAllows) {
    const struct {
        int cancel, options;
        void (*press)(Game&);
        int result;  // -1: nothing happens
    } cases[] = {
        {-1, 0, [](Game& game) { game.input.cancel.pressed = true; }, -1},
        {97, 0, [](Game& game) { game.input.cancel.pressed = true; }, 97},
        {-1, 0, [](Game& game) { game.input.directionButtons[game.input.Left].pressed = true; }, -1},
        {-1, 1, [](Game& game) { game.input.directionButtons[game.input.Left].pressed = true; }, 98},
        {-1, 2, [](Game& game) { game.input.directionButtons[game.input.Right].pressed = true; }, 99},
        {-1, 0, [](Game& game) { game.now.dialogue.choices.closeRequested = true; }, 0},
        {-1, 4, [](Game& game) { game.now.dialogue.choices.closeRequested = true; }, 100},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.result);
        game.now.dialogue.choices.cancel = c.cancel;
        game.now.dialogue.choices.options = c.options;
        Ask({"a", "b"});
        RunFrames(10);
        c.press(game);
        RunFrames(1);
        EXPECT_EQ(ChoiceOpen(), c.result == -1);
        if (c.result != -1) {
            EXPECT_EQ(Result(), c.result);
        }
        game.now.dialogue.choiceWindow->Reset(game);
    }
}

TEST_F(Windows, KeepAMessageOpenDuringItsChoices) {
    Say("Well\\.\\.?");
    game.now.dialogue.message.heldOpen = true;
    Ask({"Yes", "No"});
    RunFrames(20);
    EXPECT_EQ(game.now.dialogue.choices.line, -1);  // the message is still being typed
    RunFrames(60);
    EXPECT_EQ(game.now.dialogue.choices.line, 0);
    Press(game.input.confirm);
    EXPECT_FALSE(ChoiceOpen());
    EXPECT_FALSE(MessageOpen());
}

TEST_F(Windows, CancelChoicesThatHaveNoText) {
    Say("Well?");
    game.now.dialogue.message.heldOpen = true;
    game.now.dialogue.choices.cancel = 97;
    game.state.system.choiceStart = 1;
    Ask({CodesToTokens("\\c[1]"), ""});
    RunFrames(60);
    EXPECT_FALSE(ChoiceOpen());
    EXPECT_EQ(Result(), 97);
    EXPECT_EQ(game.state.system.choiceStart, 0) << "the initial selection must not carry over to the next choices";
    EXPECT_TRUE(MessageOpen());  // stays open so that the player can read it
    Press(game.input.confirm);
    EXPECT_FALSE(MessageOpen());
}

TEST_F(Windows, SelectChoicesWithTheMouse) {
    game.state.system.mouseOperatesWindows = true;
    game.state.system.choiceX = 100;
    game.state.system.choiceY = 50;
    Ask({"first", "second"});
    RunFrames(10);
    const auto hover = [this](int moved) {
        game.input.mouseX = 100;
        game.input.mouseY = 50 + 14 + 26 + 10;  // margin, first line, half of the second
        game.input.mouseMoveX = moved;
        RunFrames(1);
    };
    hover(0);
    EXPECT_EQ(game.now.dialogue.choices.line, 0);  // a stationary mouse doesn't move the selection
    hover(1);
    EXPECT_EQ(game.now.dialogue.choices.line, 1);
    game.input.mouseButtons[0].pressed = true;
    RunFrames(1);
    EXPECT_EQ(Result(), 1);
}

TEST_F(Windows, ReloadTheirImagesWhenTheFilesChange) {
    const std::string files[] = {"Window/Wait.png", "Window/Frame.png", "Window/Cursor.png"};  // in table order
    DataTable& images = game.now.system.Edit(sys::WindowImages);
    images.fields = AssignFieldIndices({{"File", true}, {"Frames"}});
    for (const std::string& file : files) images.entries.push_back({.numbers = {1}, .texts = {file}});
    game.state.system.choiceMargin = {20, 20};
    const auto shows = [this](uint32_t color) {
        library::ClearScreen();
        game.now.dialogue.messageWindow->Draw(game);
        game.now.dialogue.choiceWindow->Draw(game);
        const library::Image screen = *library::ReadTexture(library::BackScreen);
        for (int y = 0; y < Height; ++y)
            if (std::ranges::any_of(std::span(screen.Row<uint32_t>(y), Width),
                                    [color](uint32_t pixel) { return (pixel & 0xFFFFFF) == color; }))
                return true;
        return false;
    };
    const auto save = [this](const std::string& file, uint32_t color) {
        SaveImage(file, {24, 24}, 0xFF000000 | color);
        InvalidateFiles(game, {file});
    };
    LoadWindowImages(game);  // none of the files exists yet
    Say("!");
    RunFrames(60);
    for (const uint32_t color : {0x20C040, 0x4060E0}) {
        save(files[0], color);
        EXPECT_TRUE(MessageOpen());
        EXPECT_TRUE(shows(color));
    }
    Press(game.input.confirm);
    Ask({"Yes", "No"});
    RunFrames(60);
    for (const uint32_t color : {0xC02040, 0xE060E0}) {
        save(files[1], color);
        EXPECT_TRUE(shows(color));
        ReleaseImages(game);  // as on each new map
    }
}

TEST_F(Windows, BlendTheChoiceCursorAsTheScriptSelects) {
    SaveImage("Window/Cursor.png", {24, 24}, 0xFF404040);
    DataTable& images = game.now.system.Edit(sys::WindowImages);
    images.fields = AssignFieldIndices({{"File", true}, {"Frames"}});
    images.entries = {{}, {}, {.numbers = {1}, .texts = {"Window/Cursor.png"}}};
    LoadWindowImages(game);
    game.state.system.choiceX = 160;
    game.state.system.choiceY = 50;
    Ask({"          "});
    RunFrames(140);  // one pulse, which ends with an opaque cursor
    for (const auto& [blend, red] : {std::pair{0, 0x40}, {1, 0xD0}, {2, 0x50}, {3, 0x24}}) {
        game.state.system.choiceCursorBlend = blend;
        library::DrawBox({0, 0, Width, Height}, {0x90, 0x90, 0x90});
        game.now.dialogue.choiceWindow->Draw(game);
        const library::Image screen = *library::ReadTexture(library::BackScreen);
        EXPECT_NEAR(screen.Row<uint32_t>(50 + 14 + 10)[160] >> 16 & 0xFF, red, 1) << blend;
    }
}

}  // namespace
}  // namespace varn
