// How textures get their images and pixels, for the files that make, load and write them.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "library/core/log.h"
#include "library/graphics/state.h"

namespace library {

inline const Fault NoService = {"The graphics don't run"}, NoMemory = {"There is no memory for the picture"},
                   NoTexture = {"There is no such texture"};

struct LoadSettings {
    bool keyColorEnabled = true;
    Color keyColor = {255, 0, 255};
    std::optional<Color> Applied() const { return keyColorEnabled ? std::optional(keyColor) : std::nullopt; }
};
extern LoadSettings loading;

// Gives a texture its image, whose pixels are all 0.
Result<void> SetImage(int texture, std::shared_ptr<TextureImage> image);
// Gives a texture its image, of the size and format of these pixels.
Result<void> SetImageFor(int texture, const ImageView& pixels, const std::shared_ptr<TextureImage>& image);
Result<void> SetPicture(int texture, const ImageView& pixels, const std::shared_ptr<TextureImage>& image);
// Lets one texture show a part of another one.
Result<void> SetPart(int target, int texture, RectF part);

// An image with these options, of which the size and the format are still to come.
std::shared_ptr<TextureImage> NewImage(const TextureOptions& options);
// Pictures without alpha get the transparent colour as alpha 0; `keyed` then holds the pixels. Finer ones have none.
const ImageView& ApplyKeyColor(const ImageView& image, Image& keyed, std::optional<Color> keyColor, int levels = 1);
// What comes from no file is kept itself.
void KeepPixels(int texture, const ImageView& pixels, Point corner = {});

// A new texture that `fill` gives its picture.
Result<int> AddTexture(auto fill) {
    const int texture = AllocateHandle(HandleType::Texture);
    if (texture < 0) return WhyNoHandle(HandleType::Texture);
    const Result<void> filled = fill(texture);
    if (filled) return texture;
    DeleteHandle(texture);
    return filled.Why();
}

// Hands a result on, and a fault to the log, too, with what it concerns.
template <class T>
Result<T> Logged(Result<T> result, std::string_view what = {}) {
    if (result) return result;
    return Report(what.empty() ? result.Why() : Fault{std::string(what) + ": " + result.Why().text});
}

}  // namespace library
