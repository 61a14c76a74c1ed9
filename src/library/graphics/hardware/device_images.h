// Where pictures lie on the graphics device. A texture is here one of the device's, a gpu::Texture.
//
// Small pictures share sheets, plain textures of 2048 x 2048, so that draws of different ones make one draw call. Each
// has a border that repeats its outermost pixels: smooth sampling finds there what clamping gives a texture of its own.
// A picture moves to a texture of its own, under the same handle, when it is first used for more than drawing.
//
// A picture larger than any texture lies there in pieces, each an image of its own. Whoever asks for one texture gets
// null, and asks IsInPieces.
#pragma once
#include <vector>

#include "library/graphics/back_end.h"
#include "library/graphics/hardware/device_state.h"

namespace library::hardware {

struct Sheet;

struct Piece {
    Rect area;  // of the picture: what the piece shows of it
    Rect held;  // and what it has: its neighbours' nearest pixels, too, so that no seam is seen between them
    std::shared_ptr<TextureImage> image;
};

// What draws in space leave for each pixel of a screen: how far away it is.
struct DepthTexture {
    std::shared_ptr<gpu::Texture> texture;
    bool isClear = true;  // nothing has been drawn since
};

struct DeviceImage {
    std::shared_ptr<gpu::Texture> texture;  // null until pixels arrive
    float left = 0, top = 0;                // the picture's place in it
    float pixelWidth = 0, pixelHeight = 0;  // 1 / the texture's size
    std::shared_ptr<Sheet> sheet;           // null: a texture of its own
    std::shared_ptr<gpu::Texture> samples;  // drawn on in its place, when each pixel has several values
    Size size;                              // of the picture
    std::vector<Piece> pieces;              // then there is no texture
    DepthTexture depth;                     // of a picture that is drawn on

    DeviceImage() = default;
    DeviceImage(const DeviceImage&) = delete;
    ~DeviceImage();
};

inline bool IsInPieces(const TextureImage& image) { return !image.onDevice->pieces.empty(); }
void LimitTextures(int side);  // for tests: larger pictures lie in pieces that are no larger

Result<void> MakePixels(TextureImage& image);
void ReleasePixels(TextureImage& image);
Result<void> WritePixels(Texture& texture, Point at, const ImageView& image, Rect area);
void FillImage(TextureImage& image, Rect area, Color color);

const ColorFormat& GetPixelFormat(const TextureImage& image);  // of its texture

// The image's own texture; it moves out of its sheet for that. Null when the device has no room, or not in one piece.
gpu::Texture* TakeOwnTexture(TextureImage& image);
// The texture to draw from, which may be compressed; makes it when no pixels have come yet.
inline const DeviceImage* ImageToDraw(TextureImage& image) {
    if (!image.onDevice->texture && !TakeOwnTexture(image)) [[unlikely]]
        return nullptr;
    return image.onDevice.get();
}

// Pictures in blocks stay compressed as long as they are only drawn.
inline bool IsCompressed(const DeviceImage& onDevice) {
    return onDevice.texture && !gpu::BytesPerPixel(onDevice.texture->desc.format);
}
// The same for its pixels themselves: a compressed picture becomes one of pixels.
inline const DeviceImage* ImageToRead(TextureImage& image) {
    const DeviceImage* onDevice = ImageToDraw(image);
    return !onDevice || !IsCompressed(*onDevice) || TakeOwnTexture(image) ? onDevice : nullptr;
}

// A texture with a white pixel, for flat shapes; any sheet has one, so `wanted` is taken when it is a sheet.
struct FlatTexture {
    gpu::Texture* texture = nullptr;
    PointF white;  // the pixel's centre
};
FlatTexture GetFlatTexture(const gpu::Texture* wanted);

// All 0; null when refused. Old devices can't draw on each format.
std::shared_ptr<gpu::Texture> MakeDeviceTexture(Size size, gpu::Format format, bool cube = false, int levels = 1);
inline bool CanBeDrawnOn(const gpu::Texture& texture) { return texture.desc.usage & gpu::Target; }
void ReleaseSheets();

}  // namespace library::hardware
