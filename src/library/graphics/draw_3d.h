// 3D drawing: the camera, lights, fog, depth and shadows. It requires an OpenGL renderer; with the software renderer
// the calls succeed but draw nothing.
//
// The x axis points right, y up and z away from the viewer. Front faces are wound clockwise, and angles are in radians.
// Each render target has its own depth buffer, which is cleared with it. A Material defines an object's appearance. Of
// the DrawSettings, only the render target, the area, the mask and the scene apply to 3D draws.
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
    double fieldOfView = 1.0471975803375244;  // vertical, from the bottom edge of the screen to the top
    double height = 1;                        // for Orthographic: the height of the visible volume
    double nearest = 10, farthest = 10000;
    double pixelAspect = 1;  // stretches the image horizontally
    Matrix4D matrix = {};    // for Direct: the projection matrix
};

// Points are transformed to pixels by the world, view, projection and viewport matrices, in that order.
struct Camera {
    Matrix4D world = {};  // applies to vertex lists; models have their own transforms
    Matrix4D view = {}, viewport = {};
    Projection projection = {};
};

// Selecting a draw screen resets the camera to a default that maps the point (x, y, 0) to the pixel (x, height - y).
Camera GetCamera();
void SetCamera(const Camera& camera);
void SetCameraPosTargetUp(const VectorD& eye, const VectorD& target, const VectorD& up = {0, 1, 0});
void SetCameraScreenCenter(double x, double y);  // sets the pixel that the camera points at

struct CameraAngles {
    double horizontal = 0, vertical = 0, twist = 0;  // `vertical` is positive when looking down
};
CameraAngles ComputeCameraAngles();

// Returns the point's pixel coordinates in x and y, and its depth (0 to 1) in z.
VectorD ProjectWorldToScreenD(const VectorD& point);
// Reverses ProjectWorldToScreenD. Returns nothing if the camera's transform is not invertible.
std::optional<VectorD> ProjectScreenToWorldD(const VectorD& point);
// Returns true only if the box is certain to be invisible in the draw area.
bool IsBoxOutsideViewFrustum(std::span<const VectorD, 8> corners);

// To modify a light, get its struct with LookupHandle<Light>; changes apply from the next draw. At most six lights are
// used: directional lights first, then spotlights, then point lights.
struct Light {
    static constexpr HandleType Type = HandleType::Light;
    enum Kind : uint8_t { Point = 1, Spot, Directional } kind = Point;
    bool enabled = true;
    VectorD position, direction = {0, 0, 1};
    ColorF diffuse = {1, 1, 1, 1}, specular = {1, 1, 1, 1}, ambient = {.33f, .33f, .33f, .33f};
    float range = 2000;                                // nothing beyond this distance is lit
    std::array<float, 3> attenuation = {.1f};          // intensity = 1 / (a + b * distance + c * distance^2)
    float innerCone = 2, outerCone = 2;                // full cone angles; a spotlight fades out between them
    float falloff = 1;                                 // exponent of that fade
    std::array<bool, 3> shadows = {true, true, true};  // which shadow map slots apply to this light
};
int MakeLight(const Light& light = {});
int GetDefaultLight();    // returns the directional light that exists from start-up
void DiscardAllLights();  // deletes all lights except the default one
void EnableLighting(bool enabled);

struct Fog {
    bool enabled = false;
    enum Kind : uint8_t { Exponential = 1, SquaredExponential, Linear } kind = Linear;
    Color color = {255, 255, 255};
    float start = 0, end = 1500;  // for Linear: no fog up to `start`, full fog from `end`
    float density = 1;            // for the exponential kinds
};
void SetFog(const Fog& fog);

// The settings for 3D draws, apart from the lights: everything set by the functions in this file and BindRenderTarget.
// The scene is part of the DrawSettings, so a DrawOn inherits it, except for the camera, and restores it afterwards.
struct Scene {
    std::optional<Camera> camera = {};  // empty means the render target's default camera
    Fog fog = {};
    bool lighting = true;
    std::array<int, 3> shadowMaps = {};  // set by BindShadowMap; 0 or less means none
    struct ExtraTarget {
        int screen = 0, face = 0, level = 0;
    };
    std::array<ExtraTarget, 7> extraTargets = {};  // additional render targets in slots 1 to 7
};

// How a texture is blended with the colour below.
enum class TextureBlend : uint8_t { Over, Add, Multiply, Multiply2x };

struct MaterialTexture {
    // A texture or a shadow map; 0 or less means none. Material::texture can be a part of an image. It then doesn't
    // repeat, and `normalMap` and `specularMap` must have the same layout as that image. All other textures, including
    // `customTextures`, use their whole image. Cube maps (except in `customTextures`), the current render target and
    // textures that exceed the GPU's maximum size are ignored.
    int handle = 0;
    TextureBlend blend = TextureBlend::Over;
    enum Filter : uint8_t { Nearest, Linear, Anisotropic } filter = Linear;  // always Nearest unless the ink is smooth
    enum Address : uint8_t { Wrap = 1, Mirror, Clamp, Border } u = Wrap, v = Wrap;
    PointF scale = {1, 1};     // scales the texture coordinates; applies only to Material::texture
    bool translucent = false;  // the texture has pixels that are not opaque
    int samples = 16;          // maximum samples per pixel for Anisotropic, 1 to 16
};

