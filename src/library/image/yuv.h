// Converts movie frames from YUV (luma and chroma planes) to RGB pixels.
#pragma once
#include "library/image/image.h"

namespace library {

// The samples of one component, possibly interleaved with others. `step` is the byte offset between adjacent samples.
struct YuvPlane {
    const uint8_t* samples = nullptr;
    int pitch = 0;  // bytes from one row to the next
    int step = 1;
};

struct YuvFrame {
    int width = 0, height = 0;
    YuvPlane y, u, v;
    int chromaShiftX = 1, chromaShiftY = 1;  // a chroma sample covers 2^shift pixels; 1, 1 for 4:2:0
    bool fullRange = false;                  // luma ranges from 0 to 255 instead of 16 to 235
    bool bt709 = false;                      // uses BT.709 (HD video) instead of BT.601
};

// Converts a frame to XRGB32 or ARGB32, with alpha 255. Returns false if the target is too small or isn't 32-bit.
bool ConvertYuv(const YuvFrame& frame, ImageView& target);

// Copies the samples for conversion on the GPU: luma to an R8 image of the frame's size, and chroma to an RG8 image
// (U, V) of size GetChromaSize. Returns false if a target is too small or has another format.
bool SplitYuvPlanes(const YuvFrame& frame, ImageView& luma, ImageView& chroma);
inline Size GetChromaSize(const YuvFrame& frame) {
    return {(frame.width + (1 << frame.chromaShiftX) - 1) >> frame.chromaShiftX,
            (frame.height + (1 << frame.chromaShiftY) - 1) >> frame.chromaShiftY};
}

}  // namespace library
