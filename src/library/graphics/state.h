// The state of the service, for the files of this folder.
#pragma once
#include "library/graphics/back_end.h"
#include "library/graphics/hooks.h"
#include "library/graphics/restore.h"

namespace library {

struct DrawSurface;  // mesh.h

struct GraphicsState {
    const BackEnd* backEnd = nullptr;  // null before the start and after the end
    Renderer renderer = Renderer::Software;
    Size screen = {640, 480};
    DrawSettings settings;      // the area is empty as long as nothing can be drawn
    Texture* target = nullptr;  // what `settings.screen` names, null for the draw screen
    Size targetSize;            // of what is drawn on
    struct {
        size_t count = 0;     // kinds of draws; a reset of the card stops the program anyway, and begins none anew
        int64_t longest = 0;  // microseconds that one has taken
    } warmedUp;
    MovieHooks movies;
    ModelHooks models;
};
extern GraphicsState graphics;

// Whether a picture of this size has the whole area; nothing has an empty one.
inline bool Contains(Size size, const Rect& area) {
    return !area.IsEmpty() && area.left >= 0 && area.top >= 0 && area.right <= size.width && area.bottom <= size.height;
}

// Whoever draws or reads a texture's pixels takes it from here: a movie gets the picture that is due now. Null: there
// is no such texture.
inline Texture* TakeCurrent(int handle) {
    Texture* texture = LookupHandle<Texture>(handle);
    if (texture && texture->image->movie >= 0 && graphics.movies.update) [[unlikely]]
        graphics.movies.update(texture->image->movie);
    return texture;
}
// And whoever changes them from here.
inline Texture* TakeToChange(int handle) {
    Texture* texture = TakeCurrent(handle);
    if (texture) texture->image->changed = true;
    return texture;
}

// While one lives, nobody draws on the texture's image: what has several values for each pixel has its pixels only
// then.
class Settled {
public:
    explicit Settled(const Texture* texture) {
        const Texture* screen = graphics.target;
        if (texture && screen && screen->image == texture->image && screen->image->samples > 1)
            elsewhere.emplace(BackScreen);
    }

private:
    std::optional<DrawOn> elsewhere;
};

// A texture of this image; its pixels are all 0.
Result<int> AddTexture(std::shared_ptr<TextureImage> image, bool stays);

// Writes all pixels of an image, from this corner of the picture on. Smaller copies and the sides of a cube come along
// when the picture has as many of them.
Result<void> WriteWhole(const std::shared_ptr<TextureImage>& image, const Image& picture, Point corner = {});

// The way to draw that was chosen, or the next one that works. False: none does.
bool OpenBackEnd();

// A texture for one draw.
Result<int> MakePassingTexture(const ImageView& image);

// One channel of a picture as R8: 0 blue, 1 green, 2 red. Empty when memory is short.
Image TakeChannel(const ImageView& image, int channel);

void StartImages();
void StartMasks();
void EndMasks();
void FitMaskToTarget();  // it grows with what is drawn on
void SendWholeMask();
void ForgetCamera();  // the next screen gets one of its own
void Start3D();
void End3D();
void StartShaders();
void EndShaders();
void SetDrawSurface(int screen, int face, int level);  // the last two have to be there
void ReturnTo(const DrawSettings& settings);           // draws obey these again, all of them
std::span<const DrawSurface> FindFurtherTargets();     // those of BindRenderTarget that go with the draw screen
void ClearShadowMap(int map);                          // anything else is left alone

}  // namespace library
