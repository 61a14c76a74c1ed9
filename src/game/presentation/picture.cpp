#include "game/presentation/picture.h"

#include <algorithm>
#include <cmath>

#include "game/data/limits.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {

using library::Point;

// Scripts can pass any number, so clamp it to prevent overflow. An excessive value is still excessive afterwards.
static int ClampMagnitude(int64_t value, int limit) { return int(std::clamp<int64_t>(value, -limit, limit)); }
constexpr int OffScreenLimit = 100'000'000;

static int ToBrightness(int percent) { return (ClampMagnitude(percent, 100'000) - 100) * 255 / 100; }

PictureSpan::PictureSpan(const PictureRecord& picture, bool vertical) {
    const PictureAxis& axis = vertical ? picture.y : picture.x;
    const auto fractionBefore = [vertical](int anchor) {
        if (vertical) return anchor == 1 ? .5 : anchor == 2 || anchor == 4 || anchor == 6 ? 1. : 0.;
        return anchor == 3 || anchor == 4 ? 1. : anchor == 1 || anchor >= 5 ? .5 : 0.;
    };
    const bool isFrame = picture.kind == PictureKind::Window || picture.kind == PictureKind::Shape;
    position = axis.position;
    zoom = axis.zoom;
    size = isFrame ? (vertical ? picture.rows : picture.columns) : axis.size;
    anchorFraction = fractionBefore(picture.anchor);
    startAnchorFraction = fractionBefore(picture.startAnchor);
}

static void ShiftPositions(PictureAxis& axis, int shift) {
    const auto move = [shift](Tween<double>& position) {
        position = {position.target + shift, position.start + shift};
    };
    move(axis.position);
    std::ranges::for_each(axis.corners, move);
}

// Makes the picture's current state the starting point of a new change.
void PictureRecord::SetStartValues(int frameStep, bool opacityToo) {
    lastDraw = {};
    remainingFrames = std::max(remainingFrames - frameStep, -1);
    const Progress now = Motion();
    for (PictureAxis* axis : {&x, &y}) {
        axis->position.start = std::trunc(axis->position.At(now));
        axis->zoom.start = axis->zoom.At(now);
        for (auto& corner : axis->corners) corner.start = std::trunc(corner.At(now));
    }
    angle.start = angle.At(now);
    for (auto& channel : color) channel.start = channel.At(Fade());
    if (opacityToo || erasing || remainingFrames < 1) opacity.start = OpacityNow();
    startAnchor = anchor;
}

static double Centre(const PictureAxis& axis) {  // returns the centre of the corners at the start of the change
    double sum = 0;
    for (const auto& corner : axis.corners) sum += corner.start;
    return sum / 4;
}

// Sets the change's target on one axis. Given a single position, a quad's corners all move with its centre.
static void SetAxisTarget(PictureAxis& axis, const PictureMove& move, int Point::*coordinate, bool isQuad) {
    const auto to = [&](size_t i) { return move.positions[i].*coordinate; };
    if (!isQuad) {
        axis.position.target = to(0) + (move.relative ? axis.position.start : 0);
        return;
    }
    const double centre = std::trunc(Centre(axis));
    for (size_t i = 0; i < 4; ++i) {
        auto& [target, start] = axis.corners[i];
        if (move.usesCorners)
            target = to(i) + (move.relative ? start : 0);
        else
            target = start + to(0) - (move.relative ? 0 : centre);
    }
}

void PictureRecord::SetTargets(const PictureMove& changes) {
    const bool isQuad = kind == PictureKind::Quad;
    SetAxisTarget(x, changes, &Point::x, isQuad);
    SetAxisTarget(y, changes, &Point::y, isQuad);
    pattern = changes.pattern.value_or(pattern);
    opacity.target = changes.opacity.value_or(opacity.target);
    blend = changes.blend.value_or(blend);
    angle.target = changes.angle.value_or(angle.target);
    if (changes.zoom[0]) x.zoom.target = *changes.zoom[0];
    if (changes.zoom[1]) y.zoom.target = *changes.zoom[1];
    for (size_t i = 0; i < 3; ++i)
        if (changes.color[i]) color[i].target = ToBrightness(*changes.color[i]);
}

void PictureRecord::StartChange(Game& game, int frames) {
    const bool hasCells = (kind == PictureKind::Image || kind == PictureKind::Quad) && image && !image->cells.empty();
    if (hasCells && pattern > int(image->cells.size()))
        return ReportLines(game,
                           Localize("ERROR [Picture] The pattern number is too high! >ID%d Pattern%d(Max%d)", number,
                                    pattern, int(image->cells.size())),
                           Localize("* If a delay was set, the location below is inaccurate"));
    remainingFrames = totalFrames = std::max(frames, -1);
}

// Links the picture to the map or unlinks it, keeping its screen position, and converts the positions in `changes`.
void PictureRecord::LinkToMap(const Map& map, bool linked, PictureMove& changes) {
    const Point view = {map.x.viewPosition / 4, map.y.viewPosition / 4};
    const int change = int(linked) - int(mapLinked);
    ShiftPositions(x, x.loopShift + change * view.x);
    ShiftPositions(y, y.loopShift + change * view.y);
    mapLinked = linked;
    x.loopShift = y.loopShift = 0;
    if (linked && !changes.relative)
        for (Point& position : changes.positions)
            position = {ClampMagnitude(position.x, OffScreenLimit) + view.x,
                        ClampMagnitude(position.y, OffScreenLimit) + view.y};
}

// A newly shown picture fades in at its target position.
void PictureRecord::StartFadeIn(const PictureMove& changes) {
    for (PictureAxis* axis : {&x, &y}) {
        axis->position.start = axis->position.target;
        axis->zoom.start = axis->zoom.target;
        for (auto& corner : axis->corners) corner.start = corner.target;
    }
    angle.start = angle.target;
    opacity.start = 0;
    for (size_t i = 0; i < 3; ++i)
        if (changes.color[i]) color[i].start = color[i].target;
}

void PictureRecord::Show(Game& game, const PictureShow& show) {
    if (show.changes.delay > 0) return Delay(game, {show.changes.delay, show});
    const bool appears = !image || show.kind == PictureKind::Text, wasQuad = kind == PictureKind::Quad;
    PictureMove changes = show.changes;
    changes.usesCorners = show.kind == PictureKind::Quad;
    if (appears && changes.usesCorners) changes.relative = false;  // there are no corners yet
    LinkToMap(game.state.map, show.mapLinked, changes);
    if (changes.usesCorners && !wasQuad) ConvertToCorners();
    SetStartValues(game.run.start.frameStep, false);

    erased = erasing = notShown = false;
    sharp = game.state.system.pictureSharp;
    tiledWindow = show.tiledWindow;
    filters.clear();
    const auto before = image;
    if (!LoadSource(game, show)) return EraseNow();
    if (image && image->isMovie) StartMovie(image != before, changes.usesCorners);
    if (wasQuad && kind != PictureKind::Quad)  // a quad reverts to a single position, the centre of its corners
        for (PictureAxis* axis : {&x, &y}) axis->position.start = Centre(*axis);

    anchor = show.anchor;
    SetTargets(changes);
    if (appears)
        StartFadeIn(changes);
    else  // start from the new anchor's current position
        for (PictureAxis* axis : {&x, &y}) {
            const PictureSpan span(*this, axis == &y);
            axis->position.start +=
                std::trunc((span.anchorFraction - span.startAnchorFraction) * span.size * axis->zoom.start / 100);
        }
    startAnchor = anchor;
    StartChange(game, changes.frames);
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
    if (move.usesCorners && kind == PictureKind::Image) {
        ConvertToCorners();
        kind = PictureKind::Quad;
    }
    SetStartValues(game.run.start.frameStep, kind != PictureKind::Quad);
    SetTargets(move);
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
    remainingFrames = totalFrames = erase.frames;
    erasing = true;
}

void PictureRecord::EraseNow() {
    erased = notShown = true;
    remainingFrames = totalFrames = 0;
    image = filtered = nullptr;
    filters.clear();
    effects.Drop();  // another picture may reuse this number in the same frame
    maskMode = 0;
}

void PictureRecord::ApplyEffect(Game& game, EffectCode effect, std::array<int, 4> values) {
    lastDraw = {};
    if (values[3] >= 2) values[3] /= game.run.start.frameStep;
    if (effect <= EffectCode::Pulse && effects.GetOrCreate().Start(effect, values)) return;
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
            show->changes.delay = 0;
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
        if (game.input.confirm.pressed && !game.now.dialogue.capturesKeys) text->waitsForKey = false;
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
    remainingFrames = std::max(remainingFrames - game.run.start.frameStep, -1);
    if (erasing && !erased && remainingFrames < 1) EraseNow();
}

}  // namespace varn
