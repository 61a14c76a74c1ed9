// Images in main memory for the software renderer: every graph, the draw screen and the text images are these when no
// graphics device draws. What draws into them is in draw.h.
//
// A MEMIMG is a view: a size and the first pixel. Views of one image share its pixels, which live as long as the last
// of them. Copying a MEMIMG copies the view, not the pixels. An empty view (`data` null) belongs to no image.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "core/geometry.h"

namespace DoRir {

struct COLORFORMAT;
struct ImageView;

struct MemImgData {
    int rowBytes = 0;       // from one row to the next, a multiple of 16
    int bytesPerPixel = 0;  // 1, 2 or 4
    const COLORFORMAT* format = nullptr;
    bool hasKeyColor = true;                 // pixels equal to keyColor count as transparent in draws that ask for it
    uint32_t keyColor = 0;                   // as pixels are stored: a palette index, a 16-bit or a whole 32-bit pixel
    int pixelKind = 1;                       // 0 R5G6B5, 1 XRGB32, 2 and 3 one channel of 8 and 16 bits
    bool hasPalette = false;                 // pixels are indexes of one byte
    bool hasAlpha = false;                   // ARGB32; with kind 0 four bytes: R5G6B5, alpha, one unused
    std::array<uint32_t, 256> palette = {};  // colours as the kind stores them
    std::unique_ptr<std::byte[]> buffer;
};

struct MEMIMG {
    int width = 0, height = 0;
    std::byte* pixels = nullptr;  // the top-left one
    std::shared_ptr<MemImgData> data;
};

// The pixels of a new image are not cleared. -1 when the view belongs to an image already or memory is short.
int SetupMemImg(MEMIMG& image, int width, int height, int pixelKind, bool alpha, bool palette = false);

// An area that leaves the source gives an empty view.
MEMIMG DeriveMemImg(const MEMIMG& source, Rect area);

// Pixels of any format, converted. Without alpha of its own the target takes the transparency of its key colour over.
int TransferBaseImageToMemImg(const ImageView& image, Rect area, MEMIMG& target, Point position);
int CopyMemImgRect(MEMIMG& target, const MEMIMG& source, Rect area, Point position);

// One stored pixel value over the area, whatever the draw state says.
void FillMemImg(MEMIMG& image, Rect area, uint32_t color);

const COLORFORMAT& GetMemImgColorFormat(int pixelKind, bool alpha, bool palette);

}  // namespace DoRir
