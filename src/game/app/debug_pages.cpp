#include "app/debug_pages.h"

#include <algorithm>
#include <string>
#include <vector>

#include "app/page_input.h"
#include "data/tokens.h"
#include "font/font.h"
#include "graphics/drawing.h"
#include "graphics/graphs.h"
#include "graphics/screens.h"
#include "play/scripts/scripts.h"
#include "play/scripts/variables.h"
#include "presentation/images.h"
#include "presentation/picture_images.h"
#include "presentation/pictures.h"
#include "presentation/sound.h"
#include "state/game.h"
#include "state/report.h"

namespace varn {
namespace {

constexpr library::Color White = {255, 255, 255}, Red = {255, 120, 120}, Yellow = {255, 255, 111},
                         Grey = {220, 220, 220}, Frame = {225, 225, 255}, Filled = {125, 125, 255},
                         Outline = {255, 105, 105};

// Small text over the darkened game, on the whole screen. The default font comes back with its end.
class Sheet {
public:
    explicit Sheet(const Game& game) : width(game.run.start.screenWidth), height(game.run.start.screenHeight) {
        library::SetDefaultFont({.face = Say("Meiryo"), .size = 11, .thickness = 5, .type = 2});
    }
    ~Sheet() { library::SetDefaultFont(font); }
    const int width, height;

