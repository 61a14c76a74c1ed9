#include "game/presentation/picture.h"

#include <algorithm>
#include <cmath>

#include "game/data/limits.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {

using library::Point;

// Scripts can pass any number, so clamp it to prevent overflow. An excessive value is still excessive afterwards.
static int Within(int64_t value, int most) { return int(std::clamp<int64_t>(value, -most, most)); }
constexpr int OffScreenLimit = 100'000'000;

static int ToBrightness(int percent) { return (Within(percent, 100'000) - 100) * 255 / 100; }

PictureSpan::PictureSpan(const PictureRecord& picture, bool vertical) {
    const PictureAxis& axis = vertical ? picture.y : picture.x;
    const auto before = [vertical](int anchor) {
        if (vertical) return anchor == 1 ? .5 : anchor == 2 || anchor == 4 || anchor == 6 ? 1. : 0.;
        return anchor == 3 || anchor == 4 ? 1. : anchor == 1 || anchor >= 5 ? .5 : 0.;
    };
    const bool isFrame = picture.kind == PictureKind::Window || picture.kind == PictureKind::Shape;
    position = axis.position;
    zoom = axis.zoom;
    size = isFrame ? (vertical ? picture.rows : picture.columns) : axis.size;
    share = before(picture.anchor);
    startShare = before(picture.startAnchor);
}

static void ShiftPlaces(PictureAxis& axis, int shift) {
    const auto move = [shift](Tween<double>& position) {
        position = {position.target + shift, position.start + shift};
    };
    move(axis.position);
    std::ranges::for_each(axis.corners, move);
}

// Makes the picture's current state the starting point of a new change.
void PictureRecord::BeginChange(int frameStep, bool opacityToo) {
    lastDraw = {};
    moveLeft = std::max(moveLeft - frameStep, -1);
    const Progress now = Motion();
    for (PictureAxis* axis : {&x, &y}) {
        axis->position.start = std::trunc(axis->position.At(now));
        axis->zoom.start = axis->zoom.At(now);
        for (auto& corner : axis->corners) corner.start = std::trunc(corner.At(now));
    }
    angle.start = angle.At(now);
    for (auto& channel : color) channel.start = channel.At(Fade());
    if (opacityToo || erasing || moveLeft < 1) opacity.start = OpacityNow();
    startAnchor = anchor;
}

static double Centre(const PictureAxis& axis) {  // returns the centre of the corners at the start of the change
    double sum = 0;
    for (const auto& corner : axis.corners) sum += corner.start;
    return sum / 4;
}

// Sets the change's target on one axis. Given a single position, a quad's corners all move with its centre.
static void Aim(PictureAxis& axis, const PictureMove& move, int Point::*coordinate, bool isQuad) {
    const auto to = [&](size_t i) { return move.positions[i].*coordinate; };
    if (!isQuad) {
        axis.position.target = to(0) + (move.relative ? axis.position.start : 0);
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
    if (look.zoom[0]) x.zoom.target = *look.zoom[0];
    if (look.zoom[1]) y.zoom.target = *look.zoom[1];
    for (size_t i = 0; i < 3; ++i)
        if (look.color[i]) color[i].target = ToBrightness(*look.color[i]);
}

void PictureRecord::StartChange(Game& game, int frames) {
    const bool hasCells = (kind == PictureKind::Image || kind == PictureKind::Quad) && image && !image->cells.empty();
    if (hasCells && pattern > int(image->cells.size()))
        return ReportLines(game,
                           Localize("ERROR [Picture] The pattern number is too high! >ID%d Pattern%d(Max%d)", number,
                                    pattern, int(image->cells.size())),
                           Localize("* If a delay was set, the location below is inaccurate"));
    moveLeft = moveTotal = std::max(frames, -1);
}

// Links the picture to the map or unlinks it, keeping its screen position, and converts the positions in `look`.
void PictureRecord::LinkToMap(const Map& map, bool linked, PictureMove& look) {
    const Point view = {map.x.display / 4, map.y.display / 4};
    const int change = int(linked) - int(mapLinked);
    ShiftPlaces(x, x.loopShift + change * view.x);
    ShiftPlaces(y, y.loopShift + change * view.y);
    mapLinked = linked;
    x.loopShift = y.loopShift = 0;
    if (linked && !look.relative)
        for (Point& position : look.positions)
            position = {Within(position.x, OffScreenLimit) + view.x, Within(position.y, OffScreenLimit) + view.y};
}

// A newly shown picture fades in at its target position.
void PictureRecord::Appear(const PictureMove& look) {
    for (PictureAxis* axis : {&x, &y}) {
        axis->position.start = axis->position.target;
        axis->zoom.start = axis->zoom.target;
        for (auto& corner : axis->corners) corner.start = corner.target;
    }
    angle.start = angle.target;
    opacity.start = 0;
    for (size_t i = 0; i < 3; ++i)
        if (look.color[i]) color[i].start = color[i].target;
}

void PictureRecord::Show(Game& game, const PictureShow& show) {
    if (show.look.delay > 0) return Delay(game, {show.look.delay, show});
    const bool appears = !image || show.kind == PictureKind::Text, wasQuad = kind == PictureKind::Quad;
    PictureMove look = show.look;
    look.corners = show.kind == PictureKind::Quad;
    if (appears && look.corners) look.relative = false;  // there are no corners yet
    LinkToMap(game.state.map, show.mapLinked, look);
    if (look.corners && !wasQuad) ConvertToCorners();
    BeginChange(game.run.start.frameStep, false);

    erased = erasing = notShown = false;
    sharp = game.state.system.pictureSharp;
    tiledWindow = show.tiledWindow;
    filters.clear();
    const auto before = image;
    if (!LoadSource(game, show)) return EraseNow();
    if (image && image->isMovie) StartMovie(image != before, look.corners);
    if (wasQuad && kind != PictureKind::Quad)  // a quad reverts to a single position, the centre of its corners
        for (PictureAxis* axis : {&x, &y}) axis->position.start = Centre(*axis);

    anchor = show.anchor;
    SetLook(look);
    if (appears)
        Appear(look);
    else  // start from the new anchor's current position
        for (PictureAxis* axis : {&x, &y}) {
            const PictureSpan span(*this, axis == &y);
            axis->position.start += std::trunc((span.share - span.startShare) * span.size * axis->zoom.start / 100);
        }
    startAnchor = anchor;
    StartChange(game, look.frames);
}

// Converts the picture's current bounding box to four corners.
void PictureRecord::ConvertToCorners() {
    for (PictureAxis* axis : {&x, &y}) {
        const bool vertical = axis == &y;
        const PictureSpan span(*this, vertical);
        const double from = span.From(Motion()), to = from + span.Length(Motion());
        for (size_t i = 0; i < 4; ++i) {
            const double side = std::floor((vertical ? i >= 2 : i % 2 == 1) ? to + .5 : from);
            axis->corners[i] = {side, side};
        }
        axis->zoom = {100, 100};  // the corners already include the zoom
    }
}

void PictureRecord::Move(Game& game, const PictureMove& move) {
    if (move.delay > 0) return Delay(game, {move.delay, move});
    if (move.corners && kind == PictureKind::Image) {
        ConvertToCorners();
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
        if (erase.color[i]) color[i].target = ToBrightness(*erase.color[i]);
    }
    moveLeft = moveTotal = erase.frames;
    erasing = true;
}

void PictureRecord::EraseNow() {
    erased = notShown = true;
    moveLeft = moveTotal = 0;
    image = filtered = nullptr;
    filters.clear();
    effects.Drop();  // another picture may reuse this number in the same frame
    maskMode = 0;
}

void PictureRecord::ApplyEffect(Game& game, EffectCode effect, std::array<int, 4> values) {
    lastDraw = {};
    if (values[3] >= 2) values[3] /= game.run.start.frameStep;
    if (effect <= EffectCode::Pulse && effects.Make().Start(effect, values)) return;
    switch (effect) {
        case EffectCode::MovieSpeed:
        case EffectCode::MoviePosition:
        case EffectCode::MovieVolume: return ControlMovie(game, effect, values[0]);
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
    Report(game, "Picture %d has more than %d delayed commands. Further commands are ignored.", number,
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

void PictureRecord::Update(Game& game) {
    if (!delayed.empty()) UpdateDelayed(game);
    if (kind == PictureKind::Text) {
        if (game.input.confirm.pressed && !game.now.dialogue.hasKeys) text->waitsForKey = false;
        text->Type(game);
    }
    if (effects) {
        const auto& animation = effects->animation;
        const int before = animation.pattern;
        effects->Update();
        if (animation.mode == PictureEffects::Animation::Once && animation.pattern != before)
            pattern = animation.pattern;  // the last pattern is kept when the animation ends
    }
    if (image && image->isMovie) UpdateMovie(game);
    moveLeft = std::max(moveLeft - game.run.start.frameStep, -1);
    if (erasing && !erased && moveLeft < 1) EraseNow();
}

}  // namespace varn
