// Tests of commands that need a window, and of what they draw in it.
#include "game/data/script_writer.h"
#include "game/play/frame.h"
#include "game/play/scripts/interpreter.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/pictures.h"
#include "tests/game/presentation/text_world.h"
#include "tests/support/media.h"

namespace varn {
namespace {

// An empty map without characters.
class ScreenOutput : public TextWorld {
protected:
    ScreenOutput() {
        CompileCommonEvents(game);
        game.state.map.layers = CopyOnWrite<Map::Layers>(MapData().layers);
    }
    void TearDown() override {
        game.state.pictures = {};
        game.now = {};
        TextWorld::TearDown();
    }

    void Run(std::vector<EventCommand> commands) {  // runs and draws one frame
        interpreter.Start(game, List(std::move(commands)), 1, -1);
        interpreter.RunFrame(game);
        game.state.pictures->UpdateAll(game);
        DrawFrame(game);
    }
    static EventCommand ShowSquare(int number) { return Line(0, Code::Picture, {number, Keep, 1, 9, 9}, {"<SQUARE>"}); }
    static uint32_t CornerColor() { return library::ReadTexture(library::BackScreen)->Row<uint32_t>(0)[0] & 0xFFFFFF; }

    Interpreter interpreter;
};

TEST_F(ScreenOutput, AnOmittedColourChannelIsUnchanged) {
    const struct {
        int red, green, blue;
        uint32_t expected;
    } cases[] = {{0, Keep, Keep, 0x00F0F0}, {Keep, Keep, 0, 0xF0F000}};
    for (const auto& [red, green, blue, expected] : cases) {
        Run({ShowSquare(1),
             Line(0, Code::MovePicture, {1, Keep, 0, 0, Keep, Keep, 15, 0, Keep, Keep, Keep, 0, red, green, blue})});
        EXPECT_EQ(CornerColor() & 0xF0F0F0, expected);  // ignores rounding differences
    }
}

TEST_F(ScreenOutput, AStillMapIsCapturedEachTimeItIsRequested) {
    Run({ShowSquare(-1), Line(0, Code::Display, {0})});
    Run({Line(0, Code::ErasePicture, {-1})});
    EXPECT_EQ(CornerColor(), 0xFFFFFFu);
    Run({Line(0, Code::Display, {0})});
    EXPECT_EQ(CornerColor(), 0u);
}

TEST_F(ScreenOutput, AMovieCanBeAwaitedInTheFrameThatShowsIt) {
    support::RunFfmpeg("-f lavfi -i \"color=red:s=32x16:r=25:d=1\" -c:v libtheora " + folder / "Clip.ogv");
    Run({Line(0, Code::Picture, {1}, {"Clip.ogv"}), Line(0, Code::WaitUntil, {8, 1})});
    EXPECT_TRUE(interpreter.Running());
    ApplyToPictures(game, 1, 1, EffectCode::MovieSpeed, {0});
    interpreter.RunFrame(game);
    EXPECT_FALSE(interpreter.Running());
}

TEST_F(ScreenOutput, TheClipboardGetsCodesAsWritten) {
    const std::string text = R"(\c[2]C:\Town)";
    Run({Line(0, Code::SetText, {system_id::Clipboard}, {text})});
    EXPECT_EQ(library::ReadClipboardText(), text);
}

}  // namespace
}  // namespace varn