struct Material {
    Ink ink = {.smooth = true};  // as in 2D, except that Blend::Copy stores translucent pixels without blending
    // Shading model:
    // - Toon maps diffuse light and highlights through `toonRamp` and `toonSpecularRamp`, or to four steps if they are
    //   not set.
    // - ToonSphere maps diffuse light through `toonRamp` and reflects `sphereMap`.
    // - Unlit ignores lights and fog.
    enum Kind : uint8_t { Plain, Toon, ToonSphere, Unlit } kind = Plain;
    // `diffuse` and `specular` are multiplied by the vertex colours.
    ColorF diffuse = {1, 1, 1, 1}, specular = {}, ambient = {}, emissive = {};
    float power = 20;  // specular exponent: higher values give smaller highlights
    MaterialTexture texture = {}, layer = {}, normalMap = {}, specularMap = {}, toonRamp = {}, toonSpecularRamp = {},
                    sphereMap = {};

    bool premultiplied = false;                 // the render target has premultiplied alpha, unlike the textures
    std::array<int16_t, 3> added = {};          // added to the red, green and blue of the result
    Comparison alphaTest = Comparison::Always;  // a pixel is drawn only if its alpha passes this comparison
    Byte alphaReference = {};                   // the value that alpha is compared with
    enum Cull : uint8_t { None, Back, Front } cull = Back;
    bool depthTest = true, depthWrite = true, wireframe = false;
    Comparison depthComparison = Comparison::LessEqual;
    int depthBias = 0;

    // Outline around models with a Toon or ToonSphere material. Its width doesn't depend on the model's scale. There is
    // no outline if `outline` is 0, regardless of `minOutlinePixels`.
    float outline = 0, minOutlinePixels = 0;  // width in world units, and minimum width in pixels
    ColorF outlineColor = {0, 0, 0, 1};
    bool onlyOutline = false;  // draws only the model's outline, and casts no shadow

    int vertexShader = 0, pixelShader = 0;    // custom shaders (shaders.h); 0 or less means the default
    std::array<int, 4> customTextures = {};   // `texture11` to `texture14` in custom shaders
    std::array<int, 5> customConstants = {};  // `constants3` to `constants7` in custom shaders
    ColorF custom = {};
};

struct Vertex3D {
    Vector position, normal = {0, 0, -1};  // the default normal faces the default camera
    Vector tangent = {}, binormal = {};
    uint32_t diffuse = 0xFFFFFFFF, specular = 0xFFFFFFFF;  // 0xAARRGGBB, as the GPU reads them; see ToARGB
    PointF uv = {}, layerUv = {};                          // texture coordinates, 0 to 1
    ColorF custom = {};                                    // extra data for custom shaders
};

struct VertexList3D {
    std::span<const Vertex3D> vertices = {};  // ignored if `vertexBuffer` is set
    std::span<const uint32_t> indices = {};   // ignored if `indexBuffer` is set; with neither, draws are unindexed
    int vertexBuffer = 0, indexBuffer = 0;
    int first = 0, count = -1;  // range of indices, or of vertices if unindexed; -1 means the rest
    PrimitiveType primitive = PrimitiveType::Triangles;
    bool screenSpace = false;       // positions are screen pixels, y down; ignores the camera, lights and fog
    Matrix4 textureTransform = {};  // transforms the coordinates in Material::texture, as (u, v, 1, 1)
};
// Draws a vertex list. Draws nothing if it refers to a vertex or buffer that doesn't exist.
void DrawVertices3D(const VertexList3D& list, const Material& material = {});

// Vertex and index buffers, which persist between draws.
Result<int> MakeVertexBuffer(int count);
Result<int> MakeIndexBuffer(int count);
Result<void> WriteVertices(int buffer, int first, std::span<const Vertex3D> vertices);
Result<void> WriteIndices(int buffer, int first, std::span<const uint32_t> indices);

// A depth map of a box-shaped region, as seen by a light outside it. To render the map, make 3D draws while a DrawOn
// for it is in scope. Then bind it to one of three slots, where it casts shadows for the lights that enable that slot
// (Light::shadows). To modify a map, get its struct with LookupHandle<ShadowMap>.
struct ShadowMap {
    static constexpr HandleType Type = HandleType::ShadowMap;
    Size size = {};
    VectorD direction = {0, -1, 0};
    VectorD lowest = {}, highest = {};  // opposite corners of the region
    // A shadow starts at a depth of `bias` behind the nearest surface and fades in over a further `fadeDepth`.
    float bias = .002f, fadeDepth = .0007f;
    // Width of soft shadow edges in texels of the map, at most 8. Objects within that distance of a surface cast no
    // shadow on it. Set this, the direction and the region before rendering the map.
    float blur = 0;
    std::shared_ptr<struct ShadowTexture> texture = {};
};
Result<int> MakeShadowMap(Size size);
void BindShadowMap(int slot, int map);  // a `map` of 0 or less unbinds the slot

}  // namespace library
