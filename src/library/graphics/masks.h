// The full-screen mask, in which each pixel of the screen is either covered or not. A draw whose ink is `masked` leaves
// covered pixels unchanged; while SetMasked (screens.h) is on, every draw does. To shape the mask, draw mask images
// onto it. Mask images are identified by handles and deleted with DeleteHandle.
#pragma once
#include <optional>
#include <string_view>

#include "library/core/geometry.h"
#include "library/core/handles.h"
#include "library/core/result.h"
#include "library/image/image_file.h"

namespace library {

// Creates a mask that covers nothing, or keeps the existing one, and turns SetMasked on.
Result<void> MakeScreenMask();
void DeleteScreenMask();
void FillScreenMask(bool covered);

// Loads a mask image. It covers the pixels where its blue channel is not 0, so white covers and black doesn't.
Result<int> LoadMask(std::string_view path, const ImageOptions& options = {});
std::optional<Size> GetMaskSize(int mask);
// Which pixels are covered after DrawMask: those covered by both the full-screen mask and the mask image, by either of
// them, or by the mask image.
enum class MaskMode { Both, Either, Replace };
void DrawMask(int mask, Point at, MaskMode mode);
void ReleaseAllMasks();

}  // namespace library
