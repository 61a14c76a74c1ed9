// The service and its screen: one picture of fixed size that everything is drawn on, and its way into the window.
//
// The screen's size is the game's, whatever the window measures. A new size keeps every graph and calls the restore
// callback; window and full screen change nothing here.
#pragma once
#include <string_view>

#include "core/geometry.h"
#include "image/base_image.h"

namespace library {

enum class GraphicsApiType : int { Software, Direct3D9, Direct3D11 };

int SelectGraphicsApi(int choice);  // before the start: 0 software, 1 and 2 Direct3D 9, 3 the best there is
int InitGraphics();                 // the window exists by then; falls back to software drawing
int TerminateGraphics();
GraphicsApiType GetGraphicsApiType();
bool IsGpuRenderingActive();  // a hardware back end draws

int ChangeScreenMode(int width, int height, int depth, int refreshRate);  // before or after the start
Size QueryScreenSize();                                                   // 640 x 480 before it is set
void SetPresentFilter(int filter);  // 1: the picture is scaled to the window by nearest pixel, else smoothly
void SetGraphicsRestoreCallback(void (*restore)());  // makes again what depends on the screen's size

// Shows the draw screen. A frame that equals the last one is not drawn or shown again: the call then returns at once,
// so that it is no clock. Whoever wants an even pace waits by himself.
int PresentFrame();
int RefreshWindowScreen();  // the last picture once more; happens by itself when the window was covered or resized

// Pixels of the draw screen; -1 for an area that doesn't lie in it.
int ReadDrawScreenToBaseImage(Rect area, ImageView& image);
int SaveDrawScreenRegionAsPng(Rect area, std::string_view path, int level);
int SaveDrawScreenRegionAsJpeg(Rect area, std::string_view path, int quality);

}  // namespace library
