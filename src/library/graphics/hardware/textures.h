// Where the pixels of graphs lie on the graphics device.
//
// Small pictures share sheets, plain textures of 2048 x 2048, so that draws of different ones make one draw call. Each
// has a border that repeats its outermost pixels: smooth sampling finds there what clamping gives a texture of its own.
// A picture moves to a texture of its own, under the same handle, when it is first used for more than drawing.
//
// A picture larger than any texture lies there in pieces, each an image of its own. Whoever asks for one texture gets
// null, and asks IsInPieces.
#pragma once
#include <vector>

#include "graphics/back_end.h"
#include "graphics/hardware/device_state.h"

namespace library::hardware {

struct Sheet;

struct Piece {
    Rect area;  // of the picture: what the piece shows of it
    Rect held;  // and what it has: its neighbours' nearest pixels, too, so that no seam is seen between them
    std::shared_ptr<GraphImage> image;
};

// What draws in space leave for each pixel of a screen: how far away it is.
struct DepthTexture {
    std::shared_ptr<gpu::Texture> texture;
    bool isClear = true;  // nothing has been drawn since
};

struct GraphTexture {
    std::shared_ptr<gpu::Texture> texture;  // null until pixels arrive
    float left = 0, top = 0;                // the picture's place in it
    float pixelWidth = 0, pixelHeight = 0;  // 1 / the texture's size
    std::shared_ptr<Sheet> sheet;           // null: a texture of its own
    std::shared_ptr<gpu::Texture> samples;  // drawn on in its place, when each pixel has several values
    Size size;                              // of the picture
    std::vector<Piece> pieces;              // then there is no texture
    DepthTexture depth;                     // of a screen graph

    GraphTexture() = default;
    GraphTexture(const GraphTexture&) = delete;
    ~GraphTexture();
};

inline bool IsInPieces(const GraphImage& image) { return !image.texture->pieces.empty(); }
void LimitTextures(int side);  // for tests: larger pictures lie in pieces that are no larger

Result<void> MakePixels(GraphImage& image);
void ReleasePixels(GraphImage& image);
Result<void> WritePixels(Graph& graph, Point at, const ImageView& image, Rect area);
void FillImage(GraphImage& image, Rect area, Color color);

const ColorFormat& GetPixelFormat(const GraphImage& image);  // of its texture

// The image's own texture; it moves out of its sheet for that. Null when the device has no room, or not in one piece.
gpu::Texture* TakeOwnTexture(GraphImage& image);
// The texture to draw from, which may be compressed; makes it when no pixels have come yet.
inline const GraphTexture* TextureToDraw(GraphImage& image) {
    if (!image.texture->texture && !TakeOwnTexture(image)) [[unlikely]]
        return nullptr;
    return image.texture.get();
}

// Pictures in blocks stay compressed as long as they are only drawn.
inline bool IsCompressed(const GraphTexture& texture) {
    return texture.texture && !gpu::BytesPerPixel(texture.texture->desc.format);
}
// The same for its pixels themselves: a compressed picture becomes one of pixels.
inline const GraphTexture* TextureToRead(GraphImage& image) {
    const GraphTexture* texture = TextureToDraw(image);
    return !texture || !IsCompressed(*texture) || TakeOwnTexture(image) ? texture : nullptr;
}

// A texture with a white pixel, for flat shapes; any sheet has one, so `wanted` is taken when it is a sheet.
struct FlatTexture {
    gpu::Texture* texture = nullptr;
    PointF white;  // the pixel's centre
};
FlatTexture GetFlatTexture(const gpu::Texture* wanted);

// All 0; null when refused. Old devices can't draw on each format.
std::shared_ptr<gpu::Texture> MakeTexture(Size size, gpu::Format format, bool cube = false, int levels = 1);
inline bool CanBeDrawnOn(const gpu::Texture& texture) { return texture.desc.usage & gpu::Target; }
void ReleaseSheets();

}  // namespace library::hardware
