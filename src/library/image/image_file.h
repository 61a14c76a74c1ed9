// Loading and saving image files. Reads PNG, JPEG, BMP, TGA, DDS, TIFF and two raw formats. The format is detected from
// the contents, not the file name, and corrupt files are rejected. Thread-safe.
#pragma once
#include <span>
#include <string_view>

#include "library/image/image.h"

namespace library {

// Options for loading an image, also used for textures and masks. With a separate alpha image the result is ARGB32. If
// the image has its own alpha, the alpha image is ignored. Options that change the pixels discard the file's mipmaps
// and all cube map faces but the first.
struct ImageOptions {
    // Takes the alpha for "Ship.png" from the red channel of "Ship_a.png" in the same folder, if that file exists.
    bool alphaFile = false;
    std::span<const std::byte> alphaImage = {};  // the contents of an alpha image file, to use instead
    bool mirrored = false;                       // mirrors horizontally
    bool premultiplied = false;                  // converts to premultiplied alpha
    int levels = 1;  // mipmap levels of a texture whose file has none; see TextureOptions (graphics/textures.h)
};

// Loads an image. The pixel format depends on the file: paletted images generally keep their palette, true-colour PNG
// and JPEG files become XRGB32 or ARGB32, and block-compressed textures stay compressed. Use ConvertedCopy if you need
// a specific format.
Result<Image> LoadImage(std::string_view path, const ImageOptions& options = {});
// Loads an image from a file's contents. `path` is used only to find the alpha file.
Result<Image> LoadImage(std::span<const std::byte> file, const ImageOptions& options = {}, std::string_view path = {});

// Returns true if the data starts with a BMP, JPEG, PNG, DDS or TIFF signature, even if the rest can't be decoded.
bool HasImageSignature(std::span<const std::byte> file);

// These save an image atomically: on failure, an existing file is unchanged.
Result<void> WritePNG(std::string_view path, const ImageView& image, int level);     // compression level 0 to 9
Result<void> WriteJPEG(std::string_view path, const ImageView& image, int quality);  // quality 0 to 100
Result<void> WriteBMP(std::string_view path, const ImageView& image);
Result<void> WriteDDS(std::string_view path, const Image& image);  // includes all mipmaps and cube map faces

}  // namespace library
