// Effects applied on top of a picture's own appearance until they finish or are cancelled: colours, movement and
// pattern animation.
#pragma once
#include <array>

#include "game/data/codes.h"
#include "game/state/tween.h"
#include "library/core/geometry.h"

namespace varn {

using ColorPercent = std::array<int, 3>;  // red, green, blue, 0 to 200; 100 means unchanged

struct PictureEffects {
    struct Fading {  // a colour that appears instantly or fades in, and then fades out
        ColorPercent color{};
        Progress time;
        bool operator==(const Fading&) const = default;
    };
    struct Tone {
        ColorPercent target = {100, 100, 100}, start = target;
        Progress time;
        ColorPercent Now() const;
        bool operator==(const Tone&) const = default;
    };
    struct PointTween {
        Tween<int> x, y;
        Progress time;
        bool operator==(const PointTween&) const = default;
    };
    struct Focus {  // zooms the picture about a point on the screen
        Tween<int> x, y, zoom = {100, 100};
        Progress time;
        bool operator==(const Focus&) const = default;
    };
    struct Flash {
        ColorPercent color{};
        int period = 0, phase = 0;  // in frames; active while `period` is positive
        int mode = 0;               // 0 fades out and back in, 1 restarts after fading out
        bool operator==(const Flash&) const = default;
    };
    struct ZoomPulse {
        int x = 0, y = 0;                          // zoom added at the peak of a pulse, in percent
        int countdown = 0, period = 0, pause = 0;  // in frames; a pulse lasts twice `period`, followed by `pause`
        bool operator==(const ZoomPulse&) const = default;
    };
    struct Animation {
        enum Mode { Once, Loop, PingPongForward, PingPongBackward = -2 };
        int first = 0, last = 0;          // patterns
        int countdown = 0, interval = 0;  // in frames; active while `interval` is positive
        int mode = Once;
        int pattern = 0;  // the current pattern
        void Update();
        bool operator==(const Animation&) const = default;
    };

    Fading tint, pulse;
    Tone tone;
    PointTween shift, orbit;
    PointTween zoom = {{100, 100}, {100, 100}, {}};  // percent
    Shake shake;
    Focus focus;
    Flash flash;
    ZoomPulse zoomPulse;
    Animation animation;
    Timed<int> rotation, opacity;  // added to the angle (in tenths of a degree) and to the opacity
    bool operator==(const PictureEffects&) const = default;

    // Starts an effect. The last value is in frames. Returns false if `effect` isn't one of the effects above.
    bool Start(EffectCode effect, std::array<int, 4> values);
    void Update();  // advances by one frame

    // The current combined result of all effects.
    struct Sum {
        std::array<int, 3> color{};  // added brightness; each effect contributes up to 510 either way
        library::Point shift;
        library::Point focus;
        int focusZoom = 100;
        library::Point zoom = {100, 100}, addedZoom;  // in percent: a zoom factor, and an amount to add to the zoom
        int angle = 0, opacity = 0;
        library::Point orbit;  // an offset that is then rotated and scaled by the picture's angle and zoom
    };
    Sum Now() const;
};

}  // namespace varn
