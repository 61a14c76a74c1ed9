// Internal state of the graphics system, shared by the files in this folder.
#pragma once
#include "library/graphics/back_end.h"
#include "library/graphics/hooks.h"
#include "library/graphics/restore.h"

namespace library {

struct DrawSurface;  // mesh.h

struct GraphicsState {
    const BackEnd* backEnd = nullptr;  // null before start-up and after shutdown
    Renderer renderer = Renderer::Software;
    Size screen = {640, 480};
    int colorDepth = 32;        // bits per pixel of the screen: 16 or 32
    DrawSettings settings;      // `area` is empty while nothing can be drawn
    Texture* target = nullptr;  // the texture that `settings.screen` refers to; null for the screen
    Size targetSize;            // size of the current render target
    struct {
        size_t count = 0;     // kinds of draw warmed up; not reset on context loss, which stalls the program anyway
        int64_t longest = 0;  // duration of the slowest step, in microseconds
    } warmedUp;
    MovieHooks movies;
    ModelHooks models;
};
extern GraphicsState graphics;

// Returns whether `area` is non-empty and entirely inside an image of this size.
inline bool Contains(Size size, const Rect& area) {
    return !area.IsEmpty() && area.left >= 0 && area.top >= 0 && area.right <= size.width && area.bottom <= size.height;
}

// Looks up a texture in order to draw or read it, advancing a movie to its current frame. Returns null if the handle is
// invalid.
inline Texture* LookupForReading(int handle) {
    Texture* texture = LookupHandle<Texture>(handle);
    if (texture && texture->image->movie >= 0 && graphics.movies.update) [[unlikely]]
        graphics.movies.update(texture->image->movie);
    return texture;
}
// Like LookupForReading, but for modifying the pixels: also marks the image as changed.
inline Texture* LookupForWriting(int handle) {
    Texture* texture = LookupForReading(handle);
    if (texture) texture->image->changed = true;
    return texture;
}

// Makes a texture's pixels accessible for the lifetime of the object. A multisampled image is resolved only when it
// stops being the render target, so this temporarily switches to the screen if necessary.
class ScopedResolve {
public:
    explicit ScopedResolve(const Texture* texture) {
        const Texture* target = graphics.target;
        if (texture && target && target->image == texture->image && target->image->samples > 1)
            temporaryTarget.emplace(BackScreen);
    }

private:
    std::optional<DrawOn> temporaryTarget;
};

// Creates a texture for this image, with zero-initialised pixels.
Result<int> AddTexture(std::shared_ptr<TextureImage> image, bool persistent);

// Fills the whole image from the area of `source` that starts at `offset`. Also writes the mipmaps and cube map faces
// if `source` has the same number of them.
Result<void> WriteWhole(const std::shared_ptr<TextureImage>& image, const Image& source, Point offset = {});

// Opens the selected renderer, or the first fallback that works. Returns false if none does.
bool OpenBackEnd();

// Creates a temporary texture for a single draw.
Result<int> MakeTemporaryTexture(const ImageView& image);

// Extracts one channel (0 = blue, 1 = green, 2 = red) as an R8 image. Returns an empty image if out of memory.
Image ExtractChannel(const ImageView& image, int channel);

void StartImages();
void StartMasks();
void EndMasks();
void FitMaskToTarget();  // grows the mask to cover the current render target
void SendWholeMask();
void ResetCamera();  // reverts to the render target's default camera
void Start3D();
void End3D();
void StartShaders();
void EndShaders();
void SetDrawSurface(int screen, int face, int level);  // `face` and `level` must exist
void RestoreDrawSettings(const DrawSettings& settings);
std::span<const DrawSurface> FindExtraTargets();  // returns the additional targets that match the draw screen
void ClearShadowMap(int map);                     // does nothing if `map` is not a shadow map

}  // namespace library
