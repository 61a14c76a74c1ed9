// The full-screen mask: as large as the screen, one yes or no for every pixel. While masking is on, nothing is drawn
// where the mask says yes. Mask images, behind handles of their own, are drawn onto it; DeleteHandle deletes one.
#pragma once
#include <string_view>

#include "core/geometry.h"

namespace library {

int CreateFullScreenMask();  // empty, unless it exists; masking is on then
int DeleteFullScreenMask();
int SetMaskScreenEnabled(bool enabled);
int FillFullScreenMask(int value);  // 0 or 0xFF

int LoadMaskFromFile(std::string_view path);
int GetMaskSize(int mask, Size& size);
// 0: covered is what both cover, 1: what either covers, 2: what the mask image covers.
int DrawMaskToScreen(int x, int y, int mask, int mode);
void ReleaseAllMasks();

// Bracket a draw that fonts or a back end do themselves.
void BeginMaskedDraw(Rect area);
void EndMaskedDraw(Rect area);

}  // namespace library
