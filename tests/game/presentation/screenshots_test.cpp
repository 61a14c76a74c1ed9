// Compares rendered messages and choices with reference images.
#include "game/presentation/choice_window.h"
#include "game/presentation/fonts.h"
#include "game/presentation/message_window.h"
#include "game/presentation/window_images.h"
#include "library/graphics/textures.h"
#include "tests/game/presentation/text_world.h"
#include "tests/support/reference_image.h"

namespace varn {
namespace {

struct Scene {
    const char* name;
    int frames;  // number of frames to run before drawing
    const char* message;
    std::vector<std::string> choices;
};

const Scene Scenes[] = {
    {"message_japanese",
     400,
     "\\r[灯台,とうだい]の\\c[4]油\\i[12]\\c[0]が切れた。\n"
     "\\E\\c[1]急いで\\N\\c[0]\\f[28]運んで\\f[20]くれ！\\.\n"
     "<C>\\cE[3]\\wE[2]港灯\\N \\img[Picture/Flag.png] \\font[1]茶屋Inn\\font[0]\n"
     "<R>\\sh+影の\\sh-文字",
     {}},
    {"message_english",
     400,
     "The \\r[lamp,light] needs \\c[4]oil\\i[12]\\c[0].\n"
     "\\E\\c[1]Hurry,\\N\\c[0] \\f[28]bring\\f[20] it up!\\.\n"
     "<C>\\cE[3]\\wE[2]Harbour\\N \\img[Picture/Flag.png] \\font[1]Inn\\font[0]\n"
     "<R>\\sh+a shadow\\sh- and \\A-jagged\\A+ text",
     {}},
    {"message_half_typed", 5, "The \\r[lamp,light] needs \\c[4]oil\\i[12]\\c[0].\n\\c[1]Hurry!", {}},
    {"choices", 30, "Which way?", {"To the \\c[3]pier", "", "灯台へ", ""}},
};

class Screenshots : public TextWorld, public testing::WithParamInterface<Scene> {
protected:
    void DrawScene(const Scene& scene) {
        SaveImage("Window/Frame.png", {12, 12}, 0xC0303860);
        SaveImage("Window/Cursor.png", {12, 12}, 0x60FFE080);
        SaveImage("Window/Skin.png", {8, 8}, 0xFFFFA000);
        DataTable& windows = game.now.system.Edit(sys::WindowImages);
        windows.fields = AssignFieldIndices({{"File", true}, {"Frames"}});
        for (const char* name : {"Window/Skin.png", "Window/Frame.png", "Window/Cursor.png"})
            windows.entries.push_back({.numbers = {1}, .texts = {name}});
        LoadWindowImages(game);
        SetFontSlotFace(game, 1, "Noto Serif CJK JP");

        SystemState& system = game.state.system;
        system.messageY = 100;
        system.waitCursorX = Width / 2;
        system.waitCursorY = 120;
        system.choiceX = Width / 2;
        system.choiceY = 20;
        game.now.dialogue.message.text = CodesToTokens(scene.message);
        game.now.dialogue.message.request.Ask();
        if (!scene.choices.empty()) {
            game.now.dialogue.message.heldOpen = true;
            game.now.dialogue.choices.lines = scene.choices;
            for (std::string& choice : game.now.dialogue.choices.lines) choice = CodesToTokens(choice);
        }
        for (int frame = 0; frame < scene.frames; ++frame) {
            game.now.dialogue.choiceWindow->Update(game);
            game.now.dialogue.messageWindow->Update(game);
        }
        library::ClearScreen();
        library::DrawBox({0, 0, Width, Height}, {50, 70, 90});
        game.now.dialogue.messageWindow->Draw(game);
        game.now.dialogue.choiceWindow->Draw(game);
    }
};

TEST_P(Screenshots, MatchTheReferenceImages) {
    DrawScene(GetParam());
    support::ExpectMatchesReference(GetParam().name, *library::ReadTexture(library::BackScreen));
    EXPECT_TRUE(reports.empty());
}

INSTANTIATE_TEST_SUITE_P(, Screenshots, testing::ValuesIn(Scenes),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace varn
