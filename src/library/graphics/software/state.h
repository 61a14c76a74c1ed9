// What the files of this folder share. Textures and the screen are images in memory; draws are those of
// library/software/draw.h.
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "library/graphics/back_end.h"
#include "library/software/draw.h"

namespace library::software {

struct State {
    MemoryImage screen;
    MemoryImage texture;            // the part of a screen texture that is drawn on
    MemoryImage* target = nullptr;  // one of these
    MemoryImage text;               // that is drawn as a picture

    MemoryImage strengths;  // of the last draw under a wipe, where they had to be copied
    // Of draws that join two pictures: the result, the numbers of the pixels, and where each comes to lie.
    MemoryImage joined, numbers, places;
    MemoryPixels opaque = {.format = &XRGB32, .hasKeyColor = false};  // what a picture with alpha counts as for some

    const ImageView* mask = nullptr;
    MemoryImage covered;  // what a masked draw must not change

    // What the window shows.
    std::vector<uint8_t> shown;
    Appearance appearance;
};
extern State state;

// pixels.cpp
bool MakeEmpty(MemoryImage& image, Size size, PixelKind kind, bool alpha);
// An image of this size, its pixels left from before.
MemoryImage TakeWork(MemoryImage& work, Size size, bool alpha = false, PixelKind kind = PixelKind::XRGB32);
inline Rect WholeOf(const Texture& texture) { return AreaAt({}, texture.size); }
inline MemoryImage PixelsOf(const Texture& texture) { return BorrowPart(texture.image->memory, texture.Pixels()); }
ImageView ViewPixels(const Texture& texture);

// pictures.cpp
// Nothing that a draw touches lies outside, when these are its points.
Rect Around(std::span<const Point> reach);
// What the mask covers of the area is put back after the draw.
void DrawBehindMask(Rect area, const std::function<void(MemoryImage& target)>& draw);
template <class Draw>
void DrawMasked(Ink ink, std::span<const Point> reach, const Draw& draw) {
    if (!state.mask || !(ink.masked || GetDrawSettings().masked)) return draw(*state.target);
    DrawBehindMask(Around(reach), draw);
}

// second_picture.cpp
// A wipe on the picture is a matter of strength, which all draws know. With any other second picture the two are joined
// first, in a work image that is then drawn like all pictures.
bool JoinsPictures();
// Of a part of a wipe, whose outermost pixels go on beyond its sides; one byte a pixel; for one draw.
MemoryImage StrengthsOf(const Texture& second, const Rect& part);
// From a place on the picture to that on the second one.
Rect PlaceOnSecond(const Rect& part);
// Draws pixels of a picture onto the target, with the ink, and with the strengths over them or null.
using DrawOnto =
    std::function<void(MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* strengths)>;
// The pixels begin at this place of the picture.
void DrawJoined(MemoryImage& target, const MemoryImage& pixels, Point place, Ink ink, Rect reach, const DrawOnto& draw);

// The bodies of the table in back_end.cpp.
MemoryImage PreparePixels(const ImageView& picture);
Result<void> MakePixels(TextureImage& image);
void ReleasePixels(TextureImage& image);
Result<ImageView> ReadPixels(Texture* texture, Rect area);
Result<void> WritePixels(Texture& texture, Point at, const ImageView& image, Rect area);
Result<void> CopyPixels(Texture* source, Rect area, Texture& target, Point at);
void Clear(Rect area);
void Fill(Texture& texture, Rect area, Color color);
bool FilterTexture(const FilterJob& job);

void SetSecondPicture();
void SetMask(const ImageView* mask, Rect changed);

void DrawPlain(Texture& texture, Ink ink, Rect part, PointF at);
void DrawPicture(Texture& texture, Ink ink, RectF part, RectF place);
void DrawQuad(Texture& texture, Ink ink, const Corners& corners);
void DrawRotated(Texture& texture, Ink ink, const Rotation& rotation);
void DrawQuads(Texture& texture, Ink ink, std::span<const TextureQuad> quads);
void FillSeenAreas(std::span<const Rect> areas, Color color, Ink ink);
void DrawLetters(const Letters& text, const Rotation& rotation, Ink ink);

}  // namespace library::software
