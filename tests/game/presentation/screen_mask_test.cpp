#include "game/presentation/text_world.h"
#include "graphics/masks.h"

namespace varn {
namespace {

class ScreenMask : public TextWorld {
protected:
    // Whether a picture that asks for the mask, and one that does not, is hidden at a place.
    std::pair<bool, bool> HiddenAt(int x, int y) {
        const auto hidden = [&](bool asks) {
            if (game.transient.masksObjects) library::SetMaskScreenEnabled(asks);
            const auto pixel = [&](int color) {
                library::RenderBox(0, 0, Width, Height, color, true);
                library::BaseImage image = library::MakeBaseImage(1, 1, library::XRGB32);
                library::ReadDrawScreenToBaseImage({x, y, x + 1, y + 1}, image);
                return image.Row<uint32_t>(0)[0] & 0xFFFFFF;
            };
            return pixel(library::MakeColorCode(255, 0, 0)) == pixel(library::MakeColorCode(0, 255, 0));
        };
        return {hidden(true), hidden(false)};
    }
    const std::pair<bool, bool> nobody{false, false}, whoAsks{true, false}, everybody{true, true};
};

TEST_F(ScreenMask, HidesWhatAsksForIt) {
    SaveImage("Mask.png", {40, 20}, 0xFFFFFFFF);
    game.screenMask.Clear();
    EXPECT_EQ(HiddenAt(110, 60), nobody);

    game.screenMask.DrawMaskFile(game, {100, 50}, 1, false, "Mask.png");
    EXPECT_EQ(HiddenAt(110, 60), whoAsks);
    EXPECT_EQ(HiddenAt(90, 60), nobody);
    game.screenMask.DrawMaskFile(game, {200, 100}, 1, true, "Mask.png");
    EXPECT_EQ(HiddenAt(185, 95), whoAsks);

    game.screenMask.MaskObjects(game, false);
    EXPECT_EQ(HiddenAt(110, 60), everybody);
    game.screenMask.MaskObjects(game, true);
    game.screenMask.Clear();
    EXPECT_EQ(HiddenAt(110, 60), nobody);
    game.screenMask.Fill(game, 255);
    EXPECT_EQ(HiddenAt(90, 60), whoAsks);

    game.screenMask.DrawMaskFile(game, {}, 1, false, "Missing.png");
    game.screenMask.DrawMaskFile(game, {}, 1, false, "Missing.png");
    EXPECT_EQ(reports.size(), 1u);

    game.screenMask.Remove();  // as when a save is loaded
    game.transient = {};
    EXPECT_EQ(HiddenAt(110, 60), nobody);
    game.screenMask.Fill(game, 255);
    EXPECT_EQ(HiddenAt(110, 60), whoAsks);
    game.screenMask.Remove();
    game.screenMask.MaskObjects(game, false);  // chosen before there is a mask
    game.screenMask.Fill(game, 255);
    EXPECT_EQ(HiddenAt(110, 60), everybody);
}

}  // namespace
}  // namespace varn
