// State and functions shared by the files of the software renderer. Textures and the screen are images in CPU memory,
// drawn with the functions in library/software/draw.h.
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "library/graphics/back_end.h"
#include "library/software/draw.h"

namespace library::software {

struct State {
    MemoryImage screen;
    MemoryImage texture;            // the area of the texture that is the current render target
    MemoryImage* target = nullptr;  // points to `screen` or `texture`
    MemoryImage text;               // scratch image for text that is drawn as an image

    MemoryImage wipeValues;  // scratch copy of the wipe values for the last draw, if one was needed
    // Scratch images for DrawCombined: the result, the source pixel indices, and the index drawn at each target pixel.
    MemoryImage combined, sourceIndices, drawnIndices;
    MemoryPixels opaque = {.format = &XRGB32, .hasKeyColor = false};  // replaces an image's format in opaque draws

    const ImageView* mask = nullptr;
    MemoryImage maskedBackup;  // copy of the area that a masked draw can change, to restore the covered pixels from

    // The frame that the window currently shows.
    std::vector<uint8_t> shown;
    Appearance appearance;
};
extern State state;

// pixels.cpp
bool MakeEmpty(MemoryImage& image, Size size, PixelKind kind, bool alpha);
// Returns a scratch image of this size. Its pixels are not cleared.
MemoryImage GetScratchImage(MemoryImage& scratch, Size size, bool alpha = false, PixelKind kind = PixelKind::XRGB32);
inline Rect WholeOf(const Texture& texture) { return AreaAt({}, texture.size); }
inline MemoryImage PixelsOf(const Texture& texture) { return BorrowPart(texture.image->memory, texture.AreaInImage()); }
ImageView ViewPixels(const Texture& texture);
// Returns a colour in the image's pixel format.
inline uint32_t ToStored(const MemoryImage& image, Color color) {
    const PixelKind kind = image.data->pixelKind;
    if (!HasColors(kind)) return uint32_t(color.green << 8 | color.red);
    return kind == PixelKind::XRGB32 ? ToARGB(color) : ToPixel(R5G6B5, color);
}

// draw_2d.cpp
// Returns a rectangle that contains every pixel a draw with these corners can touch.
Rect BoundsOf(std::span<const Point> corners);
// Runs `draw`, then restores the pixels in `area` that the mask covers.
void DrawBehindMask(Rect area, const std::function<void(MemoryImage& target)>& draw);
template <class Draw>
void DrawMasked(Ink ink, std::span<const Point> corners, const Draw& draw) {
    if (!state.mask || !(ink.masked || GetDrawSettings().masked)) return draw(*state.target);
    DrawBehindMask(BoundsOf(corners), draw);
}

// second_texture.cpp
// Returns whether the second texture requires DrawCombined. A wipe positioned on the drawn image only affects opacity,
// which every blit supports. Any other second texture is first combined with the image in a scratch image, which is
// then drawn normally.
bool CombinesTextures();
// Returns an area of a wipe image as one byte per pixel, clamping at its edges. The result is valid for one draw.
MemoryImage WipeValuesOf(const Texture& second, const Rect& part);
// Converts an area of the drawn image to the coordinates of the second texture.
Rect MapToSecond(const Rect& part);
// Draws `pixels` on `target` with the given ink. `wipeValues` holds the wipe values for those pixels, or is null.
using DrawOnto =
    std::function<void(MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* wipeValues)>;
// Draws `pixels` combined with the second texture. `position` is their offset in the drawn image.
void DrawCombined(MemoryImage& target, const MemoryImage& pixels, Point position, Ink ink, Rect bounds,
                  const DrawOnto& draw);

// The operations for the table in back_end.cpp.
MemoryImage PreparePixels(const ImageView& image);
Result<void> MakePixels(TextureImage& image);
void ReleasePixels(TextureImage& image);
Result<ImageView> ReadPixels(Texture* texture, Rect area);
Result<void> WritePixels(Texture& texture, Point at, const ImageView& image, Rect area);
Result<void> CopyPixels(Texture* source, Rect area, Texture& target, Point at);
void Clear(Rect area);
void Fill(Texture& texture, Rect area, Color color);
bool FilterTexture(const FilterJob& job);

void UpdateDrawSettings();
void SetMask(const ImageView* mask, Rect changed);

void DrawPlain(Texture& texture, Ink ink, Rect part, PointF at);
void DrawImage(Texture& texture, Ink ink, RectF part, RectF destination);
void DrawQuad(Texture& texture, Ink ink, const Corners& corners);
void DrawRotated(Texture& texture, Ink ink, const Rotation& rotation);
void DrawQuads(Texture& texture, Ink ink, std::span<const TextureQuad> quads);
void FillVisibleAreas(std::span<const Rect> areas, Color color, Ink ink);
void DrawMemoryGlyphs(const MemoryGlyphs& text, const Rotation& rotation, Ink ink);

}  // namespace library::software
