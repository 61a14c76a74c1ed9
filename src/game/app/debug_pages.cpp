#include "game/app/debug_pages.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <string>
#include <utility>
#include <vector>

#include "game/app/page_input.h"
#include "game/data/tokens.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/variables.h"
#include "game/presentation/images.h"
#include "game/presentation/picture_images.h"
#include "game/presentation/pictures.h"
#include "game/presentation/screen_effects.h"
#include "game/presentation/sound.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/owned_handle.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"

namespace varn {
namespace {

constexpr library::Color White = {255, 255, 255}, Red = {255, 120, 120}, Yellow = {255, 255, 111},
                         Grey = {220, 220, 220}, Frame = {225, 225, 255}, Filled = {125, 125, 255},
                         Outline = {255, 105, 105};

// Draws small text over the darkened game, using the whole screen. The destructor restores the default font, and also
// the frame that pages have covered, since the game may not draw another for a while.
class TextOverlay {
public:
    TextOverlay(const Game& game, int lineHeight)
        : width(game.run.start.screenWidth), height(game.run.start.screenHeight), lineHeight(lineHeight) {
        library::SetDefaultFont(
            {.face = Localize("MS Gothic"), .size = 11, .thickness = 5, .smoothing = library::Smoothing::Plain});
    }
    ~TextOverlay() {
        library::SetDefaultFont(font);
        if (begun) library::DrawTexture(coveredFrame, {0, 0}, {.opaque = true});
    }
    const int width, height, lineHeight;
    library::Point pen;  // where the next text starts

    void Begin() {  // starts a page, completely covering the previous one
        if (!begun) Capture(coveredFrame);
        Darken(begun ? 255 : 190);
        begun = true;
        pen = {};
    }
    void Darken(int opacity, int top = 0) {
        library::DrawBox({0, top, width, height}, {0, 0, 0}, {.opacity = opacity});
    }
    void Text(std::string_view text, library::Color color = White) { library::DrawText(text, pen, {.color = color}); }
    void Line(std::string_view text, library::Color color = White) {
        Text(text, color);
        pen.y += lineHeight;
    }
    void Cell(std::string_view text) {  // draws one cell of a row that wraps to the next line
        constexpr int cellWidth = 60, minWidth = 50;
        Text(text);
        pen.x += cellWidth;
        if (pen.x > width - minWidth) pen = {0, pen.y + lineHeight};
    }
    // Draws a scroll bar for the items from `first` up to `end`, out of `all`.
    void DrawScrollBar(library::Rect destination, int first, int end, int all) {
        const bool vertical = destination.Height() > destination.Width();
        library::Rect thumb = destination;
        const auto at = [&](int number, int from, int length) { return from + length * number / std::max(all, 1); };
        if (vertical)
            thumb.top = at(first, destination.top, destination.Height()),
            thumb.bottom = at(end, destination.top, destination.Height());
        else
            thumb.left = at(first, destination.left, destination.Width()),
            thumb.right = at(end, destination.left, destination.Width());
        library::DrawBoxOutline(destination, Frame, {.opacity = 190});
        library::DrawBox(thumb, Filled, {.opacity = 190});
    }

private:
    bool begun = false;
    library::OwnedHandle coveredFrame;
    const library::DrawOn screen{library::BackScreen};
    const library::FontSettings font = library::GetDefaultFont();
};

// Returns the text's first line, truncated to at most `bytes` bytes at a character boundary.
std::string BeginningOf(std::string_view text, int bytes) {
    return library::FormatText("%.*s", bytes, text.substr(0, text.find_first_of("\r\n")));
}

std::string Describe(const ScriptLocation& location, std::string_view eventWord) {
    std::string text;
    if (location.event != -1) text = library::FormatText(" Map%d%s%d", location.map, eventWord, location.event);
    if (location.commonEvent != -1) text += Localize(" Common%d", location.commonEvent);
    if (location.line != -1) text += " / " + std::to_string(location.line) + Localize("line ");
    return text;
}

// A thumbnail of the screen that shows a picture's position.
class ScreenThumbnail {
public:
    static constexpr int Height = 30;
    ScreenThumbnail(const Game& game, const TextOverlay& overlay)
        : corner{overlay.width <= 800 ? 500 : 630, overlay.pen.y},
          scale(double(Height) * game.run.start.screenScale / overlay.height) {
        const int width = Height * overlay.width / overlay.height;
        library::DrawBoxOutline({corner.x - 1, corner.y - 1, corner.x + width + 1, corner.y + Height + 1},
                                {155, 155, 155});
    }
    library::Point At(double x, double y) const { return {corner.x + int(x * scale), corner.y + int(y * scale)}; }

