// The graphics system and its screen: a fixed-size image that you draw on and then present in the window.
//
// The program sets the screen size, which is independent of the window size: resizing the window or switching to full
// screen doesn't affect it. Changing the screen size keeps all textures and calls the restore callback.
//
// The "draw screen" is the current render target, which is either the screen or a texture.
#pragma once
#include <memory>
#include <optional>

#include "library/core/geometry.h"
#include "library/core/ink.h"
#include "library/core/result.h"

namespace library {

enum class Renderer : uint8_t { Software, OpenGL2, OpenGL3 };  // OpenGL2 is for GPUs limited to OpenGL 2.1

// Selects the renderer; call it before StartLibrary. If it is unavailable, the library falls back from OpenGL 3 to
// OpenGL 2 to software. `gpuOnly` rejects software OpenGL drivers, which are many times slower than the software
// renderer.
void SelectRenderer(Renderer wanted, bool gpuOnly = false);
Result<void> StartGraphics();  // the window must already exist
void EndGraphics();
Renderer GetRenderer();
bool UsesGpu();  // returns true if an OpenGL renderer is in use or, before start-up, is selected

// Sets the screen's size and its colour depth, 16 or 32 bits, before or after start-up. The window is resized to match,
// unless the player has chosen its size (SetWindowResizable). With 16 bits, textures made from opaque images are also
// stored as TextureFormat::R5G6B5 if the colour key is off (UseKeyColor). Existing textures are kept. On failure both
// are unchanged.
Result<void> ChangeScreenMode(Size size, int colorDepth = 32);
Size GetScreenSize();  // 640 x 480 by default
int GetScreenColorDepth();
// Selects smooth (the default) or nearest-neighbour scaling of the screen to the window. Regardless of this setting,
// downscaling is smooth and upscaling by an integer factor is nearest-neighbour.
void SetSmoothWindow(bool smooth);
enum class FullScreen : uint8_t { Fitted, Unscaled };  // scaled to fit the display, or centred without scaling
void SetFullScreenSize(FullScreen size);
// Sets a function that is called after the screen mode changes or the GPU context is lost. Use it to recreate anything
// that depends on the screen size and, after a loss, the contents of textures that you drew on, filled, filtered,
// copied to or partly overwrote. SetLostFlag identifies those textures. Textures that were loaded, or written in full,
// are restored automatically.
void SetGraphicsRestoreCallback(void (*restore)());
// Sets whether each texture keeps its source (its file or a copy of its pixels), which is needed to restore it
// automatically. On by default.
void SetSourcesKept(bool kept);

// Presents the screen. If the frame is identical to the previous one, it is not rendered or presented again and the
// call returns immediately, so don't rely on it for timing. Use NextFrame (frames.h) for a steady frame rate.
void PresentFrame();
// Submits the frame to the GPU without presenting it, so that the GPU can render while you wait to call PresentFrame.
// Calling it twice is harmless. Returns false if there was nothing new to submit.
bool SubmitFrame();
// Presents the last frame again. This happens automatically after the window has been covered or resized.
void RefreshWindowScreen();
// Returns false while the window is minimised. Drawing is then pointless unless you read the pixels back.
bool IsScreenVisible();
// Performs one step of shader warm-up; call it whenever there is time to spare. A GPU driver compiles a shader program
// on the first draw of each kind, which can take longer than a frame, so each call makes one kind of draw off screen,
// starting with the most common. Returns false without drawing if no kinds are left, or if the slowest step so far took
// longer than `milliseconds`.
bool WarmUpDraw(int milliseconds);
// Sets whether a changed frame waits for vertical sync, which prevents tearing, or is shown immediately. On by default.
void SetWaitForVSync(bool waits);
bool GetWaitForVSync();

// Draw settings. They select the draw screen and apply to every draw, regardless of its ink.

// Both constants refer to the same screen. Anything drawn on FrontScreen is presented automatically.
constexpr int BackScreen = -2, FrontScreen = -4;

// A second texture that is combined with every draw, to make a transition or to cut out a shape.
struct SecondTexture {
    int texture = 0;  // 0 means none
    // For Wipe: the position of the transition (0 shows everything, 255 nothing) and the softness of its edge.
    Byte threshold = {}, softness = {};
    enum Kind : uint8_t {
        CrossFade,
        Wipe,     // pixels appear first where the wipe image is brightest, or has the highest alpha
        Stencil,  // multiplies the drawn image's alpha by the second texture's
    } kind = Wipe;
    Byte ratio = {};        // for CrossFade: the weight of the second texture, for both colour and alpha
    Point at = {};          // position of the second texture's top-left corner on the drawn image
    bool onScreen = false;  // makes `at` a position on the draw screen instead
    bool operator==(const SecondTexture&) const = default;
};
enum class Comparison : uint8_t { Never = 1, Less, Equal, LessEqual, Greater, NotEqual, GreaterEqual, Always };

struct Scene;  // draw_3d.h

struct DrawSettings {
    int screen = BackScreen;  // BackScreen, FrontScreen or a render target texture
    int face = 0, level = 0;  // cube map face and mipmap level to draw on (BindRenderTarget)
    Rect area = {};           // draws are clipped to this area
    SecondTexture second = {};
    bool masked = false;  // applies the full-screen mask to every draw
    // Added to the red, green and blue of each draw, after its tint. Ignored by the software renderer.
    std::array<int16_t, 3> added = {};
    // A pixel is drawn only if its alpha passes this comparison with the reference. Ignored by the software renderer.
    Comparison alphaTest = Comparison::Always;
    Byte alphaReference = {};
    std::optional<float> depth = {};          // depth of 2D draws in a 3D scene (SetDepth)
    std::shared_ptr<const Scene> scene = {};  // settings for 3D draws; null means the defaults
    bool operator==(const DrawSettings&) const = default;
};
const DrawSettings& GetDrawSettings();
// Selects the render target and resets the draw area to cover all of it. If `screen` is not a valid render target,
// draws do nothing. FrontScreen is selected at start-up, and when the texture being drawn on is deleted.
void SetRenderTarget(int screen);
void SetDrawArea(Rect area);
// Sets the second texture. In the software renderer it must cover the drawn image, unless `onScreen` is set. On the
// GPU, nothing is drawn if it is a cube map or the current render target. Blend modes that don't weight colours by
// alpha, such as Multiply, don't support a soft edge; use Blend::Fade in place of Multiply.
void SetSecondTexture(const SecondTexture& second = {});
void SetMasked(bool masked);
void SetAddedColor(const std::array<int16_t, 3>& added = {});
void SetAlphaTest(Comparison test = Comparison::Always, Byte reference = 0);
// Sets the depth of 2D images and shapes, from 0 (nearest) to 1 (farthest) as in ProjectWorldToScreenD. They then hide
// anything farther away and are hidden by anything nearer. Without a depth they are drawn over everything.
void SetDepth(std::optional<float> depth = {});

void ClearScreen();  // clears the current render target to transparent black, ignoring the draw area
void ClearArea(Rect area);

// Redirects drawing to another render target for the lifetime of the object, then restores the previous settings. The
// draw area starts as the whole target, with no second texture, mask, added colour, alpha test or depth. For 3D draws
// the target can also be a shadow map, which is cleared first.
class DrawOn {
public:
    explicit DrawOn(int screen);
    ~DrawOn();
    DrawOn(const DrawOn&) = delete;

private:
    const int screen;
    const DrawSettings before;
    const Size screenBefore;
};

}  // namespace library
