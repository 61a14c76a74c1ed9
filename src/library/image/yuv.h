// Movie frames: brightness and colour in planes, to pixels.
#pragma once
#include "library/image/image.h"

namespace library {

// Samples of one kind. They may stand between others: `step` bytes lead to the next one in the row.
struct YuvPlane {
    const uint8_t* samples = nullptr;
    int pitch = 0;  // bytes from one row to the next
    int step = 1;
};

struct YuvFrame {
    int width = 0, height = 0;
    YuvPlane y, u, v;
    int chromaShiftX = 1, chromaShiftY = 1;  // one colour sample serves 2^shift pixels: 1, 1 for 4:2:0
    bool fullRange = false;                  // brightness runs from 0 to 255 in place of 16 to 235
    bool bt709 = false;                      // colours are coded as in HD films, in place of BT.601
};

// To XRGB32 or ARGB32 of the frame's size, alpha 255. False, as below, when the target has another format or no room.
bool ConvertYuv(const YuvFrame& frame, ImageView& target);

// Copies the samples for conversion on the graphics device: brightness to R8 of the frame's size, colour to RG8 (u, v)
// of the size of its planes.
bool SplitYuvPlanes(const YuvFrame& frame, ImageView& luma, ImageView& chroma);
inline Size GetChromaSize(const YuvFrame& frame) {
    return {(frame.width + (1 << frame.chromaShiftX) - 1) >> frame.chromaShiftX,
            (frame.height + (1 << frame.chromaShiftY) - 1) >> frame.chromaShiftY};
}

}  // namespace library
