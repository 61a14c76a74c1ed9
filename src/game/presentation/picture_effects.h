// Effects that run on top of a picture's own look until they are over or ended: colours, movements, changing patterns.
#pragma once
#include <array>

#include "game/data/codes.h"
#include "game/state/tween.h"
#include "library/core/geometry.h"

namespace varn {

using ColorPercent = std::array<int, 3>;  // red, green, blue, 0 to 200; 100 as it is

struct PictureEffects {
    struct Fading {  // a colour that comes at once or swells, and goes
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
    struct Pair {
        Tween<int> x, y;
        Progress time;
        bool operator==(const Pair&) const = default;
    };
    struct Focus {  // the picture is zoomed about a point of the screen
        Tween<int> x, y, zoom = {100, 100};
        Progress time;
        bool operator==(const Focus&) const = default;
    };
    struct Flash {
        ColorPercent color{};
        int period = 0, phase = 0;  // frames; it runs while there is a period
        int mode = 0;               // 0 to and fro, 1 again and again
        bool operator==(const Flash&) const = default;
    };
    struct ZoomPulse {
        int x = 0, y = 0;                          // percent at the height of a beat
        int countdown = 0, period = 0, pause = 0;  // frames: twice the period, then the pause
        bool operator==(const ZoomPulse&) const = default;
    };
    struct Animation {
        enum Mode { Once, Loop, Forth, Back = -2 };
        int first = 0, last = 0;          // patterns
        int countdown = 0, interval = 0;  // frames; it runs while there is an interval
        int mode = Once;
        int pattern = 0;  // shown now
        void Update();
        bool operator==(const Animation&) const = default;
    };

    Fading tint, pulse;
    Tone tone;
    Pair shift, orbit;
    Pair zoom = {{100, 100}, {100, 100}, {}};  // percent
    Shake shake;
    Focus focus;
    Flash flash;
    ZoomPulse zoomPulse;
    Animation animation;
    Timed<int> turn, fade;  // tenths of a degree, opacity, both added
    bool operator==(const PictureEffects&) const = default;

    // False: not one of these. The last value is a number of frames.
    bool Start(EffectCode effect, std::array<int, 4> values);
    void Update();  // one frame

    // What all of them add to the picture now.
    struct Sum {
        std::array<int, 3> color{};  // brightness, -510 to 510 and beyond
        library::Point shift;
        library::Point focus;
        int focusZoom = 100;
        library::Point zoom = {100, 100}, moreZoom;  // percent of the picture's zoom; added to it
        int angle = 0, opacity = 0;
        library::Point orbit;  // before the picture's own angle and zoom turn and stretch it
    };
    Sum Now() const;
};

}  // namespace varn