    void DrawBox(const PictureRecord& picture) const {
        const auto [left, top] = At(picture.x.drawnFrom, picture.y.drawnFrom);
        const auto [right, bottom] = At(picture.x.drawnTo, picture.y.drawnTo);
        const library::Rect destination = {left, top, right + 1, bottom + 1};
        library::DrawBox(destination, {205, 105, 105}, {.opacity = 120});
        library::DrawBoxOutline(destination, Outline);
    }
    void DrawQuad(const std::array<library::Point, 4>& corners) const {
        const auto onScreen = [&](size_t i) { return At(corners[i].x, corners[i].y); };
        const library::Point outline[] = {onScreen(0), onScreen(1), onScreen(3), onScreen(2), onScreen(0)};
        library::DrawTriangle({outline[0], outline[1], outline[3]}, {105, 55, 55});
        library::DrawTriangle({outline[2], outline[1], outline[3]}, {105, 55, 55});
        for (size_t i = 0; i + 1 < std::size(outline); ++i) library::DrawLine(outline[i], outline[i + 1], Outline);
    }

private:
    const library::Point corner;
    const double scale;
};

struct Content {
    varn::Text kind;
    std::string name;
};
Content ContentOf(Game& game, const PictureRecord& picture) {
    constexpr int longestText = 150;
    switch (picture.kind) {
        case PictureKind::Quad: return {"Free Transform:", picture.fileName};
        case PictureKind::Window: return {"Window:", picture.fileName};
        case PictureKind::Text: {
            std::string text = StripTextTokens(GetPictureText(game, picture.number));
            text.erase(0, text.find_first_not_of("\r\n"));  // an empty first line would not identify the picture
            return {"Text:", BeginningOf(text, longestText)};
        }
        default: return {"File:", picture.fileName};
    }
}

// Each entry is four lines high.
void DrawPictureEntry(Game& game, TextOverlay& overlay, const PictureRecord& picture) {
    constexpr varn::Text anchors[] = {"LU", "Center", "LD", "RU", "RD", "Center U", "Center D"};
    using enum PropertyCode;
    const auto property = [&](PropertyCode which) { return picture.GetProperty(game, which); };
    const auto [kind, name] = ContentOf(game, picture);
    const ScreenThumbnail screen(game, overlay);
    const int top = overlay.pen.y;
    if (picture.kind == PictureKind::Quad) {
        std::array<library::Point, 4> corners;
        for (size_t i = 0; i < corners.size(); ++i) {
            const int x = int(CornerX) + 2 * int(i);
            corners[i] = {property(PropertyCode(x)), property(PropertyCode(x + 1))};
        }
        const auto& [a, b, c, d] = corners;
        overlay.Line(Localize("*ID: %d / LU[%d,%d] RU[%d,%d] LD[%d,%d] RD[%d,%d] / %s%s", picture.number, a.x, a.y, b.x,
                              b.y, c.x, c.y, d.x, d.y, Localize(kind), name));
        screen.DrawQuad(corners);
    } else {
        const size_t anchor = size_t(picture.anchor);
        overlay.Line(Localize("*ID: %d / X:%d Y:%d [%s] Size=X:%d Y:%d / %s%s", picture.number, property(X),
                              property(Y), anchor < std::size(anchors) ? Localize(anchors[anchor]) : std::string(),
                              property(Width), property(Height), Localize(kind), name));
        screen.DrawBox(picture);
    }
    overlay.Line(Localize("  Opacity:%d / Angle:%d / Zoom X%d%% Y%d%% / Frames left:%d(Delay:%d)", property(Opacity),
                          property(Angle), property(ZoomX), property(ZoomY), std::max(picture.remainingFrames, 0),
                          picture.delayed.empty() ? 0 : picture.delayed[0].delay),
                 Grey);
    overlay.Line(Localize("  Last shown by [%s] /  Last moved by [%s]", Describe(picture.shownBy, " Ev"),
                          Describe(picture.movedBy, " MapEv")),
                 Grey);
    const int y = overlay.pen.y + 4;
    library::DrawLine({0, y}, {std::min(overlay.width - 30, 770), y}, {127, 127, 255});
    overlay.pen.y = top + 4 * overlay.lineHeight;
}

void DrawRunningScripts(Game& game, TextOverlay& overlay) {
    const auto heading = [&](const std::string& text) {
        overlay.Text(text, Red);
        overlay.pen.x = std::max(library::GetTextWidth(text + ' ', library::DefaultFont), 120);
    };
    heading(Localize("[Running Parallel Common Events]"));
    for (const ParallelCommonEvent& event : game.now.scripts->parallel)
        if (event.interpreter && event.interpreter->Running())
            overlay.Cell(
                library::FormatText("%d(%d),", event.commonEvent, event.interpreter->calls[0].Location().line));

    overlay.pen = {0, overlay.pen.y + 15};
    heading(Localize("[Running Events]"));
    const auto calls = DescribeCalls(game.now.scripts->main);
    for (size_t first = 0; first < calls.size(); first += 4) {
        std::string text;
        for (size_t i = first; i < std::min(first + 4, calls.size()); ++i)
            text += calls[i] + (i + 1 < calls.size() ? " -> " : "");
        overlay.Line(text);
        overlay.pen.x = 10;
    }
}

void DrawList(TextOverlay& overlay, varn::Text heading, const std::vector<std::string>& names) {
    overlay.Line(Localize(heading), Red);
    for (const std::string& name : names) overlay.Line(name);
}

}  // namespace

void DrawDebugOverlay(Game& game) {
    TextOverlay overlay(game, 12);
    overlay.Darken(180);
    const auto& pictures = game.state.pictures->pictures;
    const auto images = game.now.screen.images->Names();
    std::vector<std::string> sounds, sprites;
    for (int kind = SoundManager::Music; kind <= SoundManager::Effect; ++kind)
        std::ranges::move(game.sound->LoadedNames(kind), std::back_inserter(sounds));
    for (const auto& [name, graphic] : game.images->images) sprites.push_back(name);
    overlay.Text(Localize("[Debug Data]    [Pictures %d(Images %d)] Sprites %d / [Sounds %d]", pictures.size(),
                          images.size(), library::CountTextures(), sounds.size()));

    overlay.pen = {0, 22};
    DrawRunningScripts(game, overlay);
    overlay.pen = {0, overlay.pen.y + 22};
    DrawList(overlay, "[Loaded Pictures]", images);
    overlay.pen.y += overlay.lineHeight;
    DrawList(overlay, "[Loaded Sounds]", sounds);
    overlay.pen = {320, 62};
    DrawList(overlay, "[Loaded Sprites]", sprites);

    overlay.Darken(120, 300);
    overlay.pen = {0, 322};
    for (const PictureRecord& picture : pictures) overlay.Cell(std::to_string(picture.number) + ",");
}

void ShowPictureDebugPage(Game& game) {
    static int keptPage = 0;
    PageInput keys(game);
    const Input& input = keys.input;
    std::vector<const PictureRecord*> pictures;
    const bool onlyUnderMouse =
        input.mouseButtons[2].held || input.KeyDown(Key::LeftShift) || input.KeyDown(Key::RightShift);
    for (const PictureRecord& picture : game.state.pictures->pictures)
        if (!onlyUnderMouse || picture.GetProperty(game, PropertyCode::UnderMouse) == 1) pictures.push_back(&picture);

    const int lineHeight = game.run.start.tileSize == 16 && game.run.start.screenScale == 1 ? 9 : 10;
    TextOverlay overlay(game, lineHeight);
    const int count = int(pictures.size()),
              perPage = std::max((overlay.height - 2 * lineHeight - 28) / (4 * lineHeight), 1);
    const int lastPage = std::max(count - 1, 0) / perPage;
    const auto draw = [&](int page) {
        const int first = page * perPage, end = std::min(first + perPage, count);
        overlay.Begin();
        overlay.Line(Localize("*Picture [Up down key, wheel: switch pages / Cancel,Ctrl: Exit]"), Yellow);
        overlay.Line({});
        for (int i = first; i < end; ++i) DrawPictureEntry(game, overlay, *pictures[size_t(i)]);
        overlay.Text(Localize("****  %d / %d ****", end, count), Yellow);
        overlay.DrawScrollBar({overlay.width - 20, 5, overlay.width - 4, overlay.height - 5}, first, end, count);
        library::PresentFrame();
    };

    int page = std::min(keptPage, lastPage);
    draw(page);
    while (keys.Next() && !keys.Closes()) {
        if (page == lastPage && keys.Confirms()) {
            keptPage = 0;
            return;
        }
        if (page < lastPage && (keys.Confirms() || keys.GoesDown()))
            draw(++page);
        else if (page > 0 && keys.GoesUp())
            draw(--page);
    }
    keptPage = page;
}

namespace {

struct PageLine {
    std::string text;
    bool heading = false;
};

// Describes every variable and string that is listed in the system database.
std::vector<PageLine> DescribeVariables(Game& game) {
    constexpr int longestText = 32;
    const Database& database = game.now.system;
    std::vector<PageLine> lines;
    const auto name = [&](int type, int entry) { return GetEntryName(GetNameDatabases(game), database, type, entry); };
    const Variables variables(game);
    const auto number = [&](VariableId id) { return variables.Number(id); };
    const auto text = [&](VariableId id) { return BeginningOf(SpellOutTokens(variables.Text(id)), longestText); };
    const auto section = [&](varn::Text heading, int type, auto describe) {
        if (heading) lines.push_back({Localize(heading), true});
        for (int i = 0; i < database[type].Count(); ++i) lines.push_back({describe(i)});
    };
    // The page must not prompt the player for clipboard access.
    const auto consent = std::exchange(game.run.clipboardConsent, false);
    for (int set = 0; set < VariableStore::Sets; ++set)
        section(set ? varn::Text() : "* Normal Value-----", sys::Variables + set, [&](int i) {
            return Localize("* V%d-%.2i:%5d(%s)", set, i, number(VariableIds + IdsPerSet * set + i),
                            name(sys::Variables + set, i));
        });
    section("* String---", sys::StringNames,
            [&](int i) { return Localize("* S%.2i:%s(%s)", i, text(TextIds + i), name(sys::StringNames, i)); });
    section("* System Value-----", sys::SystemVariableNames, [&](int i) {
        return Localize("* Sys%.2i:%5d(%s)", i, number(SystemVariableIds + i), name(sys::SystemVariableNames, i));
    });
    section("* System String(Read Only)---", sys::SystemStringNames, [&](int i) {
        return Localize("* SysS%.2i:%s(%s)", i, text(SystemTextIds + i), name(sys::SystemStringNames, i));
    });
    game.run.clipboardConsent = consent;
    return lines;
}

}  // namespace

void ShowSystemVariablePage(Game& game) {
    constexpr int lineHeight = 10, column = 320;
    const std::vector<PageLine> lines = DescribeVariables(game);
    PageInput keys(game);
    TextOverlay overlay(game, lineHeight);
    const int right = std::max((overlay.width + 20) / column * column, column), bottom = overlay.height - 28;
    const ScriptLocation location = game.now.scripts->main.Location();
    const int count = int(lines.size());
    for (int first = 0; first < count;) {
        overlay.Begin();
        if (!first)
            overlay.Line(Localize("Ev%d CommonEv%d %dline", location.event, location.commonEvent, location.line));
        int next = first;
        for (; next < count && overlay.pen.x < right; ++next) {
            const auto& [text, heading] = lines[size_t(next)];
            overlay.Line(text, heading ? Yellow : White);
            if (overlay.pen.y >= bottom) overlay.pen = {overlay.pen.x + column, 0};
        }
        overlay.DrawScrollBar({5, overlay.height - 10, overlay.width - 5, overlay.height}, first, next, count);
        library::PresentFrame();
        first = next;
        do {
            if (!keys.Next() || keys.Closes()) return;
        } while (!keys.Confirms());
    }
}

}  // namespace varn
