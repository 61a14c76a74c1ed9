// A test fixture: a 320 x 240 game that uses the software renderer, with text colours, one icon and one image.
#pragma once
#include <algorithm>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "game/data/text.h"
#include "game/data/tokens.h"
#include "game/presentation/fonts.h"
#include "game/presentation/images.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/image/image.h"
#include "library/image/image_file.h"
#include "library/library.h"
#include "library/window/window.h"
#include "platform/window.h"
#include "tests/game/state/game_world.h"
#include "tests/support/support.h"

namespace varn {

// Converts formatting codes to tokens, as commands do before they pass a text on.
inline std::string CodesToTokens(std::string_view text) {
    std::string result;
    while (!text.empty()) {
        const auto form =
            std::ranges::find_if(TokenForms, [text](const TokenForm& each) { return text.starts_with(each.code); });
        if (form == std::end(TokenForms)) {
            result += text[0];
            text.remove_prefix(1);
            continue;
        }
        text.remove_prefix(form->code.size());
        const size_t end = form->digits ? text.find(']') : 0;
        result += MakeToken(*form, ReadNumber(text.substr(0, end)));
        text.remove_prefix(form->digits ? end + 1 : 0);
    }
    return result;
}

class TextWorld : public GameWorld {
protected:
    static constexpr int Width = 320, Height = 240;

    void SetUp() override { Start(library::Renderer::Software); }
    void Start(library::Renderer renderer) {
        platform::UseHiddenDisplay();
        EXPECT_TRUE(library::ChangeScreenMode({Width, Height}));
        library::SelectRenderer(renderer);
        ASSERT_TRUE(library::StartLibrary());
        library::SetRunsInBackground(true);
        library::SetRenderTarget(library::BackScreen);

        game.run.start.screenWidth = Width;
        game.run.start.screenHeight = Height;
        game.run.start.softMode = renderer == library::Renderer::Software;
        game.run.start.dataFolder = folder / "";
        game.state.system.messageFontSize = 20;
        game.state.system.messageDelay = 0;
        const int colors[][3] = {{255, 255, 255}, {255, 80, 80},  {80, 255, 80},
                                 {90, 150, 255},  {255, 220, 60}, {0, 0, 0}};
        DataTable& table = game.now.system.Edit(sys::TextColors);
        table.fields = AssignFieldIndices({{"Red"}, {"Green"}, {"Blue"}});
        for (const auto& [red, green, blue] : colors) table.entries.push_back({.numbers = {red, green, blue}});
        table.entries.resize(14, {.numbers = {200, 220, 255}});
        SaveImage("BasicData/icon012.png", {16, 16}, 0xFFFFD040);
        SaveImage("Picture/Flag.png", {24, 12}, 0xFFE04040);
        SetupFontFaces(game);
    }
    void TearDown() override {
        game.images = {};
        ClearFontCache(game);
        game.now.dialogue = {};
        game.windowImages = {};
        library::EndLibrary();
        platform::UseHiddenDisplay(false);
    }

    // Saves an image of a box with a dark border and one transparent corner.
    void SaveImage(std::string_view name, library::Size size, uint32_t color) {
        library::Image image = library::MakeImage(size.width, size.height, library::ARGB32);
        for (int y = 0; y < size.height; ++y)
            for (int x = 0; x < size.width; ++x) {
                const bool isBorder = x == 0 || y == 0 || x == size.width - 1 || y == size.height - 1;
                image.Row<uint32_t>(y)[x] = x + y < 5 ? 0 : isBorder ? 0xFF202020 : color;
            }
        std::filesystem::create_directories(std::filesystem::path(folder / name).parent_path());
        ASSERT_TRUE(library::WritePNG(folder / name, image, 1));
    }

    const TemporaryGameFolder folder;
};

}  // namespace varn
