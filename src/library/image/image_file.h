// Image files: PNG, JPEG, BMP, TGA, DDS, TIFF and two raw kinds are read, whatever the file is called; damaged files
// are refused. Serves every thread.
#pragma once
#include <span>
#include <string_view>

#include "library/image/image.h"

namespace library {

// How a picture is loaded, also as a texture or a mask. With a separate alpha it becomes ARGB32, unless it has an alpha
// of its own, which then counts. What changes the pixels leaves out smaller levels and further faces.
struct PictureLoad {
    bool alphaFile = false;  // "Ship_a.png" beside "Ship.png": its red is the alpha. Missing: no error
    std::span<const std::byte> alphaImage = {};  // the same from memory
    bool mirrored = false;                       // left and right change places
    bool premultiplied = false;                  // colours are multiplied by their alpha
    int levels = 1;  // for textures whose file brings none: as in TextureOptions (graphics/textures.h)
};

// The first reader that takes the content decides the format: pictures with a palette keep it, full colours come as
// XRGB32 or ARGB32, compressed textures stay compressed.
Result<Image> LoadImage(std::string_view path, const PictureLoad& load = {});
// Of bytes that come from a file, `path` tells where its alpha may lie.
Result<Image> LoadImage(std::span<const std::byte> file, const PictureLoad& load = {}, std::string_view path = {});

// Whether the file has the signature of an image, also when the rest is damaged or of a kind that isn't read.
bool BeginsLikeImage(std::span<const std::byte> file);

// The whole file is written, or the old one stays.
Result<void> WritePNG(std::string_view path, const ImageView& image, int level);     // compression 0 to 9
Result<void> WriteJPEG(std::string_view path, const ImageView& image, int quality);  // 0 to 100
Result<void> WriteBMP(std::string_view path, const ImageView& image);
Result<void> WriteDDS(std::string_view path, const Image& image);  // with all its levels and faces

}  // namespace library
