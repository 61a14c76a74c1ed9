// The operations shared by the GPU renderers. Each implements the BackEnd member of the same name (back_end.h).
#pragma once
#include "library/graphics/back_end.h"

namespace library::hardware {

bool Open(bool old, bool gpuOnly);  // `old` opens a device that needs only OpenGL 2.1
void Close();
bool ResizeScreen();
bool SubmitScreen();
void ShowScreen();
void ShowAgain();

Result<ImageView> ReadPixels(Texture* texture, Rect area);
Result<ImageView> ReadSurface(TextureImage& image, int face, int level);
Result<void> CopyPixels(Texture* source, Rect area, Texture& target, Point at);
void Clear(Rect area);
bool CanDetectLoss();
bool IsLost();
void Fill(Texture& texture, Rect area, Color color);
bool FilterTexture(const FilterJob& job);
void ReleaseFilterTextures();

void SetRenderTarget(Texture* texture, int face, int level);
void SetArea();
void UpdateDrawSettings();

void DrawPlain(Texture& texture, Ink ink, Rect part, PointF at);
void DrawImage(Texture& texture, Ink ink, RectF part, RectF destination);
void DrawQuad(Texture& texture, Ink ink, const Corners& corners);
void DrawRotated(Texture& texture, Ink ink, const Rotation& rotation);
struct PixelAlignment {    // positions a rotated image so that its texels align with screen pixels
    PointF centre, pivot;  // centre of rotation, on the screen and within the image
    bool shifted = false;  // `centre` was moved by half a pixel
};
void DrawRotated(Texture& texture, Ink ink, const Rotation& rotation, const PixelAlignment& alignment);
void DrawQuads(Texture& texture, Ink ink, std::span<const TextureQuad> quads);
void DrawPageGlyphs(Texture& texture, Ink ink, std::span<const PageGlyph> glyphs);
void DrawTriangles(Texture* texture, Ink ink, std::span<const ScreenVertex> corners);
void FillAreas(std::span<const Rect> areas, Color color, Ink ink);
void FillQuad(const Corners& corners, Color color, Ink ink);

void RenderMesh(const MeshDraw& mesh, const Material& material, const SceneView& view);
void ClearDepth(Rect area);
Result<void> CheckShader(const Shader& shader);
int CountTargets();
int CountMatrices();
void Release3D();  // call before closing the device

void SetMask(const ImageView* mask, Rect changed);

}  // namespace library::hardware
