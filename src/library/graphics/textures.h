// Textures: drawable images, identified by handles and deleted with DeleteHandle. Several textures can share areas of
// one image, whose pixels are released when the last of those textures is deleted.
//
// An Image (image/image.h) holds pixels that the program reads and writes directly. Internally, a Texture refers to an
// area of a TextureImage, whose pixels are stored in a DeviceImage (GPU) or a MemoryImage (software renderer).
//
// Load functions take a path or the contents of a file. If the file can't be loaded, they log the reason.
#pragma once
#include <concepts>
#include <cstddef>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "library/core/geometry.h"
#include "library/core/handles.h"
#include "library/core/result.h"
#include "library/image/image_file.h"

namespace library {

using FileBytes = std::span<const std::byte>;

enum class TextureFormat : unsigned char {
    ARGB8,   // colour and alpha
    XRGB8,   // colour, opaque
    R5G6B5,  // colour in 16 bits, opaque; uses XRGB8 if the GPU lacks it
    // One or two channels of non-colour data, for movie frame planes and wipe images. The software renderer can neither
    // draw these formats nor render to them. OpenGL 2 can't render to RG8, and uses XRGB8 for R8 render targets.
    R8,
    RG8,
    // One, two or four channels of 16-bit integers, half floats or single-precision floats. Floats are not limited to
    // the range 0 to 1. If the GPU lacks a format, a wider one is used; single-precision formats fall back to RGBA16F
    // as a last resort. The software renderer stores all of these with 8 bits per channel.
    R16,
    RG16,
    RGBA16,
    R16F,
    RG16F,
    RGBA16F,
    R32F,
    RG32F,
    RGBA32F,
};

struct TextureOptions {
    TextureFormat format = TextureFormat::ARGB8;
    // Makes the texture, and any part of it (MakePart), a render target. On the GPU it can't be drawn onto itself and,
    // unlike other textures, can't exceed the maximum texture size. In the software renderer it can't have alpha.
    bool renderTarget = false;
    bool cube = false;        // cube map (six square faces) that custom shaders can sample and render to (shaders.h)
    bool persistent = false;  // not deleted by ReleaseAllTextures, e.g. glyph caches
    // The pixels change often, e.g. captures and movie frames. They aren't restored after a context loss.
    bool dynamic = false;
    bool writeOnce = false;  // each area is written only once, before it is drawn, e.g. glyph caches
    // Samples per pixel of a render target. More than 1 enables multisample anti-aliasing of rotated images and
    // triangles. Clamped to the GPU's maximum; the software renderer always uses 1.
    int samples = 1;
    // Number of mipmap levels, including the full-size image; 0 means all levels down to 1 x 1. Smooth draws sample the
    // mipmaps when minifying. They are regenerated when the texture changes, unless you render to them yourself.
    int levels = 1;
};

struct SheetLayout {
    int columns = 1, rows = 1;
    Size cell = {};  // in pixels; 0 x 0 divides the image evenly
    int count = 0;   // number of cells to load, starting with the first; 0 means all
    Size step = {};  // offset from one cell to the next, in pixels; 0 means the cell's width or height
};

// Loads an image as a texture, or a movie as a movie texture. On the GPU, the file's float format, mipmaps and cube map
// faces are preserved.
Result<int> LoadTexture(std::string_view path, const ImageOptions& options = {});
Result<int> LoadTexture(FileBytes file, const ImageOptions& options = {});
// Replaces a texture's pixels with an image of the same size, keeping the handle. For a loaded texture, also replaces
// the faces and mipmaps if the file has the same number of them. Otherwise only a cube map's first face is replaced.
Result<void> ReloadTexture(int texture, std::string_view path, const ImageOptions& options = {});
Result<void> ReloadTexture(int texture, FileBytes file, const ImageOptions& options = {});
// Loads a sprite sheet and returns one texture per cell, row by row. With `mirrored`, each row starts on the right.
Result<std::vector<int>> LoadSheet(std::string_view path, const SheetLayout& layout, const ImageOptions& options = {});
Result<std::vector<int>> LoadSheet(FileBytes file, const SheetLayout& layout, const ImageOptions& options = {});
// Replaces the pixels of the textures that LoadSheet returned for this layout. Fails without changing anything if the
// cell size differs.
Result<void> ReloadSheet(std::span<const int> textures, std::string_view path, const SheetLayout& layout,
                         const ImageOptions& options = {});
Result<void> ReloadSheet(std::span<const int> textures, FileBytes file, const SheetLayout& layout,
                         const ImageOptions& options = {});
Result<int> LoadWipe(std::string_view path, const ImageOptions& options = {});  // loads a wipe image (screens.h)
Result<int> LoadWipe(FileBytes file, const ImageOptions& options = {});

Result<int> MakeTexture(Size size, const TextureOptions& options = {});  // initialised to transparent black
// Creates a texture from `image`, which determines the format. `alpha` must be the same size, and its red channel
// becomes the texture's alpha. If `alpha` is null, the image keeps its own alpha.
Result<int> MakeTexture(const ImageView& image, const TextureOptions& options, const ImageView* alpha);
Result<int> MakeTexture(const std::derived_from<ImageView> auto& image) {  // a template so that {64, 64} means a Size
    return MakeTexture(image, {}, nullptr);
}
// Creates a texture that shares an area of `texture`, clipped to its right and bottom edges. Fails if the area is empty
// or starts outside the texture.
Result<int> MakePart(int texture, RectF part);

void ReleaseAllTextures();  // deletes all shadow maps, and all textures except those created with `persistent`
int CountTextures();

std::optional<Size> GetTextureSize(int texture);       // also accepts BackScreen and FrontScreen
std::optional<Size> GetTextureImageSize(int texture);  // returns the size of the whole underlying image
void SetLostFlag(int texture, int* lost);              // sets *lost to 1 when the texture's pixels are lost

// Colour key. While enabled, this colour becomes transparent when an image without alpha is loaded or passed to
// MakeTexture. It is not applied to render targets, cube map files or images with more than 8 bits per channel.
void UseKeyColor(bool enabled);
void SetKeyColor(Color color);
Color GetKeyColor();

// Pixel access. Omitting `area` selects the whole texture or image.
// - Functions that read a texture also accept BackScreen and FrontScreen.
// - Writes are clipped to the destination and ignore the colour key. Areas to read or fill must be inside the texture.
// - Reading a movie returns its current frame. Reading the current render target returns the bound face and mipmap
//   level (BindRenderTarget).
// - Writes, fills and filters always affect the first face at full size. On a movie they last until the next frame.
Result<void> WriteTexture(int texture, Point at, const ImageView& image, std::optional<Rect> area = {});
void FillTexture(int texture, Color color, std::optional<Rect> area = {});  // also writes the colour's alpha
std::optional<Color> GetPixel(int texture, Point at);
// Returns the pixels in their stored format, without copying if they are already in CPU memory. The view is valid until
// the next library call.
std::optional<ImageView> ViewPixels(int texture, std::optional<Rect> area = {});
Result<void> CopyTexture(int source, Rect area, int target, Point at = {});
Result<Image> ReadTexture(int texture, std::optional<Rect> area = {});
struct ImageEncoding {
    enum Kind : uint8_t { Bmp, Jpeg, Png, Dds } kind = Png;
    int quality = 80, compression = -1;  // JPEG quality, 0 to 100; PNG compression, 0 to 9 or -1 for the default
};
// Saves a texture to a file. Saving a whole texture as DDS includes its mipmaps and all cube map faces.
Result<void> SaveTexture(int texture, std::string_view path, const ImageEncoding& file = {},
                         std::optional<Rect> area = {});

// Images in CPU memory, identified by handles.
Result<int> MakeImageHandle(Size size);
Result<void> CaptureToImage(int image, Rect area);  // copies from the current render target; `area` must fit in `image`
Result<int> MakeTextureOfImage(int image);
void ReleaseAllImages();

}  // namespace library
