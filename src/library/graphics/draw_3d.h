// Drawing in space: a camera, lights, fog, depth and shadows. It needs a graphics device; in software drawing the calls
// succeed and nothing is seen.
//
// x runs to the right, y up, z away from the viewer; front faces run clockwise; angles are radians. Each screen has a
// depth of its own, cleared with it. A Surface says how a thing looks: of the DrawSettings only screen, area, mask and
// scene count here.
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "library/core/handles.h"
#include "library/core/matrix.h"
#include "library/core/result.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"

namespace library {

struct Projection {
    enum Kind : uint8_t { Perspective, Orthographic, Direct } kind = Perspective;
    double fieldOfView = 1.0471975803375244;  // from the screen's lower edge to its upper
    double height = 1;                        // Orthographic: what is seen between these edges
    double nearest = 10, farthest = 10000;
    double dotAspect = 1;  // stretches the picture to the sides
    Matrix4D matrix = {};  // Direct
};

// A point comes to its pixel through world, view, projection and viewport.
struct Camera {
    Matrix4D world = {};  // of vertex lists; models have their own
    Matrix4D view = {}, viewport = {};
    Projection projection = {};
};

// A new draw screen gets a camera before which the point (x, y, 0) lies on the pixel x, height - y.
Camera GetCamera();
void SetCamera(const Camera& camera);
void SetCameraPosTargetUp(const VectorD& eye, const VectorD& target, const VectorD& up = {0, 1, 0});
void SetCameraScreenCenter(double x, double y);  // the pixel that the camera looks at

struct CameraAngles {
    double horizontal = 0, vertical = 0, twist = 0;  // vertical is positive when it looks down
};
CameraAngles ComputeCameraAngles();

VectorD ProjectWorldToScreenD(const VectorD& point);                 // pixel, and depth from 0 to 1
std::optional<VectorD> ProjectScreenToWorldD(const VectorD& point);  // empty: the camera has no way back
bool IsBoxOutsideViewFrustum(std::span<const VectorD, 8> corners);   // surely not seen in the draw area

// LookupHandle<Light> gives a light's record; what is changed there shows from the next draw on. Six lights count:
// directional ones first, then spots, then points.
struct Light {
    static constexpr HandleType Type = HandleType::Light;
    enum Kind : uint8_t { Point = 1, Spot, Directional } kind = Point;
    bool enabled = true;
    VectorD position, direction = {0, 0, 1};
    ColorF diffuse = {1, 1, 1, 1}, specular = {1, 1, 1, 1}, ambient = {.33f, .33f, .33f, .33f};
    float range = 2000;                                // nothing beyond
    std::array<float, 3> attenuation = {.1f};          // strength: 1 / (a + b * distance + c * distance squared)
    float innerCone = 2, outerCone = 2;                // whole angles; it fades between them,
    float falloff = 1;                                 // with this power
    std::array<bool, 3> shadows = {true, true, true};  // the shadow maps that darken it
};
int MakeLight(const Light& light = {});
int GetDefaultLight();    // directional; there from the start
void DiscardAllLights();  // but the default one
void EnableLighting(bool enabled);

struct Fog {
    bool enabled = false;
    enum Kind : uint8_t { Exponential = 1, SquaredExponential, Linear } kind = Linear;
    Color color = {255, 255, 255};
    float start = 0, end = 1500;  // Linear: clear up to here, nothing to see from there
    float density = 1;            // the others
};
void SetFog(const Fog& fog);

// What draws in space obey beside the lights: all that the calls of this file and BindRenderTarget set. The
// DrawSettings have it, so that a DrawOn begins with the scene of before, but for the camera, and leaves it as it was.
struct Scene {
    std::optional<Camera> camera = {};  // none: the one that a new screen gets
    Fog fog = {};
    bool lighting = true;
    std::array<int, 3> shadowMaps = {};  // BindShadowMap; 0 or less: none
    struct FurtherScreen {
        int screen = 0, face = 0, level = 0;
    };
    std::array<FurtherScreen, 7> furtherScreens = {};  // of slot 1 and up
};

enum class Join : uint8_t { Over, Add, Multiply, MultiplyTwice };  // how a picture joins the colours below it

struct SurfaceTexture {
    // Or a shadow map; 0 or less: none. The first picture may be a part of an image, which then isn't repeated; all
    // others count as a whole, also `ownTextures`. A cube, the texture that is drawn on, and one that is larger than
    // the device's count as none.
    int handle = 0;
    Join join = Join::Over;
    enum Filter : uint8_t { Nearest, Linear, Anisotropic } filter = Linear;  // Nearest, too, if the ink isn't smooth
    enum Address : uint8_t { Wrap = 1, Mirror, Clamp, Border } u = Wrap, v = Wrap;
    PointF scale = {1, 1};     // of its places; only of the first
    bool translucent = false;  // some of its pixels let others through
    int samples = 16;          // that Anisotropic takes for a pixel, at most: 1 to 16
};

struct Surface {
    Ink ink = {.smooth = true};  // means the same as in 2D, but that Copy also covers with what is transparent
    // Toon: light and highlight go through the pictures `toon` and `toonShine`, without them in four steps. ToonSphere:
    // light goes through `toon`, and it mirrors `sphere`. Unlit: no light, no fog.
    enum Kind : uint8_t { Plain, Toon, ToonSphere, Unlit } kind = Plain;
    ColorF diffuse = {1, 1, 1, 1}, specular = {}, ambient = {}, emissive = {};  // the first two times the vertices'
    float power = 20;                                                           // the higher, the smaller the highlight
    SurfaceTexture texture = {}, layer = {}, normals = {}, shine = {}, toon = {}, toonShine = {}, sphere = {};

