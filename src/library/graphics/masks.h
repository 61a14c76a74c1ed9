// The full-screen mask: as large as the screen, one yes or no for every pixel. Draws whose ink is masked leave alone
// what it covers; while SetMasked (screens.h) is on, all do. Mask images, behind handles of their own, are drawn onto
// it; DeleteHandle deletes one.
#pragma once
#include <optional>
#include <string_view>

#include "library/core/geometry.h"
#include "library/core/handles.h"
#include "library/core/result.h"
#include "library/image/image_file.h"

namespace library {

Result<void> MakeScreenMask();  // covers nothing, unless it exists; SetMasked is on then
void DeleteScreenMask();
void FillScreenMask(bool covered);

Result<int> LoadMask(std::string_view path, const PictureLoad& load = {});
std::optional<Size> GetMaskSize(int mask);
// Covered is then what both cover, what either covers, or what the mask image covers.
enum class MaskMode { Both, Either, Replace };
void DrawMask(int mask, Point at, MaskMode mode);
void ReleaseAllMasks();

}  // namespace library
