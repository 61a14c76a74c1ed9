// The bodies that the hardware back ends share: each fills the member of its name in their tables (back_end.h).
#pragma once
#include "graphics/back_end.h"

namespace library::hardware {

int ResizeScreen();
int FlipScreen();
int RefreshWindow();
void CloseScreen();

int ReadDrawScreenImage(Rect area, ImageView& view, Graph* graph);
int ClearDrawScreen(const Rect* area);
int CopyGraphRect(Graph* source, Rect area, Graph& target, Point position);
int SetDrawScreen(Graph* screen);
int UpdateMask(const ImageView* mask, Rect changed);
int FilterGraph(Graph& source, Graph& target, const GraphFilter& filter, Graph* chroma);
void ReleaseFilterTextures();

int ApplyDrawArea();
int UpdateVertexColor();
int ChangePaint();  // sampling, rule image, target or mask are new

int RenderGraph(PointF position, const ImageDraw& draw);
int RenderGraphStretched(RectF place, const ImageDraw& draw);
int RenderGraphQuad(const std::array<PointF, 4>& corners, const ImageDraw& draw);
int RenderGraphRotated(PointF centre, double scale, double angle, const ImageDraw& draw);
int RenderGraphRotatedFast(PointF centre, double scale, double angle, const ImageDraw& draw);
int RenderTexturedQuadList(const TexturedQuadList& list, const ImageDraw& draw);

int RenderFilledBox(int x1, int y1, int x2, int y2, int color);
int RenderBoxFrame(int x1, int y1, int x2, int y2, int color);
int RenderLine(int x1, int y1, int x2, int y2, int color);
int RenderQuad(const std::array<PointF, 4>& corners, int color);
int RenderTriangle(const std::array<Point, 3>& corners, int color, bool fill);
int RenderCircle(int x, int y, int radius, int color, bool fill);
int RenderOval(int x, int y, int rx, int ry, int color, bool fill);

}  // namespace library::hardware