    void Begin() {  // the next page: nothing of the last one shines through
        Darken(begun ? 255 : 190);
        begun = true;
    }
    void Darken(int opacity, int top = 0) {
        library::DrawBox({0, top, width, height}, {0, 0, 0}, {.strength = opacity});
    }
    void Text(int x, int y, std::string_view text, library::Color color = White) {
        library::DrawText(text, {x, y}, {.color = color});
    }
    // Where the shown part lies in all there is.
    void Bar(library::Rect place, int first, int end, int all) {
        const bool upright = place.Height() > place.Width();
        library::Rect part = place;
        const auto at = [&](int number, int from, int length) { return from + length * number / std::max(all, 1); };
        if (upright)
            part.top = at(first, place.top, place.Height()), part.bottom = at(end, place.top, place.Height());
        else
            part.left = at(first, place.left, place.Width()), part.right = at(end, place.left, place.Width());
        library::DrawFrame(place, Frame, {.strength = 190});
        library::DrawBox(part, Filled, {.strength = 190});
    }

private:
    bool begun = false;
    const library::DrawOn screen{library::BackScreen};
    const library::FontSettings font = library::GetDefaultFont();
};

std::string Describe(const ScriptLocation& location, std::string_view eventWord) {
    std::string text;
    if (location.event != -1) text = library::FormatText(" Map%d%s%d", location.map, eventWord, location.event);
    if (location.commonEvent != -1) text += Say(" コモン") + std::to_string(location.commonEvent);
    if (location.line != -1) text += " / " + std::to_string(location.line) + Say("行 ");
    return text;
}

void DrawPictureEntry(Game& game, Sheet& sheet, const PictureRecord& picture, int y, int lineHeight) {
    constexpr size_t longestText = 150;
    constexpr varn::Text anchors[] = {"左上", "中心", "左下", "右上", "右下", "中央上", "中央下"};
    using enum PropertyCode;
    const auto property = [&](PropertyCode which) { return picture.GetProperty(game, which); };
    const int boxX = sheet.width <= 800 ? 500 : 630, boxHeight = 30, boxWidth = boxHeight * sheet.width / sheet.height;
    const double shrink = double(boxHeight) * game.run.start.screenScale / sheet.height;
    const auto small = [&](double value, int from) { return from + int(value * shrink); };
    // The screen in small, with the picture's place on it.
    library::DrawFrame({boxX - 1, y - 1, boxX + boxWidth + 1, y + boxHeight + 1}, {155, 155, 155});

    if (picture.kind == PictureKind::Quad) {
        const auto at = [&](int corner) {
            const int x = int(CornerX) + 2 * corner;
            return library::Point{property(PropertyCode(x)), property(PropertyCode(x + 1))};
        };
        const library::Point a = at(0), b = at(1), c = at(2), d = at(3);
        sheet.Text(0, y,
                   Say("■ID: %d / 左上[%d,%d] 右上[%d,%d] 左下[%d,%d] 右下[%d,%d] / %s%s", picture.number, a.x, a.y,
                       b.x, b.y, c.x, c.y, d.x, d.y, Say("自由変形:"), picture.fileName));
        const auto onBox = [&](library::Point corner) {
            return library::Point{small(corner.x, boxX), small(corner.y, y)};
        };
        const library::Point outline[] = {onBox(a), onBox(b), onBox(d), onBox(c), onBox(a)};
        library::DrawTriangle({outline[0], outline[1], outline[3]}, {105, 55, 55});
        library::DrawTriangle({outline[2], outline[1], outline[3]}, {105, 55, 55});
        for (size_t i = 0; i + 1 < std::size(outline); ++i) library::DrawLine(outline[i], outline[i + 1], Outline);
    } else {
        std::string name = picture.fileName;
        varn::Text kind = "ファイル:";
        if (picture.kind == PictureKind::Window) kind = "ウィンドウ:";
        if (picture.kind == PictureKind::Text) {
            kind = "文字列:";
            name = RestoreEscapeCodes(GetPictureText(game, picture.number)).substr(0, longestText);
        }
        const size_t anchor = size_t(picture.anchor);
        sheet.Text(0, y,
                   Say("■ID: %d / X:%d Y:%d [%s] サイズ=X:%d Y:%d / %s%s", picture.number, property(X), property(Y),
                       anchor < std::size(anchors) ? Say(anchors[anchor]) : std::string(), property(Width),
                       property(Height), Say(kind), name));
        const library::Rect place = {small(picture.x.from, boxX), small(picture.y.from, y),
                                     small(picture.x.to, boxX) + 1, small(picture.y.to, y) + 1};
        library::DrawBox(place, {205, 105, 105}, {.strength = 120});
        library::DrawFrame(place, Outline);
    }

    sheet.Text(0, y + lineHeight,
               Say("　不透明度:%d / 角度:%d / 拡大率 横%d％ 縦%d％ /動作フレーム:残%d(ディレイ:%d)", property(Opacity),
                   property(Angle), property(ZoomX), property(ZoomY), std::max(picture.moveLeft, 0),
                   picture.delayed.empty() ? 0 : picture.delayed[0].delay),
               Grey);
    sheet.Text(0, y + 2 * lineHeight,
               Say("　最後に[表示]したEv 【%s】 /  最後に[移動]したEv 【%s】", Describe(picture.shownBy, " Ev"),
                   Describe(picture.movedBy, " MapEv")),
               Grey);
    const int lineY = y + 3 * lineHeight + 4;
    library::DrawLine({0, lineY}, {std::min(sheet.width - 30, 770), lineY}, {127, 127, 255});
}

}  // namespace

void DrawDebugOverlay(Game& game) {
    constexpr int line = 12;
    Sheet sheet(game);
    sheet.Darken(180);
    const auto& pictures = game.state.pictures->pictures;
    const auto images = game.now.screen.images->Names();
    std::vector<std::string> sounds;
    for (int kind = SoundManager::Music; kind <= SoundManager::Effect; ++kind)
        for (std::string& name : game.sound->LoadedNames(kind)) sounds.push_back(std::move(name));
    sheet.Text(0, 0,
               Say("[デバッグデータ]　　[ピクチャ %d(画像数%d)] ｽﾌﾟﾗｲﾄ数 %d / [音声数 %d]", pictures.size(),
                   images.size(), library::GetGraphHandleCount(), sounds.size()));

    int x = 120, y = 22;
    sheet.Text(0, y, Say("[実行中並列コモン]"), Red);
    for (const ParallelCommonEvent& event : game.now.scripts->parallel) {
        if (!event.interpreter || !event.interpreter->Running()) continue;
        sheet.Text(x, y, library::FormatText("%d(%d),", event.commonEvent, event.interpreter->Location().line));
        if ((x += 60) > sheet.width - 50) x = 0, y += line;
    }

    y += 15;
    sheet.Text(0, y, Say("[実行中イベント]"), Red);
    const auto calls = DescribeCalls(game.now.scripts->main);
    for (size_t first = 0; first < calls.size(); first += 4, y += line) {
        std::string text;
        for (size_t i = first; i < std::min(first + 4, calls.size()); ++i)
            text += calls[i] + (i + 1 < calls.size() ? " -> " : "");
        sheet.Text(first ? 10 : 120, y, text);
    }

    const auto list = [&](varn::Text heading, const std::vector<std::string>& names, int left, int top) {
        sheet.Text(left, top, Say(heading), Red);
        for (const std::string& name : names) sheet.Text(left, top += line, name);
        return top;
    };
    y = list("[読込ピクチャ]", images, 0, y + 22);
    list("[読込サウンド]", sounds, 0, y + 2 * line);
    std::vector<std::string> sprites;
    for (const auto& [name, graphic] : game.images->images) sprites.push_back(name);
    list("[読込スプライト]", sprites, 320, 62);

    sheet.Darken(120, 300);
    x = 0, y = 322;
    for (size_t i = 0; i < pictures.size(); ++i) {
        sheet.Text(x, y, std::to_string(pictures[i].number) + ",");
        x += 60;
        if (i && i % 10 == 0) x = 0, y += line;
    }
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

    Sheet sheet(game);
    const int line = game.run.start.tileSize == 16 && game.run.start.screenScale == 1 ? 9 : 10;
    const int count = int(pictures.size()), perPage = std::max((sheet.height - 2 * line - 28) / (4 * line), 1);
    const int lastPage = std::max(count - 1, 0) / perPage;
    const auto draw = [&](int page) {
        const int first = page * perPage, end = std::min(first + perPage, count);
        sheet.Begin();
        sheet.Text(0, 0, Say("■ピクチャ詳細一覧 (上下キー・ホイールでページ切り替え / キャンセル･Ctrlで抜ける）"),
                   Yellow);
        int y = 2 * line;
        for (int i = first; i < end; ++i, y += 4 * line) DrawPictureEntry(game, sheet, *pictures[size_t(i)], y, line);
        sheet.Text(0, y, Say("■■■■  %d / %d ■■■■", end, count), Yellow);
        sheet.Bar({sheet.width - 20, 5, sheet.width - 4, sheet.height - 5}, first, end, count);
        library::PresentFrame();
    };

    int page = std::min(keptPage, lastPage);
    draw(page);
    while (keys.Next() && !keys.Closes()) {
        if (page == lastPage && keys.Decides()) {
            keptPage = 0;
            return;
        }
        if (page < lastPage && (keys.Decides() || keys.GoesDown()))
            draw(++page);
        else if (page > 0 && keys.GoesUp())
            draw(--page);
    }
    keptPage = page;
}

void ShowSystemVariablePage(Game& game) {
    constexpr int line = 10, column = 320;
    constexpr size_t longestText = 32;
    const Database& database = game.now.system;
    struct Entry {
        std::string text;
        bool heading = false;
    };
    std::vector<Entry> entries;
    // The page must not ask the player for the clipboard.
    const auto consent = std::exchange(game.run.clipboardConsent, false);
    const auto name = [&](int type, int entry) { return GetDBDataName(NameDatabases(game), database, type, entry); };
    const Variables variables(game);
    const auto number = [&](VariableId id) { return variables.Number(id); };
    const auto text = [&](VariableId id) {  // its first line
        const std::string whole = variables.Text(id);
        return whole.substr(0, std::min(whole.find_first_of("\r\n"), longestText));
    };
    const auto section = [&](varn::Text heading, int type, auto describe) {
        if (heading) entries.push_back({Say(heading), true});
        for (int i = 0; i < GetDBDataCount(database, type); ++i) entries.push_back({describe(i)});
    };
    for (int set = 0; set < VariableStore::Sets; ++set)
        section(set ? varn::Text() : "■通常変数-----", sys::Variables + set, [&](int i) {
            return Say("■V%d-%.2i:%5d(%s)", set, i, number(VariableIds + 100000 * set + i),
                       name(sys::Variables + set, i));
        });
    section("■文字列変数---", sys::StringNames,
            [&](int i) { return Say("●S%.2i:%s(%s)", i, text(TextIds + i), name(sys::StringNames, i)); });
    section("■ｼｽﾃﾑ変数-----", sys::SystemVariableNames, [&](int i) {
        return Say("★Sys%.2i:%5d(%s)", i, number(SystemVariableIds + i), name(sys::SystemVariableNames, i));
    });
    section("■ｼｽﾃﾑ文字列(読み取り専用)---", sys::SystemStringNames, [&](int i) {
        return Say("※SysS%.2i:%s(%s)", i, text(SystemTextIds + i), name(sys::SystemStringNames, i));
    });

    game.run.clipboardConsent = consent;

    PageInput keys(game);
    Sheet sheet(game);
    const int right = std::max((sheet.width + 20) / column * column, column), bottom = sheet.height - 28;
    const ScriptLocation location = game.now.scripts->main.Location();
    const int count = int(entries.size());
    for (int first = 0; first < count;) {
        sheet.Begin();
        if (!first) sheet.Text(0, 0, Say("Ev%d CommonEv%d %d行", location.event, location.commonEvent, location.line));
        int next = first;
        for (int x = 0, y = first ? 0 : line; next < count && x < right; ++next) {
            sheet.Text(x, y, entries[size_t(next)].text, entries[size_t(next)].heading ? Yellow : White);
            if ((y += line) >= bottom) y = 0, x += column;
        }
        sheet.Bar({5, sheet.height - 10, sheet.width - 5, sheet.height}, first, next, count);
        library::PresentFrame();
        first = next;
        do {
            if (!keys.Next() || keys.Closes()) return;
        } while (!keys.Decides());
    }
}

}  // namespace varn
