// Drawing on the draw screen, and the settings that the following draws obey.
//
// Draw calls return 0, also when nothing is visible, and -1 for a stale graph. Positions are pixels of the draw screen;
// corners run clockwise from the top left; angles are radians, clockwise. `trans`: transparent pixels of the graph stay
// transparent, else it is drawn opaque. Colours are 0xFFRRGGBB.
#pragma once
#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "core/geometry.h"
#include "image/base_image.h"

namespace library {

constexpr int BackScreen = -2, FrontScreen = -4;  // both name the one screen; drawing on the front shows it at once

struct DrawBlendMode {
    int mode = 0;  // 0 copy, 1 alpha, 2 add, 3 subtract, 4 multiply, 10 inverted, 11 multiply by strength, 14 unchanged
    int parameter = 255;  // strength, 0 to 255
    bool operator==(const DrawBlendMode&) const = default;
};

// All settings of following draws in one value.
struct DrawSettings {
    int screen = BackScreen;
    Rect area;  // nothing is drawn outside
    DrawBlendMode blend;
    std::array<uint8_t, 3> bright = {255, 255, 255};  // factors of red, green, blue
    uint8_t sampling = 0;                             // 0 nearest, 1 smooth
    int blendGraph = 0;                               // rule image over the draws; 0 or less: none
    int border = 0, range = 0;                        // how far the rule transition is, and how soft its edge
    bool masked = false;                              // the full-screen mask hides what it covers
    bool operator==(const DrawSettings&) const = default;
};

DrawSettings SaveDrawSettings();
void RestoreDrawSettings(const DrawSettings& settings);
void ResetDrawSettings();  // all but the draw screen

int SelectDrawScreen(int screen);  // a screen graph, BackScreen or FrontScreen; the area becomes the whole of it
int GetCurrentDrawScreen();
void SetDrawClipRect(Rect area);
Rect GetDrawClipRect();
void ChangeBlendMode(int mode, int parameter);
DrawBlendMode QueryDrawBlendMode();
void ChangeDrawBrightness(int red, int green, int blue);  // 0 to 255
void ChangeDrawSampling(int mode);
int SetBlendGraph(int graph, int border = 0, int range = 0);

void ClearWholeDrawScreen();
void ClearDrawScreenArea(Rect area);

int RenderGraph(int x, int y, int graph, bool trans);
int RenderGraphF(float x, float y, int graph, bool trans);

int RenderGraphStretched(int x1, int y1, int x2, int y2, int graph, bool trans);  // reversed sides mirror
int RenderGraphStretchedF(float x1, float y1, float x2, float y2, int graph, bool trans);

int RenderGraphRegion(int x, int y, Point source, Size size, int graph, bool trans, Flip flip = {});
int RenderGraphRegionF(float x, float y, Point source, Size size, int graph, bool trans, Flip flip = {});
int RenderGraphRegionStretched(Rect place, Point source, Size size, int graph, bool trans);
int RenderGraphRegionStretchedF(RectF place, Point source, Size size, int graph, bool trans);

int RenderGraphQuadF(const std::array<PointF, 4>& corners, int graph, bool trans);

int RenderGraphRotatedF(float x, float y, double scale, double angle, int graph, bool trans, Flip flip = {});

// The graph's pivot at the position. Fast takes sine and cosine from a table.
int RenderGraphRotatedScaledXY(Point position, Point pivot, PointF scale, double angle, int graph, bool trans,
                               Flip flip = {});
int RenderGraphRotatedScaledXYF(PointF position, PointF pivot, PointF scale, double angle, int graph, bool trans,
                                Flip flip = {});
int RenderGraphRotatedScaledXYFast(Point position, Point pivot, PointF scale, double angle, int graph, bool trans,
                                   Flip flip = {});
int RenderGraphRotatedScaledXYFastF(PointF position, PointF pivot, PointF scale, double angle, int graph, bool trans,
                                    Flip flip = {});

int RenderGraphTiledRotated(Rect area, Point offset, double scale, double angle, int graph, bool trans);

int RenderGraphWithBlendGraph(int x, int y, int graph, bool trans, int rule, int border, int range);
int RenderBaseImage(int x, int y, const ImageView& image);

// Many quads of one graph in one call: text. u, v are pixels of the graph.
struct TexturedCorner {
    float x = 0, y = 0, u = 0, v = 0;
};
struct TexturedQuad {
    std::array<TexturedCorner, 4> corners;
    uint32_t color = 0xFFFFFFFF;  // 0xAARRGGBB, multiplied with the graph's pixels
    PointF toRule;                // from a pixel of the graph to the one of the rule image that lies on it
};
struct TexturedQuadList {
    std::span<const TexturedQuad> quads;
    int graph = -1;
    bool trans = true;
};
int RenderTexturedQuadList(const TexturedQuadList& list);

int RenderBox(int x1, int y1, int x2, int y2, int color, bool fill);
int RenderLine(int x1, int y1, int x2, int y2, int color, int thickness = 1);
int RenderCircle(int x, int y, int radius, int color, bool fill);
int RenderOval(int x, int y, int rx, int ry, int color, bool fill);
int RenderTriangle(const std::array<Point, 3>& corners, int color, bool fill);

}  // namespace library
