// The bodies that the hardware back ends share: each fills the member of its name in their tables (back_end.h).
#pragma once
#include "library/graphics/back_end.h"

namespace library::hardware {

bool Open(bool old, bool cardOnly);  // old: a device that needs no more than OpenGL 2.1
void Close();
bool ResizeScreen();
bool SendScreen();
void ShowScreen();
void ShowAgain();

Result<ImageView> ReadPixels(Texture* texture, Rect area);
Result<ImageView> ReadSurface(TextureImage& image, int face, int level);
Result<void> CopyPixels(Texture* source, Rect area, Texture& target, Point at);
void Clear(Rect area);
bool TellsOfLoss();
bool IsLost();
void Fill(Texture& texture, Rect area, Color color);
bool FilterTexture(const FilterJob& job);
void ReleaseFilterTextures();

void SetScreen(Texture* screen, int face, int level);
void SetArea();
void SetSecondPicture();

void DrawPlain(Texture& texture, Ink ink, Rect part, PointF at);
void DrawPicture(Texture& texture, Ink ink, RectF part, RectF place);
void DrawQuad(Texture& texture, Ink ink, const Corners& corners);
void DrawRotated(Texture& texture, Ink ink, const Rotation& rotation);
struct Placing {           // how a turned picture lies, so that its pixels fall on the screen's
    PointF centre, half;   // of the screen, and of the picture
    bool shifted = false;  // by half a pixel
};
void DrawRotated(Texture& texture, Ink ink, const Rotation& rotation, const Placing& placing);
void DrawQuads(Texture& texture, Ink ink, std::span<const TextureQuad> quads);
void DrawPageLetters(Texture& texture, Ink ink, std::span<const PageLetter> letters);
void DrawTriangles(Texture* texture, Ink ink, std::span<const ScreenVertex> corners);
void FillAreas(std::span<const Rect> areas, Color color, Ink ink);
void FillQuad(const Corners& corners, Color color, Ink ink);

void RenderMesh(const MeshDraw& mesh, const Surface& surface, const SceneView& view);
void ClearDepth(Rect area);
Result<void> CheckShader(const Shader& shader);
int CountTargets();
int CountMatrices();
void Forget3D();  // before the device ends

void SetMask(const ImageView* mask, Rect changed);

}  // namespace library::hardware
