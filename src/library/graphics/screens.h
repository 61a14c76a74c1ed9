// The service and its screen: one picture of fixed size that everything is drawn on, and its way into the window.
//
// The screen's size is the game's, whatever the window measures. A new size keeps every texture and calls the restore
// callback; window and full screen change nothing here.
#pragma once
#include <memory>
#include <optional>

#include "library/core/geometry.h"
#include "library/core/ink.h"
#include "library/core/result.h"

namespace library {

enum class Renderer : uint8_t { Software, OpenGL2, OpenGL3 };  // OpenGL2: for cards that know no more than 2.1

// Counts before the start. Where it doesn't work, the next one down is taken. `cardOnly`: no device that draws on the
// processor; software drawing does that many times faster.
void SelectRenderer(Renderer wanted, bool cardOnly = false);
Result<void> StartGraphics();  // the window exists by then
void EndGraphics();
Renderer GetRenderer();
bool DrawsOnDevice();  // a hardware back end draws

Result<void> ChangeScreenMode(Size size);  // before or after the start; when it fails, the old size stays
Size GetScreenSize();                      // 640 x 480 before it is set
void SetSmoothWindow(bool smooth);         // how the picture fills the window: smoothly at first, or by nearest pixel
enum class FullScreen : uint8_t { Fitted, OwnSize };  // scaled to the display; pixel for pixel in its middle
void SetFullScreenSize(FullScreen size);
// It makes again what depends on the screen's size, and what was drawn, filled, filtered, copied or written in part on
// textures before the graphics card was reset; SetLostFlag tells which they are. What was loaded or written whole comes
// back by itself: for that each texture keeps its file, or a copy of its pixels, unless that is turned off.
void SetGraphicsRestoreCallback(void (*restore)());
void SetSourcesKept(bool kept);

// Shows the draw screen. A frame that equals the last one is not drawn or shown again: the call then returns at once,
// so that it is no clock. NextFrame (frames.h) keeps an even pace.
void PresentFrame();
// The first half of it, for whoever waits before that: the graphics card draws meanwhile. Called twice it does no harm.
// False: the card has nothing new.
bool SendFrame();
void RefreshWindowScreen();  // the last picture once more; happens by itself when the window was covered or resized
bool IsScreenSeen();         // false: the window is minimised, and frames serve only those who read their pixels
// The driver of a graphics card makes a program at the first draw of each kind, which may take longer than a frame.
// This draws one of the kinds that come later, where nobody sees it, the most wanted first: call it whenever there is
// time. False: there are no more, or they may take longer than so many milliseconds, as the longest one did.
bool WarmUpDraw(int milliseconds);
// A changed frame waits for the display, so that no picture is seen torn; else it is shown at once. On at first.
void SetWaitForVSync(bool waits);
bool GetWaitForVSync();

// What all draws obey, whatever their ink. It belongs to the screen that is drawn on.

constexpr int BackScreen = -2, FrontScreen = -4;  // both name the one screen; drawing on the front shows it at once

// Another picture that takes part in each draw: a transition from one to the other, or a shape that is cut out.
struct SecondPicture {
    int texture = 0;               // 0: none
    Byte border = {}, range = {};  // Wipe: how far the transition is, how soft its edge
    enum Kind : uint8_t {
        CrossFade,
        Wipe,     // what is bright in a wipe image, or has much alpha, is seen first
        Stencil,  // the picture's alpha times that of the other
    } kind = Wipe;
    Byte ratio = {};        // CrossFade: so much of the other picture is seen, colours and alpha
    Point at = {};          // its corner, on the picture that is drawn ...
    bool onScreen = false;  // ... or on the screen
    bool operator==(const SecondPicture&) const = default;
};
enum class Comparison : uint8_t { Never = 1, Less, Equal, LessEqual, Greater, NotEqual, GreaterEqual, Always };

struct Scene;  // draw_3d.h

struct DrawSettings {
    int screen = BackScreen;  // or a texture that can be drawn on
    int face = 0, level = 0;  // which side of a cube, which smaller copy of the texture (BindRenderTarget)
    Rect area = {};           // nothing is drawn outside
    SecondPicture second = {};
    bool masked = false;                        // the full-screen mask counts for every draw
    std::array<int16_t, 3> added = {};          // to red, green and blue of each draw, after its brightness ...
    Comparison alphaTest = Comparison::Always;  // ... of which those pixels are drawn whose alpha compares so ...
    Byte alphaReference = {};                   // ... with this; none of it counts in software drawing
    std::optional<float> depth = {};            // where pictures stand among what is drawn in space (SetDepth)
    std::shared_ptr<const Scene> scene = {};    // what draws in space obey; null: as it is at first
    bool operator==(const DrawSettings&) const = default;
};
const DrawSettings& GetDrawSettings();
// The area becomes the whole of it; on what can't be drawn on, nothing is seen. It is the front screen at the start,
// and when the texture that is drawn on is deleted.
void SetDrawScreen(int screen);
void SetDrawArea(Rect area);
// In software drawing the second picture has to cover the drawn one. On a device nothing is seen under a cube, or under
// the texture that is drawn on. The blend Multiply knows no soft edge, but Fade does.
void SetSecondPicture(const SecondPicture& second = {});
void SetMasked(bool masked);
void SetAddedColor(const std::array<int16_t, 3>& added = {});
void SetAlphaTest(Comparison test = Comparison::Always, Byte reference = 0);
// Pictures and shapes hide what lies behind this depth and are hidden by what lies before it; 0 is nearest, 1 farthest,
// as in ProjectWorldToScreenD. Empty: they are drawn over everything.
void SetDepth(std::optional<float> depth = {});

void ClearScreen();  // what is drawn on, to transparent black, whatever the draw area
void ClearArea(Rect area);

// Draws go onto another screen as long as it lives, onto all of it, without second picture, mask, tests or depth; then
// all is as before. Draws in space may also go into a shadow map, which is empty at first.
class DrawOn {
public:
    explicit DrawOn(int screen);
    ~DrawOn();
    DrawOn(const DrawOn&) = delete;

private:
    const DrawSettings before;
    const Size screenBefore;
};

}  // namespace library
