#include "presentation/picture.h"

#include <algorithm>
#include <cmath>

#include "core/math.h"
#include "data/limits.h"
#include "data/text.h"
#include "graphics/filters.h"
#include "movie/movie.h"
#include "presentation/picture_images.h"
#include "state/game.h"
#include "state/report.h"

namespace varn {

using library::Point;

// Scripts may write any number: what is too much stays so.
static int Within(int64_t value, int most) { return int(std::clamp<int64_t>(value, -most, most)); }
constexpr int BeyondSight = 100'000'000;

static int ToBrightness(int percent) { return (Within(percent, 100'000) - 100) * 255 / 100; }

PictureShape FindShape(std::string_view name) {
    using enum PictureShape::Kind;
    PictureShape shape;
    if (name.starts_with("<SQUARE>")) shape.kind = Square;
    if (name.starts_with("<LINE>")) shape.kind = Line;
    if (name.starts_with("<CIRCLE>")) shape.kind = Circle;
    if (name.starts_with("<TRI-")) {
        shape.kind = Triangle;
        constexpr std::string_view directions[] = {"DOWN>", "LEFT>", "RIGHT>", "UP>"};
        for (int i = 0; i < 4; ++i)
            if (name.substr(5).starts_with(directions[i])) shape.parameter = i + 1;
    }
    if ((name.starts_with("<GRADX-") || name.starts_with("<GRADY-")) && name.size() == 15) {
        shape.kind = name[5] == 'X' ? GradientX : GradientY;
        shape.parameter = ReadNumber(std::string(name.substr(7, 3)) + std::string(name.substr(11, 3)));
    }
    shape.filled = shape.kind == Line || name.find("FRAME") == name.npos;
    return shape;
}

// Takes "<CUT/X10-50/Y0-20>" off the name.
static library::Rect TakeCut(std::string& name) {
    if (!name.starts_with("<CUT/X")) return {};
    size_t at = 6;
    const auto next = [&](std::string_view end) {
        const size_t to = std::min(name.find(end, at), name.size());
        const int number = ReadNumber(std::string_view(name).substr(at, to - at));
        at = std::min(to + end.size(), name.size());
        return number;
    };
    library::Rect cut;
    cut.left = next("-");
    cut.right = std::max(next("/Y"), cut.left + 1);
    cut.top = next("-");
    cut.bottom = std::max(next(">"), cut.top + 1);
    name.erase(0, at);
    return cut;
}

PictureSpan::PictureSpan(const PictureRecord& picture, bool vertical) {
    const PictureAxis& axis = vertical ? picture.y : picture.x;
    const auto before = [vertical](int anchor) {
        if (vertical) return anchor == 1 ? .5 : anchor == 2 || anchor == 4 || anchor == 6 ? 1. : 0.;
        return anchor == 3 || anchor == 4 ? 1. : anchor == 1 || anchor >= 5 ? .5 : 0.;
    };
    const bool isFrame = picture.kind == PictureKind::Window || picture.kind == PictureKind::Shape;
    place = axis.place;
    zoom = axis.zoom;
    size = isFrame ? (vertical ? picture.rows : picture.columns) : axis.size;
    share = before(picture.anchor);
    startShare = before(picture.startAnchor);
}

// What is shown from now on: an image, a frame, a shape or a text. False: nothing, which has been reported.
bool PictureRecord::LoadSource(Game& game, const PictureShow& show) {
    std::string name = show.source;
    columns = show.columns;
    rows = show.rows;
    cut = {};
    if (show.kind == PictureKind::Text) {
        kind = PictureKind::Text;
        image = nullptr;
        fileName.clear();
        text.Make().SetText(name);
    } else if (show.kind == PictureKind::Image || show.kind == PictureKind::Quad) {
        if ((columns < 1 || rows < 1) && game.run.start.testPlay)
            ReportLines(game,
                        Say("[ﾃｽﾄ時専用ｴﾗｰ] ﾋﾟｸﾁｬ %d が分割数(ｻｲｽﾞ)0以下です！ > 横%d 縦%d", number, columns, rows),
                        Say("ディレイを使用していた場合は↓と位置が変わることがあります"));
        columns = std::max(columns, 1);
        rows = std::max(rows, 1);
        if (int64_t{columns} * rows >= MostCells) {
            ReportLines(game, Say("【エラー】ﾋﾟｸﾁｬ %d の分割数が10000個以上です！ > 横%d 縦%d", number, columns, rows),
                        Say("このピクチャは表示されません。分割数は1万個以内にしてください！"));
            return false;
        }
        cut = TakeCut(name);
        // An image between free corners stays there as long as it is the same one.
        const bool keepsCorners = kind == PictureKind::Quad && image && name == fileName;
        kind = keepsCorners ? PictureKind::Quad : show.kind;
        fileName = name;
    } else {
        fileName = name;
        shape = FindShape(name);
        kind = name.starts_with('<') ? PictureKind::Shape : PictureKind::Window;
        if (image && image->isMovie) image = nullptr;  // it would be heard below a shape
        if (kind == PictureKind::Shape && shape.kind == PictureShape::None) {
            ReportLines(game, Say("[ピクチャ表示]対応する図形モードがありません　＞　") + name,
                        Say("選択例一覧=>[<SQUARE><LINE><TRI-?\?>(?\?=UP/DOWN/LEFT/RIGHT) "
                            "<CIRCLE><GRADX-999-000><GRADY-911-119>]"));
            return false;
        }
        if (shape.kind == PictureShape::Triangle && shape.parameter < 0)
            ReportLines(game, Say("[ピクチャ表示] <TRI-??\?>で入力可能な???は DOWN,LEFT,RIGHT,UP のみです"), name);
    }
    LoadImage(game);
    return image || !NeedsImage() || name.starts_with('<');
}

void PictureRecord::LoadImage(Game& game) {
    switch (kind) {
        case PictureKind::Text: {
            TextState& state = text.Make();
            state.speed = game.state.system.pictureTextSpeed;
            return MeasureText(game);
        }
        case PictureKind::Shape: return;
        case PictureKind::Window: image = game.now.screen.images->Load(game, fileName, {3, 3, {}}); break;
        default: image = game.now.screen.images->Load(game, fileName, {columns, rows, cut});
    }
    x.size = image ? image->cell.width : 0;
    y.size = image ? image->cell.height : 0;
    filtered = nullptr;
    RunFilters();
    movie.resume = true;
}

void PictureRecord::MeasureText(Game& game) {
    const library::Size size = text->MeasureText(game);
    x.size = size.width;
    y.size = size.height;
}

static void SetMovieVolume(const Game& game, int graph, int percent) {
    const int64_t volume = int64_t{percent} * game.state.system.masterVolume[0] / 100;
    const int quiet = 100 - int(std::clamp<int64_t>(volume, 0, 100));
    library::SetMovieVolume(graph, 10000 - quiet * quiet * quiet / 100);
}

static void ShiftPlaces(PictureAxis& axis, int shift) {
    const auto move = [shift](Tween<double>& place) { place = {place.target + shift, place.start + shift}; };
    move(axis.place);
    std::ranges::for_each(axis.corners, move);
}

// A new change begins where the picture is now.
void PictureRecord::BeginChange(int frameStep, bool opacityToo) {
    moveLeft = std::max(moveLeft - frameStep, -1);
    const Progress now = Motion();
    for (PictureAxis* axis : {&x, &y}) {
        axis->place.start = std::trunc(axis->place.At(now));
        axis->zoom.start = axis->zoom.At(now);
        for (auto& corner : axis->corners) corner.start = std::trunc(corner.At(now));
    }
    angle.start = angle.At(now);
    for (auto& channel : color) channel.start = channel.At(Fade());
    if (opacityToo || erasing || moveLeft < 1) opacity.start = OpacityNow();
    startAnchor = anchor;
}

static double Centre(const PictureAxis& axis) {  // of the corners where the change begins
    double sum = 0;
    for (const auto& corner : axis.corners) sum += corner.start;
    return sum / 4;
}

// Where the change leads on one axis. One place moves free corners with their centre.
static void Aim(PictureAxis& axis, const PictureMove& move, int Point::*coordinate, bool isQuad) {
    const auto to = [&](size_t i) { return move.places[i].*coordinate; };
    if (!isQuad) {
        axis.place.target = to(0) + (move.relative ? axis.place.start : 0);
        return;
    }
    const double centre = std::trunc(Centre(axis));
    for (size_t i = 0; i < 4; ++i) {
        auto& [target, start] = axis.corners[i];
        if (move.corners)
            target = to(i) + (move.relative ? start : 0);
        else
            target = start + to(0) - (move.relative ? 0 : centre);
    }
}

void PictureRecord::SetLook(const PictureMove& look) {
    const bool isQuad = kind == PictureKind::Quad;
    Aim(x, look, &Point::x, isQuad);
    Aim(y, look, &Point::y, isQuad);
    pattern = look.pattern.value_or(pattern);
    opacity.target = look.opacity.value_or(opacity.target);
    blend = look.blend.value_or(blend);
    angle.target = look.angle.value_or(angle.target);
    if (look.zoom) {
        x.zoom.target = look.zoom->x;
        y.zoom.target = look.zoom->y;
    }
    if (look.color)
        for (size_t i = 0; i < 3; ++i) color[i].target = ToBrightness((*look.color)[i]);
}

void PictureRecord::StartChange(Game& game, int frames) {
    if (image && (kind == PictureKind::Image || kind == PictureKind::Quad) && pattern > int(image->cells.size()))
        return ReportLines(game,
                           Say("ｴﾗｰ【ピクチャ】パターン番号が大きすぎます！ >ID%d パターン%d(Max%d)", number, pattern,
                               int(image->cells.size())),
                           Say("※ディレイが設定されていた場合は、↓の位置とは異なります"));
    moveLeft = moveTotal = std::max(frames, -1);
}

// Tied to the map or untied, the picture stays where it is on the screen. New places follow the new rule.
void PictureRecord::TieToMap(const Map& map, bool tied, PictureMove& look) {
    const Point view = {map.x.display / 4, map.y.display / 4};
    const int change = int(tied) - int(mapLinked);
    ShiftPlaces(x, x.loopShift + change * view.x);
    ShiftPlaces(y, y.loopShift + change * view.y);
    mapLinked = tied;
    x.loopShift = y.loopShift = 0;
    if (tied && !look.relative)
        for (Point& place : look.places)
            place = {Within(place.x, BeyondSight) + view.x, Within(place.y, BeyondSight) + view.y};
}

// What was not there fades in at its new place.
void PictureRecord::Appear(const PictureMove& look) {
    for (PictureAxis* axis : {&x, &y}) {
        axis->place.start = axis->place.target;
        axis->zoom.start = axis->zoom.target;
        for (auto& corner : axis->corners) corner.start = corner.target;
    }
    angle.start = angle.target;
    opacity.start = 0;
    if (look.color)
        for (auto& channel : color) channel.start = channel.target;
}

void PictureRecord::Show(Game& game, const PictureShow& show) {
    if (show.look.delay > 0) return Delay(game, {show.look.delay, show});
    const bool appears = !image || show.kind == PictureKind::Text, wasQuad = kind == PictureKind::Quad;
    PictureMove look = show.look;
    look.corners = show.kind == PictureKind::Quad;
    if (appears && look.corners) look.relative = false;  // there are no corners yet
    TieToMap(game.state.map, show.mapLinked, look);
    if (look.corners && !wasQuad) TakeCorners();
    BeginChange(game.run.start.frameStep, false);

    erased = erasing = notShown = false;
    sharp = game.state.system.pictureSharp;
    tiledWindow = show.tiledWindow;
    filters.clear();
    const auto before = image;
    if (!LoadSource(game, show)) return EraseNow();
    if (image && image->isMovie) {  // the next update starts it
        if (image != before) movie = {.resume = true};
        movie.time = 0;
        movie.playing = 1;
    }
    if (wasQuad && kind != PictureKind::Quad)  // back to one place, the centre of its corners
        for (PictureAxis* axis : {&x, &y}) axis->place.start = Centre(*axis);

    anchor = show.anchor;
    SetLook(look);
    if (appears)
        Appear(look);
    else  // the new anchor begins where it lies now
        for (PictureAxis* axis : {&x, &y}) {
            const PictureSpan span(*this, axis == &y);
            axis->place.start += std::trunc((span.share - span.startShare) * span.size * axis->zoom.start / 100);
        }
    startAnchor = anchor;
    StartChange(game, look.frames);
}

// The picture's present box becomes its four corners.
void PictureRecord::TakeCorners() {
    for (PictureAxis* axis : {&x, &y}) {
        const bool vertical = axis == &y;
        const PictureSpan span(*this, vertical);
        const double from = span.From(Motion()), to = from + span.Length(Motion());
        for (size_t i = 0; i < 4; ++i) {
            const double side = std::floor((vertical ? i >= 2 : i % 2 == 1) ? to + .5 : from);
            axis->corners[i] = {side, side};
        }
        axis->zoom = {100, 100};  // the box has it
    }
}

void PictureRecord::Move(Game& game, const PictureMove& move) {
    if (move.delay > 0) return Delay(game, {move.delay, move});
    if (move.corners && kind == PictureKind::Image) {
        TakeCorners();
        kind = PictureKind::Quad;
    }
    BeginChange(game.run.start.frameStep, kind != PictureKind::Quad);
    SetLook(move);
    if (kind == PictureKind::Text) MeasureText(game);  // fonts may have changed
    StartChange(game, move.frames);
}

void PictureRecord::Erase(Game& game, const PictureErase& erase) {
    if (erase.delay > 0) return Delay(game, {erase.delay, erase});
    if (erasing) return;
    if (erase.frames < 1) return EraseNow();
    for (size_t i = 0; i < 3; ++i) {
        color[i].start = color[i].target;
        if (erase.color) color[i].target = ToBrightness((*erase.color)[i]);
    }
    moveLeft = moveTotal = erase.frames;
    erasing = true;
}

void PictureRecord::EraseNow() {
    erased = notShown = true;
    image = filtered = nullptr;
    filters.clear();
    effects.Drop();  // another picture may take this number in the same frame
    maskMode = 0;
}

static std::optional<library::GraphFilter> MakeFilter(const PictureFilterEntry& entry) {
    const auto [a, b, c, d] = entry.values;
    const auto byte = [](int value) { return std::clamp(value, 0, 255); };
    switch (entry.kind) {
        case PictureFilterEntry::TurnHue: return library::Hsb{false, (a % 360 + 180) % 360 - 180, b, c};
        case PictureFilterEntry::SetHue: return library::Hsb{true, a, b, c};
        case PictureFilterEntry::Blur:
            return library::Gauss{a <= 7    ? 8
                                  : a <= 11 ? 16
                                            : 32,
                                  std::clamp(a, 0, 16) * (std::clamp(a, 0, 1000) + 1) * 10};
        case PictureFilterEntry::Invert: return library::Invert{};
        case PictureFilterEntry::Level: return library::Level{byte(a), byte(b), 100, byte(c), byte(d)};
        default: return {};
    }
}

void PictureRecord::RunFilters(size_t first) {
    if (!image || image->isMovie) return;
    for (size_t i = first; i < filters.size(); ++i) {
        const auto filter = MakeFilter(filters[i]);
        if (!filter) continue;
        const auto source = filtered && i ? filtered : image;
        // A copy of the picture may show the same pixels: they are changed only when nobody else has them.
        if (!filtered || filtered.use_count() > (source == filtered ? 2 : 1)) filtered = source->MakeEmptyCopy();
        (void)library::ApplyGraphFilterToGraph(source->graph, filtered->graph, *filter);
    }
}

void PictureRecord::ApplyEffect(Game& game, EffectCode effect, std::array<int, 4> values) {
    const int a = values[0];
    if (values[3] >= 2) values[3] /= game.run.start.frameStep;
    if (effect <= EffectCode::Pulse && effects.Make().Start(effect, values)) return;
    const int graph = image ? int(image->graph) : -1;
    switch (effect) {
        case EffectCode::MovieSpeed:
            movie.playing = a > 0;
            if (a <= 0) return void(library::PauseMovie(graph));
            movie.speed = a;
            library::SetMovieSpeed(graph, a * .01);
            library::PlayMovie(graph, false);
            return;
        case EffectCode::MoviePlace:
            library::SeekMovie(graph, a);
            movie.time = a;
            return;
        case EffectCode::MovieVolume:
            SetMovieVolume(game, graph, a);
            movie.volume = a;
            return;
        case EffectCode::TurnHue:
        case EffectCode::SetHue:
        case EffectCode::Blur:
        case EffectCode::Invert:
        case EffectCode::Levels:
            if (kind == PictureKind::Text || kind == PictureKind::Shape || (image && image->isMovie)) return;
            filters.push_back({int(effect) - int(EffectCode::TurnHue), values});
            return RunFilters(filters.size() - 1);
        case EffectCode::EndEffects: return effects.Drop();
        case EffectCode::EndFilters:
            filters.clear();
            filtered = nullptr;
            return;
        default: return;
    }
}

void PictureRecord::Delay(Game& game, Delayed command) {
    if (delayed.size() < limits::DelayedCommands) return delayed.push_back(std::move(command));
    Report(game, "ピクチャ %d を待つ命令が%d個を超えました。以後の命令は無視されます。", number,
           limits::DelayedCommands);
}

void PictureRecord::UpdateDelayed(Game& game) {
    for (size_t i = 0; i < delayed.size();) {
        if (delayed[i].delay > 0) {
            delayed[i++].delay -= game.run.start.frameStep;
            continue;
        }
        auto command = std::move(delayed[i].command);
        delayed.erase(delayed.begin() + int(i));
        if (auto* show = std::get_if<PictureShow>(&command)) {
            show->look.delay = 0;
            Show(game, *show);
        } else if (auto* move = std::get_if<PictureMove>(&command)) {
            move->delay = 0;
            Move(game, *move);
        } else {
            auto& erase = std::get<PictureErase>(command);
            erase.delay = 0;
            Erase(game, erase);
        }
    }
}

void PictureRecord::UpdateMovie(Game& game) {
    const int graph = image->graph;
    if (movie.resume) {
        movie.resume = false;
        library::SeekMovie(graph, std::max(movie.time, 0));
        library::SetMovieSpeed(graph, movie.speed * .01);
        SetMovieVolume(game, graph, movie.volume);
        if (movie.playing == 1)
            library::PlayMovie(graph, false);
        else
            library::PauseMovie(graph);
    }
    const bool played = movie.playing == 1;
    const library::MovieState state = library::GetMovieState(graph).value_or(library::MovieState{});
    movie.time = state.time;
    movie.playing = state.isPlaying;
    if (image->loops && played && !movie.playing) {
        library::SeekMovie(graph, 0);
        library::PlayMovie(graph, false);
        movie.time = 0;
        movie.playing = 1;
    }
}

void PictureRecord::Update(Game& game) {
    if (!delayed.empty()) UpdateDelayed(game);
    if (kind == PictureKind::Text) {
        if (game.input.decide.pressed && !game.now.dialogue.hasKeys) text->waitsForKey = false;
        text->Type(game);
    }
    if (effects) {
        const auto& animation = effects->animation;
        const int before = animation.pattern;
        effects->Update();
        if (animation.mode == PictureEffects::Animation::Once && animation.pattern != before)
            pattern = animation.pattern;  // stays when the animation is over
    }
    if (image && image->isMovie) UpdateMovie(game);
    moveLeft = std::max(moveLeft - game.run.start.frameStep, -1);
    if (erasing && !erased && moveLeft < 1) EraseNow();
}

// Inside, or on a side.
static bool Covers(const std::array<library::PointF, 3>& triangle, library::PointF point) {
    int signs = 0;
    for (size_t i = 0; i < 3; ++i) {
        const auto a = triangle[i], b = triangle[(i + 1) % 3];
        const float side = (b.x - a.x) * (point.y - a.y) - (b.y - a.y) * (point.x - a.x);
        signs |= side > 0 ? 1 : side < 0 ? 2 : 0;
    }
    return signs != 3;
}

static bool IsUnderMouse(const Game& game, const PictureRecord& picture) {
    if (picture.erased) return false;
    const library::PointF mouse = {float(game.input.mouseX), float(game.input.mouseY)};
    const PictureAxis &x = picture.x, &y = picture.y;
    const bool exact = !game.data.rules.touchedByBox;
    if (picture.kind == PictureKind::Quad) {
        if (!exact) {
            const auto [left, right] = std::ranges::minmax(x.drawnCorners);
            const auto [top, bottom] = std::ranges::minmax(y.drawnCorners);
            return mouse.x >= left && mouse.x <= right && mouse.y >= top && mouse.y <= bottom;
        }
        const auto corner = [&](size_t i) { return library::PointF{x.drawnCorners[i], y.drawnCorners[i]}; };
        return Covers({corner(0), corner(3), corner(2)}, mouse) || Covers({corner(0), corner(1), corner(3)}, mouse);
    }
    double mouseX = mouse.x, mouseY = mouse.y;
    const int64_t turned =
        int64_t{picture.angle.At(picture.Motion())} + (picture.effects ? picture.effects->Now().angle : 0);
    if (turned && exact && (picture.kind == PictureKind::Image || picture.kind == PictureKind::Text)) {
        // The box stays straight, and the mouse is turned back: about the centre, of a text about the anchor.
        const auto pivot = [&](const PictureAxis& axis, bool vertical) {
            const double share = picture.kind == PictureKind::Text ? PictureSpan(picture, vertical).share : .5;
            return axis.from + (axis.to - axis.from) * share;
        };
        const double angle = double(-turned) * 3.1415926535 / 1800, sine = std::sin(angle), cosine = std::cos(angle);
        const double pivotX = pivot(x, false), pivotY = pivot(y, true);
        const double dx = mouse.x - pivotX, dy = mouse.y - pivotY;
        mouseX = pivotX + dx * cosine - dy * sine;
        mouseY = pivotY + dx * sine + dy * cosine;
    }
    return mouseX >= std::min(x.from, x.to) && mouseX <= std::max(x.from, x.to) && mouseY >= std::min(y.from, y.to) &&
           mouseY <= std::max(y.from, y.to);
}

static int ToInt(double value) { return int(std::clamp<double>(value, INT32_MIN, INT32_MAX)); }

int PictureRecord::GetProperty(Game& game, PropertyCode property) const {
    const bool isQuad = kind == PictureKind::Quad, isFrame = kind == PictureKind::Window || kind == PictureKind::Shape;
    const auto place = [&](const PictureAxis& axis, const MapAxis& map) {
        double at = axis.place.At(Motion());
        if (isQuad) {
            at = 0;
            for (const auto& corner : axis.corners) at += corner.At(Motion()) / 4;
        }
        return ToInt(at - (mapLinked ? map.display / 4 : 0) + axis.loopShift);
    };
    const auto length = [&](const PictureAxis& axis, int size) {
        return isFrame ? ToInt(size * axis.zoom.target / 100) : axis.size;
    };
    const int graph = image ? int(image->graph) : -1;
    const auto movieLength = [](const library::MovieState& state) {
        return int(state.frames * std::max<int64_t>(state.framePeriod, 1) / 1000);
    };
    const auto movieNow = [graph] {  // a picture without an image is at no place: -1
        return library::GetMovieState(graph).value_or(library::MovieState{.time = graph < 0 ? -1 : 0});
    };
    const auto& map = game.state.map;
    switch (property) {
        case PropertyCode::X: return place(x, map.x);
        case PropertyCode::Y: return place(y, map.y);
        case PropertyCode::Width: return length(x, columns);
        case PropertyCode::Height: return length(y, rows);
        case PropertyCode::Pattern: return pattern;
        case PropertyCode::Opacity: return OpacityNow();
        case PropertyCode::Angle: return angle.At(Motion());
        case PropertyCode::Zoom: {
            const double zoom = x.zoom.At(Motion());
            return ToInt(zoom == 100 ? y.zoom.At(Motion()) : zoom);
        }
        case PropertyCode::UnderMouse: return IsUnderMouse(game, *this);
        case PropertyCode::Shown: return !erased && (!erasing || moveLeft > 0);
        case PropertyCode::Typed: return kind == PictureKind::Text ? int(text->IsTyped()) : -1;
        case PropertyCode::ZoomX: return ToInt(x.zoom.At(Motion()));
        case PropertyCode::ZoomY: return ToInt(y.zoom.At(Motion()));
        case PropertyCode::MoviePlace: {
            const library::MovieState state = movieNow();
            const int end = movieLength(state);  // its last frame counts as the end
            return movie.playing == 0 && end > 0 && end - state.time <= 24 ? end : state.time;
        }
        case PropertyCode::MovieLength: return movieLength(movieNow());
        default: break;
    }
    if (property < PropertyCode::CornerX || property >= PropertyCode::MoviePlace || !isQuad) return -1;
    const int corner = int(property) - int(PropertyCode::CornerX);
    const bool vertical = corner % 2;
    const PictureAxis& axis = vertical ? y : x;
    const int shift = mapLinked ? (vertical ? map.y : map.x).display / 4 : 0;
    return ToInt(axis.corners[size_t(corner) / 2].At(Motion()) - shift);
}

}  // namespace varn
