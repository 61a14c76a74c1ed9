// Textures: pictures that can be drawn, named by handles. Several may show parts of one image; its pixels live until
// the last of them is deleted. DeleteHandle deletes a texture.
//
// An Image (image/image.h) is pixels that the program itself reads and writes. Inside, a Texture shows a part of a
// TextureImage, whose pixels are a DeviceImage on the graphics card or a MemoryImage for the processor.
//
// A load takes a path or the bytes of a file. What fails is in the log, and says why.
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
    ARGB8,  // colour and alpha
    XRGB8,  // colour, opaque
    // One and two values for a pixel, no colours: the planes of a movie's frame, wipe images. Software drawing neither
    // shows them nor draws on them.
    R8,
    RG8,
    // One, two and four channels of 16 bits, half and single floats; floats may lie beyond 0 and 1. A format that the
    // device lacks becomes a wider one; in software drawing all have 8 bits a channel.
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
    // Can be drawn on, also in a part of it: not onto itself with a graphics device, not with alpha without one. It is
    // no larger than the device's textures; other textures may be.
    bool target = false;
    bool cube = false;       // six square sides, for shaders of the program, which draw on them, too (shaders.h)
    bool stays = false;      // survives ReleaseAllTextures: glyph caches
    bool rewritten = false;  // its pixels change often: captures, movie frames
    bool grows = false;      // each place is written once, before it is drawn: glyph caches
    // Of a target: values for each pixel. With more than one, turned pictures and triangles on it have soft edges. The
    // device takes as many as it can, software drawing one.
    int samples = 1;
    // The picture and smaller copies behind it, each half as large; 0: down to 1 x 1. Smooth draws that shrink it take
    // them. They follow its changes by themselves, unless somebody draws on them.
    int levels = 1;
};

struct SheetLayout {
    int columns = 1, rows = 1;
    Size cell = {};  // 0 x 0: the image divided evenly
    int count = 0;   // so many cells from the first are wanted; 0: all
    Size step = {};  // from one cell to the next; 0: as far as a cell is wide or high
};

// A movie gives a movie texture. Textures keep their floats, smaller copies and, on a graphics device, sides of a cube.
Result<int> LoadTexture(std::string_view path, const PictureLoad& load = {});
Result<int> LoadTexture(FileBytes file, const PictureLoad& load = {});
// New pixels of the same size under the same handle. A loaded texture takes sides and smaller copies from a file that
// has as many; else a cube gets them on its first side.
Result<void> ReloadTexture(int texture, std::string_view path, const PictureLoad& load = {});
Result<void> ReloadTexture(int texture, FileBytes file, const PictureLoad& load = {});
// Cells, row by row; in a mirrored sheet they count from the right.
Result<std::vector<int>> LoadSheet(std::string_view path, const SheetLayout& layout, const PictureLoad& load = {});
Result<std::vector<int>> LoadSheet(FileBytes file, const SheetLayout& layout, const PictureLoad& load = {});
// New pixels under the handles that a load of this layout has given. A sheet whose cells have another size is refused
// and changes nothing.
Result<void> ReloadSheet(std::span<const int> textures, std::string_view path, const SheetLayout& layout,
                         const PictureLoad& load = {});
Result<void> ReloadSheet(std::span<const int> textures, FileBytes file, const SheetLayout& layout,
                         const PictureLoad& load = {});
Result<int> LoadWipe(std::string_view path, const PictureLoad& load = {});  // wipe image (screens.h)
Result<int> LoadWipe(FileBytes file, const PictureLoad& load = {});

Result<int> MakeTexture(Size size, const TextureOptions& options = {});  // transparent black
// The image decides the format. The red of the second one, as large, is its alpha; null: it keeps its own.
Result<int> MakeTexture(const ImageView& image, const TextureOptions& options, const ImageView* alpha);
Result<int> MakeTexture(const std::derived_from<ImageView> auto& image) {  // so that MakeTexture({64, 64}) is a size
    return MakeTexture(image, {}, nullptr);
}
Result<int> MakePart(int texture, RectF part);  // shows a part of the texture, cut at its edges

void ReleaseAllTextures();  // all but those marked to stay
int CountTextures();

std::optional<Size> GetTextureSize(int texture);       // also of the screens
std::optional<Size> GetTextureImageSize(int texture);  // of the image that the texture shows a part of
void SetLostFlag(int texture, int* lost);              // the int becomes 1 when the texture's pixels are gone

// Loaded images without alpha get this colour transparent, as long as the switch is on; targets don't.
void UseKeyColor(bool enabled);
void SetKeyColor(Color color);
Color GetKeyColor();

// Pixels. A screen may stand wherever these read a texture; without an area they take all of it. What is written is cut
// at the target's edges, and knows no key colour; what is read or filled has to lie in the texture. A movie is read at
// the picture that is due, a texture that is drawn on at that side or smaller copy (BindRenderTarget). What is written,
// filled or filtered is always the first side in its full size; a movie keeps it until its next picture.
Result<void> WriteTexture(int texture, Point at, const ImageView& image, std::optional<Rect> area = {});
void FillTexture(int texture, Color color, std::optional<Rect> area = {});  // with the colour's alpha
std::optional<Color> GetPixel(int texture, Point at);
// The pixels as they lie, without a copy where they are in memory. The view serves until the next call of the library.
std::optional<ImageView> ViewPixels(int texture, std::optional<Rect> area = {});
Result<void> CopyTexture(int source, Rect area, int target, Point at = {});
Result<Image> ReadTexture(int texture, std::optional<Rect> area = {});
struct PictureFile {
    enum Kind : uint8_t { Bmp, Jpeg, Png, Dds } kind = Png;
    int quality = 80, compression = -1;  // of a JPEG, 0 to 100; of a PNG, 0 to 9, -1: as its writer thinks best
};
// A whole texture as DDS has its smaller copies, and all sides of a cube.
Result<void> SaveTexture(int texture, std::string_view path, const PictureFile& file = {},
                         std::optional<Rect> area = {});

// Images on the processor's side behind a handle.
Result<int> MakeImageHandle(Size size);
Result<void> CaptureToImage(int image, Rect area);  // of what is drawn on; the image has room for all of it
Result<int> MakeTextureOfImage(int image);
void ReleaseAllImages();

}  // namespace library
