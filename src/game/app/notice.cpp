#include "game/app/notice.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <string>

#include "game/app/page_input.h"
#include "game/messages/messages.h"
#include "game/presentation/screen_effects.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/owned_handle.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "platform/utf8.h"

namespace varn {

constexpr int Margin = 10;

// Shows the banner until the player has released all input and `isDone` then returns true, or the program exits.
static void ShowBanner(Game& game, std::string_view text, const std::function<bool(const PageInput&)>& isDone) {
    // Scale the font with the game's messages, but keep it small enough for a long text to fit.
    constexpr int smallest = 12;
    const int scale = game.run.start.screenScale, largest = std::max(game.run.start.ViewHeight() / 20, smallest);
    const int size = std::clamp(game.state.system.messageFontSize * 3 / 4, smallest, largest);
    const library::OwnedHandle font =
        library::MakeFont({.face = Localize("MS Gothic"), .size = size * scale, .smoothing = library::Smoothing::Plain})
            .ValueOr(-1);
    const library::Size screen = library::GetScreenSize();
    const auto lines = platform::BreakLines(text, screen.width - 2 * Margin,
                                            [&](std::string_view line) { return library::GetTextWidth(line, font); });
    const int lineHeight = size * scale * 5 / 4, height = lineHeight * int(lines.size());
    const int bannerHeight = std::max(height + 2 * Margin, screen.height / 5), top = (screen.height - bannerHeight) / 2;

    const library::DrawOn onBackScreen(library::BackScreen);
    library::OwnedHandle coveredFrame;  // restored afterwards, since another notice or a held screen may use this frame
    Capture(coveredFrame);
    library::DrawBox({0, top, screen.width, top + bannerHeight}, {0, 90, 0}, {.opacity = 180});
    int y = (screen.height - height) / 2;
    for (const std::string& line : lines) {
        const int x = (screen.width - library::GetTextWidth(line, font)) / 2;
        library::DrawText(line, {x, y}, {.font = font});
        y += lineHeight;
    }
    library::PresentFrame();

    PageInput keys(game);
    for (bool released = false; keys.Next() && !(released && isDone(keys));) released |= !keys.AnyDown();
    library::DrawTexture(coveredFrame, {0, 0}, {.opaque = true});
}

void ShowNotice(Game& game, std::string_view text) { ShowBanner(game, text, &PageInput::AnyDown); }

bool AskInNotice(Game& game, std::string_view question) {
    const SystemState& system = game.state.system;
    const std::string keys =
        Localize("%s: Yes      %s: No", GetKeyConfigName(system, 0, true), GetKeyConfigName(system, 1, true));
    std::optional<bool> answer;
    ShowBanner(game, std::string(question) + "\n\n" + keys, [&](const PageInput& input) {
        if (!answer && (input.Confirms() || input.Cancels())) answer = !input.Cancels();
        return answer && !input.AnyDown();  // wait for the button to be released before resuming the game
    });
    return answer.value_or(false);
}

}  // namespace varn
