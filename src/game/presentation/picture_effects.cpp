#include "game/presentation/picture_effects.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "game/data/limits.h"

namespace varn {

// Converts from the range that commands use, -200 to 200.
static ColorPercent ToPercent(int red, int green, int blue) {
    const auto channel = [](int value) { return std::clamp(value / 2 + 100, 0, 200); };
    return {channel(red), channel(green), channel(blue)};
}

static void Retarget(Tween<int>& value, Progress time, int to) { value = {to, value.At(time)}; }

bool PictureEffects::Start(EffectCode effect, std::array<int, 4> values) {
    for (int& value : values) value = limits::Clamp(value, limits::Number);
    const auto [a, b, c, frames] = values;
    const Progress time = {frames, frames};
    const auto moveTo = [&](PointTween& tween) {
        Retarget(tween.x, tween.time, a);
        Retarget(tween.y, tween.time, b);
        tween.time = time;
    };
    switch (effect) {
        case EffectCode::Tint: tint = {ToPercent(a, b, c), time}; return true;
        case EffectCode::Tone: tone = {ToPercent(a, b, c), tone.Now(), time}; return true;
        case EffectCode::Shift: moveTo(shift); return true;
        case EffectCode::Shake: shake = {{a, b}, c, std::max(frames, 1), std::max(frames, 1) * 2}; return true;
        case EffectCode::Focus: {
            const bool jumps = focus.zoom.At(focus.time) == 100;  // at 100 percent the focus point can jump unnoticed
            focus.x = {a, jumps ? a : focus.x.At(focus.time)};
            focus.y = {b, jumps ? b : focus.y.At(focus.time)};
            Retarget(focus.zoom, focus.time, c);
            focus.time = time;
            return true;
        }
        case EffectCode::FlashPingPong:
        case EffectCode::FlashRepeat:
            flash = {ToPercent(a, b, c), frames, 0, effect == EffectCode::FlashRepeat};
            return true;
        case EffectCode::ZoomPulse: zoomPulse = {a, b, frames * 2, frames, c}; return true;
        case EffectCode::PatternsOnce:
        case EffectCode::PatternsLoop:
        case EffectCode::PatternsPingPong:
            animation = {a, b, frames, frames, int(effect) - int(EffectCode::PatternsOnce), a};
            return true;
        case EffectCode::Orbit: moveTo(orbit); return true;
        case EffectCode::Zoom: moveTo(zoom); return true;
        case EffectCode::Rotation: rotation.GoTo(a, frames); return true;
        case EffectCode::Opacity: opacity.GoTo(a, frames); return true;
        case EffectCode::Pulse: pulse = {ToPercent(a, b, c), time}; return true;
        default: return false;
    }
}

ColorPercent PictureEffects::Tone::Now() const {
    ColorPercent color;
    for (size_t i = 0; i < 3; ++i) color[i] = std::clamp(Tween<int>{target[i], start[i]}.At(time), 0, 200);
    return color;
}

void PictureEffects::Animation::Update() {
    if (interval <= 0 || --countdown > 0) return;
    countdown = interval;
    if (mode != Once && first == last) return;  // nothing to animate
    const int step = last < first ? -1 : 1;
    switch (mode) {
        case Once:
            if (pattern == last) return void(interval = 0);
            pattern += step;
            break;
        case Loop: pattern = pattern == last ? first : pattern + step; break;
        case PingPongForward:
            if (pattern == last) mode = PingPongBackward;
            pattern += mode == PingPongBackward ? -step : step;
            break;
        case PingPongBackward:
            if (pattern == first) mode = PingPongForward;
            pattern += mode == PingPongBackward ? -step : step;
            break;
    }
}

void PictureEffects::Update() {
    for (Progress* time : {&tint.time, &pulse.time, &tone.time, &shift.time, &focus.time, &orbit.time, &zoom.time,
                           &rotation.time, &opacity.time})
        time->Advance();

    shake.Update();
    if (flash.period > 0) flash.phase = (flash.phase + 1) % (flash.mode ? flash.period : flash.period * 2);
    if (zoomPulse.period > 0 && --zoomPulse.countdown <= -zoomPulse.pause) zoomPulse.countdown = zoomPulse.period * 2;
    animation.Update();
}

PictureEffects::Sum PictureEffects::Now() const {
    Sum sum;
    const auto add = [&sum](const ColorPercent& color, double strength) {
        for (size_t i = 0; i < 3; ++i) sum.color[i] = int(sum.color[i] + (color[i] - 100) * 255 * strength / 100);
    };
    if (tint.time.remaining > 0) add(tint.color, 2.0 * tint.time.remaining / std::max(tint.time.total, 1));
    if (const int half = pulse.time.total / 2; pulse.time.remaining > 0 && half > 0)
        add(pulse.color, double(half - std::abs(pulse.time.remaining - half)) / half);
    if (const ColorPercent now = tone.Now(); now != Tone().target) add(now, 2);
    if (flash.period > 0) add(flash.color, 2.0 * std::abs(flash.period - flash.phase) / flash.period);

    const library::Point shaken = shake.Now();
    sum.shift = {shift.x.At(shift.time) + shaken.x, shift.y.At(shift.time) + shaken.y};
    sum.focus = {focus.x.At(focus.time), focus.y.At(focus.time)};
    sum.focusZoom = focus.zoom.At(focus.time);
    sum.zoom = {zoom.x.At(zoom.time), zoom.y.At(zoom.time)};
    if (zoomPulse.period > 0 && zoomPulse.countdown >= 0) {
        const int64_t strength = zoomPulse.period - std::abs(zoomPulse.countdown - zoomPulse.period);
        sum.addedZoom = {int(zoomPulse.x * strength / zoomPulse.period),
                         int(zoomPulse.y * strength / zoomPulse.period)};
    }
    sum.angle = rotation.Now();
    sum.opacity = opacity.Now();
    sum.orbit = {orbit.x.At(orbit.time), orbit.y.At(orbit.time)};
    return sum;
}

}  // namespace varn
