// Image files: PNG, JPEG, BMP, TGA, DDS, TIFF and two raw kinds are read, whatever the file is called; damaged files
// are refused. Serves every thread.
#pragma once
#include <optional>
#include <span>
#include <string_view>

#include "image/base_image.h"

namespace library {

// The first reader that takes the content decides the format: pictures with a palette keep it, full colours come as
// XRGB32 or ARGB32, compressed textures stay compressed.
std::optional<BaseImage> LoadBaseImage(std::span<const std::byte> file);

// Whether the file has the signature of an image, also when the rest is damaged or of a kind that isn't read.
bool BeginsLikeImage(std::span<const std::byte> file);

// 0 when the whole file is written; otherwise -1, and the old file stays.
int WriteBaseImageAsPNG(std::string_view path, const ImageView& image, int level);     // compression 0 to 9
int WriteBaseImageAsJPEG(std::string_view path, const ImageView& image, int quality);  // 0 to 100
int WriteBaseImageAsBMP(std::string_view path, const ImageView& image);
int WriteBaseImageAsDDS(std::string_view path, const BaseImage& image);  // with all its levels and faces

}  // namespace library
