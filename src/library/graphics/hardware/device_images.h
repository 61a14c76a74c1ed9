// Storage of images on the GPU. In this file, "texture" means a gpu::Texture.
//
// Small images share an `Atlas`. Atlases are ordinary 2048 x 2048 textures, so that different images can be drawn in
// one draw call. Each image has a border that repeats its edge pixels, so linear filtering gives the same result as
// clamping a dedicated texture. An image moves to a dedicated texture, keeping its handle, the first time it is used
// for anything other than plain drawing.
//
// An image that exceeds the maximum texture size is split into pieces, each an image in its own right. Functions that
// return a single texture return null for such an image; use IsInPieces to detect this case.
#pragma once
#include <vector>

#include "library/graphics/back_end.h"
#include "library/graphics/hardware/device_state.h"

namespace library::hardware {

struct Atlas;

struct Piece {
    Rect area;    // the area of the whole image that this piece displays
    Rect stored;  // the area that it stores, which includes its neighbours' edge pixels to avoid visible seams
    std::shared_ptr<TextureImage> image;
};

// The depth buffer of a screen or render target, written by 3D draws.
struct DepthTexture {
    std::shared_ptr<gpu::Texture> texture;
    bool isClear = true;  // nothing has been drawn since it was last cleared
};

struct DeviceImage {
    std::shared_ptr<gpu::Texture> texture;       // null until the image is first written or used
    float left = 0, top = 0;                     // the image's position in the texture
    float texelWidth = 0, texelHeight = 0;       // 1 / the texture's size
    std::shared_ptr<Atlas> atlas;                // null if the image has a dedicated texture
    std::shared_ptr<gpu::Texture> multisampled;  // rendered to in place of `texture`, or null
    Size size;                                   // image size, in pixels
    std::vector<Piece> pieces;                   // if there are any, `texture` is null
    DepthTexture depth;                          // only for render targets

    DeviceImage() = default;
    DeviceImage(const DeviceImage&) = delete;
    ~DeviceImage();
};

inline bool IsInPieces(const TextureImage& image) { return !image.onDevice->pieces.empty(); }
void LimitTextures(int side);  // for tests: splits larger images into pieces of at most this size

Result<void> MakePixels(TextureImage& image);
void ReleasePixels(TextureImage& image);
Result<void> WritePixels(Texture& texture, Point at, const ImageView& image, Rect area);
void FillImage(TextureImage& image, Rect area, Color color);

const ColorFormat& GetPixelFormat(gpu::Format format);
const ColorFormat& GetPixelFormat(const TextureImage& image);  // returns the format of the image's texture

// Returns the image's dedicated texture, moving the image out of its atlas or decompressing it if necessary. Returns
// null if the GPU is out of memory or the image is in pieces.
gpu::Texture* GetDedicatedTexture(TextureImage& image);
// Prepares an image for drawing, creating its texture if it has none yet. The texture may be compressed.
inline const DeviceImage* ImageToDraw(TextureImage& image) {
    if (!image.onDevice->texture && !GetDedicatedTexture(image)) [[unlikely]]
        return nullptr;
    return image.onDevice.get();
}

// Block-compressed images stay compressed as long as they are only drawn.
inline bool IsCompressed(const DeviceImage& onDevice) {
    return onDevice.texture && !gpu::BytesPerPixel(onDevice.texture->desc.format);
}
// Like ImageToDraw, but also decompresses the image so that its pixels can be accessed.
inline const DeviceImage* ImageToRead(TextureImage& image) {
    const DeviceImage* onDevice = ImageToDraw(image);
    return !onDevice || !IsCompressed(*onDevice) || GetDedicatedTexture(image) ? onDevice : nullptr;
}

// A texture with a white pixel, for flat shapes. Every atlas has one, so `wanted` is used if it is an atlas.
struct FlatTexture {
    gpu::Texture* texture = nullptr;
    PointF white;  // the pixel's centre
};
FlatTexture GetFlatTexture(const gpu::Texture* wanted);

// Creates a zero-filled texture, or returns null on failure. Older GPUs can't render to every format.
std::shared_ptr<gpu::Texture> MakeDeviceTexture(Size size, gpu::Format format, bool cube = false, int levels = 1);
inline bool CanBeDrawnOn(const gpu::Texture& texture) { return texture.desc.usage & gpu::Target; }
void ReleaseAtlases();

}  // namespace library::hardware
