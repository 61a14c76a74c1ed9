#include "game/app/notice.h"

#include <algorithm>
#include <string>
#include <vector>

#include "game/app/page_input.h"
#include "game/data/text.h"
#include "game/presentation/screen_effects.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/owned_handle.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"

namespace varn {

constexpr int Margin = 10;

std::vector<std::string> BreakLines(std::string_view text, int font, int width) {
    const auto isLatin = [](char letter) { return letter > ' ' && letter <= '~'; };
    std::vector<std::string> lines;
    for (const std::string_view whole : Lines(text)) {
        std::string line;
        for (size_t at = 0; at < whole.size();) {
            const size_t start = at;
            library::ReadCharCode(whole, at);
            const std::string_view letter = whole.substr(start, at - start);
            if (letter != " " && library::GetTextWidth(line + std::string(letter), font) > width) {
                const bool inWord = isLatin(letter.back()) && !line.empty() && isLatin(line.back());
                const size_t word = inWord ? line.rfind(' ') + 1 : 0;
                std::string rest = word ? line.substr(word) : "";  // a whole word, if another stands before it
                line.resize(line.size() - rest.size());
                lines.push_back(std::exchange(line, std::move(rest)));
            }
            line += letter;
        }
        lines.push_back(line);
    }
    return lines;
}

void ShowNotice(Game& game, std::string_view text) {
    // As the game's messages, but so small that a long text fits.
    constexpr int smallest = 12;
    const int scale = game.run.start.screenScale, largest = std::max(game.run.start.ViewHeight() / 20, smallest);
    const int size = std::clamp(game.state.system.messageFontSize * 3 / 4, smallest, largest);
    const library::OwnedHandle font =
        library::MakeFont({.face = Say("MS Gothic"), .size = size * scale, .smoothing = library::Smoothing::Plain})
            .Or(-1);
    const library::Size screen = library::GetScreenSize();
    const auto lines = BreakLines(text, font, screen.width - 2 * Margin);
    const int lineHeight = size * scale * 5 / 4, height = lineHeight * int(lines.size());
    const int band = std::max(height + 2 * Margin, screen.height / 5), top = (screen.height - band) / 2;

    const library::DrawOn whole(library::BackScreen);
    library::OwnedHandle under;  // a second notice or a held screen may follow in the same frame
    Capture(under);
    library::DrawBox({0, top, screen.width, top + band}, {0, 90, 0}, {.strength = 180});
    int y = (screen.height - height) / 2;
    for (const std::string& line : lines) {
        const int x = (screen.width - library::GetTextWidth(line, font)) / 2;
        library::DrawText(line, {x, y}, {.font = font});
        y += lineHeight;
    }
    library::PresentFrame();

    PageInput keys(game);
    for (bool released = false; keys.Next() && !(released && keys.AnyDown());) released |= !keys.AnyDown();
    library::DrawTexture(under, {0, 0}, {.opaque = true});
}

}  // namespace varn