    bool premultiplied = false;                 // the screen holds colours multiplied by their alpha
    std::array<int16_t, 3> added = {};          // to red, green, blue of the result
    Comparison alphaTest = Comparison::Always;  // pixels are drawn whose alpha compares so ...
    Byte alphaReference = {};                   // ... with this
    enum Cull : uint8_t { None, Back, Front } cull = Back;
    bool depthTest = true, depthWrite = true, wireframe = false;
    Comparison depthComparison = Comparison::LessEqual;
    int depthBias = 0;

    // Around the toon kinds of models, as wide on large ones as on small ones. `outlineDots` alone makes none.
    float outline = 0, outlineDots = 0;  // width in space, and at least in pixels
    ColorF outlineColor = {0, 0, 0, 1};
    bool onlyOutline = false;  // nothing else of a model is drawn, nor does it throw a shadow

    int vertexShader = 0, pixelShader = 0;  // of the program (shaders.h); 0 or less: the library's
    std::array<int, 4> ownTextures = {};    // texture11 to texture14 there
    std::array<int, 5> ownConstants = {};   // constants3 to constants7
    ColorF own = {};
};

struct Vertex3D {
    Vector position, normal = {0, 0, -1};  // towards the first camera
    Vector tangent = {}, binormal = {};
    uint32_t diffuse = 0xFFFFFFFF, specular = 0xFFFFFFFF;  // 0xAARRGGBB, as the device reads them: ToARGB
    PointF place = {}, layerPlace = {};                    // in the pictures, from 0 to 1
    ColorF own = {};                                       // for shaders of the program
};

struct VertexList3D {
    std::span<const Vertex3D> vertices = {};  // or a buffer
    std::span<const uint32_t> indices = {};   // or a buffer; neither: the vertices in their order
    int vertexBuffer = 0, indexBuffer = 0;
    int first = 0, count = -1;  // of the indices, else of the vertices; -1: the rest
    PrimitiveType primitive = PrimitiveType::Triangles;
    bool pixels = false;        // positions are pixels of the screen, y down: no camera, no light, no fog
    Matrix4 texturePlace = {};  // what places in the first picture go through, as u, v, 1, 1
};
// Nothing for a list that names a vertex or a buffer which isn't there.
void DrawVertices3D(const VertexList3D& list, const Surface& surface = {});

// Vertices and indices that stay from draw to draw.
Result<int> MakeVertexBuffer(int count);
Result<int> MakeIndexBuffer(int count);
Result<void> WriteVertices(int buffer, int first, std::span<const Vertex3D> vertices);
Result<void> WriteIndices(int buffer, int first, std::span<const uint32_t> indices);

// What a light sees from outside the area. As long as a DrawOn of the map lives, draws in space go into it; bound to
// one of three slots, it darkens the lights that name the slot. LookupHandle<ShadowMap> gives the record.
struct ShadowMap {
    static constexpr HandleType Type = HandleType::ShadowMap;
    Size size = {};
    VectorD direction = {0, -1, 0};
    VectorD lowest = {}, highest = {};  // corners of the area
    float bias = .002f, edge = .0007f;  // darkness begins so far behind the first surface and grows over so much depth
    // The rims of shadows run over so many pixels of the map, 8 at most; what lies as near to a surface throws none on
    // it. Like direction and area, it is set before the map is drawn.
    float blur = 0;
    std::shared_ptr<struct ShadowTexture> texture = {};
};
Result<int> MakeShadowMap(Size size);
void BindShadowMap(int slot, int map);  // 0 or less: none

}  // namespace library
