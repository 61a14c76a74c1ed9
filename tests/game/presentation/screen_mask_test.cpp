#include "game/presentation/screen_mask.h"

#include <limits>

#include "game/presentation/pictures.h"
#include "library/graphics/masks.h"
#include "tests/game/presentation/text_world.h"

namespace varn {
namespace {

class ScreenMask : public TextWorld {
protected:
    // Returns whether the pixel is hidden from a draw that requests masking, and from one that doesn't.
    std::pair<bool, bool> HiddenAt(int x, int y) {
        const auto hidden = [&](bool masked) {
            const auto pixel = [&](library::Color color) {
                library::DrawBox({0, 0, Width, Height}, color, {.masked = masked});
                const library::Image image =
                    *library::ReadTexture(library::BackScreen, library::Rect{x, y, x + 1, y + 1});
                return image.Row<uint32_t>(0)[0] & 0xFFFFFF;
            };
            return pixel({255, 0, 0}) == pixel({0, 255, 0});
        };
        return {hidden(true), hidden(false)};
    }
    const std::pair<bool, bool> noDraws{false, false}, maskedDraws{true, false}, allDraws{true, true};
};

TEST_F(ScreenMask, HidesDrawsThatRequestMasking) {
    SaveImage("Mask.png", {40, 20}, 0xFFFFFFFF);
    game.now.screen.mask->Clear();
    EXPECT_EQ(HiddenAt(110, 60), noDraws);

    game.now.screen.mask->DrawMaskFile(game, {100, 50}, 1, false, "Mask.png");
    EXPECT_EQ(HiddenAt(110, 60), maskedDraws);
    EXPECT_EQ(HiddenAt(90, 60), noDraws);
    game.now.screen.mask->DrawMaskFile(game, {200, 100}, 1, true, "Mask.png");
    EXPECT_EQ(HiddenAt(185, 95), maskedDraws);

    constexpr int minInt = std::numeric_limits<int>::min();
    game.now.screen.mask->DrawMaskFile(game, {minInt, minInt}, 1, true, "Mask.png");  // off screen

    game.now.screen.mask->SetPerObjectMasking(game, false);
    EXPECT_EQ(HiddenAt(110, 60), allDraws);
    game.now.screen.mask->SetPerObjectMasking(game, true);
    game.now.screen.mask->Clear();
    EXPECT_EQ(HiddenAt(110, 60), noDraws);
    game.now.screen.mask->Fill(game, 255);
    EXPECT_EQ(HiddenAt(90, 60), maskedDraws);

    game.now.screen.mask->DrawMaskFile(game, {}, 1, false, "Missing.png");
    game.now.screen.mask->DrawMaskFile(game, {}, 1, false, "Missing.png");
    EXPECT_EQ(reports.size(), 1u);

    SaveImage("Missing.png", {40, 20}, 0xFFFFFFFF);  // the missing file appears
    SaveImage("Mask.png", {8, 8}, 0xFFFFFFFF);
    InvalidateFiles(game, {"MISSING.png", "Mask.png"});
    game.now.screen.mask->Fill(game, 0);
    game.now.screen.mask->DrawMaskFile(game, {100, 50}, 1, false, "Missing.png");
    game.now.screen.mask->DrawMaskFile(game, {200, 100}, 1, false, "Mask.png");
    EXPECT_EQ(HiddenAt(110, 60), maskedDraws);
    EXPECT_EQ(HiddenAt(204, 104), maskedDraws);
    EXPECT_EQ(HiddenAt(220, 110), noDraws);

    game.now.screen.mask = {};  // as when a save is loaded
    game.now = {};
    EXPECT_EQ(HiddenAt(110, 60), noDraws);
    game.now.screen.mask->Fill(game, 255);
    EXPECT_EQ(HiddenAt(110, 60), maskedDraws);
    game.now.screen.mask = {};
    game.now.screen.mask->SetPerObjectMasking(game, false);  // set before any mask exists
    game.now.screen.mask->Fill(game, 255);
    EXPECT_EQ(HiddenAt(110, 60), allDraws);
}

}  // namespace
}  // namespace varn
