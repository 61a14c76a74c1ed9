// Helpers shared by the files that create, load and write textures.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "library/core/log.h"
#include "library/graphics/state.h"

namespace library {

inline const Error NotRunning = {"The graphics system is not running"}, NoMemory = {"Not enough memory for the image"},
                   NoTexture = {"The texture does not exist"};

struct LoadSettings {
    bool keyColorEnabled = true;
    Color keyColor = {255, 0, 255};
    std::optional<Color> ActiveKeyColor() const { return keyColorEnabled ? std::optional(keyColor) : std::nullopt; }
};
extern LoadSettings loadSettings;

// Returns the format for an image with up to 8 bits per channel. Opaque images have the screen's colour depth.
inline TextureFormat FindColorFormat(bool alpha) {
    if (alpha) return TextureFormat::ARGB8;
    return graphics.colorDepth == 16 ? TextureFormat::R5G6B5 : TextureFormat::XRGB8;
}

// Allocates the image's pixels, zero-initialised, and attaches the image to the texture.
Result<void> SetImage(int texture, std::shared_ptr<TextureImage> image);
// Like SetImage, but takes the size and format from `pixels`. SetPixels also writes the pixels.
Result<void> SetImageFor(int texture, const ImageView& pixels, const std::shared_ptr<TextureImage>& image);
Result<void> SetPixels(int texture, const ImageView& pixels, const std::shared_ptr<TextureImage>& image);
// Makes `target` share an area of `texture`.
Result<void> SetPart(int target, int texture, RectF part);

// Creates an image with these options. The caller sets its size and format.
std::shared_ptr<TextureImage> NewImage(const TextureOptions& options);
// Applies the colour key, storing the result in `keyed` and returning it. Returns `image` itself if there is no key, or
// if the image has alpha or more than 8 bits per channel.
const ImageView& ApplyKeyColor(const ImageView& image, Image& keyed, std::optional<Color> keyColor, int levels = 1);
// Keeps a copy of pixels that didn't come from a file, so that the texture can be restored.
void KeepPixels(int texture, const ImageView& pixels, Point offset = {});

// Creates a texture and calls `fill` to give it an image. Deletes the texture if that fails.
Result<int> AddTexture(auto fill) {
    const int texture = AllocateHandle(HandleType::Texture);
    if (texture < 0) return GetHandleError(HandleType::Texture);
    const Result<void> filled = fill(texture);
    if (filled) return texture;
    DeleteHandle(texture);
    return filled.GetError();
}

// Returns `result`. If it is an error, also logs it, prefixed with `what`.
template <class T>
Result<T> Logged(Result<T> result, std::string_view what = {}) {
    if (result) return result;
    return Report(what.empty() ? result.GetError() : Error{std::string(what) + ": " + result.GetError().text});
}

}  // namespace library
